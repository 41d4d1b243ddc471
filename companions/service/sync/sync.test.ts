/*
 * Plays whole stories of syncing between real clients, each with a store on disk, and one running
 * service. A test writes through a store's handle, syncs the computers in a chosen order, and then
 * looks at the stores, the raw files or the service's plain answers. The order matters: a computer
 * can only fetch what another has pushed before. Each computer is noted in a shared list, from
 * which it is stopped and closed after the test.
 */
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { PhotoChanged } from '@ravvel/contract/account'
import type { HomeSummaryResponse } from '@ravvel/contract/home'
import type { PullResponse, PushResponse } from '@ravvel/contract/sync'
import { Database } from '@ravvel/database/sqlite'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import { type Handle, Store, SyncClient } from '../../core/index'
import { type Someone, TestService } from '../accounts/testing'

const HOUR = 60 * 60_000

let service: TestService
let open: { handle: Handle; client: ReturnType<typeof SyncClient.create> }[]

beforeEach(async () => {
  service = await TestService.start()
  open = []
})
afterEach(async () => {
  // The client stops before its store closes, and the service goes last, so that no sync is left
  // running against something closed.
  for (const { handle, client } of open) {
    client.stop()
    handle.close()
  }
  await service.close()
})

/**
 * A computer is as good as its session: signing in twice with one address gives two devices of the
 * same person. Nothing is synced until the test asks for it.
 */
function computer({ session }: Someone, live = false) {
  // A folder of its own keeps two computers of one person from sharing a file.
  const path = join(mkdtempSync(join(tmpdir(), 'ravvel-sync-')), 'a.db')
  const handle = Store.open(path)
  const client = SyncClient.create(handle, {
    baseUrl: service.address,
    accessToken: session.accessToken,
    personId: session.person.id,
    workspaceId: session.workspaceId,
    live,
  })
  open.push({ handle, client })
  return { handle, client, path, scope: handle.localScope() }
}

/**
 * Raw and formatted text are the same, so that a test can look for one string. The time can be set
 * where the order of the list has to be certain.
 */
const dictate = (handle: Handle, text: string, createdAt?: number) =>
  handle.addDictation(handle.localScope(), { rawText: text, formattedText: text, durationMs: 500, createdAt })
const history = (handle: Handle) =>
  handle.listDictations(handle.localScope(), { limit: 1000 }).items.map(({ formattedText }) => formattedText)
const words = (handle: Handle, scope = handle.localScope()) =>
  handle.listWords(scope, { limit: 9 }).items.map(({ text }) => text)

test('two computers of one person keep the same rows, and nobody else sees them', async () => {
  const mac = computer(await service.signIn('anna@example.com'))
  const pc = computer(await service.signIn('anna@example.com'))
  const bob = computer(await service.signIn('bob@example.com'))
  for (let n = 0; n < 250; n++) dictate(mac.handle, `Text ${n}`, 1000 + n)
  mac.handle.addWord(mac.scope, 'Ravvel', 'private')
  mac.handle.setSetting(mac.scope.ownerId, 'k', '"v"', false)
  // The first computer must push before the second asks, or the second would find nothing yet.
  for (const { client } of [mac, pc, bob]) await client.syncNow()
  expect(history(pc.handle)).toEqual(history(mac.handle))
  expect(words(pc.handle)).toEqual(['Ravvel'])
  expect(pc.handle.listSettings(pc.scope.ownerId)).toMatchObject([{ key: 'k', value: '"v"' }])

  pc.handle.deleteDictation(String(pc.handle.listDictations(pc.scope, { limit: 1 }).items[0]!.id))
  await pc.client.syncNow()
  await mac.client.syncNow()
  expect(history(mac.handle)).toHaveLength(249)
  // Bob synced after the rows had reached the service, so his empty lists show that they were
  // withheld and not just late.
  expect([history(bob.handle), words(bob.handle)]).toEqual([[], []])
  expect(mac.client.status()).toMatchObject({ state: 'idle', pending: 0 })
})

