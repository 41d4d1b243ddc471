/*
 * Tests syncing from end to end, with database files in temporary folders and a fake service that
 * the clients reach by its base URL. `computer` opens a file and a client for an account and notes
 * both in `open`, so that they are stopped and closed before the service is. Many tests write on
 * one computer, sync it, sync another and compare what both list, so the order of the `syncNow`
 * calls decides who has heard of what. Others steer the service through fields such as
 * `rejection`, `refusal` and `reset`, or change `service.rows` directly.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Database } from '@ravvel/database/sqlite'
import { outgoing } from '@ravvel/database/wire'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Handle, Store, SyncClient } from './index'
import { type FakeService, startFakeService } from './testing/service'

const ANNA = {
  personId: '0a1b2c3d-0000-4000-8000-00000000000a',
  workspaceId: '0a1b2c3d-0000-4000-8000-0000000000a1',
}
const TEAM = '0a1b2c3d-0000-4000-8000-0000000000ee'

let service: FakeService
let open: { handle: Handle; client: ReturnType<typeof SyncClient.create> }[]

beforeEach(async () => {
  service = await startFakeService()
  service.workspaces.add(ANNA.workspaceId)
  open = []
})

afterEach(() => {
  for (const { handle, client } of open) {
    client.stop()
    handle.close()
  }
  service.close()
})

/**
 * The default handle is made anew at each call, so two calls without one give two computers with a
 * file each. With `live: false` no line for notices is opened, and a client that isn't started
 * syncs only when a test calls `syncNow`.
 */
