import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { setImmediate as otherWork } from 'node:timers/promises'
import type {
  CompetitorReport,
  CompetitorSource,
  DetectedSource,
  ImportCalls,
  Scope,
} from '@ravvel/contract/core-module'
import { csvRecords } from '@ravvel/contract/csv'
import { isRecord } from '@ravvel/contract/record'
import { textOf } from '@ravvel/contract/text-file'
import type { DataFile } from '@ravvel/database/file'
import { refuse } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { IMPORTED } from '@ravvel/database/tables'
import { dictationRow } from './dictations'
import { libraryCalls } from './library'
import { noteCalls } from './notes'

const SOURCES: readonly CompetitorSource[] = ['wispr_flow', 'typeless']

/** The columns of each exported file, as the README describes them; a list of plain texts fills the first one. */
const COLUMNS = {
  dictionary: ['word'],
  snippets: ['phrase', 'expansion'],
  notes: ['text', 'title', 'created_at'],
  history: ['text', 'raw_text', 'app', 'language', 'duration_ms', 'created_at'],
} as const
type ExportFile = keyof typeof COLUMNS
type Count = Exclude<keyof CompetitorReport, 'source'>

/** One step of the work takes this long; then the rest of the application gets its turn. */
const STEP_MS = 10
const DAY_MS = 86_400_000

/** How those applications store their data isn't known here, so only exported files in a folder are found. */
export async function detectCompetitors(): Promise<DetectedSource[]> {
  return []
}

/** The exports in a folder: in its sub-folders named after their source, or in the folder if it bears that name. */
export async function inspectCompetitorPath(folder: string): Promise<DetectedSource[]> {
  const found: DetectedSource[] = []
  for (const source of SOURCES) {
    const detectedPath = folderOf(source, folder)
    if (!detectedPath) continue
    found.push({
      source,
      detectedPath,
      dictionaryCount: await countOf(detectedPath, 'dictionary'),
      snippetsCount: await countOf(detectedPath, 'snippets'),
      notesCount: await countOf(detectedPath, 'notes'),
      historyCount: await countOf(detectedPath, 'history'),
    })
  }
  return found
}

export function importCalls(file: DataFile): Required<ImportCalls> {
  const library = libraryCalls(file)
  const notes = noteCalls(file)

  return {
    async *importCompetitor(request) {
      const { source, customDir, personId, workspaceId } = request
      const folder =
        (customDir && folderOf(source, customDir)) || refuse('not found', 'no exported files in this folder')
      const scope: Scope = { ownerId: personId, workspaceId }
      const report = { source, wordsImported: 0, snippetsImported: 0, notesImported: 0, historyImported: 0 }

      if (request.includeDictionary) {
        yield* take('dictionary', 'wordsImported', ({ word }) =>
          library.addWord(scope, text(word), 'private'),
        )
      }
      if (request.includeSnippets) {
        yield* take('snippets', 'snippetsImported', ({ phrase, expansion }) =>
          library.addSnippet(scope, text(phrase), text(expansion), 'private'),
        )
      }
      if (request.includeNotes) yield* take('notes', 'notesImported', addNote)
      if (request.includeHistory) yield* take('history', 'historyImported', addDictation)
      yield { ...report }

      async function* take(name: ExportFile, count: Count, add: (row: Row) => unknown) {
        for (const rows of steps(await exported(folder, name))) {
          file.db.write(() => {
            for (const row of rows) if (isAdded(() => add(row))) report[count] += 1
          })
          yield { ...report }
          await otherWork()
        }
      }

      function addNote(row: Row) {
        const startedAt = time(row.created_at, file.now()) ?? file.now()
        const note = {
          kind: 'voice' as const,
          title: text(row.title),
          bodyText: text(row.text),
          transcript: '',
        }
        return notes.addNote(scope, { ...note, startedAt, endedAt: startedAt }, newId('note', row))
      }

      function addDictation(row: Row) {
        const spoken = {
          formattedText: text(row.text),
          rawText: text(row.raw_text) || text(row.text),
          appName: text(row.app) || undefined,
          language: text(row.language) || undefined,
          durationMs: Number(row.duration_ms) || 0,
          createdAt: time(row.created_at, file.now()),
        }
        const values = dictationRow(spoken, IMPORTED + source, file.now())
        return file.add('dictation', scope, values, newId('dictation', row))
      }

      /** The same export gives the same id; a row that was deleted since stays deleted. */
      function newId(entity: 'note' | 'dictation', row: Row): string {
        const digest = createHash('sha256')
          .update(JSON.stringify([source, personId, row]))
          .digest('hex')
        const id = digest.replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*/, '$1-$2-4$3-8$4-$5')
        if (file.stored(entity, id)) refuse('conflict', 'it was imported before')
        return id
      }
    },
  }
}

