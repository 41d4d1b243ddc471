/*
 * Measures what notes cost in time and memory: reading a page after a change, telling the live
 * state, typing into a long note, and recording many chunks. Each part builds its own `NotesRig`,
 * closes it and returns figures with their upper bounds. `run` awaits the parts in turn, so none
 * works during another's timing.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { TranscriptLine } from '@ravvel/contract/notes'
import { Store } from '../../../../companions/core'
import { atMost, type Figure, median, percentile } from '../../../../tests/bench/figure'
import { rowOf } from '../../../shared/notes/rows'
import type { LocalNote } from '../../../shared/records/notes'
import { newQuickNote } from '../quick-notes'
import { NotesRig } from '../testing/rig'

const ALL = { query: '', kind: null, folderId: null, unfiled: false, cursor: null, limit: 50 }
const MB = 1024 * 1024
const SENTENCE = 'As I said before, we should look at the numbers again before Friday.'

const spoken = (hours: number): TranscriptLine[] =>
  Array.from({ length: hours * 1000 }, (_, index) => ({
    speaker: index % 2 ? 'You' : 'Them',
    startMs: index * 3600,
    endMs: index * 3600 + 3000,
    text: SENTENCE,
    chunk: Math.floor((index * 3.6) / 12),
  }))

/** What meeting notes ask of the main process. */
export async function run(): Promise<Figure[]> {
  return [...(await list()), ...(await recording()), ...(await heap())]
}

async function list(): Promise<Figure[]> {
  const rig = new NotesRig(Store)
  const { store, person } = rig
  const transcript = spoken(1)
  const notes = Array.from({ length: 50 }, (_, index) =>
    store.put({ ...newQuickNote(person!, {}), kind: 'meeting', title: `Meeting ${index}`, transcript }),
  )
  // One page is read before timing starts, so the cost of a first read isn't among the figures.
  await store.page(person!.workspaceId, ALL)
  const times: number[] = []
  for (const note of notes) {
    // The change itself lies outside the timed span, which covers reading the page and making its
    // rows.
    store.put({ ...note, title: `${note.title} again` })
    const since = performance.now()
    const page = await store.page(person!.workspaceId, ALL)
    page.notes.map((it) => rowOf(it, [], person!.personId))
    times.push(performance.now() - since)
  }
  rig.close()
  return [atMost('notes: a page of 50 hour-long meetings after a change, median', median(times), 'ms', 10)]
}

async function recording(): Promise<Figure[]> {
  const rig = new NotesRig(Store)
  const id = await rig.record(1)
  // Gives the short recording three hours of transcript, 3000 lines, without having to speak them.
  rig.store.record(id, (note) => ({ ...note, transcript: spoken(3) }))
  const level = { mic: { peak: 0.1 }, system: { peak: 0.2 } }

  const live: number[] = []
  for (let turn = 0; turn < 500; turn++) {
    rig.helper.emit('meetingLevel', level)
    const since = performance.now()
    rig.clock.pass(100)
    live.push(performance.now() - since)
  }
  await rig.meeting.pause()
  // Emptied after the pause, so that the states told by pausing don't count.
  rig.live.length = 0
  rig.clock.pass(60_000)

  const keys: number[] = []
  let typed = ''
  for (let key = 0; key < 300; key++) {
    typed += 'a'
    const since = performance.now()
    rig.store.update(id, (note) => ({ ...note, typed }), { typing: true })
    keys.push(performance.now() - since)
  }
  // Taken after the typing too, so a live state caused by a key would count as well.
  const told = rig.live.length
  rig.close()
  return [
    atMost('notes: the live state, p99', percentile(live, 99), 'ms', 1),
    atMost('notes: live states told in a minute without a change', told, '', 0),
    atMost('notes: a typed key after three hours of recording, median', median(keys), 'ms', 2),
  ]
}

async function heap(): Promise<Figure[]> {
  const rig = new NotesRig(Store)
  const id = await rig.record(0)
  const grownTo = async (chunks: number) => {
    while (rig.said < chunks) await rig.speak({ seconds: 1 })
    while (rig.store.get(id)!.chunks.some(({ uploaded }) => !uploaded)) await new Promise(setImmediate)
    // Empties the transcript, and then what the rig itself gathered, so that neither passes for
    // growth of the code under test.
    rig.store.record(id, (note): LocalNote => ({ ...note, transcript: [] }))
    for (const kept of [rig.live, rig.log, rig.helper.calls, rig.service.calls]) kept.length = 0
    rig.service.notes.get(id)!.chunks.clear()
    return collectedHeap()
  }
  // Measured after 100 chunks, so what is set up once is in both numbers and cancels out.
  const before = await grownTo(100)
  const growth = (await grownTo(990)) - before
  rig.close()
  return [atMost('notes: heap growth from 100 to 1,000 chunks', growth / MB, 'MB', 5)]
}

async function collectedHeap(): Promise<number> {
  // A flag set at run time only reaches contexts made afterwards, so `gc` is fetched from a new
  // one.
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  // The pause before each round lets pending callbacks let go of their objects first.
  for (let turn = 0; turn < 3; turn++) {
    await new Promise(setImmediate)
    collect()
  }
  return process.memoryUsage().heapUsed
}
