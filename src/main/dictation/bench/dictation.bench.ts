import { atMost, collectedMemory, type Figure, median, percentile } from '../../../../tests/bench/figure'
import { createRig, type Rig } from '../testing/rig'

const TIMED = 200
const ALL = 1000
const MB = 1024 * 1024

/** What the application itself adds to a dictation, with a helper and a service that answer at once. */
export async function run(): Promise<Figure[]> {
  let saved = () => {}
  const rig = createRig(() => ({ onSaved: () => saved() }))
  // Nothing is recorded: writing the file is the helper's work.
  rig.helper.answers.startRecording = () => ({})
  rig.helper.answers.stopRecording = () => ({ seconds: 2, reason: 'stopped', speechMs: 2000 })

  const ownMs: number[] = []
  let heapBefore = 0
  for (let count = 1; count <= ALL; count += 1) {
    const isSaved = new Promise<void>((resolve) => {
      saved = resolve
    })
    ownMs.push(await timeOne(rig))
    await isSaved
    rig.clock.pass(300)
    for (const list of [rig.views, rig.history, rig.reports, rig.log, rig.helper.calls, rig.service.inputs]) {
      list.length = 0
    }
    rig.helper.field = ''
    if (count === TIMED) heapBefore = (await collectedMemory()).heapUsed
  }
  const heapGrowth = (await collectedMemory()).heapUsed - heapBefore
  rig.dispose()

  const timed = ownMs.slice(0, TIMED)
  return [
    atMost('dictation: own time from release to insertion, median', median(timed), 'ms', 10),
    atMost('dictation: own time from release to insertion, p99', percentile(timed, 99), 'ms', 25),
    atMost('dictation: heap growth from 200 to 1,000 dictations', heapGrowth / MB, 'MB', 2),
  ]
}

/** From letting the key go to handing the text to the helper. */
async function timeOne(rig: Rig): Promise<number> {
  rig.helper.emit('gesture', { kind: 'pressStart' })
  rig.helper.emit('gesture', { kind: 'holdStart' })
  await new Promise(setImmediate)
  const inserted = new Promise<number>((resolve) => {
    rig.helper.answers.insert = () => {
      resolve(performance.now())
      return { read: true }
    }
  })
  const releasedAt = performance.now()
  rig.helper.emit('gesture', { kind: 'holdEnd' })
  return (await inserted) - releasedAt
}
