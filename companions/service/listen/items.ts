import { AddListenItem, ListenDraft } from '@ravvel/contract/listen'
import { countWords } from '@ravvel/contract/words'
import { refuse } from '../refusal'
import type { Call, SignedIn } from '../router'
import type { Area } from '../server'
import { chunksOf, minutesOf, readingOf } from './chunks'

/** Ten million characters, each of up to three bytes. */
const PASTE_BYTES = 32 * 1024 * 1024

/** What is read aloud: every way to add it answers the row that the application stores. */
export const items: Area = (service) => {
  const { route } = service

  route(
    'POST /v1/listen/items',
    { body: AddListenItem, bodyLimit: PASTE_BYTES, answer: ListenDraft },
    (call) => {
      const { body } = call
      if (body.source !== 'text') return refuse('not_configured', 'Not yet')
      const { text, title, voice } = body
      return draft(call, { kind: 'text', source: 'Pasted text', title, text }, voice)
    },
  )

  interface Found extends Pick<ListenDraft, 'kind' | 'source' | 'text'> {
    title?: string
    sourceUrl?: string
    faviconUrl?: string
  }

  async function draft(
    call: Call<unknown, string, SignedIn>,
    found: Found,
    wanted?: string,
  ): Promise<ListenDraft> {
    const { text } = found
    const reading = await readingOf(call, text, wanted)
    const chunks = chunksOf(service, call.caller.person.id, text, reading)
    const words = countWords(text)
    return {
      sourceUrl: null,
      ...found,
      ...reading.terms,
      title: found.title?.trim() || titleFrom(text),
      words,
      minutes: minutesOf(words, reading.terms.language),
      voice: reading.voice?.id ?? '',
      chunks,
    }
  }
}

const TITLE_LENGTH = 80

/** The first line of a text, or as many whole words of it as a title has room for. */
export function titleFrom(text: string): string {
  const line = text.trim().split('\n', 1)[0]!.trim()
  if (line.length <= TITLE_LENGTH) return line
  return `${line.slice(0, TITLE_LENGTH).replace(/\s\S*$/, '')}…`
}