function computer(
  account = ANNA,
  handle = Store.open(join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db')),
) {
  const client = SyncClient.create(handle, {
    baseUrl: service.baseUrl,
    accessToken: 'token',
    live: false,
    ...account,
  })
  open.push({ handle, client })
  // The scope is read after the client exists, because its constructor claims the file for the
  // account.
  return { handle, client, scope: handle.localScope() }
}

const dictate = (handle: Handle, text: string, createdAt?: number) =>
  handle.addDictation(handle.localScope(), { rawText: text, formattedText: text, durationMs: 500, createdAt })
const history = (handle: Handle) =>
  handle.listDictations(handle.localScope(), { limit: 1000 }).items.map(({ formattedText }) => formattedText)

test('two computers of one person share everything that they keep', async () => {
  const path = join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db')
  const before = Store.open(path)
  // Written before the file has an account; it must still reach the other computer after sign-in.
  dictate(before, 'Before sign-in')
  const mac = computer(ANNA, before)
  const pc = computer()
  expect(mac.scope).toEqual({ ownerId: ANNA.personId, workspaceId: ANNA.workspaceId })

  mac.handle.addWord(mac.scope, 'Ravvel', 'private')
  mac.handle.addSnippet(mac.scope, 'sig', 'Best,\nAnna', 'private')
  mac.handle.setStyle(mac.scope, 'email', 'formal', '{"capitals":"on"}')
  mac.handle.setSetting(ANNA.personId, 'keep_history', '"year"', false)
  // The last argument ties this row to the device. `listSettings` filters by owner and not by
  // device, so the row is compared on both computers.
  mac.handle.setSetting(ANNA.personId, 'device_profile', '{"kind":"mac"}', true)
  const folder = mac.handle.addFolder(mac.scope, 'Work', 'private')
  const note = mac.handle.addNote(mac.scope, {
    kind: 'meeting',
    title: 'Plan',
    bodyText: 'b',
    transcript: '{}',
  })
  mac.handle.updateNote(String(note.id), { folderId: String(folder.id) })
  const item = mac.handle.addListenItem(mac.scope, 'Essay', 'one two', 'https://example.com/')
  await mac.client.syncNow()
  expect(mac.client.status()).toMatchObject({ pending: 0, state: 'idle', lastSyncedAt: expect.any(Number) })
  await pc.client.syncNow()

  // Gathers what a computer shows in each area, so that one comparison covers them together.
  const shown = ({ handle, scope }: typeof mac) => ({
    history: handle.listDictations(scope, { limit: 9 }).items,
    words: handle.listWords(scope, { limit: 9 }).items,
    snippets: handle.snippetsForDictation(scope),
    styles: handle.listStyles(scope),
    settings: handle.listSettings(ANNA.personId),
    folders: handle.listFolders(scope, { limit: 9 }).items,
    notes: handle.listNotes(scope, { limit: 9 }).items,
    listen: handle.listListenItems(scope, 'up_next', { limit: 9 }).items,
    timeSaved: handle.timeSaved(scope, { nowMs: Date.now(), utcOffsetMinutes: 0, gridDays: 3 }),
  })
  expect(shown(pc)).toEqual(shown(mac))
  expect(history(pc.handle)).toEqual(['Before sign-in'])

  // Now the other way round: the second computer changes and deletes, and the first one has to
  // follow.
  pc.handle.setListenPosition(String(item.id), 4, false)
  pc.handle.deleteDictation(String(pc.handle.listDictations(pc.scope, { limit: 1 }).items[0]!.id))
  await pc.client.syncNow()
  // Read before the next sync, so that the growth of `changes` can be seen after it.
  const { changes, serviceTime } = mac.client.status()
  expect(Math.abs(serviceTime! - Date.now())).toBeLessThan(5000)
  await mac.client.syncNow()
  expect(mac.client.status().changes).toBeGreaterThan(changes)
  expect(shown(mac)).toEqual(shown(pc))
  expect(mac.handle.getListenItem(String(item.id))).toMatchObject({ positionChars: 4 })
  // A deletion must also take the text away from the service, not just mark the row.
  expect(JSON.stringify(service.rows)).not.toContain('Before sign-in')
})

test('the same thing written on two computers is there once', async () => {
  const [a, b] = [computer(), computer()]
  for (const { handle, scope } of [a, b]) {
    handle.addWord(scope, 'Ravvel', 'private')
    // Both scopes hold the same ids, but they are separate objects, so comparing by identity tells
    // the two computers apart.
    handle.addSnippet(scope, 'sig', `Best ${scope === a.scope ? 'A' : 'B'}`, 'private')
    handle.setStyle(scope, 'email', scope === a.scope ? 'casual' : 'formal', '')
    handle.setSetting(ANNA.personId, 'k', scope === a.scope ? 'a' : 'b', false)
  }
  // Two rounds are needed: when `a` syncs first, the service has nothing from `b` yet. The second
  // round brings those rows to `a`, and to `b` whatever `a` sent upon them.
  for (const { client } of [a, b, a, b]) await client.syncNow()
  for (const { handle, scope } of [a, b]) {
    expect(handle.listWords(scope, { limit: 9 }).items).toHaveLength(1)
    // Equal words become one, but snippets with different expansions both stay. For the style and
    // the setting, the value of `b`, which was written last, counts.
    expect(handle.listSnippets(scope, { limit: 9 }).items).toHaveLength(2)
    expect(handle.listStyles(scope)).toMatchObject([{ tone: 'formal' }])
    expect(handle.listSettings(ANNA.personId)).toMatchObject([{ value: 'b' }])
  }
})

test('at a sign-in on a new computer, the account’s own choices stay', async () => {
  const first = computer()
  first.handle.setStyle(first.scope, 'email', 'formal', '')
  await first.client.syncNow()
  const handle = Store.open(join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db'))
  // Later than the account's own "formal", but written before sign-in, so being the last edit must
  // not help it. The style for docs has no rival in the account and is kept.
  handle.setStyle(handle.localScope(), 'email', 'casual', '')
  handle.setStyle(handle.localScope(), 'docs', 'casual', '')
  const next = computer(ANNA, handle)
  // `next` sends its docs style first, `first` then fetches it, and the last sync lets `next` take
  // in anything that `first` sent.
  for (const { client } of [next, first, next]) await client.syncNow()
  for (const { handle, scope } of [first, next]) {
    expect(handle.listStyles(scope)).toMatchObject([
      { kind: 'docs', tone: 'casual' },
      { kind: 'email', tone: 'formal' },
    ])
  }
})

test('a first sync brings the newest rows first, then the rest', async () => {
  const a = computer()
  // More than two pulls of 200 rows can carry, so a third is needed for the last 50. Rising times
  // give the rows a definite order.
  for (let n = 0; n < 450; n++) dictate(a.handle, `Text ${n}`, 1000 + n)
  await a.client.syncNow()
  const b = computer()
  await b.client.syncNow()
  expect(history(b.handle)).toEqual(history(a.handle))
  // The first computer has finished syncing by then, so the last three pulls belong to the new
  // one. The first of them carries no `backfill`; the two that fetch older rows do.
  const pulls = service.requests.filter(({ path }) => path === '/v1/sync/pull').slice(-3)
  expect(pulls.map(({ body }) => 'backfill' in (body as object))).toEqual([false, true, true])
})

test('a file belongs to one account', () => {
  const { handle } = computer()
  // The claim in the client's constructor throws, so `computer` never gets to note this client in
  // `open`.
  expect(() => computer({ ...ANNA, personId: '0a1b2c3d-0000-4000-8000-00000000000b' }, handle)).toThrow(
    /^conflict/,
  )
  // The same account may claim the file again, and the refused attempt hasn't changed its owner.
  expect(computer(ANNA, handle).scope.ownerId).toBe(ANNA.personId)
})

test('leaving a workspace takes its rows away, but not what waited to be sent', async () => {
  service.workspaces.add(TEAM)
  const { handle, client, scope } = computer()
  const team = { ...scope, workspaceId: TEAM }
  handle.addWord(team, 'Sent', 'private')
  const folder = handle.addFolder(team, 'Sales', 'shared')
  await client.syncNow()
  // Written after the sync, so the service has never seen it. Were it dropped together with the
  // workspace, it would be lost.
  handle.addWord(team, 'Unsent', 'shared')
  const note = {
    kind: 'voice',
    title: 'Call',
    bodyText: '',
    transcript: '',
    folderId: String(folder.id),
  } as const
  handle.addNote(team, note)
  service.workspaces.delete(TEAM)
  // Refuses a row for as long as this computer lists it under the team. Once the row has moved to
  // the person's own workspace, the same id is no longer found there and is accepted.
  service.rejection = (id) =>
    [handle.listWords, handle.listNotes].some((list) =>
      list(team, { limit: 9 }).items.some((row) => row.id === id),
    )
      ? { reason: 'not_member', current: null }
      : undefined
  await client.syncNow()
  await client.syncNow()
  expect(handle.listWords(team, { limit: 9 }).items).toEqual([])
  // It had been shared with the team; after the move it is private, so leaving doesn't show it to
  // others in the new place.
  expect(handle.listWords(scope, { limit: 9 }).items).toMatchObject([
    { text: 'Unsent', visibility: 'private' },
  ])
  // The folder belonged to the team's workspace, so the note must not go on pointing to it.
  expect(handle.listNotes(scope, { limit: 9 }).items).toMatchObject([{ title: 'Call', folderId: null }])
})

test('history from another application stays on its computer, also when the workspace is left or read anew', async () => {
  service.workspaces.add(TEAM)
  const { handle, client, scope } = computer()
  const customDir = join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'typeless')
  mkdirSync(customDir)
  writeFileSync(join(customDir, 'history.json'), '["Said elsewhere", "Deleted here"]')
  const request = { source: 'typeless' as const, customDir, personId: ANNA.personId, workspaceId: TEAM }
  const choice = {
    includeDictionary: false,
    includeSnippets: false,
    includeNotes: false,
    includeHistory: true,
  }
  // The import advances as its results are read, so the empty loop is what runs it to the end.
  for await (const _ of handle.importCompetitor({ ...request, ...choice }));
  const imported = handle.listDictations({ ...scope, workspaceId: TEAM }, { limit: 9 }).items
  // Deleting an imported row is a change as well, and it must stay on this computer just like the
  // row itself.
  handle.deleteDictation(imported.find(({ rawText }) => rawText === 'Deleted here')!.id)
  dictate(handle, 'Said here')
  await client.syncNow()
  service.reset = true
  await client.syncNow()
  service.workspaces.delete(TEAM)
  await client.syncNow()

  // The import went into the team's workspace, while `history` reads the person's own, so the
  // imported row must have moved there.
  expect(new Set(history(handle))).toEqual(new Set(['Said elsewhere', 'Said here']))
  const now = { nowMs: Date.now(), utcOffsetMinutes: 0, gridDays: 1 }
  expect(handle.homeSummary(scope, now).dictationCount).toBe(2)
  // A deletion that had been sent would show up here as a second entry.
  expect(service.rows.map(({ row }) => row?.raw_text)).toEqual(['Said here'])
})

// Each case gives a script that is run on the old file and the history that the first computer
// should show after syncing.
test.each([
  ['', ['Never sent', 'Sent to the service']],
  // The version after it kept such deletions to itself.
  [
    `UPDATE dictation SET deleted_at = 1, hlc = replace(hlc, '-0000-', '-0001-'), raw_text = '', formatted_text = ''
     WHERE raw_text LIKE 'Sent%'`,
    ['Never sent'],
  ],
])(
  'a file of the version that sent imports: what has left is deleted everywhere, and nothing more leaves',
  async (since, kept) => {
    const path = join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db')
    const old = new Database(path)
    old.script(
      readFileSync(join(import.meta.dirname, '../../packages/database/src/testing/version-7.sql'), 'utf8'),
    )
    // Read before the script runs, because the second case empties the texts, and the service must
    // hold the row as it was sent.
    const sent = old.get("SELECT * FROM dictation WHERE raw_text = 'Sent to the service'")!
    old.script(since)
    old.close()
    const [id, hlc] = [String(sent.id), String(sent.hlc)]
    const place = { workspaceId: ANNA.workspaceId, ownerId: ANNA.personId }
    // Puts the service in the state that the old version left behind: it holds the sent row under
    // the same id and stamp.
    service.rows = [
      { seq: 1, entity: 'dictation', id, hlc, ...place, deleted: false, row: outgoing('dictation', sent) },
    ]
    const mac = computer(ANNA, Store.open(path))
    const pc = computer()
    for (const { client } of [mac, pc]) await client.syncNow()
    // "Never sent" stands first in both lists, and `slice(1)` takes it off: the second computer
    // may get what the service held, but not this one.
    expect([history(mac.handle), history(pc.handle)]).toEqual([kept, kept.slice(1)])
    // Read as latin1, each byte becomes one character, so the search also covers remains in the
    // file that no query would return.
    expect(readFileSync(path, 'latin1')).not.toMatch(/deleted (word|phrase|expansion|folder)/i)

    mac.handle.deleteDictations(mac.handle.listDictations(mac.scope, { limit: 9 }).items.map((it) => it.id))
    for (const { client } of [mac, pc]) await client.syncNow()
    expect(history(pc.handle)).toEqual([])
    // Exactly one row: the deletion of the text that had been sent arrives, emptied, while nothing
    // is sent about the one that never left.
    expect(service.rows).toMatchObject([{ id, deleted: true, row: { raw_text: '', formatted_text: '' } }])
  },
)

test('a dictation that is deleted on one computer leaves no recording on the other', async () => {
  const [a, b] = [computer(), computer()]
  const spoken = { rawText: 'a', formattedText: 'a', durationMs: 1, audioPath: '/r/a.wav' }
  const { id } = a.handle.addDictation(a.scope, spoken)
  for (const { client } of [a, b]) await client.syncNow()
  b.handle.deleteDictation(id)
  // `b` goes first this time, so that its deletion is at the service when `a` asks.
  for (const { client } of [b, a]) await client.syncNow()
  // `a` is asked twice: the first call hands over the path, the second shows that it is handed
  // over once. `b` never had a path to report.
  expect([a, a, b].map(({ handle }) => handle.takeLeftRecordings())).toEqual([['/r/a.wav'], [], []])
})

test('when the service has forgotten deletions, a space is read anew without losing recordings', async () => {
  const { handle, client, scope } = computer()
  const kept = handle.addDictation(scope, {
    rawText: 'a',
    formattedText: 'a',
    durationMs: 1,
    audioPath: '/r/a.wav',
  })
  dictate(handle, 'deleted elsewhere')
  await client.syncNow()
  // The other row vanishes from the service without a deletion to tell of it, so the client can
  // learn of it only by reading the space anew.
  service.rows = service.rows.filter(({ id }) => id === kept.id)
  service.reset = true
  // The service lacks this row as well, but because it still waits to be sent; reading anew must
  // not take it for a deleted one.
  dictate(handle, 'new')
  await client.syncNow()
  expect(new Set(history(handle))).toEqual(new Set(['a', 'new']))
  // The path must outlive the new reading, which shows that the local row wasn't simply replaced
  // by the service's.
  expect(handle.getDictation(String(kept.id)).audioPath).toBe('/r/a.wav')
})

// One case keeps the first 60 percent of the bytes; the other keeps the length but fills bytes
// 200,100 up to 300,000 with 0xff.
test.each([
  ['lost its end', (content: Buffer) => content.subarray(0, content.length * 0.6)],
  ['is overwritten in the middle', (content: Buffer) => content.fill(0xff, 200_100, 300_000)],
])('a database that %s is mended with what it has, and what the service has', async (_, damaged) => {
  const path = join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db')
  const before = computer(ANNA, Store.open(path))
  for (let n = 0; n < 200; n++) dictate(before.handle, `${n} ${'word '.repeat(100)}`)
  await before.client.syncNow()
  // Closed before the file is read and rewritten, so that no open connection works on it
  // meanwhile.
  before.handle.close()
  writeFileSync(path, damaged(readFileSync(path)))

  const after = computer(ANNA, Store.open(path))
  expect(after.scope).toEqual(before.scope)
  // Counted before any sync, so these rows come out of the damaged file itself. The bound is
  // loose, as the damage decides how many survive.
  expect(history(after.handle).length).toBeGreaterThan(30)
  dictate(after.handle, 'new')
  await after.client.syncNow()
  // The 200 first ones and the new one: the service fills the gaps, and no row comes back twice.
  expect(history(after.handle)).toHaveLength(201)
  after.handle.close()
  // Opened once more, to show that the mended state is in the file and not just in memory.
  expect(history(Store.open(path))).toHaveLength(201)
})

test('a clock that runs ahead is set right by the service’s', async () => {
  const { handle, client } = computer()
  // Two hours ahead. Only `Date` is faked, so timers and the connection to the service go on as
  // usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 7_200_000 })
  try {
    const { id } = dictate(handle, 'from the future')
    let refused = 0
    // Refuses the first change it is asked about and accepts from then on, so the client has to
    // send again within the same cycle.
    service.rejection = () => (refused++ === 0 ? { reason: 'clock_ahead' } : undefined)
    await client.syncNow()
    expect(service.rows).toMatchObject([{ id }])
    expect(client.status().pending).toBe(0)
  } finally {
    vi.useRealTimers()
  }
})

test('the last edit counts, also where two clocks run ahead', async () => {
  const [a, b] = [computer(), computer()]
  const now = Date.now()
  vi.useFakeTimers({ toFake: ['Date'], now })
  try {
    const { id } = a.handle.addSnippet(a.scope, 'sig', 'Best', 'private')
    for (const { client } of [a, b]) await client.syncNow()
    // Four minutes ahead, and the service takes this edit as it is, so a stamp from the future is
    // now in force.
    vi.setSystemTime(now + 4 * 60_000)
    a.handle.updateSnippet(id, 'sig', 'Best, Anna', 'private')
    await a.client.syncNow()
    vi.setSystemTime(now + 7_200_000)
    b.handle.updateSnippet(id, 'sig', 'Yours, Anna', 'private')
    let refused = 0
    // The version of `a`, which the refusal hands to `b` as the current one.
    const current = service.rows.find((row) => row.id === id)
    service.rejection = () => (refused++ === 0 ? { reason: 'clock_ahead', current } : undefined)
    // The service's time stays at `now`. Merely set back to it, the edit of `b` would lie four
    // minutes before that of `a` and lose, although it was made last.
    service.time = now
    for (const { client } of [b, a]) await client.syncNow()
    for (const { handle, scope } of [a, b]) {
      expect(handle.listSnippets(scope, { limit: 9 }).items).toMatchObject([{ expansion: 'Yours, Anna' }])
    }
  } finally {
    vi.useRealTimers()
  }
})

test('a change that the service won’t read holds up nothing else', async () => {
  const [a, b] = [computer(), computer()]
  const notes = ['One', 'Far too long', 'Two'].map((title) =>
    a.handle.addNote(a.scope, { kind: 'voice', title, bodyText: '', transcript: '' }),
  )
  dictate(b.handle, 'from elsewhere')
  // Gives `a` something to fetch, which shows that its pull still happens after the trouble with
  // sending.
  await b.client.syncNow()
  service.unreadable = (body) => body.includes('Far too long')
  // `send` halves a batch that can't be read until the culprit is alone: three changes become one
  // and two, and a pair that still fails becomes one and one. The single one is set aside.
  await a.client.syncNow()
  expect(history(a.handle)).toEqual(['from elsewhere'])
  expect(service.rows.map(({ row }) => row?.title).filter(Boolean)).toEqual(['One', 'Two'])
  // The note set aside still counts as pending, but it leaves no error behind.
  expect(a.client.status()).toMatchObject({ state: 'idle', pending: 1 })

  // Editing the note makes it wait to be sent again, now with a title that the service reads.
  a.handle.updateNote(notes[1]!.id, { title: 'Shorter' })
  await a.client.syncNow()
  expect(a.client.status().pending).toBe(0)
})

test('a row that no computer can keep holds up none of the others', async () => {
  const [a, b] = [computer(), computer()]
  for (const title of ['One', 'Odd', 'Two']) {
    a.handle.addNote(a.scope, { kind: 'voice', title, bodyText: '', transcript: '' })
  }
  await a.client.syncNow()
  // Puts an object where the notes hold text, directly in the service's copy, since no computer
  // would send such a row.
  Object.assign(service.rows.find(({ row }) => row?.title === 'Odd')!.row!, { transcript: { lines: [] } })
  await b.client.syncNow()
  expect(b.handle.listNotes(b.scope, { limit: 9 }).items.map(({ title }) => title)).toEqual(['Two', 'One'])
  expect(b.client.status().state).toBe('idle')
})

test('what was deleted in the middle of a first sync doesn’t return, and a stopped one ends', async () => {
  const a = computer()
  // 650 rows need several pulls of 200, which leaves time to step in while the sync is running.
  for (let n = 0; n < 650; n++) dictate(a.handle, `Text ${n}`, 1000 + n)
  await a.client.syncNow()

  const stopped = computer()
  stopped.client.start()
  // Asks every millisecond, to catch the moment when the first rows are there and the rest isn't.
  await vi.waitFor(() => expect(history(stopped.handle)).not.toEqual([]), { interval: 1 })
  stopped.client.stop()
  const { length } = history(stopped.handle)
  expect(length).toBeLessThan(650)

  const b = computer()
  const syncing = b.client.syncNow()
  await vi.waitFor(() => expect(history(b.handle)).not.toEqual([]), { interval: 1 })
  // Both calls are needed: this one covers rows that are still to come, the next one those that
  // have already arrived.
  b.handle.deleteComingDictations(b.scope)
  b.handle.deleteDictations(b.handle.listDictations(b.scope, { limit: 1000 }).items.map(({ id }) => id))
  dictate(b.handle, 'afterwards')
  await syncing
  for (const { client } of [b, a]) await client.syncNow()
  expect([history(b.handle), history(a.handle)]).toEqual([['afterwards'], ['afterwards']])
  // Deleting what was coming must end with that first sync; a dictation made later on the other
  // computer has to arrive.
  dictate(a.handle, 'on the other one')
  for (const { client } of [a, b]) await client.syncNow()
  expect(history(b.handle)).toContain('on the other one')
  // The same count as right after `stop`: the aborted cycle took over no further rows.
  expect(history(stopped.handle)).toHaveLength(length)
})

test('refusals and silence are told as the application reads them', async () => {
  const { handle, client } = computer()
  dictate(handle, 'x')
  const errors: unknown[] = []
  // The limit from the second round is remembered for 600 seconds, so in the third `push` sends
  // nothing and the 500 comes from the pull.
  for (const refusal of [
    { status: 401 },
    { status: 429, reason: 'storage_limit', retryAfter: 600 },
    { status: 500 },
  ]) {
    service.refusal = refusal
    await expect(client.syncNow()).rejects.toThrow()
    errors.push([client.status().state, client.status().error])
  }
  expect(errors).toEqual([
    ['error', 'unauthorized'],
    ['error', 'storage_limit, retry-after=600'],
    ['error', expect.stringContaining('No.')],
  ])
  // Without a service the request itself fails, which counts as offline and not as an error; the
  // dictation goes on waiting.
  service.close()
  await expect(client.syncNow()).rejects.toThrow()
  expect(client.status()).toMatchObject({ state: 'offline', pending: 1 })
})

test('an answer that never comes is waited for a minute, not for ever', async () => {
  const { handle, client } = computer()
  dictate(handle, 'in a tunnel')
  service.silent = true
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    // The expectation is attached before the clock moves, so the rejection finds a handler as soon
    // as it comes.
    const failing = expect(client.syncNow()).rejects.toThrow()
    // Exactly `SILENCE_MS`. The push that times out ends the cycle before the pull, so a single
    // wait is enough.
    await vi.advanceTimersByTimeAsync(60_000)
    await failing
  } finally {
    vi.useRealTimers()
  }
  expect(client.status()).toMatchObject({ state: 'offline', pending: 1 })
  service.silent = false
  await client.syncNow()
  expect(client.status()).toMatchObject({ state: 'idle', pending: 0 })
})

