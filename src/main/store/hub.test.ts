/*
 * Exercises StoreHub on real files: which database or plain file it uses, whose rows are visible,
 * and what happens on sign-in, sign-out, restart and damage. Each test gets its own data folder,
 * and opening a second hub on that folder plays a restart or an update. Rows return from the plain
 * file in the background, which is why several tests wait for them instead of reading at once.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CoreModule } from '@ravvel/contract/core-module'
import { Database } from '@ravvel/database/sqlite'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import * as core from '../../../companions/core'
import { coreMessage } from './core'
import { StoreHub, type StoreHubOptions } from './hub'

const mod: CoreModule = core
const ANNA = '0a1b2c3d-0000-4000-8000-00000000000a'
const SERVICE = { baseUrl: '', accessToken: '', live: false }
const BEN = '0a1b2c3d-0000-4000-8000-00000000000b'

let dataDir: string
let writes: number
let lines: string[]

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-store-'))
  writes = 0
  lines = []
})

/**
 * Options come last and replace the defaults; `mod: null` plays an application without its core
 * module.
 */
function openHub(options: Partial<StoreHubOptions> = {}): StoreHub {
  return new StoreHub({
    dataDir,
    mod,
    workspace: () => null,
    onWrite: () => {
      writes += 1
    },
    log: (line) => lines.push(line),
    ...options,
  })
}

/**
 * Without `createdAt` the dictation counts as spoken now.
 */
const said = (formatted: string, createdAt?: number) => ({
  formatted,
  raw: formatted,
  durationMs: 1000,
  createdAt,
})
const texts = async (hub: StoreHub) => (await hub.list()).map(({ formatted }) => formatted)

// Both kinds of store have to pass the same steps, so that callers needn't know which one is open.
describe.each(['core', 'jsonl'] as const)('History in the %s store', (prefer) => {
  test('keeps, pages, searches and deletes dictations, also after a restart', async () => {
    let hub = openHub({ prefer })
    expect(hub.kind).toBe(prefer)
    // Three dictations share the time 1000 and two share 2000. A page of four therefore ends
    // between equal times, where a cursor made of the time alone would skip or repeat rows.
    for (let n = 1; n <= 5; n++) await hub.add(said(`Text ${n}`, n < 4 ? 1000 : 2000))
    await hub.add({ ...said('In a mail', 500), appName: 'Mail' })
    const first = await hub.page({ limit: 4 })
    const rest = await hub.page({ limit: 4, cursor: first.nextCursor! })
    expect(rest.nextCursor).toBeNull()
    const all = [...first.items, ...rest.items]
    // Six different ids over both pages: nothing came twice and nothing was lost.
    expect(new Set(all.map(({ id }) => id)).size).toBe(6)
    expect(all.map(({ createdAt }) => createdAt)).toEqual([2000, 2000, 1000, 1000, 1000, 500])
    // The search ignores case and the spaces around the query.
    expect((await hub.page({ query: ' MAIL ' })).items).toMatchObject([
      { formatted: 'In a mail', appName: 'Mail' },
    ])
    // A blank query is no search, and a limit of 0 is raised to 1.
    expect((await hub.page({ query: '  ', limit: 0 })).items).toHaveLength(1)

    await hub.delete(all[0]!.id)
    await hub.setSetting('home_time_range', '"week"')
    hub.close()
    hub = openHub({ prefer })
    expect(await hub.get(all[0]!.id)).toBeNull()
    expect(await hub.list()).toEqual(all.slice(1))
    expect(await hub.getSetting('home_time_range')).toBe('"week"')
    // Six were added and one was deleted before the restart.
    expect(await hub.deleteAllHistory()).toBe(5)
    expect(await hub.list()).toEqual([])
  })
})

test('a dictation’s length and style are made to fit', async () => {
  const item = await openHub().add({ ...said('x'), durationMs: -3.6, styleKind: 'poem' })
  expect(item).toMatchObject({ durationMs: 0 })
  expect(item.styleKind).toBeUndefined()
  expect(writes).toBe(1)
})

test('the recording goes with its dictation, if it lies among the recordings', async () => {
  const deleted: string[] = []
  const hub = openHub({
    recordingsDir: '/data/recordings',
    deleteRecording: async (path) => void deleted.push(path),
  })
  // Only the first path lies in the folder. The second leaves it through "..", and the third
  // merely begins with the same letters, so comparing prefixes wouldn't do.
  for (const audioPath of [
    '/data/recordings/a.wav',
    '/data/recordings/../secret.wav',
    '/data/recordings-2/b.wav',
  ]) {
    await hub.add({ ...said('x'), audioPath })
  }
  await hub.deleteAllHistory()
  expect(deleted).toEqual(['/data/recordings/a.wav'])

  const { handle } = hub.signIn(ANNA)!
  // Stands in for the core's list of recordings whose dictations were deleted elsewhere.
  handle.takeLeftRecordings = () => ['/data/recordings/deleted-elsewhere.wav']
  await hub.deleteLeftRecordings()
  expect(deleted).toContain('/data/recordings/deleted-elsewhere.wav')
  // Also what a first sync has yet to bring.
  const coming = vi.spyOn(handle, 'deleteComingDictations')
  await hub.deleteAllHistory()
  expect(coming).toHaveBeenCalledOnce()
})