test('what was deleted can’t be read on any disk, even while everything runs', async () => {
  const { handle, client, path, scope } = computer(await service.signIn('anna@example.com'))
  const other = computer(await service.signIn('anna@example.com'))
  // The odd word makes leftovers easy to find: the search below also catches a scrap of it without
  // the rest of the sentence.
  const rows = Array.from({ length: 40 }, (_, n) => dictate(handle, `Secret ${n} of Zwqx`))
  const snippet = handle.addSnippet(scope, 'my account', 'Secret 41', 'private')
  // The second computer has to hold the texts first, or its file would prove nothing.
  for (const it of [client, other.client]) await it.syncNow()
  expect(history(other.handle)).toHaveLength(40)
  handle.deleteDictations(rows.map(({ id }) => id))
  handle.deleteSnippet(String(snippet.id))
  for (const it of [client, other.client]) await it.syncNow()
  for (const file of [path, service.dataFile, other.path]) {
    // SQLite may still have recent pages in the log beside the file, so both are read. Latin-1
    // turns each byte into one character, which makes a binary file searchable.
    const written = [file, `${file}-wal`].map((it) => readFileSync(it, 'latin1')).join('')
    expect(written.match(/secret \d+|zwq/gi)).toBeNull()
  }
})

test('what an earlier version kept of deleted words is gone when the service starts', async () => {
  const { handle, client, scope } = computer(await service.signIn('anna@example.com'))
  handle.deleteWord(String(handle.addWord(scope, 'Ravvel', 'private').id))
  await client.syncNow()
  const db = new Database(service.dataFile)
  // Puts a readable text back into the row of the deleted word, as if it had never been blanked.
  db.run("UPDATE sync_row SET row = json_set(row, '$.text', 'Secret') WHERE entity = 'word'")
  // The sync area has three steps, so counting only two as done makes the third, which blanks
  // deleted texts, run again at the restart.
  db.run("UPDATE migration SET steps = 2 WHERE area = 'sync'")
  db.close()
  await service.restart()
  expect(readFileSync(service.dataFile, 'latin1')).not.toContain('Secret')
})

test('a change is heard of at once on the other computer', async () => {
  const mac = computer(await service.signIn('anna@example.com'))
  const pc = computer(await service.signIn('anna@example.com'), true)
  await pc.client.syncNow()
  pc.client.start()
  await vi.waitFor(
    async () => {
      // A poke reaches only lines that are open already, and the first word may be too early for
      // that. Each try therefore makes another change. The other computer isn't told to sync here,
      // so what arrives came by its own doing.
      mac.handle.addWord(mac.scope, `Word ${Math.random()}`, 'private')
      await mac.client.syncNow()
      expect(words(pc.handle).length).toBeGreaterThan(0)
    },
    { interval: 500 },
  )
})

test('a note written on two computers at once has what both wrote, also where the service had changed it', async () => {
  const anna = await service.signIn('anna@example.com')
  const [mac, pc] = [computer(anna), computer(await service.signIn('anna@example.com'))]
  const { id } = mac.handle.addNote(mac.scope, { kind: 'voice', title: 'n', bodyText: '', transcript: '' })
  for (const { client } of [mac, pc]) await client.syncNow()
  const promote = { entity: 'note', id, workspaceId: mac.scope.workspaceId, visibility: 'shared' }
  // The service now holds a version with a stamp of its own that neither computer has seen, so
  // both are about to write on top of an older one.
  await anna.call('POST /v1/sync/promote', promote)
  pc.handle.updateNote(id, { bodyText: 'From the laptop.' })
  await pc.client.syncNow()
  mac.handle.updateNote(id, { bodyText: 'From the desk.', title: 'Both' })
  for (const { client } of [mac, pc]) await client.syncNow()
  for (const { handle } of [mac, pc]) {
    // The title was changed on one side only and the visibility only by the service, so both
    // survive as they are. The body was changed on both sides, and the two texts are put one below
    // the other.
    expect(handle.getNote(id)).toMatchObject({
      title: 'Both',
      bodyText: 'From the desk.\n\nFrom the laptop.',
      visibility: 'shared',
    })
  }
})

/** Anna's workspace, in which Bob is a member. */
async function team(domain = 'example.com') {
  const anna = await service.signIn(`anna@${domain}`)
  const bob = await service.signIn(`bob@${domain}`)
  const { id: workspaceId } = await anna.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
  const { invitations } = await anna.call<{ invitations: { token: string }[] }>(
    `POST /v1/workspaces/${workspaceId}/invitations`,
    { emails: [bob.session.person.email] },
  )
  await bob.call(`POST /v1/invitations/${invitations[0]!.token}/accept`)
  return { anna, bob, workspaceId }
}

