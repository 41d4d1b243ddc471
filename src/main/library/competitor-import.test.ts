/*
 * Runs the import service against a real `StoreHub` in a fresh temporary folder, with export files
 * of two sources written there before each test. The service's callbacks push short names into
 * `events`, so a test can check which announcements were made and in what order. `service()`
 * builds its dependencies anew at each call, yet all services of one test share the same store,
 * folder and event list. Some tests replace single dependencies to reach a refusal, an import that
 * is held up or a folder set by the environment.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CoreModule } from '@ravvel/contract/core-module'
import { beforeEach, describe, expect, test } from 'vitest'
import * as core from '../../../companions/core'
import { computeInsights } from '../../shared/home/insights'
import { StoreHub } from '../store/hub'
import {
  type CompetitorImportDeps,
  createCompetitorImportService,
  defaultCompetitorRoot,
} from './competitor-import'

const mod: CoreModule = core
const everything = {
  includeDictionary: true,
  includeSnippets: true,
  includeNotes: true,
  includeHistory: true,
}

let store: StoreHub
let folder: string
let events: string[]

beforeEach(() => {
  const root = mkdtempSync(join(tmpdir(), 'ravvel-import-'))
  folder = join(root, 'exports')
  store = new StoreHub({ dataDir: join(root, 'data'), mod, workspace: () => null })
  events = []
  // The files are awkward on purpose. The word list has a byte order mark, doubled quotes, a word
  // repeated in another case and a blank line; one snippet has no expansion; one dictionary breaks
  // off in the middle of a string; and the first note holds quotes and brackets that look like the
  // end of an array.
  const files = {
    'wispr_flow/dictionary.csv': '\ufeffWord\r\nRavvel\r\n"Smith, ""Jo"""\r\nravvel\r\n\r\n',
    'wispr_flow/snippets.json': '[{"phrase":"sig","expansion":"Best,\\nAnna"},{"phrase":"empty"}]',
    'wispr_flow/history.csv':
      'text,created_at,duration_ms\n"First, then",2026-03-01T09:30:00Z,1200\nLater,1772400000000,\n',
    'typeless/dictionary.json': '["half',
    'typeless/notes.json': ' ["Only a \\"],[\\" text", {"title":"Plan","text":"More","tags":["a",{}]}]\n',
  }
  for (const [name, content] of Object.entries(files)) {
    // `join` resolves the `..`, which leaves the folder of the file; `recursive` also makes the
    // call succeed when an earlier file has already created it.
    mkdirSync(join(folder, name, '..'), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
})

/**
 * `change` is spread last, so a test can also take a call away by passing `undefined` for it.
 */
function service(change: Partial<CompetitorImportDeps> = {}) {
  return createCompetitorImportService({
    appStore: false,
    isSignedIn: () => true,
    coreDetect: mod.detectCompetitors,
    coreInspectPath: mod.inspectCompetitorPath,
    coreImport: (choice) => store.importCompetitor(choice),
    openFolderDialog: async () => folder,
    onLibraryChanged: () => events.push('library'),
    onNotesChanged: () => events.push('notes'),
    onHistoryChanged: () => events.push('history'),
    onSyncedWrite: () => events.push('sync'),
    env: {},
    // Log lines land among the announcements, so an exact comparison of `events` also proves that
    // nothing was logged.
    log: (line) => events.push(line),
    ...change,
  })
}

