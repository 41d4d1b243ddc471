import { withoutLastStops } from '@ravvel/contract/abbreviations'
import { defaultTone, kindForApp } from '@ravvel/contract/applications'
import type { DictatedText, DictationRequest, Style } from '@ravvel/contract/dictation'
import type { Whole } from '@ravvel/contract/record'
import { keepLocale } from '../languages'
import { refuse } from '../refusal'
import type { Caller } from '../router'
import type { Service } from '../service'
import { codeOf } from '../speech/model'
import type { Phrase } from '../speech/phrases'
import { instructionsFor } from '../styles'
import { format, languageOf, rawOf } from '../text/format'
import { asWished } from '../text/wishes'

export type DictationFields = Pick<
  DictationRequest,
  'language' | 'locale' | 'app' | 'words' | 'style' | 'translateTo'
>

/** Without a style of the person's, the one that their Style screen shows. */
export function styleFor({ app, style }: DictationFields): Style {
  const kind = kindForApp(app)
  return style ?? { kind, tone: defaultTone(kind) }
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
  keepLocale(service, caller, fields.locale)
  const style = styleFor(fields)
  const language = fields.language ?? languageOf(phrases)
  const text = format(phrases, fields.words, style)
  const wished = asWished(text, instructionsFor(service, caller, style.kind), languageOf(phrases) === 'en')
  const isOwn = wished !== text
  // The application leaves out the last stops of a saved casual style, unless its person wants them.
  const endsOpen = style.tone === 'casual' && (isOwn || !fields.style)
  return {
    raw,
    formatted: endsOpen ? withoutLastStops(wished) : wished,
    language,
    style,
    ownStyle: isOwn || undefined,
    fallback: false,
    // Nothing here translates; the text stays as it was spoken.
    translatedTo: fields.translateTo && (isSame(fields.translateTo, language) ? fields.translateTo : null),
  }
}

const isSame = (tag: string, other: string): boolean => codeOf(tag) === codeOf(other)

/** The text in pieces of a few words, as somebody would watch it being written. */
export const pieceByPiece = (text: string): string[] => text.match(/(?:\S+\s*){1,4}|\s+/g) ?? []
