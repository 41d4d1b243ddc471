// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BarReadReport, ReadingRun } from '../../shared/records/bar'
import { BarReadPlayer } from './read-player'

const run: ReadingRun = {
  id: 'r1',
  voice: 'ada',
  rate: 1,
  chunks: [
    { id: 'a', chars: 100, seconds: 4 },
    { id: 'b', chars: 31, seconds: 0 },
    { id: 'c', chars: 100, seconds: 3 },
  ],
}

let reports: BarReadReport[]
let player: BarReadPlayer
const last = () => reports.at(-1)!
const settle = () => vi.advanceTimersByTimeAsync(0)
const letPlay = async (seconds: number) => {
  await vi.advanceTimersByTimeAsync(seconds * 1000)
  window.__ravvelClock!(seconds)
  await settle()
}

beforeEach(() => {
  vi.useFakeTimers()
  window.history.replaceState(null, '', '?fakeAudio=1')
  reports = []
  player = new BarReadPlayer({
    report: (report) => reports.push(report),
    warm: () => {},
    lastError: async () => 'The voice is gone',
  })
})

afterEach(() => player.take({ op: 'stop' }))

test('plays every chunk to its end, at the speed of the moment, then says that it is done', async () => {
  player.take({ op: 'start', ...structuredClone(run) })
  await settle()
  expect(reports[0]).toMatchObject({ id: 'r1', index: 0, playing: false, status: 'loading' })
  expect(last()).toMatchObject({ status: 'playing', duration: 4 })

  await letPlay(1)
  player.take({ op: 'rate', rate: 2 })
  await letPlay(1)
  expect(last()).toMatchObject({ index: 0, at: 3, rate: 2 })

  await letPlay(0.5)
  expect(last()).toMatchObject({ index: 1, status: 'playing', rate: 2, duration: 2 })

  player.take({ op: 'seek', index: 2, at: 2 })
  await settle()
  expect(last()).toMatchObject({ index: 2, at: 2, playing: true })

  await letPlay(0.5)
  expect(last()).toMatchObject({ index: 2, done: true, playing: false, status: 'paused' })
  const told = reports.length
  await letPlay(5)
  player.take({ op: 'resume' })
  expect(reports).toHaveLength(told)
})

test('a pause holds across a jump to another chunk', async () => {
  player.take({ op: 'start', ...structuredClone(run) })
  await settle()
  player.take({ op: 'pause' })
  player.take({ op: 'seek', index: 1, at: 1 })
  await letPlay(5)
  expect(last()).toMatchObject({ index: 1, at: 1, status: 'paused', done: false })
  player.take({ op: 'resume' })
  await settle()
  expect(last()).toMatchObject({ index: 1, status: 'playing' })
})

test('sound that can’t be played ends the reading with the reason', async () => {
  const refuse = vi.spyOn(EventTarget.prototype, 'dispatchEvent').mockImplementation((event) => {
    if (event.type === 'play') throw new Error('no sound card')
    return true
  })
  player.take({ op: 'start', ...structuredClone(run) })
  await settle()
  refuse.mockRestore()
  expect(last()).toMatchObject({ error: 'The voice is gone', status: 'paused', playing: false })
})
