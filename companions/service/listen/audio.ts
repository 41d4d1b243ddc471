/*
 * Answers requests for sound: chunks by id, texts sent along, downloads with timings, and voice
 * previews. For chunks, scriptFor gets text and voice from chunkFor, the one shared Speaker makes
 * a Speech of them, and the routes shape that into a reply. Timings go round: onSaid hands them to
 * keepSpoken, and a later request finds them as spoken. An id can be heard once chunksOf has
 * remembered it for the same person.
 */
import { LISTEN_MAX_CHARS, type ListenChunk, ListenChunkTimings, ListenVoices } from '@ravvel/contract/listen'
import * as z from 'zod'
import { refuse } from '../refusal'
import { bytes, Reply } from '../router'
import type { Area } from '../service'
import { type Script, Speaker, type Speech, type Timings } from '../speaking/speaker'
import { introductionOf, type Voice } from '../speaking/voices'
import { chunkFor, chunksOf, readingOf } from './chunks'
import { keepSpoken } from './spoken'

const SpokenText = z.object({ text: z.string().min(1).max(LISTEN_MAX_CHARS), voice: z.string().optional() })

/** Everything that is heard: texts and chunks as MP3, when their words are heard, and the voices. */
export const audio: Area = (service) => {
  const { route, onClose, voices, warm } = service
  const speaker = new Speaker(voices.natural)
  onClose(() => speaker.close())
  // The first text should be heard as soon as any other.
  if (warm) for (const it of [speaker, voices.natural]) it.warm()

  // If this chunk was kept as spoken plainly, chunkFor returns the voice with natural set to null,
  // so isNatural is taken from the voice as used, not as listed. The key includes voice.id: a
  // chunk has its own timings for each voice.
  const scriptFor = (personId: string, id: string, wanted: string | null) => {
    const { chunk, voice, spoken } = chunkFor(service, personId, id, wanted)
    const onSaid = (timings: Timings) =>
      keepSpoken(service, [personId, id, voice.id], { ...timings, isNatural: voice.natural !== null })
    return { script: { ...chunk, isHurried: spoken?.isHurried, onSaid }, voice, spoken }
  }

  route('GET /v1/listen/audio/:id', {}, ({ params, query, caller: { person } }) => {
    const { script, voice } = scriptFor(person.id, params.id, query.get('voice'))
    return streamed(speaker.listen(script, voice))
  })

  route('POST /v1/listen/speak', { body: SpokenText }, async (call) => {
    const { text, voice: wanted } = call.body
    const { person } = call.caller
    const reading = await readingOf(service, call, text, wanted)
    if (!reading.voice)
      return refuse('unsupported_format', 'No voice of the service reads this language', {
        reason: 'language',
      })
    // This has to come before scriptFor, which looks up the rows that chunksOf writes. There is a
    // first chunk, because chunksOf refuses a text without anything to speak. The reply carries
    // the sound of that one; the ids in the headers lead to the rest.
    const chunks = chunksOf(service, person.id, text, reading, { inHeaders: true })
    const { script, voice } = scriptFor(person.id, chunks[0]!.id, reading.voice.id)
    return streamed(speaker.listen(script, voice), { 'x-listen-voice': voice.id, ...inHeaders(chunks) })
  })

  route('GET /v1/listen/timings/:id', { answer: ListenChunkTimings }, async ({ params, query, caller }) => {
    const { script, voice, spoken } = scriptFor(caller.person.id, params.id, query.get('voice'))
    return timingsOf(script, voice, spoken ?? (await speaker.listen(script, voice).timings()))
  })

  route('GET /v1/listen/download/:id', {}, async ({ params, query, caller }) => {
    const { script, voice } = scriptFor(caller.person.id, params.id, query.get('voice'))
    const speech = speaker.keep(script, voice)
    const timings = Buffer.from(JSON.stringify(timingsOf(script, voice, await speech.timings())))
    // The JSON comes first and the MP3 follows directly, so the length of the timings tells where
    // to split. It is counted in bytes on the Buffer, as a letter like é takes two.
    const both = Buffer.concat([timings, await speech.whole()])
    return bytes(both, 'audio/mpeg', {
      'Content-Length': String(both.length),
      'x-listen-timings-length': String(timings.length),
    })
  })

  route('GET /v1/listen/voices', { answer: ListenVoices }, () => ({
    voices: voices.list,
    defaults: voices.defaults,
  }))

  route('GET /v1/listen/voices/:id/preview', {}, async ({ params, header }) => {
    const voice = voices.list.find(({ id }) => id === params.id) ?? refuse('not_found', 'No such voice')
    const speech = speaker.listen({ id: voice.model, text: introductionOf(voice) }, voice)
    // Takes a single range with a first byte. Something like bytes=-500 does not match and gets
    // the whole preview. In bytes=100- the end is empty and becomes Infinity, which part cuts down
    // to the last byte.
    const range = /^bytes=(\d+)-(\d*)$/.exec(header('range') ?? '')
    return range
      ? part(await speech.whole(), Number(range[1]), Number(range[2] || Infinity))
      : streamed(speech)
  })
}

const timingsOf = (
  { id, text }: Script,
  voice: Voice,
  { durationMs, words }: Timings,
): ListenChunkTimings => ({
  chunkId: id,
  voice: voice.id,
  durationMs,
  source: 'asr',
  words: words.map(({ start, end, fromMs, toMs }) => ({
    ...{ w: text.slice(start, end), s: fromMs, e: toMs, cs: start, ce: end },
  })),
})

/** The sound as far as it is spoken, and the rest as it comes. Its length is known once all is said. */
async function streamed(speech: Speech, headers: Record<string, string> = {}): Promise<Reply> {
  const sound = await speech.sound()
  if (speech.size === null) return bytes(sound, 'audio/mpeg', headers)
  return bytes(sound, 'audio/mpeg', { ...headers, 'Content-Length': String(speech.size) })
}

/**
 * Both ends are inclusive, as in the Range header. Of 1000 bytes, 990 to Infinity gives last =
 * 999, a length of 10 and "bytes 990-999/1000"; subarray excludes its end, hence the + 1.
 */
function part(whole: Buffer, first: number, wanted: number): Reply {
  const last = Math.min(wanted, whole.length - 1)
  if (first > last) return refuse('bad_request', 'The sound is shorter', { status: 416 })
  const headers = {
    'Content-Type': 'audio/mpeg',
    'Accept-Ranges': 'bytes',
    'Content-Range': `bytes ${first}-${last}/${whole.length}`,
    'Content-Length': String(last - first + 1),
  }
  return new Reply(whole.subarray(first, last + 1), headers, 206)
}

/** So much fits into the headers of an answer everywhere. */
const HEADER_BYTES = 12_000

/** The chunks of a spoken text. For a very long one their ids must do. */
function inHeaders(chunks: ListenChunk[]): Record<string, string> {
  const ids = JSON.stringify(chunks.map(({ id }) => id))
  const meta = JSON.stringify(
    chunks.map(({ id, start, end, seconds }) => ({ id, chars: end - start, seconds })),
  )
  // An id takes 35 characters in the first list and about 69 in the second, so the details are
  // dropped from roughly 115 chunks on.
  const fits = ids.length + meta.length < HEADER_BYTES
  return { 'x-listen-chunks': ids, ...(fits && { 'x-listen-chunk-meta': meta }) }
}