test('members share what they choose; who leaves takes the rest home', async () => {
  const { anna, bob, workspaceId } = await team()
  const [a, b, b2] = [computer(anna), computer(bob), computer(await service.signIn('bob@example.com'))]
  // The same person and device, but looking at the team's workspace instead of their own.
  const [ours, his] = [a, b].map(({ scope }) => ({ ...scope, workspaceId })) as [
    typeof a.scope,
    typeof a.scope,
  ]
  const syncAll = async () => {
    // Two rounds, because what the last computer pushes in the first round reaches the others only
    // in the second.
    for (const { client } of [a, b, b2, a, b, b2]) await client.syncNow()
  }

  const shared = a.handle.addWord(ours, 'Shared', 'shared')
  a.handle.addWord(ours, 'Annas', 'private')
  b.handle.addWord(his, 'Bobs', 'private')
  // The folder is shared and the note in it isn't, so the two part ways when Bob leaves.
  const folder = b.handle.addFolder(his, 'Drafts', 'shared')
  const note = b.handle.addNote(his, {
    kind: 'voice',
    title: 'n',
    bodyText: 'b',
    transcript: '',
    folderId: String(folder.id),
  })
  await syncAll()
  expect([words(a.handle, ours).sort(), words(b.handle, his).sort()]).toEqual([
    ['Annas', 'Shared'],
    ['Bobs', 'Shared'],
  ])

  b.handle.updateWord(String(shared.id), 'Changed', 'shared')
  await syncAll()
  // Bob is a plain member and the word is Anna's, so the service refuses his change with the
  // reason "role", and his own computer has to give it up as well.
  expect([words(a.handle, ours), words(b.handle, his)].flat()).not.toContain('Changed')
  a.handle.updateWord(String(shared.id), 'Shared', 'private')
  await syncAll()
  expect(words(b.handle, his)).toEqual(['Bobs'])

  // Shared once more, so that there is something of Anna's which Bob must lose by leaving.
  a.handle.updateWord(String(shared.id), 'Shared', 'shared')
  await syncAll()
  await bob.call(`POST /v1/workspaces/${workspaceId}/leave`, { confirm: 'Team' })
  // His computer hasn't heard of it yet.
  b.handle.updateNote(String(note.id), { bodyText: 'b, and more' })
  // A push that still names the team finds Bob without a role there. Since the note is his and has
  // gone home, it is answered as stale instead of refused, which lets his computer join the edit
  // to the version at home.
  await syncAll()
  for (const { handle, scope } of [b, b2]) {
    expect([words(handle, his), words(handle)]).toEqual([[], ['Bobs']])
    // The folder stayed with the team, so the note comes home without it, and with the late edit.
    expect(handle.getNote(String(note.id))).toMatchObject({
      workspaceId: scope.workspaceId,
      folderId: null,
      bodyText: 'b, and more',
    })
  }
  expect(a.handle.listFolders(ours, { limit: 9 }).items).toMatchObject([{ name: 'Drafts' }])
})

test('what is made in a team is on the computers of those whom it is shared with, and changed by its author', async () => {
  const { anna, bob, workspaceId } = await team()
  const eve = await service.signIn('eve@example.com')
  await anna.call(`PATCH /v1/workspaces/${workspaceId}`, { joinRule: 'auto', domain: 'example.com' })
  // As an admin Bob may tidy the team's words, snippets and folders, which makes him the right one
  // to show that notes are exempt.
  await anna.call(`PATCH /v1/workspaces/${workspaceId}/members/${bob.id}`, { role: 'admin' })
  await eve.call(`POST /v1/workspaces/${workspaceId}/join`)
  const computers = { anna: computer(anna), bob: computer(bob), eve: computer(eve) }
  const { handle, scope } = computers.anna
  const annas = { ...scope, workspaceId }
  handle.addDictation(annas, { rawText: 'said', formattedText: 'said', durationMs: 1 })
  const { id } = handle.addNote(annas, { kind: 'meeting', title: 'n', bodyText: '', transcript: '' })
  /** Who has them: asked as their author, a computer lists all that it has, not only what it shows. */
  const readers = async () => {
    for (const { client } of Object.values(computers)) await client.syncNow()
    const having = (list: 'listNotes' | 'listDictations') =>
      Object.entries(computers).flatMap(([name, { handle }]) =>
        handle[list](annas, { limit: 9 }).items.map(() => name),
      )
    // Checked on each round, so that no way of sharing the note lets the dictation slip out with
    // it.
    expect(having('listDictations')).toEqual(['anna'])
    return having('listNotes')
  }
  expect(await readers()).toEqual(['anna'])
  // The circle widens and then narrows again, so each step back has to take the note off a
  // computer that already has it.
  for (const [visibility, expected] of [
    ['people', ['anna', 'bob']],
    ['shared', ['anna', 'bob', 'eve']],
    ['people', ['anna', 'bob']],
    ['private', ['anna']],
  ] as const) {
    const sharedWith = visibility === 'people' ? [bob.id] : undefined
    const share = { entity: 'note', id, workspaceId, visibility, sharedWith }
    await anna.call('POST /v1/sync/promote', share)
    expect(await readers()).toEqual(expected)
    // Bob can't read the private note any more, so he would hear that there is no such row, not
    // that he isn't its owner.
    if (visibility === 'private') continue
    // He runs the team, but not her notes.
    expect(await bob.refusal('POST /v1/sync/promote', share)).toBe('403 not_owner')
    // He deletes it only on his own computer. The service refuses to take that over, and the next
    // sync has to bring the note back to him.
    computers.bob.handle.deleteNote(id)
    expect(await readers()).toEqual(expected)
  }
  expect(JSON.stringify(await eve.call('GET /v1/me/export'))).not.toContain(id)
})

