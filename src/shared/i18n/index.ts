import {
  createTranslator,
  DEFAULT_LOCALE,
  type MessageValue,
  localeTag as tagOf,
  type UiLocale,
} from '@ravvel/i18n'
import { CATALOGS, type Messages } from './catalog'

export type MessageKey = keyof Messages

let translator = createTranslator(CATALOGS, DEFAULT_LOCALE)
const listeners = new Set<(locale: UiLocale) => void>()

/** The text of `key` in the language of this process. */
export function t<Key extends MessageKey>(key: Key, ...[values]: Arguments<Key>): string {
  return translator.t(key, values)
}

/**
 * The text in pieces, with an element in the place of each slot: a key cap or a name in bold inside a sentence
 * whose word order belongs to the language.
 */
export function tParts<Slot>(
  key: MessageKey,
  slots: Readonly<Record<string, Slot>>,
  values?: AnyValues,
): Array<string | Slot> {
  const names = Object.keys(slots)
  const markers = names.map((name, place) => [name, String.fromCharCode(FIRST_MARKER + place)])
  const text = translator.t(key, { ...values, ...Object.fromEntries(markers) })
  return text
    .split(/([\uE000-\uE0FF])/)
    .filter((piece) => piece !== '')
    .map((piece) => {
      const name = names[piece.charCodeAt(0) - FIRST_MARKER]
      return name === undefined ? piece : slots[name]!
    })
}

/** A character of the private use area, which no text contains. */
const FIRST_MARKER = 0xe000

export function getLocale(): UiLocale {
  return translator.locale
}

/** The tag for formatters and for a document's language attribute. */
export function localeTag(locale: UiLocale = getLocale()): string {
  return tagOf(locale)
}

export function setLocale(locale: UiLocale): void {
  if (locale === translator.locale) return
  translator = createTranslator(CATALOGS, locale)
  for (const listener of [...listeners]) listener(locale)
}

export function onLocaleChange(listener: (locale: UiLocale) => void): () => void {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

type AnyValues = Readonly<Record<string, MessageValue>>

/**
 * What a text needs besides its key. A key that is only known while running takes any values; a choice between
 * a few keys needs the arguments of all of them.
 */
type Arguments<Key extends MessageKey> = MessageKey extends Key
  ? [values?: AnyValues]
  : [ArgumentName<Messages[Key]>] extends [never]
    ? [values?: AnyValues]
    : [values: AnyValues & Readonly<Record<ArgumentName<Messages[Key]>, MessageValue>>]

/** Of a text with plurals only the first counted argument is known here: its branches hold braces, too. */
type ArgumentName<Text extends string> = Text extends `${infer Before}, plural,${string}`
  ? AfterLastBrace<Before>
  : Text extends `${string}{${infer Name}}${infer Rest}`
    ? Name | ArgumentName<Rest>
    : never

type AfterLastBrace<Text extends string> = Text extends `${string}{${infer Rest}`
  ? AfterLastBrace<Rest>
  : Text
