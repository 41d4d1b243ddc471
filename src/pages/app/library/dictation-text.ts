/*
 * Turns the formatted text of a dictation into what a list can show: a short title, the whole text
 * on one line, and a label for its style. Title and line share one pattern for list marks, so both
 * drop the same ones.
 */
import { type MessageKey, t } from '../../../shared/i18n'
import type { StyleKind } from '../../../shared/records/library'

const GREETINGS = [
  'hi|hello|hey|dear|morning|good morning|good afternoon|good evening',
  'hallo|liebe|lieber|liebes|guten morgen|guten tag',
  'bonjour|salut|cher|chère',
  'hola|querido|querida|estimado|estimada',
  'olá|oi|prezado|prezada',
  'ciao|caro|cara|gentile|buongiorno',
  'hoi|beste|goedemorgen',
  'cześć|dzień dobry|drogi|droga|witaj',
].join('|')
/**
 * A blank or comma must follow the greeting, so a line that starts with History is not read as Hi.
 */
const GREETING = new RegExp(`^(?:${GREETINGS})[ ,]+`, 'iu')
/** One or two names, then the mark that ends a salutation. */
const NAME = /^(\p{Lu}[\p{L}'’-]*(?: \p{Lu}[\p{L}'’-]*)?)\s*[,!.:]/u
/**
 * Both parts may be empty, so this matches any line, and the title can rely on a result.
 */
const SENTENCE = /^[^.!?。！？]*[.!?。！？]?/u
const CLOSING = /[.!?。！？:;,]+$/u

/**
 * The checkbox stands before the bare dash, or else its brackets would stay in the text.
 */
const LIST_MARKER = /^(?:• |- \[[ xX]\] |\d+\. |- )/

const LONGEST_TITLE = 48
const CUT_AT = 46

/** A short name for a dictation: whom a letter greets, or how the text begins. */
export function dictationTitle(formatted: string): string {
  const line = formatted.trim().split(/\r?\n/, 1)[0]!.replace(LIST_MARKER, '')
  const greeting = GREETING.exec(line)?.[0]
  // NAME wants a capital letter, so the rest of "Hi there, all set." gives no name and the
  // sentence is used.
  const name = greeting && NAME.exec(line.slice(greeting.length))?.[1]
  if (name) return t('library.dictation.titleTo', { name })

  const sentence = SENTENCE.exec(line)![0].trim().replace(CLOSING, '')
  if (sentence.length <= LONGEST_TITLE) return sentence || t('library.dictation.fallbackTitle')
  // Cuts at the last blank up to index 46, unless that lies at 20 or below: 60 letters without a
  // blank give -1 and are cut after 46.
  const blank = sentence.lastIndexOf(' ', CUT_AT)
  return `${sentence.slice(0, blank > 20 ? blank : CUT_AT)}…`
}

/** The whole dictation on one line, without the marks of its lists. */
export function dictationOneLine(formatted: string): string {
  return formatted
    .split(/\r?\n/)
    .map((line) => line.trim().replace(LIST_MARKER, '').trim())
    .filter(Boolean)
    .reduce((text, line) => (text ? text + (/[:,]$/.test(text) ? ' ' : ' · ') + line : line), '')
}

const STYLE_LABELS: Record<StyleKind, MessageKey> = {
  messaging: 'library.history.styleLabel.messaging',
  email: 'library.history.styleLabel.email',
  docs: 'library.history.styleLabel.docs',
  code: 'library.history.styleLabel.code',
  other: 'library.history.styleLabel.other',
}

export const styleLabel = (kind: StyleKind | undefined): string | null =>
  kind && Object.hasOwn(STYLE_LABELS, kind) ? t(STYLE_LABELS[kind]) : null