test('a picked folder is shown, then imported, and a second import adds nothing', async () => {
  const picked = await service().pickFolder()
  expect(picked).toMatchObject({
    ok: true,
    path: folder,
    sources: [
      { source: 'wispr_flow', dictionaryCount: 3, snippetsCount: 2, notesCount: 0, historyCount: 2 },
      { source: 'typeless', dictionaryCount: 0, snippetsCount: 0, notesCount: 2, historyCount: 0 },
    ],
  })
  const request = { source: 'wispr_flow', customDir: folder, ...everything }
  // Fewer than were shown above: of 3 words, `ravvel` counts as `Ravvel` and 2 are added; of 2
  // snippets, the one without an expansion is left out.
  const counts = { wordsImported: 2, snippetsImported: 1, notesImported: 0, historyImported: 2 }
  expect(await service().run(request)).toEqual({ ok: true, source: 'wispr_flow', ...counts })
  expect(events).toEqual(['library', 'history', 'sync'])
  expect(await store.words()).toEqual(['Ravvel', 'Smith, "Jo"'])
  // Newest first, although the file has them the other way round: 1772400000000 is 21:20 UTC on
  // the same day as the entry of 09:30. Both ways of writing a time end up as milliseconds.
  expect(await store.list()).toMatchObject([
    { formatted: 'Later', createdAt: 1_772_400_000_000, deviceId: 'imported:wispr_flow' },
    { formatted: 'First, then', durationMs: 1200, createdAt: Date.parse('2026-03-01T09:30:00Z') },
  ])
  // No application is known of them, as of those from a phone.
  const saved = { totalMs: 0, sinceMs: null, last7DaysMs: 0, streakDays: 0, days: [] }
  const sums = store.sumDictations({ limit: 9 })!
  expect(computeInsights({ now: 0, saved, sums, dictionaryCount: 0, hasPhone: true })).toMatchObject({
    dictationCount: 2,
    mobileSharePct: 0,
  })
  expect(await service().run(request)).toMatchObject({
    wordsImported: 0,
    snippetsImported: 0,
    historyImported: 0,
  })
})

test('lists in the encoding of Windows keep their letters, and a time that can’t be is none', async () => {
  // In latin1 the ü is the single byte 0xFC, which is not valid UTF-8, so the list comes out right
  // only if another encoding is tried.
  writeFileSync(join(folder, 'typeless/dictionary.json'), Buffer.from('["Müller"]', 'latin1'))
  // The first time is beyond what a `Date` can hold, the second lies before 1970, and the third is
  // in seconds, so 1772400000.5 must become 1772400000500. A bad time must not cost the text: all
  // three are imported.
  writeFileSync(
    join(folder, 'typeless/history.json'),
    '[{"text":"Now","created_at":13350000000000000},{"text":"Then","created_at":-1},{"text":"In seconds","created_at":1772400000.5}]',
  )
  const before = Date.now()
  expect(await service().run({ source: 'typeless', customDir: folder, ...everything })).toMatchObject({
    wordsImported: 1,
    historyImported: 3,
  })
  expect(await store.words()).toEqual(['Müller'])
  expect((await store.list()).find(({ raw }) => raw === 'In seconds')?.createdAt).toBe(1_772_400_000_500)
  // An entry without a usable time counts as said at the moment of the import, hence the clock
  // reading taken before it.
  expect((await store.list())[0]!.createdAt).toBeGreaterThanOrEqual(before)
})

test('an import ends with its person, shows what has come, and can be repeated', async () => {
  // Enough entries that the import is still under way when the person signs out 20 ms later. Each
  // has its own text and time, so none is taken for a repetition of another.
  const history = Array.from({ length: 1000 }, (_, n) => ({ text: `Text ${n}`, created_at: 1000 + n }))
  writeFileSync(join(folder, 'typeless/history.json'), JSON.stringify(history))
  const request = { source: 'typeless', customDir: folder, includeHistory: true }
  store.signIn('anna')
  const running = service().run(request)
  await new Promise((resolve) => setTimeout(resolve, 20))
  store.signOut()
  expect(await running).toEqual({ ok: false, message: 'That file could not be read.' })
  // The log line comes first because `take` logs in its `catch` and announces in its `finally`.
  // The announcement shows that part of the history had already been stored.
  expect(events).toEqual([expect.stringContaining('ended'), 'history'])
  expect(await store.list()).toEqual([])

  store.signIn('anna')
  // The limit is above 1000, so the list can't cut the count short. If 300 had arrived before the
  // sign-out, the repeated import would have to add exactly 700.
  const before = (await store.list(2000)).length
  expect(before).toBeGreaterThan(0)
  expect(before).toBeLessThan(1000)
  expect(await service().run(request)).toMatchObject({ ok: true, historyImported: 1000 - before })
})

