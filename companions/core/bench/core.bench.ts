/*
 * Fills a new data file with a seeded, repeatable set of dictations, long articles and meetings,
 * then times calls of the core module against it and hands the results back as figures. `run` does
 * the filling in large transactions and lets `times` measure synchronous calls; the import is
 * measured by how long it holds up the event loop. Order matters: the first `timeSaved` is timed
 * before the repeated ones, and the import, which adds rows, comes after the other calls and
 * before the file's size is read.
 */
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { DataFile } from '@ravvel/database/file'
import { homeCalls } from '@ravvel/database/home'
import { atMost, type Figure, median, percentile } from '../../../tests/bench/figure'
import { importCalls } from '../competitors'
import { dictationCalls } from '../dictations'
import { listenCalls } from '../listen'
import { noteCalls } from '../notes'

const DICTATIONS = 100_000
const LONG_TEXTS = 1000
const MEETINGS = 300
const DAY_MS = 86_400_000
/**
 * Noon UTC on 15 June 2026, as months count from 0. A fixed moment keeps the creation times of the
 * dictations the same in each run.
 */
const NOW = Date.UTC(2026, 5, 15, 12)
const PAGE = 50
/**
 * None of the speaker's syllables has a z, so this word stands only where it is put in on purpose.
 */
const RARE = 'zeppelin'
/**
 * Two letters are too few for a group of three, so this search takes another way through the index
 * than the word above.
 */
const RARE_LETTERS = '会议'

/** The core module with ten years of a busy person's dictations, articles and meetings in one file. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-bench-'))
  const path = join(folder, 'bench.db')
  const file = new DataFile(path)
  const { personId: ownerId, workspaceId } = file.identity()
  const scope = { ownerId, workspaceId }
  const core = { ...dictationCalls(file), ...listenCalls(file), ...noteCalls(file), ...homeCalls(file) }
  try {
    const speak = speaker()
    for (let from = 0; from < DICTATIONS; from += 1000) {
      file.db.write(() => {
        for (let n = from; n < from + 1000; n++) {
          // The dictations lie about 53 minutes apart, the oldest 3650 days before `NOW`. The
          // remainder 7 occurs at 7, 5007 and so on up to 95,007, which makes the 20 rare ones
          // that the searches below expect. Even the newest of them has thousands of dictations
          // after it.
          core.addDictation(
            scope,
            speak(NOW - ((DICTATIONS - n) / DICTATIONS) * 3650 * DAY_MS, n % 5000 === 7),
          )
        }
      })
    }
    // With 8 to 57 words in each of the 500 texts, this comes to roughly 16,000 words.
    const long = Array.from({ length: 500 }, () => speak(NOW, false).formattedText).join(' ')
    file.db.write(() => {
      for (let n = 0; n < LONG_TEXTS; n++) {
        const { id } = core.addListenItem(scope, `Article ${n}`, long, `https://example.com/${n}`)
        // A position without the finished mark puts an article among those in progress, which the
        // list of 200 is read from.
        core.setListenPosition(id, n, false)
      }
      for (let n = 0; n < MEETINGS; n++) {
        core.addNote(scope, { kind: 'meeting', title: `Meeting ${n}`, bodyText: long, transcript: long })
      }
    })
    const home = { nowMs: NOW, utcOffsetMinutes: 120, gridDays: 731 }
    // The yardstick for the search: the same page size plus one row, but without the index. Only
    // 20 rows match, so the limit of 51 is never reached and SQLite can't stop early.
    const like = (word: string) =>
      file.db.all(
        `SELECT * FROM dictation WHERE deleted_at IS NULL AND workspace_id = ? AND owner_id = ?
         AND (formatted_text LIKE ? OR raw_text LIKE ? OR app_name LIKE ?) ORDER BY place DESC LIMIT ${PAGE + 1}`,
        workspaceId,
        ownerId,
        ...Array(3).fill(`%${word}%`),
      )
    const search = (query: string) => core.searchDictationsPage(scope, query, { limit: PAGE })
    // The cursor after 399 × 50 = 19,950 rows is where the 400th page begins. The dictations added
    // next are newer and don't move it.
    const { nextCursor } = core.listDictations(scope, { limit: 399 * PAGE })

    // Each addition stands alone here, not in a shared `write` as above. Making up the text is
    // part of the measured time.
    const adding = times(500, () => core.addDictation(scope, speak(NOW, false)))
    // Just one run, for only the first call meets this offset as a new one.
    const zone = median(times(1, () => core.timeSaved(scope, home)))
    const rare = median(times(20, () => expectRows(search(RARE).items, 20)))
    // Both medians also give a ratio: 40 ms against 2 ms would be 20, the least that passes.
    const plain = median(times(5, () => expectRows(like(RARE), 20)))
    return [
      quick('adding a dictation', median(adding)),
      { name: 'adding a dictation, 95 of 100', value: percentile(adding, 95), unit: 'ms' },
      quick('first page', median(times(20, () => core.listDictations(scope, { limit: PAGE })))),
      quick(
        '400th page',
        median(times(20, () => core.listDictations(scope, { limit: PAGE, cursor: nextCursor }))),
      ),
      quick('timeSaved', median(times(20, () => core.timeSaved(scope, home)))),
      quick('homeSummary', median(times(20, () => core.homeSummary(scope, home)))),
      quick('sums of the newest 5,000', median(times(20, () => core.sumDictations(scope, { limit: 5000 })))),
      quick(
        'list of 200 long texts',
        median(times(20, () => core.listListenRows(scope, '', 'in_progress', { limit: 200 }))),
      ),
      { name: 'timeSaved after a change of time zone', value: zone, unit: 'ms' },
      { name: 'search for a rare word', value: rare, unit: 'ms' },
      {
        name: 'search for a rare word, against LIKE',
        value: plain / rare,
        unit: 'times as fast',
        target: 'at least 20',
        ok: plain / rare >= 20,
      },
      quick('search for a frequent word', median(times(20, () => expectRows(search('the').items, PAGE)))),
      quick(
        'search for two frequent words',
        median(times(20, () => expectRows(search('the and').items, PAGE))),
      ),
      quick(
        'search for two rare letters',
        median(times(20, () => expectRows(search(RARE_LETTERS).items, 20))),
      ),
      quick('search for one frequent letter', median(times(20, () => expectRows(search('e').items, PAGE)))),
      atMost(
        'wait during an import of 20,000 dictations, 99 of 100',
        await waitDuringImport(file),
        'ms',
        100,
      ),
      { name: 'file', value: statSync(path).size / 1e6, unit: 'MB' },
    ]
  } finally {
    // Closed before its folder is removed, since some systems don't delete a file that is open.
    // Both steps also run when a measurement throws.
    file.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Brings over what a busy person has in another application. */