test('after two days and no sooner, an account takes all but what was shared, and a workspace just that', async () => {
  const { anna, bob, workspaceId } = await team()
  // Each text names its maker and its visibility, so that finding it in a file tells whose it was
  // and whether it was shared.
  const written: string[] = []
  for (const [name, who] of Object.entries({ Anna: anna, Bob: bob })) {
    const { handle, client, scope } = computer(who)
    for (const visibility of ['shared', 'private'] as const) {
      written.push(`${visibility} by ${name}`)
      handle.addWord({ ...scope, workspaceId }, written.at(-1)!, visibility)
    }
    written.push(`recorded by ${name}`)
    const note = { kind: 'meeting', title: 'n', bodyText: '', transcript: '', visibility: 'shared' } as const
    const { id } = handle.addNote({ ...scope, workspaceId }, note)
    await who.call('POST /v1/notes', { id, startedAt: 0, title: written.at(-1) })
    await client.syncNow()
  }
  // The differing height makes two different pictures, so that one can vanish while the other
  // stays.
  const picture = (height: string) => Buffer.from(`ffd8ffe000044a46ffc0001108${height}0100030100`, 'hex')
  const { photoUrl: face } = await bob.call<PhotoChanged>('PUT /v1/me/photo', picture('0100'))
  const sign = await anna.call<PhotoChanged>(`PUT /v1/workspaces/${workspaceId}/photo`, picture('0101'))

  /** What is left of the words in the service's file and in the log beside it, and which photos it shows. */
  const left = async () => {
    const photos = await Promise.all([face, sign.photoUrl].map(async (url) => (await fetch(url!)).ok))
    const file = [service.dataFile, `${service.dataFile}-wal`].map((it) => readFileSync(it, 'latin1')).join()
    // Keeps the order in which the texts were written and puts the two photos last, which the
    // expected lists below have to follow.
    return [...written.filter((text) => file.includes(text)), ...photos]
  }
  await bob.call('POST /v1/me/deletion', { confirm: 'bob@example.com' })
  // An hour short of the two days nothing may be missing yet; the next hour completes them.
  service.pass(47 * HOUR)
  expect(await left()).toEqual([...written, true, true])
  service.pass(HOUR)
  const annas = ['shared by Anna', 'private by Anna', 'recorded by Anna']
  // What Bob recorded goes with his account, although its note was added as shared; only his
  // shared word stays with the team.
  expect(await left()).toEqual([...annas, 'shared by Bob', false, true])

  const again = await service.signIn('anna@example.com')
  await again.call(`POST /v1/workspaces/${workspaceId}/deletion`, { confirm: 'Team' })
  service.pass(47 * HOUR)
  // The two days count from the request for the workspace, so the time that passed for Bob's
  // account doesn't shorten them.
  expect(await left()).toEqual([...annas, 'shared by Bob', false, true])
  service.pass(HOUR)
  // Only Anna's private word outlives the team, because it moves to her own workspace. What was
  // shared goes, whoever wrote it.
  expect(await left()).toEqual(['private by Anna', false, false])
  const { handle, client } = computer(await service.signIn('anna@example.com'))
  await client.syncNow()
  expect(words(handle)).toEqual(['private by Anna'])
})

test('a colleague’s computer that was off loses what was taken back meanwhile, and then taken home', async () => {
  const { anna, bob, workspaceId } = await team()
  const [a, b] = [computer(anna), computer(bob)]
  const id = String(a.handle.addWord({ ...a.scope, workspaceId }, 'Secret', 'shared').id)
  for (const { client } of [a, b]) await client.syncNow()
  a.handle.updateWord(id, 'Secret', 'private')
  await a.client.syncNow()
  // Without a workspace this takes the word home, after it had already become private in the team.
  // The note about its leaving is written twice, and the second time the row before was private.
  // It must still count as seen by the team, or Bob's computer would never be told to drop it.
  await anna.call('POST /v1/sync/promote', { entity: 'word', id, visibility: 'private' })
  await b.client.syncNow()
  expect(words(b.handle, { ...b.scope, workspaceId })).toEqual([])
})

