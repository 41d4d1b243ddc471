/*
 * Tests reading aloud from end to end: texts are added to a running service, and their sound,
 * timings and voices are fetched over HTTP. All tests share one service and mostly one person,
 * Anna. Sound is measured by its size, at 6 bytes for a millisecond. The order matters: the last
 * group gives the service other voices, which changes what the same texts get.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { refusalOf } from '@ravvel/contract/errors'
import {
  type ListenChunk,
  type ListenChunkTimings,
  type ListenDraft,
  ListenVoices,
} from '@ravvel/contract/listen'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { SpeakingService } from '../../../tests/service'

let service: SpeakingService
let anna: Record<string, string>

beforeAll(async () => {
  service = await SpeakingService.start()
  anna = await signIn('anna@example.com')
})
afterAll(() => service.close())

async function signIn(email: string): Promise<Record<string, string>> {
  // The empty headers keep the default out: `anna` isn't set at the first sign-in, and at a later
  // one her token would go along.
  const session = await ask('POST /test/sign-in', { email }, {})
  return { Authorization: `Bearer ${((await session.json()) as { accessToken: string }).accessToken}` }
}

async function ask(signature: string, body?: unknown, headers = anna): Promise<Response> {
  const [method = '', path] = signature.split(' ')
  // A form goes to `fetch` untouched, which then adds the boundary to its content type. Without a
  // body this stays undefined, as a GET needs it.
  const raw = body instanceof FormData ? body : JSON.stringify(body)
  const answer = await fetch(service.address + path, { method, headers, body: raw })
  // Refusals are thrown, so tests expect them with `rejects` instead of looking at the status of
  // an answer.
  if (!answer.ok) throw await refusalOf(answer)
  return answer
}

const add = async (text: string, headers?: Record<string, string>): Promise<ListenDraft> =>
  (
    await ask('POST /v1/listen/items', { source: 'text', text }, { ...anna, ...headers })
  ).json() as Promise<ListenDraft>

const TEXT =
  'The train will be ten minutes late because of the traffic. We can walk to the café, said “Dr. Smith”, ' +
  'and wait there until it comes.\n\nIt was built in 1984, and it’s still the best place for a cup of coffee.'

describe('a text that is read aloud', () => {
  it('is cut into chunks that cover it, the first of them short', async () => {
    const { chunks, voice, language } = await add(TEXT)
    expect({ voice, language }).toEqual({ voice: 'claire', language: 'en' })
    const read = chunks.map(({ start, end }) => TEXT.slice(start, end))
    // Compared word by word, because the white space between two chunks may belong to neither of
    // them. A word lost, doubled or cut in two would still show.
    expect(read.join(' ').split(/\s+/)).toEqual(TEXT.split(/\s+/))
    expect(read[0]!.length).toBeLessThan(140)
  })

  it('is heard before it is spoken to its end, and understood', async () => {
    const { chunks } = await add(TEXT)
    const path = `GET /v1/listen/audio/${chunks[0]!.id}?voice=owen`
    const first = await ask(path)
    // While the chunk is still being spoken its length isn't known, so the first answer has none.
    // The second one does, and it has to match what was heard.
    expect(first.headers.get('content-length')).toBeNull()
    const sound = await first.blob()
    expect((await ask(path)).headers.get('content-length')).toBe(String(sound.size))

    // The sound goes back in as a dictation, so it has to be speech that the service itself
    // understands.
    const form = new FormData()
    const audio = { format: 'm4a', sampleRateHz: 24_000, durationMs: 3000 }
    form.set('metadata', JSON.stringify({ requestId: crypto.randomUUID(), audio }))
    form.set('audio', sound)
    const { raw } = (await (await ask('POST /v1/dictations', form)).json()) as { raw: string }
    // The recogniser may write the number as a word or in digits.
    expect(raw).toMatch(/(ten|10) minutes late because of the traffic/)
  })

  it('tells when each of its words is heard', async () => {
    const { chunks } = await add(TEXT)
    const { id, start, end } = chunks.at(-1)!
    const spoken = TEXT.slice(start, end)
    const download = await ask(`GET /v1/listen/download/${id}?voice=claire`)
    const bytes = Buffer.from(await download.arrayBuffer())
    // A download is the timings as JSON with the sound right behind them. The header gives the
    // length of the JSON in bytes, not letters, so the buffer is cut before it is decoded.
    const length = Number(download.headers.get('x-listen-timings-length'))
    const timings = JSON.parse(bytes.toString('utf8', 0, length)) as ListenChunkTimings
    expect(timings).toEqual(await (await ask(`GET /v1/listen/timings/${id}?voice=claire`)).json())

    const { words, durationMs } = timings
    expect(words.map(({ w }) => w)).toEqual(spoken.match(/[\p{L}\p{N}’]+/gu))
    // `cs` and `ce` count from the beginning of the chunk, not of the whole text.
    expect(words.map(({ cs, ce }) => spoken.slice(cs, ce))).toEqual(words.map(({ w }) => w))
    const times = words.flatMap(({ s, e }) => [s, e])
    // Already sorted when flattened means that no word ends before it starts or starts before the
    // one ahead of it has ended.
    expect(times).toEqual(times.toSorted((a, b) => a - b))
    // What is left after the timings is sound: 18,000 bytes would be 3000 ms.
    expect(durationMs).toBe((bytes.length - length) / 6)
    // Less than half a second may follow the last word, or the timings have drifted from the
    // sound.
    expect(durationMs - times.at(-1)!).toBeLessThan(500)
  })

  it('belongs to the person who added it', async () => {
    const { chunks } = await add(TEXT)
    const bob = await signIn('bob@example.com')
    // Somebody else's chunk is answered with 404, as if it didn't exist.
    await expect(ask(`GET /v1/listen/audio/${chunks[0]!.id}`, undefined, bob)).rejects.toMatchObject({
      status: 404,
    })
  })
})

const ENGINES = { 'X-Listen-Engines': 'cloud, device, device-books, cloud-languages' }

it.each([
  ['Wir fahren morgen nach München, weil dort die Sonne scheint.', 'de', 'greta'],
  ['我們今天去學校學習中文，你們要不要來？', 'zh-Hant', 'meiling'],
  ['Dnes je krásné počasí a půjdeme na procházku do lesa.', 'cs', ''],
])('finds the voice for “%s”', async (text, language, voice) => {
  const draft = await add(text, ENGINES)
  // A language without a voice here gets an empty one and is left to the device. Where there is a
  // voice, `false` is spread, which adds nothing to the expectation.
  expect(draft).toMatchObject({ language, voice, ...(!voice && { engine: 'device' }) })
  if (voice) expect((await ask('POST /v1/listen/speak', { text })).headers.get('x-listen-voice')).toBe(voice)
})

// The Japanese sentence is refused only with the voices from the start; once the natural ones are
// there, a later test expects a voice for it.
it.each([
  ['a language without a voice', '今日は天気がいいですね。散歩に行きましょう。', 'language'],
  ['a text without words', '*** … ***', 'not_readable'],
])('refuses %s', async (_, text, reason) => {
  await expect(add(text, ENGINES)).rejects.toMatchObject({ reason })
  await expect(ask('POST /v1/listen/speak', { text })).rejects.toMatchObject({ reason })
})

it('lets every voice say who it is', async () => {
  const { voices } = ListenVoices.parse(await (await ask('GET /v1/listen/voices')).json())
  for (const { id } of voices) {
    const preview = await (await ask(`GET /v1/listen/voices/${id}/preview`)).arrayBuffer()
    // At 6000 bytes a second this is more than three seconds of sound. The id is there to name the
    // voice that fails.
    expect(preview.byteLength, id).toBeGreaterThan(3 * 6000)
  }
})

it('speaks slowly and without a length when a test asks', async () => {
  const path = 'GET /v1/listen/voices/claire/preview'
  await ask(path).then((answer) => answer.blob())
  await service.fault({ route: 'GET /v1/listen/voices/:id/preview', bytesPerSecond: 60_000, noLength: true })
  const started = performance.now()
  const answer = await ask(path)
  expect(answer.headers.get('content-length')).toBeNull()
  const { size } = await answer.blob()
  // At 60,000 bytes a second, 18,000 bytes take 300 ms, so at least 100 ms have to pass: 200 ms
  // are allowed for inexact timing.
  expect(performance.now() - started).toBeGreaterThan((size / 60_000) * 1000 - 200)
})

describe('natural voices', () => {
  // Set by the first test of this group and used by the last, so they can't run alone or in
  // another order.
  let folder: string
  const lengthOf = async (id: string) =>
    (await (await ask(`GET /v1/listen/audio/${id}?voice=claire`)).arrayBuffer()).byteLength / 6
  const timingsOf = async (id: string) =>
    (await (await ask(`GET /v1/listen/timings/${id}?voice=claire`)).json()) as ListenChunkTimings
  const list = async () => ListenVoices.parse(await (await ask('GET /v1/listen/voices')).json())
  // The change of voices takes a while after the files are there or gone, so the list is asked
  // again until its first voice names the model.
  const speakWith = (model: string) =>
    expect.poll(async () => (await list()).voices[0]!.model, { timeout: 60_000 }).toBe(model)

  it('take over in the middle of a text; what was heard of it before stays as devices know it', async () => {
    const { chunks } = await add(TEXT)
    const [heard, next] = chunks as [ListenChunk, ListenChunk]
    // Fetching the sound makes this chunk one that was heard with the old voices. `next` isn't
    // fetched until the new ones are in place.
    const before = await lengthOf(heard.id)
    folder = service.gainVoices()
    service.learn({
      'en-US': ['▁The▁children▁went▁down▁to▁the▁beach', '▁in▁the▁morning▁and▁looked▁for▁shells.'],
    })
    await speakWith('supertonic')
    // Once right after the change and once after a restart, so the old sound has to outlast the
    // process that spoke it.
    for (let starts = 0; starts < 2; starts++) {
      expect((await timingsOf(heard.id)).durationMs).toBe(before)
      expect(await lengthOf(heard.id)).toBe(before)
      await service.stop()
      await service.start()
    }
    // The same text added again gets chunks of its own, which are spoken with the new voice and so
    // differ in length.
    const again = (await add(TEXT)).chunks[0]!
    expect(await lengthOf(again.id)).not.toBe(before)
    for (const { id } of [next, again]) {
      const { durationMs, words } = await timingsOf(id)
      expect(await lengthOf(id)).toBe(durationMs)
      expect(words.at(-1)!.e).toBeLessThan(durationMs)
    }
    const { language, voice } = await add('今日は天気がいいですね。散歩に行きましょう。')
    expect({ language, voice }).toEqual({ language: 'ja', voice: 'hana' })
  })

  it('say a chunk again as its marks were told, also where somebody waits for it now', async () => {
    const sentence = 'The boat came in late, and its crew went home to the old town by the sea. '
    const { chunks } = await add(sentence.repeat(12))
    const { id } = chunks[1]!
    const download = await ask(`GET /v1/listen/download/${id}?voice=claire`)
    // The header's number is taken off, because the timings at the front are no sound.
    const size =
      (await download.arrayBuffer()).byteLength - Number(download.headers.get('x-listen-timings-length'))
    const { durationMs } = await timingsOf(id)
    expect(durationMs).toBe(size / 6)
    await service.stop()
    await service.start()
    // After the restart the chunk has to come out exactly as long as its timings said before, or
    // the marks on its words would no longer fit.
    expect([(await timingsOf(id)).durationMs, await lengthOf(id)]).toEqual([durationMs, durationMs])
  })

  it('leave everything to the others when their model is damaged', async () => {
    const { chunks } = await add(TEXT)
    const [{ id }] = chunks as [ListenChunk]
    const natural = await lengthOf(id)
    await service.stop()
    // The file is overwritten while the service is stopped, so it meets the damage when it starts.
    writeFileSync(join(folder, 'tts.json'), '{}')
    await service.start()
    // The chunk that had a natural voice is spoken by another one now, so its length changes, but
    // it is still answered.
    expect(await lengthOf(id)).not.toBe(natural)
    await speakWith('flite')
  })
})
