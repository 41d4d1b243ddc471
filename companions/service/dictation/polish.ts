import type { DictatedText, DictationRequest, Style } from '@ravvel/contract/dictation'
import type { Whole } from '@ravvel/contract/record'
import { refuse } from '../refusal'
import type { Caller } from '../router'
import type { Service } from '../service'
import { codeOf } from '../speech/model'
import type { Phrase } from '../speech/phrases'
import { instructionsFor } from '../styles'
import { format, languageOf, rawOf } from '../text/format'
import { asWished } from '../text/wishes'

export type DictationFields = Pick<DictationRequest, 'language' | 'app' | 'words' | 'style' | 'translateTo'>

/** Which kind of writing an application is for, by its name or identifier. */
const KINDS: [RegExp, Style][] = [
  [/mail|outlook|thunderbird/i, { kind: 'email', tone: 'neutral' }],
  [/slack|whatsapp|telegram|signal|messag|discord|teams|chat/i, { kind: 'messaging', tone: 'casual' }],
  [/word|docs|notion|pages|writer|notes|obsidian|libreoffice/i, { kind: 'docs', tone: 'neutral' }],
  [/code|xcode|terminal|term|jetbrains|idea|vim|emacs|cursor/i, { kind: 'code', tone: 'neutral' }],
]

export function styleFor({ app, style }: DictationFields): Style {
  const name = `${app?.name} ${app?.bundleId}`
  return (
    style ?? (app && KINDS.find(([pattern]) => pattern.test(name))?.[1]) ?? { kind: 'other', tone: 'neutral' }
  )
}

/** The written text of what was said, with what every route tells about it. */
export function polish(
  service: Service,
  caller: Caller,
  phrases: Phrase[],
  fields: DictationFields,
): Whole<Omit<DictatedText, 'durationMs'>> {
  const raw = rawOf(phrases)
  if (!raw) refuse('no_speech', 'No words could be understood')
  const style = styleFor(fields)
  const language = fields.language ?? languageOf(phrases)
  const text = format(phrases, fields.words, style, fields.style !== undefined)
  const formatted = asWished(text, instructionsFor(service, caller, style.kind), languageOf(phrases) === 'en')
  return {
    raw,
    formatted,
    language,
    style,
    ownStyle: formatted === text ? undefined : true,
    fallback: false,
    // Nothing here translates; the text stays as it was spoken.
    translatedTo: fields.translateTo && (isSame(fields.translateTo, language) ? fields.translateTo : null),
  }
}

const isSame = (tag: string, other: string): boolean => codeOf(tag) === codeOf(other)

/** The text in pieces of a few words, as somebody would watch it being written. */
export const pieceByPiece = (text: string): string[] => text.match(/(?:\S+\s*){1,4}|\s+/g) ?? []
