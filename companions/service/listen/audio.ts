import { LISTEN_MAX_CHARS, type ListenChunk, ListenChunkTimings, ListenVoices } from '@ravvel/contract/listen'
import * as z from 'zod'
import { refuse } from '../refusal'
import { bytes, Reply } from '../router'
import type { Area } from '../service'
import { Speaker, type Speech } from '../speaking/speaker'
import { VOICES } from '../speaking/voices'
import { chunkFor, chunksOf, readingOf } from './chunks'

const SpokenText = z.object({ text: z.string().min(1).max(LISTEN_MAX_CHARS), voice: z.string().optional() })

/** What a voice says about itself. */
const PREVIEWS: Record<string, string> = {
  en: 'Hello, my name is {name}. I read your articles, books and notes to you, wherever you are.',
  es: 'Hola, me llamo {name}. Te leo artículos, libros y notas, estés donde estés.',
  de: 'Hallo, ich heiße {name}. Ich lese dir Artikel, Bücher und Notizen vor, wo immer du bist.',
  fr: 'Bonjour, je m’appelle {name}. Je vous lis vos articles, vos livres et vos notes, où que vous soyez.',
  pt: 'Olá, meu nome é {name}. Leio artigos, livros e notas para você, onde quer que esteja.',
  it: 'Ciao, mi chiamo {name}. Ti leggo articoli, libri e appunti, ovunque tu sia.',
  nl: 'Hallo, ik ben {name}. Ik lees je artikelen, boeken en notities voor, waar je ook bent.',
  pl: 'Cześć, nazywam się {name}. Czytam ci artykuły, książki i notatki, gdziekolwiek jesteś.',
  ko: '안녕하세요, 저는 {name}입니다. 기사와 책과 메모를 읽어 드립니다.',
  'zh-Hans': '你好，我叫{name}。我可以为你朗读文章、书籍和笔记。',
  'zh-Hant': '你好，我叫{name}。我可以為你朗讀文章、書籍和筆記。',
}

/** Everything that is heard: texts and chunks as MP3, when their words are heard, and the voices. */
export const audio: Area = (service) => {
  const { route, onClose, warm } = service
  const speaker = new Speaker()
  onClose(() => speaker.close())
  // The first text should be heard as soon as any other.
  if (warm) speaker.warm()

  const chunkSpeech = (personId: string, id: string, wanted: string | null) => {
    const { text, voice } = chunkFor(service, personId, id, wanted)
    return { text, voice, speech: speaker.speech(text, voice) }
  }

  route('GET /v1/listen/audio/:id', {}, ({ params, query, caller: { person } }) => {
    const wanted = query.get('voice')
    return streamed(chunkSpeech(person.id, params.id, wanted).speech)
  })

  route('POST /v1/listen/speak', { body: SpokenText }, async (call) => {
    const { text, voice: wanted } = call.body
    const reading = await readingOf(call, text, wanted)
    const voice =
      reading.voice ??
      refuse('unsupported_format', 'No voice of the service reads this language', { reason: 'language' })
    const chunks = chunksOf(service, call.caller.person.id, text, reading)
    const first = chunks[0]!
    return streamed(speaker.speech(text.slice(first.start, first.end), voice), {
      'x-listen-voice': voice.id,
      ...inHeaders(chunks),
    })
  })

  const timingsOf = async (
    id: string,
    { text, voice, speech }: ReturnType<typeof chunkSpeech>,
  ): Promise<ListenChunkTimings> => {
    const { durationMs, words } = await speech.timings()
    const timed = words.map(({ start, end, fromMs, toMs }) => ({
      ...{ w: text.slice(start, end), s: fromMs, e: toMs, cs: start, ce: end },
    }))
    return { chunkId: id, voice: voice.id, durationMs, source: 'asr', words: timed }
  }

  route('GET /v1/listen/timings/:id', { answer: ListenChunkTimings }, ({ params, query, caller }) =>
    timingsOf(params.id, chunkSpeech(caller.person.id, params.id, query.get('voice'))),
  )

  route('GET /v1/listen/download/:id', {}, async ({ params, query, caller }) => {
    const chunk = chunkSpeech(caller.person.id, params.id, query.get('voice'))
    const timings = Buffer.from(JSON.stringify(await timingsOf(params.id, chunk)))
    const both = Buffer.concat([timings, await chunk.speech.whole()])
    return bytes(both, 'audio/mpeg', {
      'Content-Length': String(both.length),
      'x-listen-timings-length': String(timings.length),
    })
  })

  route('GET /v1/listen/voices', { answer: ListenVoices }, () => ({ voices: VOICES, defaults: DEFAULTS }))

  route('GET /v1/listen/voices/:id/preview', {}, async ({ params, header }) => {
    const voice = VOICES.find(({ id }) => id === params.id) ?? refuse('not_found', 'No such voice')
    const speech = speaker.speech(PREVIEWS[voice.language]!.replace('{name}', voice.name), voice)
    const range = /^bytes=(\d+)-(\d*)$/.exec(header('range') ?? '')
    return range
      ? part(await speech.whole(), Number(range[1]), Number(range[2] || Infinity))
      : streamed(speech)
  })
}

const DEFAULTS = Object.fromEntries(
  VOICES.toReversed().map(({ language, id }) => [language, id]),
) as ListenVoices['defaults']

/** The sound as far as it is spoken, and the rest as it comes. Its length is known once all is said. */
async function streamed(speech: Speech, headers: Record<string, string> = {}): Promise<Reply> {
  const sound = await speech.sound()
  if (speech.size === null) return bytes(sound, 'audio/mpeg', headers)
  return bytes(sound, 'audio/mpeg', { ...headers, 'Content-Length': String(speech.size) })
}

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
  const fits = ids.length + meta.length < HEADER_BYTES
  return { 'x-listen-chunks': ids, ...(fits && { 'x-listen-chunk-meta': meta }) }
}
