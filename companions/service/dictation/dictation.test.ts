/*
 * Runs the built service as a process of its own and talks to it over HTTP and WebSocket, with
 * voices made by flite and small models written on the spot. The tests share one data folder and
 * one signed-in person, and some groups stop and start the service with another speech model.
 * Since those groups hand a running service back when they end, and some tests build on what an
 * earlier one fetched or finished, the order of the tests matters.
 */
import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Session } from '@ravvel/contract/account'
import { DictationResult } from '@ravvel/contract/dictation'
import { refusalOf } from '@ravvel/contract/errors'
import { DictationSessionResult } from '@ravvel/contract/segments'
import { StreamServerMessage } from '@ravvel/contract/stream'
import { EditResult, type Languages } from '@ravvel/contract/voice'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import WebSocket from 'ws'
import { twoTones, writeModel } from '../speech/testing/model'
import { Mozilla } from '../translation/testing/mozilla'

/**
 * Holds the database, the recordings and the models. It outlives each restart of the service,
 * which is how the tests see what is remembered, and goes at the very end.
 */
const folder = mkdtempSync(join(tmpdir(), 'ravvel-dictation-'))
let service: ChildProcess
let address: string
let headers: Record<string, string>
let mozilla: Mozilla

/** What the service had to complain about. */
let complaints: string[]

/**
 * Needs the service to be built already, since it runs the bundle in out. Port 0 lets the system
 * pick a free one, and the first line of output tells which. The complaints start afresh, so a
 * test sees those of the present process.
 */