// The first entry completes the test's name, and the second decides whether the other computer has
// written something meanwhile.
test.each([
  ['is on none of its author’s computers after they left', false],
  ['leaves them what they had written on the other computer meanwhile', true],
])('a note that stays with a team %s', async (_, hasWritten) => {
  const { bob, workspaceId } = await team()
  const [b, b2] = [computer(bob), computer(await service.signIn('bob@example.com'))]
  const draft = { kind: 'voice', title: 'Plan', bodyText: 'draft', transcript: '' } as const
  const { id } = b.handle.addNote(b.scope, draft)
  for (const { client } of [b, b2]) await client.syncNow()
  // Neither computer syncs between the sharing and the leaving, so both still take the note for a
  // private one at home.
  await bob.call('POST /v1/sync/promote', { entity: 'note', id, workspaceId, visibility: 'shared' })
  await bob.call(`POST /v1/workspaces/${workspaceId}/leave`, { confirm: 'Team' })
  if (hasWritten) {
    b2.handle.updateNote(id, { bodyText: 'draft, and more' })
    // Today the service takes nothing more of them, but it still tells what is new.
    await service.fail({
      route: 'POST /v1/sync/push',
      refuse: { code: 'rate_limited', reason: 'storage_limit' },
    })
    // The push is refused, so this sync may fail. The edit has to wait on the computer while it
    // learns that the note is gone.
    await b2.client.syncNow().catch(() => {})
  }
  // The computer with the unsent text goes first, so that the other can fetch it, and goes again
  // to see how it ended.
  for (const { client } of [b2, b, b2]) await client.syncNow()
  for (const { handle, scope } of [b, b2]) {
    const texts = handle.listNotes(scope, { limit: 9 }).items.map(({ bodyText }) => bodyText)
    // Without an edit the note is the team's alone. With one, its author keeps the whole text, and
    // just one copy of it.
    expect(texts).toEqual(hasWritten ? ['draft, and more'] : [])
  }
})