test('an answer that takes minutes is waited for as long as more of it comes', async () => {
  const { handle } = computer()
  /** Each third of an answer needs 40 seconds. */
  const slowly: typeof fetch = async (address, init) => {
    const bytes = new Uint8Array(await (await fetch(address, init)).arrayBuffer())
    const size = Math.ceil(bytes.length / 3)
    // Three pieces and the close each wait 40 seconds, 160 in all. That is far beyond the minute
    // of silence, but no single gap reaches it, because each piece restarts the timer.
    const thirds = [0, size, 2 * size].map((from) => bytes.slice(from, from + size))
    return new Response(
      new ReadableStream({
        // This stream knows nothing of the request's signal by itself. Without passing the abort
        // on, a timeout would not interrupt the reading.
        start: (stream) => init?.signal?.addEventListener('abort', () => stream.error(init.signal?.reason)),
        async pull(stream) {
          await new Promise((resolve) => setTimeout(resolve, 40_000))
          const next = thirds.shift()
          if (next) stream.enqueue(next)
          else stream.close()
        },
      }),
    )
  }
  const config = { ...ANNA, baseUrl: service.baseUrl, accessToken: 't', live: false, fetch: slowly }
  const client = SyncClient.create(handle, config)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    let outcome = ''
    void client.syncNow().then(
      () => (outcome = 'done'),
      (error) => (outcome = String(error)),
    )
    // Moves the clock second by second until the sync settles either way, so a failure shows its
    // message in the comparison below.
    while (!outcome) await vi.advanceTimersByTimeAsync(1000)
    expect(outcome).toBe('done')
  } finally {
    vi.useRealTimers()
  }
})