async function start(model = ''): Promise<void> {
  const env = {
    ...process.env,
    RAVVEL_SERVICE_DATA: join(folder, 'service.sqlite'),
    RAVVEL_SERVICE_TEST: '1',
    RAVVEL_SPEECH_MODEL: model,
    RAVVEL_MODELS: join(folder, 'models'),
    RAVVEL_TRANSLATION_SERVER: mozilla.address,
  }
  service = spawn(process.execPath, ['out/service/index.cjs', '--port', '0'], {
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  complaints = []
  createInterface({ input: service.stderr! }).on('line', (line) => complaints.push(line))
  // Waiting for this line also means that the service is ready to be called.
  const [line] = (await once(createInterface({ input: service.stdout! }), 'line')) as [string]
  address = line.replace('listening on ', '')
}

async function stop(): Promise<void> {
  service.kill()
  // The exit is awaited so that the next process doesn't meet the old one on the same database.
  await once(service, 'exit')
}

beforeAll(async () => {
  // Has to come first, because start passes its address on to the service.
  mozilla = await Mozilla.start()
  await start()
  const session: Session = await call('POST /test/sign-in', { email: 'speaker@example.com' })
  headers = { Authorization: `Bearer ${session.accessToken}` }
})

afterAll(async () => {
  await stop()
  mozilla.close()
  rmSync(folder, { recursive: true })
})

async function call<T>(signature: string, body?: unknown, more: Record<string, string> = {}): Promise<T> {
  const [method = '', path] = signature.split(' ')
  // Forms and bytes are sent as they are, anything else as JSON. A refusal is thrown as an error
  // with its code and status, which the tests match with rejects. An answer that isn't plain JSON,
  // such as an event stream, comes back as text.
  const raw = body instanceof FormData || body instanceof Uint8Array
  const response = await fetch(address + path, {
    method,
    headers: { ...headers, ...more },
    body: raw ? (body as FormData) : JSON.stringify(body),
  })
  if (!response.ok) throw await refusalOf(response)
  if (response.headers.get('content-type') !== 'application/json') return (await response.text()) as T
  return response.json() as Promise<T>
}

/** A voice says these words, as the application records them. */
function spoken(words: string, format = 'wav', voice = 'awb'): Buffer {
  // A name of its own for each recording, so that none overwrites another. Both flite and ffmpeg
  // have to be installed.
  const path = join(folder, `${randomUUID()}.wav`)
  execFileSync('flite', ['-voice', voice, '-t', words, path])
  if (format === 'wav') return readFileSync(path)
  const compressed = path.replace('.wav', `.${format}`)
  execFileSync('ffmpeg', ['-v', 'error', '-i', path, '-ar', '16000', compressed])
  return readFileSync(compressed)
}

const SENTENCE = 'I will be ten minutes late because of the traffic.'
const HEADER_BYTES = 44
/**
 * A real header followed by zeros: 16,000 samples of two bytes make 32,000 bytes, one second of
 * silence.
 */
const silence = Buffer.concat([spoken('a').subarray(0, HEADER_BYTES), Buffer.alloc(32_000)])

function upload(audio: Buffer, more: object = {}): FormData {
  const form = new FormData()
  // What a test passes is spread last and replaces these facts, as with requestId: 'none'. The
  // duration is the same whatever the sound.
  const facts = {
    requestId: randomUUID(),
    audio: { format: 'wav', sampleRateHz: 16_000, durationMs: 3000 },
    ...more,
  }
  form.set('metadata', JSON.stringify(facts))
  form.set('audio', new Blob([new Uint8Array(audio)]), 'audio')
  return form
}

/** A dictation that has begun; `over` answers everything that was said to it. */
async function begin(more: object = {}) {
  const socket = new WebSocket(`${address.replace('http', 'ws')}/v1/dictation/stream`, { headers })
  const messages: StreamServerMessage[] = []
  // Settles when the socket closes, with the messages in the order they came. After a final or an
  // error the client closes by itself; a dictation that gets neither has to be closed by the test,
  // or this waits on.
  const over = new Promise<StreamServerMessage[]>((resolve, reject) => {
    socket.on('message', (data) => {
      const message = StreamServerMessage.parse(JSON.parse(data.toString()))
      messages.push(message)
      if (message.type === 'final' || message.type === 'error') socket.close(1000, 'done')
    })
    socket.on('error', reject)
    socket.on('close', () => resolve(messages))
  })
  await once(socket, 'open')
  const tell = (message: object) => socket.send(JSON.stringify(message))
  const hear = (sound: Buffer) => {
    // 3200 bytes are a tenth of a second at 16,000 samples of two bytes, so the sound arrives in
    // pieces as from a microphone. The last piece may be shorter.
    for (let at = 0; at < sound.length; at += 3200) socket.send(sound.subarray(at, at + 3200))
  }
  tell({ type: 'start', sessionId: randomUUID(), encoding: 'pcm16', ...more })
  return { tell, hear, over, close: () => socket.close() }
}

async function dictate(sound: Buffer, more?: object): Promise<StreamServerMessage[]> {
  const { hear, tell, over } = await begin(more)
  hear(sound)
  tell({ type: 'endStream' })
  return over
}

describe('a recording sent whole', () => {
  it.each(['wav', 'm4a'])('is understood as %s', async (format) => {
    const answer = await call('POST /v1/dictations', upload(spoken(SENTENCE, format)))
    expect(DictationResult.parse(answer)).toMatchObject({
      raw: SENTENCE,
      formatted: SENTENCE,
      language: 'en',
    })
  })

  it('can be watched while it is written', async () => {
    const stream = await call<string>('POST /v1/dictations', upload(spoken(SENTENCE)), {
      Accept: 'text/event-stream',
    })
    const names = [...stream.matchAll(/^event: (\w+)$/gm)].map(([, name]) => name)
    // Just the first two and the last are compared, since the number of deltas may vary.
    expect([names[0], names[1], names.at(-1)]).toEqual(['recognized', 'delta', 'result'])
  })

  // These forms are made while the tests are collected, before the service runs. German is refused
  // because the service was started without a speech model.
  it.each([
    ['silence', upload(silence), 'no_speech'],
    ['no sound', upload(Buffer.from('no sound at all')), 'unsupported_format'],
    ['another language', upload(spoken('a'), { language: 'de' }), 'not_configured'],
    ['no id', upload(spoken('a'), { requestId: 'none' }), 'bad_request'],
  ])('refuses %s', async (_, form, code) => {
    await expect(call('POST /v1/dictations', form)).rejects.toMatchObject({ code })
  })

  it('changes a selection as it is told', async () => {
    const edit = upload(spoken('make it a list', 'wav', 'rms'), {
      selection: 'We need milk, bread and eggs.',
    })
    const answer = EditResult.parse(await call('POST /v1/edits', edit))
    expect(answer).toMatchObject({ text: 'We need:\n• Milk\n• Bread\n• Eggs', changed: true, reason: null })
  })
})

describe('a live dictation', () => {
  // Raw samples have no header, so that of the WAV file is cut off; the Opus file is sent whole,
  // with its container.
  it.each([
    ['pcm16', spoken(SENTENCE).subarray(HEADER_BYTES)],
    ['ogg_opus', spoken(SENTENCE, 'opus')],
  ])('is understood as %s, with its text so far', async (encoding, sound) => {
    const messages = await dictate(sound, { encoding })
    // A set, because how many partial texts and acknowledgements arrive isn't fixed.
    const types = new Set(messages.map(({ type }) => type))
    expect([...types].sort()).toEqual(['ack', 'final', 'partial', 'ready'])
    expect(messages.at(-1)).toMatchObject({ type: 'final', formatted: SENTENCE })
  })

  it('is a part of the sentence that it was said into', async () => {
    const { hear, tell, over } = await begin()
    hear(spoken('Because of the traffic.').subarray(HEADER_BYTES))
    // The context comes after the sound and still counts. Text before the cursor makes "Because"
    // lower case, and text after it takes away the full stop.
    tell({ type: 'context_update', context: { beforeText: 'I am late ', afterText: ' in town.' } })
    tell({ type: 'endStream' })
    expect((await over).at(-1)).toMatchObject({ formatted: 'because of the traffic', ownStyle: true })
  })

  it('ends in an error when nobody speaks', async () => {
    const messages = await dictate(silence.subarray(HEADER_BYTES))
    expect(messages.at(-1)).toMatchObject({ type: 'error', code: 'no_speech' })
  })

  it('hears nothing of one that was cancelled before it', async () => {
    const sound = spoken(SENTENCE).subarray(HEADER_BYTES)
    const cancelled = await begin()
    cancelled.hear(spoken('What time does the train to London leave?').subarray(HEADER_BYTES))
    cancelled.tell({ type: 'cancel' })

    // The second dictation gets its sound in two halves, and the cancelled one is sent more in
    // between. If the service mixed them up, the sentence would come out different or "train"
    // would turn up in it.
    const next = await begin()
    next.hear(sound.subarray(0, 32_000))
    cancelled.hear(sound)
    cancelled.tell({ type: 'endStream' })
    // A cancelled dictation gets no final and no error, so nothing else would close it.
    cancelled.close()
    next.hear(sound.subarray(32_000))
    next.tell({ type: 'endStream' })

    const messages = await next.over
    expect(messages.at(-1)).toMatchObject({ type: 'final', formatted: SENTENCE })
    expect(JSON.stringify(messages)).not.toContain('train')
    expect((await cancelled.over).filter(({ type }) => type === 'final' || type === 'error')).toEqual([])
  })
})

describe('a dictation in segments', () => {
  const facts = () => ({ sessionId: randomUUID(), audio: { format: 'wav', sampleRateHz: 16_000 } })
  const put = (id: string, index: number, audio: Buffer) =>
    call(`PUT /v1/dictation-sessions/${id}/segments/${index}`, audio)
  const finish = (id: string, segments: number) =>
    call<DictationSessionResult>(`POST /v1/dictation-sessions/${id}/finish`, { segments })

  it('is put together in order, once it is complete', async () => {
    const session = facts()
    const id = session.sessionId
    const [first, second] = [spoken('I will be ten minutes late'), spoken('because of the traffic')]
    await call('POST /v1/dictation-sessions', session)
    // The second segment is sent first, and sent again: the repeat is accepted but reported as not
    // new, so a client may retry.
    expect(await put(id, 1, second)).toMatchObject({ isNew: true, index: 1 })
    expect(await put(id, 1, second)).toMatchObject({ isNew: false })
    // The silent segment is refused and leaves no trace: finishing with two segments works below.
    await expect(put(id, 2, silence)).rejects.toMatchObject({ status: 422, code: 'no_speech' })
    // One session is still open, so the same person can't begin another.
    await expect(call('POST /v1/dictation-sessions', facts())).rejects.toMatchObject({
      status: 409,
      reason: 'session_open',
    })
    // Two segments are announced but index 0 hasn't come. The session stays open and can still be
    // completed.
    await expect(finish(id, 2)).rejects.toMatchObject({ status: 409, reason: 'segments_missing' })

    await put(id, 0, first)
    const result = DictationSessionResult.parse(await finish(id, 2))
    expect(result.formatted).toBe(SENTENCE)
    // Finishing twice gives the same result, for a client that missed the first answer.
    expect(await finish(id, 2)).toEqual(result)
  })

  it('takes the last segment together with the finish', async () => {
    const session = facts()
    // Can begin because the test before finished its session; had that one stayed open, this would
    // be refused.
    await call('POST /v1/dictation-sessions', session)
    const path = `POST /v1/dictation-sessions/${session.sessionId}/finish?segments=1`
    const result = await call<DictationSessionResult>(path, spoken(SENTENCE), { 'Content-Type': 'audio/wav' })
    expect(result.formatted).toBe(SENTENCE)
  })
})

const MODEL = join(folder, 'model')
/**
 * The mark ▁ begins a new word: the German pieces join to "Hallo Welt." with a space, the Chinese
 * ones have no mark and join without.
 */
const LANGUAGES: Parameters<typeof writeModel>[1] = {
  'en-US': ['▁Hello', '▁world.'],
  de: ['▁Hallo', '▁Welt.'],
  zh: ['这个', '国。'],
}
const tones = Buffer.concat([silence.subarray(0, HEADER_BYTES), twoTones()])
// Offset 40 of the header holds the size of the sound. The header was borrowed from another
// recording, so the size is set to that of the tones.
tones.writeUInt32LE(tones.length - HEADER_BYTES, HEADER_BYTES - 4)
const heard = async (sound: Buffer, more?: object) =>
  DictationResult.parse(await call('POST /v1/dictations', upload(sound, more)))

describe('a speech model', () => {
  const languages = () => call<Languages>('GET /v1/languages')

  // Each test writes its own model and starts its own service, so the shared service is stopped
  // first and started again without a model for the groups that follow.
  beforeEach(() => rmSync(MODEL, { recursive: true, force: true }))
  afterEach(stop)
  beforeAll(stop)
  afterAll(() => start())

  it('is used as soon as it has arrived, in every language it knows', async () => {
    // The path is passed before anything is there, and until the model arrives just English is
    // understood.
    await start(MODEL)
    expect((await languages()).spoken).toEqual(['en'])
    await expect(heard(tones, { language: 'de' })).rejects.toThrow('Only English can be understood here')

    // Written under another name and then renamed, so that the service can't find a model that is
    // half written.
    writeModel(`${MODEL}.part`, LANGUAGES)
    renameSync(`${MODEL}.part`, MODEL)
    expect((await languages()).spoken).toEqual(['zh', 'en', 'de'])
    await expect(heard(tones, { language: 'fr' })).rejects.toThrow('Only Chinese, English, and German can')
    expect(await heard(tones)).toMatchObject({ formatted: 'Hello world.', language: 'en' })
    // The model knows plain "de", which serves for Austrian German too, and the answer keeps the
    // language as it was asked for.
    expect(await heard(tones, { language: 'de-AT' })).toMatchObject({ raw: 'Hallo Welt.', language: 'de-AT' })
    const traditional = { language: 'zh', locale: 'zh-Hant-TW' }
    // The model writes 这个国。 in simplified characters; the locale turns 个 into 個 and 国 into 國, in
    // the raw text as well.
    expect(await heard(tones, traditional)).toMatchObject({ raw: '這個國。', formatted: '這個國。' })

    const live = await dictate(twoTones(), { language: 'de' })
    expect(live).toContainEqual(expect.objectContaining({ type: 'partial', text: 'Hallo' }))
    expect(live.at(-1)).toMatchObject({ type: 'final', formatted: 'Hallo Welt.', language: 'de' })
    expect(complaints).toEqual([])
  })

  // The first file breaks off after 900 bytes; the second is complete but is the joiner in the
  // encoder's place.
  it.each([
    ['is cut off', () => truncateSync(join(MODEL, 'encoder.onnx'), 900)],
    [
      'is of another kind',
      () => writeFileSync(join(MODEL, 'encoder.onnx'), readFileSync(join(MODEL, 'joiner.onnx'))),
    ],
  ])('costs nobody a dictation when it %s', async (_, spoil) => {
    writeModel(MODEL, LANGUAGES)
    spoil()
    await start(MODEL)
    const live = await dictate(spoken(SENTENCE).subarray(HEADER_BYTES))
    expect(live.at(-1)).toMatchObject({ type: 'final', formatted: SENTENCE })
    expect(await heard(spoken(SENTENCE))).toMatchObject({ formatted: SENTENCE })
    expect((await languages()).spoken).toEqual(['en'])
    // Exactly one complaint, though two dictations were heard with the broken model in place.
    expect(complaints).toEqual([expect.stringContaining('can’t be used')])
  })

  it('is loaded again when its process is killed, and the dictation is heard all the same', async () => {
    writeModel(MODEL, LANGUAGES)
    await start(MODEL)
    const dictation = await begin({ language: 'de' })
    // Half a second of sound is under way before the process is killed. The final text needs both
    // words, so what was sent before the kill must not be lost.
    dictation.hear(twoTones().subarray(0, 16_000))
    await expect.poll(() => engines().length).toBe(1)
    // Another dictation gets its answer while the live one is still open.
    expect(await heard(tones)).toMatchObject({ formatted: 'Hello world.' })
    process.kill(engines()[0]!, 'SIGKILL')
    dictation.hear(twoTones().subarray(16_000))
    dictation.tell({ type: 'endStream' })
    expect((await dictation.over).at(-1)).toMatchObject({ type: 'final', formatted: 'Hallo Welt.' })
    expect(complaints).toEqual([expect.stringContaining('loaded again')])
  })

  const engines = () =>
    spawnSync('pgrep', ['-P', `${service.pid}`, '-f', '--', '--hear'], { encoding: 'utf8' })
      .stdout.split('\n')
      .filter(Boolean)
      .map(Number)
})

describe('a translation', () => {
  const restart = async (model?: string) => {
    await stop()
    await start(model)
  }
  const translated = (language: string, translateTo: string, more = {}) =>
    heard(tones, { language, translateTo, ...more })

  beforeAll(() => {
    writeModel(MODEL, LANGUAGES)
    // There is no direct model from German to Spanish, so a translation between them has to go
    // through these two.
    mozilla.teach('de', 'en', { word: 'Hi' })
    mozilla.teach('en', 'es', { word: 'Hola' })
    return restart(MODEL)
  })
  afterAll(() => restart())

  it('goes through English, and into the other script of Chinese without any model', async () => {
    // The first answer comes untranslated, with translatedTo null, rather than waiting for the
    // models. Asking again until they have arrived then gives the translation.
    expect(await translated('de', 'es')).toMatchObject({ formatted: 'Hallo Welt.', translatedTo: null })
    await expect
      .poll(() => translated('de', 'es'), { timeout: 30_000 })
      .toMatchObject({
        raw: 'Hallo Welt.',
        formatted: expect.stringMatching(/^Hola( Hola)*$/),
        language: 'de',
        translatedTo: 'es',
      })
    // Within one language the text stays as it is and counts as translated.
    expect(await translated('de', 'de-AT')).toMatchObject({ formatted: 'Hallo Welt.', translatedTo: 'de-AT' })
    // No Chinese model was taught, so these work by changing the script. The last case asks for
    // the script that the locale already gives.
    for (const [locale, translateTo, formatted] of [
      ['zh-CN', 'zh-Hant', '這個國。'],
      ['zh-TW', 'zh-Hans', '这个国。'],
      ['zh-TW', 'zh-Hant', '這個國。'],
    ])
      expect(await translated('zh', translateTo!, { locale })).toMatchObject({
        formatted,
        translatedTo: translateTo,
      })
  })

  it('is a part of a sentence by the rules of its own language', async () => {
    const context = { beforeText: 'La casa es ', afterText: ' vieja.' }
    // Expects the translation at the first attempt, which relies on the model that the test before
    // has fetched. The capital of Hola stays although text stands before it.
    const messages = await dictate(twoTones(), { language: 'en', translateTo: 'es', context })
    expect(messages.at(-1)).toMatchObject({ formatted: expect.stringMatching(/^Hola/), translatedTo: 'es' })
  })

  it('uses no model that was damaged since it came, but fetches it again', async () => {
    const model = join(folder, 'models/translation/en-es')
    // Cuts each file to 1000 bytes while it lies on disk; the restart makes the service read the
    // files anew.
    for (const name of readdirSync(model)) truncateSync(join(model, name), 1000)
    await restart(MODEL)
    // The damaged model costs the translation but not the dictation, which comes back in English
    // while a new copy is fetched.
    expect(await translated('en', 'es')).toMatchObject({ formatted: 'Hello world.', translatedTo: null })
    expect(complaints[0]).toMatch(/en-es is damaged/)
    await expect.poll(() => translated('en', 'es'), { timeout: 30_000 }).toMatchObject({ translatedTo: 'es' })
  })
})

it('misbehaves on demand', async () => {
  // Sets a fault for the languages route. Each one hits a single call: nothing takes it back, and
  // yet the last call of this test has to succeed.
  const fault = (more: object) => call('POST /test/faults', { route: 'GET /v1/languages', ...more })
  const languages = () => call('GET /v1/languages')
  await fault({ refuse: { code: 'rate_limited', retryAfter: 3 } })
  await expect(languages()).rejects.toMatchObject({ status: 429, retryAfter: 3 })
  // A dropped connection fails in fetch; an answer cut after five bytes can't be read as JSON.
  // Either way the caller sees an error.
  for (const broken of [{ drop: true }, { cutAfterBytes: 5 }]) {
    await fault(broken)
    await expect(languages()).rejects.toThrow()
  }
  await languages()
})

it('remembers after a restart who is signed in, and how their texts should sound', async () => {
  await call('PUT /v1/styles/instructions/email', { instructions: 'more formal please' })
  await stop()
  await start()
  // Sends the access token from before the restart, so an answer at all shows that the sign-in was
  // kept.
  const { categories } = await call<{ categories: object[] }>('GET /v1/styles/instructions')
  expect(categories[1]).toMatchObject({ kind: 'email', instructions: 'more formal please' })
})
