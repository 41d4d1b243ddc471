/*
 * Proves and breaks the natural voices without a model: a mocked worker answers from the shared
 * `model` object, and a made-up recogniser hears one fixed phrase. The temporary folder stands for
 * the fetched model, so the constructor finds it and begins the proof at once. That is why a test
 * sets `slowness` before it calls `start`, and waits for `pace` or for a printed line afterwards.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Utterance } from './model'
import { NaturalVoices } from './natural'

/** The model's process: how long a second of speech takes each time, and how often it is ended. */
const model = vi.hoisted(() => ({ slowness: [] as number[], fails: 0, said: [] as string[] }))
vi.mock('../worker', () => ({
  SELDOM: {},
  Worker: class {
    /**
     * 64,000 samples at 16 for each millisecond are 4000 ms, so the slowness that is computed from
     * `tookMs` is the very number that a test has queued. With none queued it is 0.1, which passes
     * at the first try.
     */
    async ask({ text }: Utterance) {
      model.said.push(text)
      if (model.fails-- > 0) throw new Error('it ended without a word')
      return {
        ms: 4000,
        words: [],
        heard: new Int16Array(64_000),
        tookMs: 4000 * (model.slowness.shift() ?? 0.1),
      }
    }
    close() {}
  },
}))

/**
 * Only “shelves” differs from the sentence of the proof: 13 of 14 words are understood, and 10.5
 * would do.
 */
const HEARD = 'the children went down to the beach in the morning and looked for shelves'
const SAMPLES = [
  { id: 'claire', text: 'My name is Claire.', manner: { language: 'en', speaker: 0, guide: null } },
]
const TURN = () => ({ run: 1, place: 0 })

let folder: string
let lines: string[]
// The same object is filled again instead of replaced, because the mocked worker refers to it.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ravvel-voices-'))
  Object.assign(model, { slowness: [], fails: 0, said: [] })
  lines = []
  vi.spyOn(console, 'error').mockImplementation((line) => void lines.push(line))
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const start = (heard = HEARD) => {
  const phrase = { text: heard, language: 'en', pauseMs: 0 }
  return new NaturalVoices({ understand: async () => [phrase] } as never, SAMPLES, folder)
}

it('speak once they were understood and fast enough at the best of three times, and measure their pace', async () => {
  model.slowness = [0.9, 0.5, 0.3]
  const voices = start()
  await vi.waitFor(() => expect(voices.pace).toEqual({ claire: 60 }))
  // Three tries, as only 0.3 is below a third, and one sample: its 4 words in 4000 ms make 60 a
  // minute.
  expect(model.said).toHaveLength(4)
  // That holds for the next start, too.
  expect(start('').pace).toEqual({ claire: 60 })
  // Had the second start not read the stored pace, it would have asked the model again and failed
  // with an empty phrase.
  expect(model.said).toHaveLength(4)
})

it.each([
  ['nobody understands them', 'cheese and morning', [], /is heard as “cheese and morning”/],
  ['they are too slow', HEARD, [0.9, 0.5, 0.4], /take 0\.4 s for a second/],
])('stay silent until the next start when %s, and a line says so', async (_, heard, slowness, why) => {
  model.slowness = slowness
  const voices = start(heard)
  await vi.waitFor(() => expect(lines).toEqual([expect.stringMatching(why)]))
  expect([voices.pace, existsSync(join(folder, 'proved.json'))]).toEqual([null, false])
})

// Each `say` asks twice at most. One failure is made good by the second try, which sets the count
// back to 0. Of three failures, two reject the first `say`; the third, in the next `say`, closes
// the voices, so that its second try is refused and no further line is printed.
it('say a text again after bad luck, and give up when their model ends each time', async () => {
  const voices = start()
  await vi.waitFor(() => expect(voices.pace).not.toBeNull())
  const say = () => voices.say('Hello.', false, SAMPLES[0]!.manner, TURN)
  model.fails = 1
  await say()
  model.fails = 3
  await expect(say()).rejects.toThrow()
  expect(voices.pace).not.toBeNull()
  await expect(say()).rejects.toThrow()
  expect(voices.pace).toBeNull()
  expect(lines).toHaveLength(1)
})