test('whoever shares, leaves and comes back keeps every word, and the same on each computer', async () => {
  let runs = 0
  await randomRuns(15, async (chance) => {
    // All runs share one service, so each needs a domain of its own for its people.
    const { anna, bob, workspaceId } = await team(`run-${++runs}.example`)
    const { email } = bob.session.person
    const colleague = computer(anna)
    const desk = computer(bob)
    const laptop = computer(await service.signIn(email))
    const computers = [desk, laptop]
    const done: string[] = []
    const written: string[] = []
    const sentence = () => {
      // The number makes each sentence unique, and the full stop keeps "Sentence 1." from being
      // found in "Sentence 12."
      written.push(`Sentence ${written.length}.`)
      return written.at(-1)!
    }
    // Looks in Bob's own workspace and in the team's, since a note may be in either after he has
    // left or come back.
    const notes = ({ handle, scope }: typeof desk) =>
      [scope, { ...scope, workspaceId }].flatMap((it) => handle.listNotes(it, { limit: 99 }).items)
    const own = (it: typeof desk) => notes(it).filter(({ ownerId }) => ownerId === bob.id)
    // A failed sync is part of the story here, so it is passed over; the checks at the end tell
    // whether it cost anything.
    const sync = ({ client }: typeof desk) => client.syncNow().catch(() => {})
    const steps: Record<string, (at: typeof desk) => unknown> = {
      begin: ({ handle, scope }) => {
        const note = { kind: 'voice', title: 'n', bodyText: sentence(), transcript: '' } as const
        handle.addNote(chance.pick([scope, { ...scope, workspaceId }]), note)
      },
      write: (at) => {
        const note = own(at).length > 0 && chance.pick(own(at))
        if (!note) return
        // Adds to the text that this computer has, so the test itself never drops a sentence.
        at.handle.updateNote(note.id, { bodyText: `${note.bodyText}\n\n${sentence()}` })
      },
      share: (at) => {
        const id = own(at).length > 0 && chance.pick(own(at)).id
        const request = { entity: 'note', id, workspaceId, visibility: 'shared' }
        // Asks for the refusal instead of failing on it, because sharing is also tried when Bob
        // has left or the service doesn't know the note yet.
        return id && bob.refusal('POST /v1/sync/promote', request)
      },
      leave: () => bob.refusal(`POST /v1/workspaces/${workspaceId}/leave`, { confirm: 'Team' }),
      return: async () => {
        const { invitations } = await anna.call<{ invitations: { token: string }[] }>(
          `POST /v1/workspaces/${workspaceId}/invitations`,
          { emails: [email] },
        )
        // There may be no invitation to accept, for example when Bob hasn't left.
        if (invitations[0]) await bob.call(`POST /v1/invitations/${invitations[0].token}/accept`)
      },
      sync,
      'sync while full': async (at) => {
        // With nothing to push, the refusal prepared below would stay around and hit some later
        // sync.
        if (at.client.status().pending === 0) return
        await service.fail({
          route: 'POST /v1/sync/push',
          refuse: { code: 'rate_limited', reason: 'storage_limit' },
        })
        await sync(at)
      },
    }
    for (let step = 0; step < 25; step++) {
      // Naming two steps again doubles their chance: of nine entries, "sync" and "write" have two
      // each and the other five have one.
      const [which, name] = [chance.pick([0, 1]), chance.pick([...Object.keys(steps), 'sync', 'write'])]
      done.push(`${which ? 'laptop' : 'desk'}: ${name}`)
      await steps[name]!(computers[which]!)
    }
    // Bob's two computers take three turns each, so that what one joins together can reach the
    // other and come back. Anna's follows once theirs have settled.
    for (const at of [...computers, ...computers, ...computers, colleague, colleague]) await sync(at)
    const told = done.join('\n')
    const texts = computers.map((it) =>
      notes(it)
        .map(({ id, bodyText }) => `${id} ${bodyText}`)
        .sort(),
    )
    // The steps taken are shown when this fails, as the run can't be understood without them.
    expect(texts[1], told).toEqual(texts[0])
    // A sentence may have stayed with the team or gone home with Bob, so either place counts. One
    // of his computers is enough, as both were just found equal.
    const kept = [
      texts[0],
      colleague.handle
        .listNotes({ ...colleague.scope, workspaceId }, { limit: 99 })
        .items.map((it) => it.bodyText),
    ].join()
    expect(
      written.filter((sentence) => !kept.includes(sentence)),
      told,
    ).toEqual([])
  })
})

test('a team with large notes stops nobody who has to fetch them', async () => {
  const { anna, bob, workspaceId } = await team()
  const a = computer(anna)
  // Five bytes 600,000 times make 3,000,000. One such note fits into the 4,000,000 bytes of an
  // answer and two don't, so each pull brings a single note.
  const transcript = 'word '.repeat(600_000)
  const ids = ['one', 'two', 'three'].map((title) => {
    const note = { kind: 'voice', title, bodyText: '', transcript, visibility: 'shared' } as const
    return a.handle.addNote({ ...a.scope, workspaceId }, note).id
  })
  const late = computer(bob)
  // This computer has synced before the notes exist, and the one made below starts with nothing,
  // so both a running and a first fetch have to get through all three.
  await late.client.syncNow()
  await a.client.syncNow()
  const early = computer(await service.signIn('bob@example.com'))
  for (const { client, handle } of [late, early]) {
    await client.syncNow()
    for (const id of ids) expect(handle.getNote(id).transcript).toHaveLength(transcript.length)
  }
  for (const recent of [true, false]) {
    const { spaces } = await bob.call<PullResponse>('POST /v1/sync/pull', { cursors: {}, recent })
    // The first row is sent whatever its size, and the second would bring the sum above 6,000,000,
    // so it waits. That holds from the newest backwards as well as from the oldest on.
    expect(spaces.find(({ space }) => space === workspaceId)?.changes).toHaveLength(1)
  }
})

