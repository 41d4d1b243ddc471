/*
 * Runs ReadAlong inside a ReadAloud against a faked helper and timing service, and checks which
 * words the helper is told to mark. Each test starts a reading, plays the player's part with
 * report and moves the fake clock, which fires ReadAlong's timers. Commands to the helper collect
 * in told, and shown turns them back into words of TEXT. A report needs the id from the start
 * command, so the reading has to start first.
 */
import type { TextRange } from '@ravvel/contract/helper'
import { beforeEach, expect, it, vi } from 'vitest'
import type { ListenTimingsAnswer } from '../../shared/records/listen'
import { ReadAlong } from './along'
import { ReadAloud } from './aloud'

const SENTENCES = ['The tide comes in.', 'Boats wait outside.', 'Nobody speaks.', 'The bridge opens.']
const TEXT = SENTENCES.join(' ')
/**
 * The extra character is the space that join puts between sentences: chunk 0 has 19 characters,
 * and chunk 1 begins at offset 19.
 */
const CHUNKS = SENTENCES.map((text, n) => ({ id: String(n), chars: text.length + 1, seconds: 1 }))

let asked: string[]
let told: Array<[string, { word?: TextRange; sentence?: TextRange[] }]>
let mode: string
/** How long the helper takes to find the selection's place. */
let captureMs: number
let reader: ReadAloud
/** Chunks that the service has no times for. */
let untimed: string[]

/** A word every 200 ms, a chunk every second. */
async function timings(id: string): Promise<ListenTimingsAnswer> {
  asked.push(id)
  if (untimed.includes(id)) return { status: 'missing' }
  const words = SENTENCES[Number(id)]!.split(' ').map((w, n) => {
    return { w: w.replace('.', ''), s: n * 200, e: n * 200 + 200, cs: 0, ce: 0 }
  })
  return { status: 'ok', timings: { chunkId: id, voice: 'ada', source: 'asr', durationMs: 1000, words } }
}

/** Answers as the helper of a system does that can mark words in other programs. */
async function helper(cmd: string, fields: object) {
  if (cmd === 'selection') return { text: TEXT }
  told.push([cmd.replace('readAlong', ''), fields])
  if (cmd !== 'readAlongCapture') return {}
  if (captureMs) await new Promise((resolve) => setTimeout(resolve, captureMs))
  return { mode, text: TEXT, reason: 'noBounds' }
}

let id = ''
const report = (index: number, at: number, playing = true) => {
  const status = playing ? 'playing' : 'paused'
  reader.report({ id, index, at, rate: 1, duration: 1, playing, status, done: false })
}
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Only Show carries a word; the other commands drop out.
 */
const shown = () => told.flatMap(([, { word }]) => (word ? [TEXT.slice(...word)] : [])).join(' ')

beforeEach(async () => {
  vi.useFakeTimers()
  asked = []
  told = []
  untimed = []
  mode = 'range'
  captureMs = 0
  const link = { call: helper as never }
  const log = () => {}
  reader = new ReadAloud({
    helper: link,
    along: new ReadAlong({ helper: link, timings, log }),
    speak: async () => ({ chunks: CHUNKS, voice: 'ada' }),
    voice: () => 'ada',
    speed: () => 1,
    send: (command) => {
      if (command.op === 'start') id = command.id
    },
    onChange() {},
    sentence: String,
    keepLongText: async () => () => {},
    log,
  })
})

it('marks each word when it is heard, from chunk to chunk, until the end', async () => {
  await reader.start()
  report(0, 0)
  // 'comes' starts at 400 ms, so 399 must still end at 'tide'.
  await pass(399)
  expect(shown()).toBe('The tide')
  await pass(1)
  expect(shown()).toBe('The tide comes')
  expect(told.at(-1)).toEqual([
    'Show',
    {
      word: [9, 14],
      prefetch: [
        [15, 17],
        [19, 24],
      ],
    },
  ])
  // This makes 1200 ms: ReadAlong enters chunk 1 at 1000 by its own timer, without a report, and
  // 'wait' begins 200 ms later.
  await pass(800)
  expect(shown()).toBe('The tide comes in Boats wait')
  const sentences = told.flatMap(([, fields]) => (fields.sentence ? [fields.sentence] : []))
  expect(sentences).toEqual([
    [
      [0, 3],
      [4, 8],
      [9, 14],
      [15, 17],
    ],
    [
      [19, 24],
      [25, 29],
      [30, 37],
    ],
  ])
  // 300 ms into chunk 1 is still 'wait', which isn't sent twice, and a paused anchor sets no
  // timer.
  report(1, 0.3, false)
  await pass(5000)
  expect(shown()).toBe('The tide comes in Boats wait')
  reader.stop()
  expect(told.at(-1)![0]).toBe('End')
})

it('finds its place after a jump, and the words that were passed over when the person comes back', async () => {
  await reader.start()
  report(0, 0)
  await pass(0)
  // Chunk 2 was never asked for, so the search for chunk 3 begins floor(0.8 * 15) = 12 characters
  // after chunk 1's cursor. The 'The' in the result comes from chunk 0; 200 ms into chunk 3 is
  // 'bridge'.
  report(3, 0.2)
  await pass(0)
  expect([shown(), asked]).toEqual(['The bridge', ['0', '1', '3']])
  report(2, 0)
  await pass(0)
  expect(shown()).toBe('The bridge Nobody')
  reader.seekToOffset(TEXT.indexOf('outside'))
  await pass(0)
  expect(shown()).toBe('The bridge Nobody outside')
})

it('passes over a chunk without times', async () => {
  untimed = ['1']
  await reader.start()
  report(0, 0.8)
  await pass(200)
  // A missing answer brings no length, so the duration in this report is what lets ReadAlong leave
  // chunk 1 after a second.
  report(1, 0)
  await pass(1200)
  expect(shown()).toBe('in Nobody speaks')
})

it('reads on where the program doesn’t tell its words’ places, and says so', async () => {
  mode = 'none'
  await reader.start()
  expect(reader.view).toMatchObject({ note: 'This app doesn’t share word positions' })
  await pass(5000)
  expect(reader.view).not.toHaveProperty('note')
  reader.stop()
  // There is no End either, because with mode 'none' the helper holds no selection.
  expect(told.map(([what]) => what)).toEqual(['Capture'])
})

it('gives back a selection that nobody reads any more, but not the next one', async () => {
  captureMs = 100
  void reader.start()
  await pass(10)
  reader.stop()
  await pass(100)
  expect(told.map(([what]) => what)).toEqual(['Capture', 'End'])
  told = []
  void reader.start()
  await pass(10)
  void reader.start()
  await pass(200)
  // The first capture is no longer the latest when it finishes, so it sends no End. The two Words
  // are for chunks 0 and 1, which begin asks for before any report.
  expect(told.map(([what]) => what)).toEqual(['Capture', 'Capture', 'Words', 'Words'])
})