test('only what is old enough goes, and nothing of the person who signs in meanwhile', async () => {
  const hub = openHub()
  for (let n = 0; n < 30; n++) await hub.add(said(`${n}`, n))
  // The times run from 0 to 29 and the limit itself is kept, so 0 to 24 go and 25 to 29 stay,
  // newest first.
  expect(await hub.deleteOldHistory(25)).toBe(25)
  expect(await texts(hub)).toEqual(['29', '28', '27', '26', '25'])

  for (let n = 0; n < 300; n++) await hub.add(said(`${n}`))
  // Deliberately not awaited: the deletion of 305 dictations is still under way when the persons
  // change.
  const deleting = hub.deleteAllHistory()
  hub.signIn(ANNA)
  hub.signOut()
  hub.signIn(BEN)
  await hub.add(said('by Ben'))
  // The job has to end with an error rather than go on in the file of whoever is signed in now.
  await expect(deleting).rejects.toThrow(/^ended/)
  expect(await texts(hub)).toEqual(['by Ben'])
})

test('a long job works where it began, and ends with its person or workspace', async () => {
  let workspace: string | null = null
  const hub = openHub({ workspace: () => workspace })
  // The plain file offers no long jobs.
  expect(openHub({ prefer: 'jsonl' }).longJob()).toBeNull()
  // The changes build on each other: the workspace changes while Anna is signed in, and quitting
  // comes last because it closes the hub.
  const changes: [string, () => void][] = [
    ['sign-in', () => hub.signIn(ANNA)],
    [
      'another workspace',
      () => {
        workspace = 'team'
        // Assigning the variable isn't noticed by itself; this call makes the hub compare.
        hub.followWorkspace()
      },
    ],
    ['sign-out', () => hub.signOut()],
    ['quit', () => hub.close()],
  ]
  for (const [name, change] of changes) {
    const { store, signal } = hub.longJob()!
    store.addWord(name, 'private')
    // The workspace is still the same here, so this mustn't end the job.
    hub.followWorkspace()
    expect(store.listWords()).toContainEqual(expect.objectContaining({ text: name }))
    change()
    expect(signal.aborted, name).toBe(true)
    // The job's store throws the reason of its signal, so late work can't reach a database that
    // now serves someone else.
    expect(() => store.addWord('too late', 'private'), name).toThrow(/^ended/)
  }
})

test('dictations taken while there was no core module are there again with it', async () => {
  const missing = openHub({ mod: null })
  // The time, recording and app name are set so that the return can be checked for losing any of
  // them.
  await missing.add({ ...said('without the core', 7), audioPath: '/r/a.wav', appName: 'Mail' })
  const onHistoryReturned = vi.fn()
  const hub = openHub({ onHistoryReturned })
  // The rows are brought over after the constructor has returned.
  await vi.waitFor(() => expect(onHistoryReturned).toHaveBeenCalledOnce())
  expect(await hub.list()).toMatchObject([
    { formatted: 'without the core', createdAt: 7, audioPath: '/r/a.wav', appName: 'Mail' },
  ])
  hub.close()
  // Once brought over, the rows are gone from the plain file, so another start can't add them
  // twice.
  expect(await openHub({ mod: null }).list()).toEqual([])
})

test('what two people dictate without the core module stays theirs', async () => {
  let person: string | null = ANNA
  // A callback, so one hub can see the person change between two dictations.
  const options = { person: () => person }
  const missing = openHub({ ...options, mod: null })
  await missing.add(said('by Anna'))
  person = BEN
  await missing.add(said('by Ben'))
  expect(await texts(missing)).toEqual(['by Ben'])
  person = null
  await missing.add(said('by nobody'))

  const hub = openHub(options)
  // Signed out, only the dictation that belongs to nobody may return; the other two wait for their
  // persons.
  await vi.waitFor(async () => expect(await texts(hub)).toEqual(['by nobody']))
  hub.signIn(BEN)
  // Ben is the first to sign in, so he takes over the device's file with what nobody owned, and
  // his own row follows.
  await vi.waitFor(async () => expect((await texts(hub)).sort()).toEqual(['by Ben', 'by nobody']))
  hub.signOut()
  hub.signIn(ANNA)
  // Anna signs in second and gets a file of her own, without anything of Ben's.
  await vi.waitFor(async () => expect(await texts(hub)).toEqual(['by Anna']))
})