test('what somebody goes on writing after a team has let them go is theirs, and there once', async () => {
  const { anna, bob, workspaceId } = await team()
  const [a, b] = [computer(anna), computer(bob)]
  const ours = { ...b.scope, workspaceId }
  const meeting = { kind: 'meeting', title: 'Shared', bodyText: 'first half', transcript: '' } as const
  const shared = b.handle.addNote(ours, meeting)
  await b.client.syncNow()
  // From here on the note belongs to the team and will stay there when its author leaves.
  await bob.call('POST /v1/sync/promote', {
    entity: 'note',
    id: shared.id,
    workspaceId,
    visibility: 'shared',
  })
  for (const { client } of [a, b]) await client.syncNow()

  // Never synced before Bob leaves, so the service hears of this note only when he has no place in
  // the team.
  const recorded = b.handle.addNote(ours, { ...meeting, title: 'Recorded', bodyText: '' })
  await bob.call(`POST /v1/workspaces/${workspaceId}/leave`, { confirm: 'Team' })
  await b.client.syncNow()
  // The application writes both up only now, each under the id that it began with.
  b.handle.updateNote(recorded.id, { bodyText: 'written up' })
  // Uses the id of the note that stayed with the team. The service still holds that id for the
  // team, so his longer text can't simply be written over it.
  b.handle.addNote(b.scope, { ...meeting, bodyText: 'both halves' }, shared.id)
  for (const { client } of [b, a, b]) await client.syncNow()
  const notes = ({ handle }: typeof a, scope: typeof ours) =>
    handle.listNotes(scope, { limit: 9 }).items.map(({ title, bodyText }) => [title, bodyText])
  // Each title is there once: his own text wins for him, without the team's version beside it.
  expect(notes(b, b.scope).sort()).toEqual([
    ['Recorded', 'written up'],
    ['Shared', 'both halves'],
  ])
  // Anna still has what was shared, untouched by what Bob wrote after he had left.
  expect(notes(a, { ...a.scope, workspaceId })).toEqual([['Shared', 'first half']])
  // Nothing is left waiting, so no change is refused again and again.
  expect(b.client.status()).toMatchObject({ state: 'idle', pending: 0 })
})

test('changes that break a rule are refused, each with its reason', async () => {
  const anna = await service.signIn('anna@example.com')
  const bob = await service.signIn('bob@example.com')
  const id = '0a1b2c3d-0000-4000-8000-00000000000a'
  // The service reads the time from the first twelve hex digits, so it is padded to that length.
  const stamp = (time: number) => `${time.toString(16).padStart(12, '0')}-0000-test`
  const push = async (
    person: Someone,
    time: number,
    { workspaceId = null, ...columns }: { workspaceId?: string | null; text?: string } = {},
  ) => {
    // The stamp stands both in the change and in its row, because the service calls a change
    // invalid when the two differ.
    const hlc = stamp(time)
    const word = {
      id,
      owner_id: person.id,
      created_at: 1,
      updated_at: 1,
      deleted_at: null,
      hlc,
      text: 'w',
      visibility: 'private',
    }
    const change = { entity: 'word', id, workspaceId, op: 'upsert', hlc, row: { ...word, ...columns } }
    const { results } = await person.call<PushResponse>('POST /v1/sync/push', { changes: [change] })
    return results[0]!.reason ?? results[0]!.status
  }
  const now = service.now()
  expect(await push(anna, now, { text: '' })).toBe('invalid')
  // Six minutes ahead is more than the five that a device's clock may be.
  expect(await push(anna, now + 6 * 60_000)).toBe('clock_ahead')
  expect(await push(anna, now, { workspaceId: bob.session.workspaceId })).toBe('not_member')
  // The refused changes before this one left nothing behind, so this is the first version that the
  // service keeps.
  expect(await push(anna, now)).toBe('applied')
  expect(await push(anna, now - 1)).toBe('stale')
  // The row names Bob as its owner, but the service goes by the owner that it has on record, who
  // is Anna.
  expect(await push(bob, now + 1)).toBe('not_owner')
})

test('an odd row of one member reaches nobody, and the team goes on', async () => {
  const anna = await service.signIn('anna@example.com')
  const { handle, client, scope } = computer(anna)
  const note = handle.addNote(scope, { kind: 'voice', title: 'n', bodyText: '', transcript: '' })
  await client.syncNow()
  const { spaces } = await anna.call<PullResponse>('POST /v1/sync/pull', { cursors: {} })
  // A row that the service has accepted serves as the pattern, so that each copy below is odd in
  // one column only.
  const { row } = spaces.flatMap(({ changes }) => changes).find(({ id }) => id === note.id)!
  const odd: object[] = [
    { body_text: { a: 1 } },
    { transcript: ['a'] },
    { folder_id: 1 },
    { started_at: 'x' },
    { created_at: 8.64e15 + 1 },
    { unknown: JSON.parse('['.repeat(2000) + ']'.repeat(2000)) },
  ]
  const changes = [...odd, { started_at: 1e300 }].map((columns, index) => {
    const id = `0a1b2c3d-0000-4000-8000-00000000000${index}`
    const changed = { ...row!, ...columns, id }
    return { entity: 'note', id, workspaceId: scope.workspaceId, op: 'upsert', hlc: row!.hlc, row: changed }
  })
  const { results } = await anna.call<PushResponse>('POST /v1/sync/push', { changes })
  // Each change is judged by itself: the last one is taken although those before it in the same
  // push were refused.
  expect(results.map(({ reason }) => reason)).toEqual([...odd.map(() => 'invalid'), undefined])
  await client.syncNow()
  // The original note and the accepted copy. The huge number arrives as no start at all.
  expect(handle.listNotes(scope, { limit: 9 }).items.map(({ startedAt }) => startedAt)).toEqual([null, null])
  expect(await anna.refusal('GET /v1/home/summary')).toBe('accepted')
})

