import { EventEmitter } from 'node:events'
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, it, vi } from 'vitest'
import type { Report } from './engine'
import { languagesOf, type Model, modelIn, tagFor } from './model'
import type { Phrase } from './phrases'
import { Recogniser } from './recogniser'
import { Streams } from './streaming'
import { twoTones, writeModel } from './testing/model'

const { engines, StandIn } = vi.hoisted(() => {
  const engines: StandIn[] = []
  /** Says by which model it heard how many sounds; like an engine, it fails whoever gives up. */
  class StandIn {
    ended = false
    isSlow = false
    heard = ''
    asked = 0
    readonly name: string

    constructor(model: Model) {
      this.name = 'joiner' in model ? 'large' : 'small'
      engines.push(this)
    }

    listen() {
      let heard = 0
      let fail = () => {}
      return {
        hear: () => void heard++,
        finish: () =>
          new Promise<Phrase[]>((resolve, reject) => {
            fail = () => reject(new Error('given up'))
            setImmediate(() => resolve([{ text: `${this.name} ${heard}`, pauseMs: 0, language: 'en' }]))
          }),
        stop: () => fail(),
      }
    }

    understand(_: Buffer, __: object, signal?: AbortSignal) {
      this.asked++
      const listening = this.listen()
      signal?.addEventListener('abort', listening.stop)
      return listening.finish()
    }

    close() {}
  }
  return { engines, StandIn }
})
vi.mock('./engine', () => ({ Engine: StandIn }))
const child = new EventEmitter()
vi.mock('node:child_process', async (original) => ({ ...(await original<object>()), fork: () => child }))
vi.mock('./model', async (original) => ({
  ...(await original<typeof import('./model')>()),
  smallModel: () => ({ mergedDecoder: '', encoder: '', tokens: '', tags: ['en'] }),
}))

const folder = mkdtempSync(join(tmpdir(), 'ravvel-recogniser-'))
writeModel(folder, { 'en-US': ['▁Hello', '▁world.'], de: ['▁Hallo', '▁Welt.'] })
const sound = Buffer.alloc(3200)

beforeEach(() => void engines.splice(0))
afterAll(() => rmSync(folder, { recursive: true }))

it.each([
  [{ language: 'en' }, 'de', 'small 3'],
  [{ locale: 'en-GB' }, 'en', 'small 3'],
  [{ locale: 'en-GB' }, 'de', 'large 3'],
  [{}, '', 'large 3'],
  [{ language: 'de' }, 'en', 'large 3'],
  [{ locale: 'de-AT' }, 'en', 'large 3'],
])(
  'once the large model has fallen behind, has %o after “%s” heard by the %s',
  async (speaker, heard, text) => {
    const listening = new Recogniser(folder).listen(() => {}, speaker)
    listening.hear(sound)
    listening.hear(sound)
    Object.assign(engines[0]!, { isSlow: true, heard })
    listening.hear(sound)
    expect(await listening.finish()).toMatchObject([{ text }])
  },
)

it('forgets a slow moment after ten minutes, but not what was spoken last', async () => {
  const { Engine } = await vi.importActual<typeof import('./engine')>('./engine')
  const engine = new Engine(modelIn(folder)!, () => {})
  vi.useFakeTimers()
  child.emit('message', { slow: true })
  vi.advanceTimersByTime(599_000)
  expect(engine.isSlow).toBe(true)
  for (const said of [[{ language: 'de' }], []]) child.emit('message', { id: 1, said })
  vi.advanceTimersByTime(1000)
  expect(engine).toMatchObject({ isSlow: false, heard: 'de' })
  vi.useRealTimers()
})

it('takes only the languages for which the large model has a sign', () => {
  const other = join(folder, 'other')
  const tags = ['de', 'de-DE', 'en-GB', 'en-US', 'id-ID', 'nb-NO', 'pt-PT', 'pt-BR']
  writeModel(other, Object.fromEntries(tags.map((tag) => [tag, ['▁Hello', '▁world.']])))
  const signs = tags.filter((tag) => !['de', 'id-ID'].includes(tag)).map((tag, id) => `<${tag}> ${99 + id}\n`)
  appendFileSync(join(other, 'tokens.txt'), signs.join(''))
  const model = modelIn(other)!
  expect(languagesOf(model).map((code) => tagFor(code, model))).toEqual(['en-US', 'de-DE', 'nb-NO', 'pt-BR'])
  expect(tagFor('en-GB', model)).toBe('en-GB')
})

it('gives the large model a little silence before the sound, and words their own times', async () => {
  const { default: engine } = await import('sherpa-onnx-node')
  const { createStream } = engine.OnlineRecognizer.prototype
  const reports: Report[] = []
  const streams = await Streams.load(modelIn(folder)!, (report) => reports.push(report))
  const heard: number[] = []
  const made = vi.spyOn(engine.OnlineRecognizer.prototype, 'createStream')
  made.mockImplementation(function (this: InstanceType<typeof engine.OnlineRecognizer>) {
    const stream = createStream.call(this)
    const accept = stream.acceptWaveform.bind(stream)
    stream.acceptWaveform = (wave) => {
      heard.push(...wave.samples)
      accept(wave)
    }
    return stream
  })
  streams.take({ id: 1, begin: { expected: 'en', traditional: false, live: false } })
  streams.take({ id: 1, hear: twoTones() })
  streams.take({ id: 1, end: 'finish' })
  await vi.waitFor(() => expect(reports).toMatchObject([{ said: [{ text: 'Hello world.' }] }]))
  made.mockRestore()
  // The first tone begins after 200 ms.
  expect(heard.findIndex(Boolean) / 16).toBeCloseTo(500, 0)
  expect(reports).toMatchObject([{ said: [{ startMs: expect.toSatisfy((ms) => Math.abs(ms - 200) < 100) }] }])
})

it('doesn’t begin again with a recording that nobody waits for any more', async () => {
  const gone = new AbortController()
  const said = new Recogniser(folder).understand(sound, {}, gone.signal)
  gone.abort()
  await expect(said).rejects.toThrow()
  expect(engines.map(({ asked }) => asked)).toEqual([1])
})

it.each([
  [1000, [{ slow: true }]],
  [1, []],
])('tells when half a second of sound takes %i ms', async (ms, told) => {
  const reports: Report[] = []
  const model = modelIn(folder)!
  const streams = await Streams.load(model, (report) => reports.push(report))
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += ms))
  streams.take({ id: 1, begin: { expected: 'en', traditional: false, live: false } })
  streams.take({ id: 1, hear: Buffer.concat([twoTones(), twoTones(), twoTones(), twoTones()]) })
  streams.take({ id: 1, end: 'finish' })
  await vi.waitFor(() => expect(reports.at(-1)).toHaveProperty('said'))
  clock.mockRestore()
  expect(reports.slice(0, -1)).toEqual(told)
})