test('a page that comes back finds the import that runs, and waits for it instead of beginning another', async () => {
  let goOn = () => {}
  const waiting = new Promise<void>((resolve) => {
    goOn = resolve
  })
  const begun: string[] = []
  const one = service({
    env: { RAVVEL_COMPETITOR_DIR: folder },
    // Holds the import at its start until `goOn` is called, so that the test can look at the
    // service while it runs; `begun` counts the real starts.
    async *coreImport(choice) {
      begun.push(choice.source)
      await waiting
      yield* store.importCompetitor(choice)
    },
  })
  const isImporting = async () => (await one.detect()).sources.map((it) => it.isImporting)
  const first = one.run({ source: 'wispr_flow', ...everything })
  expect(await isImporting()).toEqual([true, false])
  // This request asks for no kind of data at all, yet gets the counts of the first one: whoever
  // joins gets the running import, not a choice of their own.
  const joined = one.run({ source: 'wispr_flow' })
  goOn()
  expect(await joined).toEqual(await first)
  expect(await joined).toMatchObject({ historyImported: 2 })
  expect(begun).toEqual(['wispr_flow'])
  expect(await isImporting()).toEqual([false, false])
})

test('History alone isn’t sent to other devices at once', async () => {
  await service().run({ source: 'wispr_flow', customDir: ' ', includeHistory: true })
  // A blank `customDir` counts as none, and no folder is set here, so the core gets no folder and
  // fails. `splice(0)` also empties the list for the second half of the test.
  expect(events.splice(0)).toEqual([
    expect.stringMatching(/^competitor import \(wispr_flow\) failed: not found/),
  ])
  // The set folder has spaces around it, which must be trimmed before the core sees it.
  await service({ env: { RAVVEL_COMPETITOR_DIR: ` ${folder} ` } }).run({
    source: 'wispr_flow',
    includeHistory: true,
  })
  expect(events).toEqual(['history'])
})

describe('what can be imported', () => {
  const nothing = { coreDetect: undefined, coreInspectPath: undefined, coreImport: undefined }
  test.each([
    ['without the core’s calls', nothing, { sources: [], needsFolderPick: false, available: false }],
    ['in the App Store edition', { appStore: true }, { sources: [], needsFolderPick: true, available: true }],
    ['in the usual places', {}, { sources: [], needsFolderPick: false, available: true }],
  ])('%s', async (_, deps, answer) => expect(await service(deps).detect()).toEqual(answer))

  test('in the folder that is set, also in the App Store edition', async () => {
    const { sources } = await service({ appStore: true, env: { RAVVEL_COMPETITOR_DIR: folder } }).detect()
    expect(sources.map(({ source }) => source)).toEqual(['wispr_flow', 'typeless'])
  })

  test('refusals are tested in order', async () => {
    // Each request has more than one thing wrong, and the answer shows which check comes first:
    // sign-in, then the core's call, then the request itself. The `null` would be invalid too, but
    // is never reached.
    expect([
      await service({ ...nothing, isSignedIn: () => false }).run(null),
      await service(nothing).run(null),
      await service().run({ source: 'another' }),
    ]).toEqual([
      { ok: false, message: 'Sign in first.' },
      { ok: false, message: 'Dictionary needs the local core store, which is off.' },
      { ok: false, message: 'That can’t be saved. Check it and try again.' },
    ])
  })
})

test('the folder picker opens where applications keep their data', () => {
  // An empty `APPDATA` counts as unset and falls through to `USERPROFILE`. `join` follows the
  // system that runs the test, not the platform in the argument, hence the forward slashes in the
  // Windows path.
  expect([
    defaultCompetitorRoot('darwin', {}, '/h'),
    defaultCompetitorRoot('win32', { APPDATA: '', USERPROFILE: '/u' }, '/h'),
    defaultCompetitorRoot('linux', { XDG_CONFIG_HOME: '/x' }, '/h'),
    defaultCompetitorRoot('linux', {}, '/h'),
  ]).toEqual(['/h/Library/Application Support', '/u/AppData/Roaming', '/x', '/h/.config'])
})
