import {
  type Catalog,
  createTranslator,
  DEFAULT_LOCALE,
  type MessageValue,
  localeTag as tagOf,
  type UiLocale,
} from '@ravvel/i18n'
import { assemble, EN, type Messages } from './catalog'

export type MessageKey = keyof Messages

let translator = createTranslator({ en: EN }, DEFAULT_LOCALE)
const listeners = new Set<(locale: UiLocale) => void>()

/** The text of `key` in the language of this process. */
export function t<Key extends MessageKey>(key: Key, ...[values]: Arguments<Key>): string {
  return translator.t(key, values)
}

/**
 * The text in pieces, with an element in the place of each slot: a key cap or a name in bold inside a sentence
 * whose word order belongs to the language.
 */
export function tParts<Key extends MessageKey, Name extends ArgumentName<Messages[Key]>, Slot>(
  key: Key,
  slots: Readonly<Record<Name, Slot>>,
  ...[values]: Arguments<Key, Name>
): Array<string | Slot> {
  const names = Object.keys(slots) as Name[]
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

/** Texts come with their language, because only English is always at hand; it stands in for what they lack. */
export function setLocale(locale: UiLocale, texts: Catalog = {}): void {
  if (locale === translator.locale) return
  translator = createTranslator({ [locale]: assemble([texts]), en: EN }, locale)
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
type Arguments<Key extends MessageKey, Given extends string = never> = MessageKey extends Key
  ? [values?: AnyValues]
  : [Exclude<ArgumentName<Messages[Key]>, Given>] extends [never]
    ? []
    : [values: Readonly<Record<Exclude<ArgumentName<Messages[Key]>, Given>, MessageValue>>]

/** The names that a text has in braces. Braces after a plural's `one`, `other` and `=0` hold a text of their own. */
type ArgumentName<Text extends string> = Text extends `${infer Before}{${infer Rest}`
  ?
      | ArgumentName<Rest>
      | (Before extends `${string}${', ' | '} '}${'one' | 'other' | '=0'} ` ? never : FirstName<Rest>)
  : never

type FirstName<Text extends string> = Text extends `${infer Argument}}${string}`
  ? Argument extends `${infer Name},${string}`
    ? Name
    : Argument
  : never