async function waitDuringImport(file: DataFile): Promise<number> {
  // The importer accepts a folder that bears the name of its source, so the last part of this path
  // must match `source` below.
  const customDir = join(mkdtempSync(join(tmpdir(), 'ravvel-bench-')), 'typeless')
  const speak = speaker()
  const history = Array.from({ length: 20_000 }, (_, n) => {
    const { rawText, formattedText, createdAt } = speak(NOW - n * 60_000, false)
    // These keys are the column names that the importer looks for in a history.
    return { text: formattedText, raw_text: rawText, created_at: createdAt }
  })
  mkdirSync(customDir)
  writeFileSync(join(customDir, 'history.json'), JSON.stringify(history))
  const { personId, workspaceId } = file.identity()
  const nothing = { includeDictionary: false, includeSnippets: false, includeNotes: false }
  const request = { source: 'typeless', customDir, personId, workspaceId, ...nothing } as const
  // Started after the export has been written, so that preparing it doesn't count as waiting.
  const waits = monitorEventLoopDelay({ resolution: 1 })
  waits.enable()
  // The generator works only while it is being read, so the empty loop is what drives the import
  // to its end.
  for await (const _report of importCalls(file).importCompetitor({ ...request, includeHistory: true }));
  waits.disable()
  rmSync(customDir, { recursive: true })
  // The histogram counts in nanoseconds: 12,500,000 become 12.5 ms.
  return waits.percentile(99) / 1e6
}

const quick = (name: string, value: number): Figure => atMost(name, value, 'ms', 10)

/** How long each run takes, in milliseconds. */
function times(runs: number, work: () => unknown): number[] {
  // The runs follow one another. `work` must be synchronous, as a promise would be timed only up
  // to its return.
  return Array.from({ length: runs }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
}

/**
 * Keeps a search that finds too little from passing as a fast one.
 */
function expectRows(rows: unknown[], count: number): void {
  if (rows.length < count) throw new Error(`found ${rows.length} of ${count} rows`)
}

/** Speaks made-up sentences in which, as in any language, a few words are frequent and most are rare. */
function speaker() {
  let seed = 7
  const random = () => {
    // From 7 the next seed is 337,897. Products stay far below 2^53 and so exact, and as the
    // modulus is prime the seed never becomes 0: results lie strictly between 0 and 1.
    seed = (seed * 48_271) % 2_147_483_647
    return seed / 2_147_483_647
  }
  // The factor 15 below has to match the length of this list.
  const syllables = [
    'ka',
    'to',
    'me',
    'ri',
    'sol',
    'ten',
    'bar',
    'u',
    'lin',
    'go',
    'pre',
    'da',
    'shi',
    'wo',
    'f',
  ]
  const common = ['the', 'and', 'to', 'we', 'of', 'a', 'in', 'is', 'that', 'for']
  const made = Array.from({ length: 8000 }, () =>
    Array.from({ length: 2 + Math.floor(random() * 3) }, () => syllables[Math.floor(random() * 15)]).join(''),
  )
  // The common words must come first, because low places are drawn most often.
  const words = [...common, ...made]
  // A random power of the 8010 words picks the place: 0.5 gives 89 and so index 88, while anything
  // below about 0.077 gives index 0, "the". The power stays under 8010, so the index never leaves
  // the list.
  return (createdAt: number, isRare: boolean) => {
    const spoken = Array.from(
      { length: 8 + Math.floor(random() * 50) },
      () => words[Math.floor(words.length ** random()) - 1],
    )
    // The same dictations answer both rare searches.
    if (isRare) spoken.push(RARE, `下午的${RARE_LETTERS}`)
    const rawText = spoken.join(' ')
    const formattedText = `${rawText[0]!.toUpperCase()}${rawText.slice(1)}.`
    return { rawText, formattedText, appName: 'Mail', durationMs: spoken.length * 380, createdAt }
  }
}