describe('two persons on one computer', () => {
  test('keep their rows apart, and what was made signed out joins who returns', async () => {
    let hub = openHub()
    await hub.add(said('before any account'))
    // The map of files is written only when the first account needs it.
    expect(existsSync(join(dataDir, 'stores.json'))).toBe(false)

    expect(hub.signIn(ANNA)).toMatchObject({ returning: false })
    // The first person to sign in takes over the file that was used before any account.
    expect(await texts(hub)).toEqual(['before any account'])
    await hub.add(said('by Anna'))
    hub.signOut()
    // After the sign-out the device has a new, empty file.
    expect(await hub.list()).toEqual([])

    hub.signIn(BEN)
    await hub.add(said('by Ben'))
    hub.addWord('Kubernetes', 'private')
    hub.signOut()
    await hub.add(said('signed out'))
    hub.addWord('kubernetes', 'private')
    hub.addWord('Ravvel', 'private')
    hub.setStyle('email', 'formal')
    hub.close()

    hub = openHub()
    expect(await texts(hub)).toEqual(['signed out'])
    expect(hub.signIn(BEN)).toMatchObject({ returning: true })
    writes = 0
    // One dictation, two words and one style. The word "kubernetes" counts although Ben has it in
    // another spelling.
    expect(await hub.adoptDeviceRows()).toBe(4)
    // However many rows move, the hub reports one write.
    expect(writes).toBe(1)
    expect(await hub.adoptDeviceRows()).toBe(0)
    expect(new Set(await texts(hub))).toEqual(new Set(['by Ben', 'signed out']))
    // Ben's earlier spelling remains the only one.
    expect(await hub.words()).toEqual(['Kubernetes', 'Ravvel'])
    expect(hub.listStyles()).toMatchObject([{ kind: 'email', tone: 'formal' }])

    hub.signOut()
    // Adopted rows leave the device's file, so the next person finds nothing of them.
    expect([await hub.list(), hub.listWords(), hub.listStyles()]).toEqual([[], [], []])
    hub.signIn(ANNA)
    expect(new Set(await texts(hub))).toEqual(new Set(['before any account', 'by Anna']))
  })

  test('localIdentity is the device file’s, whoever is signed in', () => {
    const hub = openHub()
    const first = hub.localIdentity()
    hub.signIn(ANNA)
    const next = hub.localIdentity()
    // Anna took the first file with her, so the device's identity is now that of the new file.
    expect(next).not.toEqual(first)
    hub.signOut()
    expect(hub.localIdentity()).toEqual(next)
  })
})

// Every write to /dev/full fails for lack of space, but not every platform has it.
test.runIf(existsSync('/dev/full'))(
  'a sign-in that a full disk refuses leaves the device’s file its own',
  () => {
    const hub = openHub()
    // The link sits at the map's temporary name, so writing the map is what fails.
    symlinkSync('/dev/full', join(dataDir, 'stores.json.tmp'))
    expect(() => hub.signIn(ANNA)).toThrow(/ENOSPC/)
    // The person counts as signed in only once the map is stored.
    expect(hub.personId).toBeNull()
  },
)

describe('damaged files', () => {
  test('a damaged device database gives way to the plain file until the next start or sign-in', async () => {
    // Text in place of a database, so that opening it fails as damaged.
    writeFileSync(join(dataDir, 'ravvel.db'), 'no database '.repeat(500))
    const hub = openHub()
    expect(hub.kind).toBe('jsonl')
    expect(lines[0]).toMatch(/^the core store did not open \(damaged: .*\); using history.jsonl$/)
    await hub.add(said('kept'))
    const next = openHub()
    expect(next.kind).toBe('core')
    await vi.waitFor(async () => expect(await texts(next)).toEqual(['kept']))
    // The first hub still writes to the plain file, although a newer one already uses the core.
    await hub.add(said('kept, too'))
    // A sign-in opens a database again, so this hub leaves the plain file without a restart.
    expect(hub.signIn(ANNA)).not.toBeNull()
    await vi.waitFor(async () => expect(await texts(hub)).toContain('kept, too'))
    expect(readdirSync(dataDir)).toContain('ravvel.db')
  })

  // The first damage makes the map unreadable as JSON; the second leaves it readable, but with a
  // number where a file name belongs.
  test.each([
    ['is cut off', (map: string) => map.slice(0, 60)],
    ['holds a number', (map: string) => map.replace(/"ravvel.db"/, '7')],
  ])('a stores map that %s is made anew from the databases', async (_, damaged) => {
    let hub = openHub()
    for (const personId of [ANNA, BEN]) {
      const { handle } = hub.signIn(personId)!
      // Creates a sync client for the person on each database, since the databases are all that a
      // new map can be made from.
      core.SyncClient.create(handle, { ...SERVICE, personId, workspaceId: personId })
      await hub.add(said(`by ${personId}`))
      hub.signOut()
    }
    await hub.add(said('signed out'))
    hub.close()
    const path = join(dataDir, 'stores.json')
    writeFileSync(path, damaged(readFileSync(path, 'utf8')))

    hub = openHub()
    expect(await texts(hub)).toEqual(['signed out'])
    // In the opposite order to the first sign-ins, so that handing out files by order would fail.
    for (const personId of [BEN, ANNA]) {
      expect(hub.signIn(personId)).toMatchObject({ returning: true })
      expect(await texts(hub)).toEqual([`by ${personId}`])
    }
  })

  test('an unreadable stores map counts as a first start when there is nothing else', () => {
    // There is no database beside the broken map, so nothing can be recovered from elsewhere.
    writeFileSync(join(dataDir, 'stores.json'), '{"device":"x.db"')
    openHub().signIn(ANNA)
    const map = JSON.parse(readFileSync(join(dataDir, 'stores.json'), 'utf8'))
    // As at any first sign-in, the person gets ravvel.db and the device a new file.
    expect(map).toMatchObject({
      device: expect.stringMatching(/^device-.*\.db$/),
      people: { [ANNA]: 'ravvel.db' },
    })
  })
})

