/*
 * Lets several computers of one person change the same rows while apart, and checks that they
 * agree once they have synced. Each `Computer` has its own database file and sync client; apart
 * from a copied folder, they meet only through the fake service, which is started anew for each
 * test. The clients are not live, so a test decides by its calls to `sync` who hears of what, and
 * when. Fixed sequences come first, then random ones with lost answers, restarts in the middle of
 * a sync and a folder copied on the way.
 */
import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../scripts/random-runs'
import { type Handle, Store, SyncClient } from './index'
import { type FakeService, startFakeService } from './testing/service'

const ANNA = {
  personId: '0a1b2c3d-0000-4000-8000-00000000000a',
  workspaceId: '0a1b2c3d-0000-4000-8000-0000000000a1',
}

let service: FakeService

beforeEach(async () => {
  service = await startFakeService()
  service.workspaces.add(ANNA.workspaceId)
})
afterEach(() => service.close())

/** One of the person's computers, which can be switched off and on. */
class Computer {
  private readonly path = join(mkdtempSync(join(tmpdir(), 'ravvel-merging-')), 'a.db')
  handle!: Handle
  client!: ReturnType<typeof SyncClient.create>

  /** `origin`: the computer from whose folder this one was set up. */
  constructor(origin?: Computer) {
    // Copied before the first opening, so that `start` finds the database of the origin. The whole
    // folder is taken because the origin may still be open, with its latest changes only in the
    // log beside the database.
    if (origin) cpSync(dirname(origin.path), dirname(this.path), { recursive: true })
    this.start()
  }

  /**
   * Serves as first start and as restart. The client is made anew as well, since the former one is
   * bound to the file that was just closed.
   */
  start(): void {
    this.handle?.close()
    this.handle = Store.open(this.path)
    const config = { baseUrl: service.baseUrl, accessToken: 'token', live: false, ...ANNA }
    this.client = SyncClient.create(this.handle, config)
  }

  /**
   * An arrow function, so that loops can take `sync` out of a computer and call it alone; it looks
   * up the client at each call and so finds the one made by the last `start`. Failures are
   * swallowed because some tests provoke them; what counts is the state at the end.
   */
  sync = () => this.client.syncNow().catch(() => {})
}

const text = (typed: string, ticked: number[] = []) => ({
  bodyText: typed,
  transcript: JSON.stringify({ v: 1, lines: [], typed, ticked }),
})
const recordOf = (handle: Handle, id: string) => JSON.parse(handle.getNote(id).transcript)

test('what is written on two computers at once is there on both, however long they were apart', async () => {
  const [desk, laptop] = [new Computer(), new Computer()]
  const { id } = desk.handle.addNote(desk.handle.localScope(), {
    kind: 'voice',
    title: 'Plan',
    ...text('Call Ben.\n\nBuy milk.'),
  })
  // The desk goes first, so its note is at the service when the laptop asks.
  for (const { sync } of [desk, laptop]) await sync()

  laptop.handle.updateNote(id, text('Call Ben.\n\nBuy milk.\n\nBook a table.', [1]))
  // Sent before the desk writes, but the desk does not hear of it until its next sync, so its two
  // updates start from the old text.
  await laptop.sync()
  desk.handle.updateNote(id, { title: 'Friday' })
  desk.handle.updateNote(id, text('Call Ben at nine.\n\nBuy milk.', [0]))
  for (const { sync } of [desk, laptop]) await sync()
  for (const { handle } of [desk, laptop]) {
    expect(handle.getNote(id)).toMatchObject({
      title: 'Friday',
      bodyText: 'Friday\n\nCall Ben at nine.\nBuy milk.\nBook a table.',
    })
    // The first paragraph comes from the desk, the third from the laptop, and the ticks of both
    // are united. `bodyText` above is not what either wrote: it is put together from the title and
    // the merged paragraphs.
    expect(recordOf(handle, id)).toMatchObject({
      typed: 'Call Ben at nine.\n\nBuy milk.\n\nBook a table.',
      ticked: [0, 1],
    })
  }
})

