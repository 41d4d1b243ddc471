import { withoutLastStops } from '@ravvel/contract/abbreviations'
import { defaultTone, kindForApp } from '@ravvel/contract/applications'
import type { DictatedText, DictationRequest, Style } from '@ravvel/contract/dictation'
import type { Whole } from '@ravvel/contract/record'
import type { Patience } from '../language-model/language-model'
import { needsModel, styledAsWished } from '../language-model/styles'
import { refuse } from '../refusal'
import type { Caller } from '../router'
import type { Service } from '../service'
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

/** What every route tells about a text. */
export type Written = Whole<Omit<DictatedText, 'durationMs'>>

/** The written text of what was said, in the language in which it was said. */
export function polish(
  service: Service,
  caller: Caller,
  phrases: Phrase[],
  fields: DictationFields,
): Written {
  const raw = rawOf(phrases)
  if (!raw) refuse('no_speech', 'No words could be understood')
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
    translatedTo: undefined,
  }
}

/** What the person has written down for such texts, if only their language model can follow it. */
function wishesFor(service: Service, caller: Caller, kind: Style['kind']): string {
  const wishes = instructionsFor(service, caller, kind)
  return needsModel(wishes) ? wishes : ''
}

/** Loads the language model that somebody will wait for at the end of what they say. */
export function expectStyle(service: Service, caller: Caller, fields: DictationFields): void {
  if (service.languageModel && wishesFor(service, caller, styleFor(fields).kind)) service.languageModel.warm()
}

/** The text as its person wishes such texts. Without such wishes, nobody waits for a model. */
export async function styled(
  service: Service,
  caller: Caller,
  text: Written,
  patience: Patience,
): Promise<Written> {
  const { formatted, style } = text
  const toned = style.tone === 'casual' ? withoutLastStops(formatted) : formatted
  const wishes = wishesFor(service, caller, style.kind)
  const own = await styledAsWished(service.languageModel, toned, wishes, patience)
  return own === null || own === toned ? text : { ...text, formatted: own, ownStyle: true }
}

/** The text in pieces of a few words, as somebody would watch it being written. */
export const pieceByPiece = (text: string): string[] => text.match(/(?:\S+\s*){1,4}|\s+/g) ?? []