test('a file that a newer version has written waits for the update, and the person is told', async () => {
  const first = openHub()
  await first.add(said('with the new version'))
  first.close()
  const path = join(dataDir, 'ravvel.db')
  const setVersion = (version: number) => {
    const db = new Database(path)
    db.script(`PRAGMA user_version = ${version}`)
    db.close()
  }
  // SQLite keeps user_version as a big-endian 32-bit number at byte 60 of the file. The hub is
  // closed by now, so the file can be read directly.
  const presentVersion = readFileSync(path).readUInt32BE(60)
  setVersion(1000)
  const before = readFileSync(path)

  const onClosedFile = vi.fn()
  const hub = openHub({ onClosedFile })
  await hub.add(said('with the old one'))
  // Signing in needs the same file and fails for the same reason.
  expect(() => hub.signIn(ANNA)).toThrow(/^newer/)
  // The person is told once, although the file was refused twice.
  expect([hub.kind, await texts(hub), onClosedFile.mock.calls]).toEqual([
    'jsonl',
    ['with the old one'],
    [['newer']],
  ])
  // The older application mustn't change a single byte of the newer file.
  expect(readFileSync(path).equals(before)).toBe(true)

  setVersion(presentVersion)
  const next = openHub()
  // With the version put back, both dictations are there: one from the database, one from the
  // plain file.
  await vi.waitFor(async () =>
    expect(await texts(next)).toEqual(['with the old one', 'with the new version']),
  )
})

test('on a full disk, where an older file can’t be taken over, the person is told', () => {
  const open = () => {
    throw new Error('the disk is full, nothing was saved')
  }
  const onClosedFile = vi.fn()
  // Only the opening is replaced; the rest of the core module stays real.
  expect(openHub({ onClosedFile, mod: { ...core, Store: { open } } }).kind).toBe('jsonl')
  expect(onClosedFile.mock.calls).toEqual([['diskFull']])
})

test('refusals of the core become sentences', () => {
  const hub = openHub()
  // Gives undefined when nothing is thrown, which then fails the comparison below.
  const refusal = (work: () => unknown) => {
    try {
      work()
    } catch (error) {
      return coreMessage(error)
    }
  }
  hub.addWord('Ravvel', 'private')
  const { id } = hub.addSnippet('sig', 'Best, Mira', 'private')
  // Removed here so that the edit below meets a snippet that no longer exists.
  hub.removeSnippet(id)
  // Each input misses its rule narrowly: another case of the same word, 101 characters where 100
  // fit, 10,001 where 10,000 fit. The cast lets an unknown style kind past the compiler, and the
  // empty error tests the general sentence.
  expect([
    refusal(() => hub.addWord('ravvel', 'private')),
    refusal(() => hub.addWord('x'.repeat(101), 'private')),
    refusal(() => hub.addSnippet('a', 'x'.repeat(10_001), 'private')),
    refusal(() => hub.editSnippet(id, 'sig', 'Yours', 'private')),
    refusal(() => hub.setStyle('poem' as 'email', 'formal')),
    coreMessage(new Error('')),
  ]).toEqual([
    'That is already in the list.',
    'Keep it under 100 characters.',
    'Keep the text under 10,000 characters.',
    'That was removed on another device.',
    'That can’t be saved. Check it and try again.',
    'That couldn’t be saved. Try again.',
  ])
})