test('a note deleted on one computer and changed on the other is what the later of the two made of it', async () => {
  const [desk, laptop] = [new Computer(), new Computer()]
  const scope = desk.handle.localScope()
  const ids = ['a', 'b'].map(
    (title) => desk.handle.addNote(scope, { kind: 'voice', title, ...text('Old.') }).id,
  ) as [string, string]
  for (const { sync } of [desk, laptop]) await sync()
  laptop.handle.updateNote(ids[0], text('New.'))
  // Keeps the times of the changes at least a millisecond apart. Note "a" is changed and then
  // deleted, "b" deleted and then changed, so only "b" may remain.
  await pause(2)
  for (const id of ids) desk.handle.deleteNote(id)
  await pause(2)
  laptop.handle.updateNote(ids[1], text('New.'))
  // The second round brings the laptop what the desk sent after the laptop's first turn.
  for (const { sync } of [laptop, desk, laptop, desk]) await sync()
  for (const { handle } of [desk, laptop]) {
    expect(handle.listNotes(scope, { limit: 9 }).items).toMatchObject([{ id: ids[1], title: 'b' }])
    expect(recordOf(handle, ids[1]).typed).toBe('New.')
  }
})

test.each([
  ['the old one', 0],
  ['the new one', 1],
])(
  'of a computer and one set up from its folder, neither loses words when %s syncs first',
  async (_, first) => {
    // Its clock is set back afterwards, so that both go on counting from the same stamp.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
    const old = new Computer()
    const { id } = old.handle.addNote(old.handle.localScope(), { kind: 'voice', title: 'n', ...text('Old.') })
    vi.useRealTimers()
    // Opened again under the real clock, which is now about a minute behind the stamps in the
    // file.
    old.start()
    await old.sync()
    const computers = [old, new Computer(old)]
    // With `first` as 1 this is the new computer, then the old one.
    const inTurn = [computers[first]!, computers[1 - first]!]
    // Adds to the text this computer has, so neither sentence written apart contains the other.
    const write = ({ handle }: Computer, sentence: string) =>
      handle.updateNote(id, text(`${recordOf(handle, id).typed}\n\n${sentence}`))
    for (const [n, computer] of computers.entries()) write(computer, `Apart ${n}.`)
    for (const { sync } of inTurn) await sync()
    for (const [n, computer] of computers.entries()) write(computer, `Afterwards ${n}.`)
    for (const { sync } of [...inTurn, ...inTurn]) await sync()
    for (const { handle, client } of computers) {
      const { typed } = recordOf(handle, id)
      // Sorted, since the order of paragraphs written apart is left open. The exact list also
      // fails if a sentence appears twice.
      expect(typed.split('\n\n').sort()).toEqual([
        'Afterwards 0.',
        'Afterwards 1.',
        'Apart 0.',
        'Apart 1.',
        'Old.',
      ])
      expect(client.status()).toMatchObject({ state: 'idle', pending: 0 })
    }
  },
)