test('who may send no more today still hears of their other computers', async () => {
  const [full, other] = [computer(), computer()]
  dictate(full.handle, 'too much')
  service.refusal = { status: 429, reason: 'storage_limit', retryAfter: 600 }
  full.client.start()
  await vi.waitFor(() => expect(full.client.status().state).toBe('error'))
  // The service would take changes again, but the client holds to the 600 seconds it was told. It
  // therefore only fetches, and its own dictation stays pending with the error still shown.
  service.refusal = null
  dictate(other.handle, 'from elsewhere')
  await other.client.syncNow()
  await vi.waitFor(() => expect(history(full.handle)).toContain('from elsewhere'))
  expect(full.client.status()).toMatchObject({ pending: 1, error: 'storage_limit, retry-after=600' })
})

test('a change on one computer reaches the other by itself', async () => {
  const a = computer()
  const b = computer()
  // A second client on the file of `b`, this time with the line for notices open. The one from
  // `computer` is never started, so what arrives comes through this one.
  const live = SyncClient.create(b.handle, {
    ...ANNA,
    baseUrl: service.baseUrl,
    accessToken: 't',
    live: true,
  })
  live.start()
  // Started, so that the write below triggers a sync by itself; no test code calls `syncNow` here.
  a.client.start()
  dictate(a.handle, 'heard at once')
  await vi.waitFor(() => expect(history(b.handle)).toEqual(['heard at once']))
  // This client isn't in `open`, so `afterEach` wouldn't stop it.
  live.stop()
})