function folderOf(source: CompetitorSource, folder: string): string | undefined {
  const inside = join(folder, source)
  if (existsSync(inside)) return inside
  return basename(folder) === source && existsSync(folder) ? folder : undefined
}

/** A file that can't be read doesn't hide the others. */
async function countOf(folder: string, name: ExportFile): Promise<number> {
  let count = 0
  try {
    for (const rows of steps(await exported(folder, name))) {
      for (const _row of rows) count += 1
      await otherWork()
    }
    return count
  } catch {
    return 0
  }
}

/** Hands the items on in groups, each of which ends when its time is over. */
function* steps<T>(items: Iterable<T>): Generator<Iterable<T>> {
  const iterator = items[Symbol.iterator]()
  let next = iterator.next()
  while (!next.done) {
    const end = performance.now() + STEP_MS
    yield (function* () {
      while (!next.done && performance.now() < end) {
        yield next.value
        next = iterator.next()
      }
    })()
  }
}

async function exported(folder: string, name: ExportFile): Promise<Iterable<Row>> {
  const json = join(folder, `${name}.json`)
  const csv = join(folder, `${name}.csv`)
  const columns = COLUMNS[name]
  if (existsSync(json)) return filled(columns[0], jsonEntries(textOf(await readFile(json))))
  if (existsSync(csv)) return filled(columns[0], named(csvRecords(textOf(await readFile(csv))), columns))
  return []
}

function* filled(first: string, entries: Iterable<unknown>): Generator<Row> {
  for (const entry of entries) {
    const row = isRecord(entry) ? entry : { [first]: entry }
    if (text(row[first]).trim() !== '') yield row
  }
}

const JSON_PART = /"[^"\\]*(?:\\.[^"\\]*)*"|[[\]{},]/gs

/** The entries of a JSON list one after the other; reading a long one at once would hold everything up. */
function* jsonEntries(list: string): Generator<unknown> {
  if (!/^\ufeff?\s*\[/.test(list)) refuse('invalid', 'the file must hold a list')
  let depth = 0
  let start = 0
  for (const { 0: part, index } of list.matchAll(JSON_PART)) {
    if (part === '[' || part === '{') {
      depth += 1
      if (depth === 1) start = index + 1
    } else if (part === ']' || part === '}') {
      depth -= 1
    }
    const isEnd = depth === 0
    if (!isEnd && (depth > 1 || part !== ',')) continue
    const entry = list.slice(start, index)
    if (!isEnd || entry.trim()) yield JSON.parse(entry)
    if (isEnd) return
    start = index + 1
  }
  refuse('invalid', 'the list in the file has no end')
}

/** The first line may name the columns, in any order; without names they stand in the order of the README. */
function* named(records: Iterable<string[]>, columns: readonly string[]): Generator<Row> {
  let names: readonly string[] | undefined
  for (const fields of records) {
    if (!names) {
      const head = fields.map((name) => name.trim().toLowerCase())
      const isHeader = head.includes(columns[0]!)
      names = isHeader ? head : columns
      if (isHeader) continue
    }
    yield Object.fromEntries(fields.map((field, index) => [names![index] ?? '', field]))
  }
}

/** An entry that is there already, or that breaks a rule, doesn't keep the others out. */
function isAdded(add: () => unknown): boolean {
  try {
    add()
    return true
  } catch (error) {
    if (/^(conflict|invalid):/.test((error as Error).message)) return false
    throw error
  }
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
}

/** As milliseconds, no time since 1973 is smaller; as seconds, none for thousands of years is larger. */
const LEAST_MILLISECONDS = 1e11

/**
 * Seconds or milliseconds since 1970, or a date that JavaScript reads. Some browsers count microseconds: nothing is that
 * late.
 */
function time(value: unknown, now: number): number | undefined {
  const number = /^\d+(\.\d+)?$/.test(text(value)) ? Number(value) : undefined
  const milliseconds =
    number === undefined ? Date.parse(text(value)) : number < LEAST_MILLISECONDS ? number * 1000 : number
  return milliseconds <= now + DAY_MS ? milliseconds : undefined
}