test('computers that write, lose connections and start again end with every sentence', async () => {
  await randomRuns(4, async (chance) => {
    const computers = [new Computer(), new Computer(), new Computer()]
    const [first] = computers as [Computer]
    const { id } = first.handle.addNote(first.handle.localScope(), { kind: 'voice', title: 'n', ...text('') })
    for (const { sync } of computers) await sync()
    let written = 0
    let tasks = 0
    // Syncing stands here twice, so it is drawn more often than any single kind of edit.
    const steps: Array<(computer: Computer) => unknown> = [
      ({ handle }) => {
        const { typed, ticked } = recordOf(handle, id)
        const paragraphs = String(typed).split('\n\n').filter(Boolean)
        const sentence = `Sentence ${written++}.`
        // The upper bound is excluded. With two paragraphs this gives 0, 1 or 2, where 2 has no
        // paragraph to extend, so the sentence is added at the end.
        const at = chance.between(0, paragraphs.length + 1)
        if (chance.pick([true, false]) && paragraphs[at]) paragraphs[at] += ` ${sentence}`
        else paragraphs.splice(at, 0, sentence)
        handle.updateNote(id, text(paragraphs.join('\n\n'), ticked))
      },
      ({ handle }) => {
        const { typed, ticked } = recordOf(handle, id)
        // These numbers are not tied to paragraphs. Each is used once over all computers, so the
        // end can be checked for exactly 0 to `tasks` - 1.
        handle.updateNote(id, text(typed, [...ticked, tasks++]))
      },
      ({ handle }) => handle.updateNote(id, { folderId: `folder ${written}` }),
      ({ handle }) => handle.updateNote(id, { title: `Title ${written}` }),
      ({ sync }) => sync(),
      ({ sync }) => sync(),
      async ({ sync }) => {
        service.losesAnswer = true
        await sync()
        service.losesAnswer = false
      },
      async (computer) => {
        // Not awaited, so that `start` closes the database up to a few milliseconds into the sync.
        void computer.sync()
        await pause(chance.between(0, 4))
        computer.start()
      },
    ]
    for (let step = 0; step < 60; step++) {
      await chance.pick(steps)(chance.pick(computers))
      // From here on a fourth computer takes part, which shares its past with the one it was
      // copied from.
      if (step === 20) computers.push(new Computer(chance.pick(computers)))
    }
    // What the last computer sends in one round reaches the first only in the next, so a single
    // round would not be enough.
    for (let round = 0; round < 3; round++) for (const { sync } of computers) await sync()

    const notes = computers.map(({ handle }) => handle.getNote(id))
    const shown = notes.map(({ title, transcript, folderId, bodyText }) => [
      title,
      transcript,
      folderId,
      bodyText,
    ])
    expect(new Set(shown.map(String)).size).toBe(1)
    const { typed, ticked } = recordOf(first.handle, id)
    expect(ticked.sort((a: number, b: number) => a - b)).toEqual(
      Array.from({ length: tasks }, (_, task) => task),
    )
    for (let n = 0; n < written; n++) expect(typed).toContain(`Sentence ${n}.`)
    expect(computers.map(({ client }) => client.status().pending)).toEqual([0, 0, 0, 0])
    for (const { handle } of computers) handle.close()
  })
})

test('an item goes on where the person listened last, at whichever computer, however late they hear of each other', async () => {
  await randomRuns(30, async (chance) => {
    const computers = [new Computer(), new Computer()]
    const item = computers[0]!.handle.addListenItem(
      computers[0]!.handle.localScope(),
      'Tides',
      'A text.',
      null,
    )
    const id = String(item.id)
    for (const { sync } of computers) await sync()
    const done: string[] = []
    // Follows the latest action on either computer, which is what both must show in the end. An
    // item finished earlier and then played again is unfinished.
    let last = { positionChars: 0, finishedAt: null as unknown }
    for (let step = 1; step <= 12; step++) {
      const which = chance.between(0, 2)
      const { handle, sync } = computers[which]!
      const act = chance.next()
      if (act < 0.5) await sync()
      else {
        // Two computers that play in the same moment have no order.
        await pause(2)
        // The step serves as the position, so a wrong result tells which action won. Half of the
        // steps sync, about three in ten move the place, and two in ten finish.
        handle.setListenPosition(id, step, act > 0.8)
        last = { positionChars: step, finishedAt: act > 0.8 ? expect.any(Number) : null }
      }
      done.push(`${which} ${act < 0.5 ? 'syncs' : act > 0.8 ? 'finishes' : step}`)
    }
    for (const { sync } of [...computers, ...computers, ...computers]) await sync()
    for (const { handle } of computers) {
      // The list of steps is shown when this fails, such as "0 1, 1 syncs, 0 finishes": first the
      // computer, then what it did or the position it set.
      expect(handle.getListenItem(id), done.join(', ')).toMatchObject(last)
    }
    for (const { handle } of computers) handle.close()
  })
})