test('a device that missed forgotten deletions reads the space anew', async () => {
  const [mac, pc] = [
    computer(await service.signIn('anna@example.com')),
    computer(await service.signIn('anna@example.com')),
  ]
  const word = mac.handle.addWord(mac.scope, 'Old', 'private')
  await mac.client.syncNow()
  await pc.client.syncNow()
  // The deletion comes before the new word and the other computer isn't synced in between, so its
  // cursor stays below the deletion.
  mac.handle.deleteWord(String(word.id))
  mac.handle.addWord(mac.scope, 'New', 'private')
  await mac.client.syncNow()
  // Deletions are kept for 90 days, so after 91 nothing in the space says any more that the old
  // word was deleted.
  service.pass(91 * 24 * 60 * 60_000)
  pc.client.setAccessToken((await service.signIn('anna@example.com')).session.accessToken)
  await pc.client.syncNow()
  // The new word alone would also arrive by an ordinary pull; it is the missing old one that shows
  // the fresh start.
  expect(words(pc.handle)).toEqual(['New'])
})

test('a note is shared with some members, and taken back', async () => {
  const anna = await service.signIn('anna@example.com')
  const { handle, client, scope } = computer(anna)
  const { id } = handle.addNote(scope, { kind: 'voice', title: 'n', bodyText: 'b', transcript: '' })
  await client.syncNow()
  const promote = {
    entity: 'note',
    id,
    workspaceId: scope.workspaceId,
    visibility: 'people',
    sharedWith: [anna.id],
  }
  await anna.call('POST /v1/sync/promote', promote)
  await client.syncNow()
  expect(handle.getNote(String(id))).toMatchObject({ visibility: 'people' })
  // No workspace is named, which means her own, where the note already is, so only its visibility
  // changes.
  await anna.call('POST /v1/sync/promote', { entity: 'note', id, visibility: 'private' })
  await client.syncNow()
  expect(handle.getNote(String(id))).toMatchObject({ visibility: 'private' })
  const bob = await service.signIn('bob@example.com')
  // He can't see the note, so he is told that there is none, not that it belongs to somebody else.
  expect(await bob.refusal('POST /v1/sync/promote', promote)).toBe('404 not_found')
})

test('Home counts what every device dictated, as the core module does', async () => {
  const anna = await service.signIn('anna@example.com')
  const { handle, client, scope } = computer(anna)
  handle.addDictation(scope, {
    rawText: 'one two three four',
    formattedText: 'One two three four.',
    durationMs: 1000,
  })
  await client.syncNow()
  const summary = () => anna.call<HomeSummaryResponse>('GET /v1/home/summary?tzOffsetMinutes=60')
  // Both get the same moment and the same offset from UTC, so that a day or week can't begin at
  // different times for the two.
  const [first, local] = [
    await summary(),
    handle.homeSummary(scope, { nowMs: service.now(), utcOffsetMinutes: 60, gridDays: 0 }),
  ]
  expect(first.timeSaved.all).toEqual(local.allTime)
  expect(first).toMatchObject({
    dictationCount: 1,
    preferredRange: 'all',
    notes: local.notes,
    listen: local.listen,
  })

  handle.addNote(scope, { kind: 'meeting', title: 'n', bodyText: 'some words', transcript: '' })
  await client.syncNow()
  // Chosen twice, so that the second choice has to change the setting which the first one made.
  // The list below must hold one row, with the last value as JSON text.
  for (const range of ['month', 'week']) await anna.call('PUT /v1/home/time-range', { range })
  expect(await summary()).toMatchObject({ notes: { meetingCount: 1 }, preferredRange: 'week' })
  await client.syncNow()
  expect(handle.listSettings(anna.id)).toMatchObject([{ key: 'home_time_range', value: '"week"' }])
  expect(await anna.refusal('GET /v1/home/summary?workspaceId=other')).toBe('403 not_member')
})
