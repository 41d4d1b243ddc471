import { getLocale, t } from './i18n'
import type { PracticeKind } from './records/setup'

export interface PracticeText {
  raw: string
  formatted: string
  /** The service gave back what it heard without polishing it. */
  fallback?: true
}

/** Why what was said in a practice can't stand, as a sentence to show; null when it can. */
export function practiceProblem(kind: string, text: PracticeText): string | null {
  if (getLocale() !== 'en') return practiceShapeProblem(kind, text)
  const practice = practiceKind(kind)
  if (!isMost(practice, words(text.raw))) return t('setup.practice.error.missed')
  const { formatted, fallback } = text
  const stands = !fallback && isLaidOut(practice, formatted.trim()) && isMost(practice, words(formatted))
  return stands ? null : t('setup.practice.error.format')
}

/** The fewest letters that anybody needs for either text, in any language. */
const FEWEST_LETTERS = 20

/** For all languages but English, where the words can't be known: who is named, and how the text is laid out. */
function practiceShapeProblem(kind: string, { raw, formatted, fallback }: PracticeText): string | null {
  const isEmail = practiceKind(kind) === 'email'
  // One of two names may be misheard.
  const isNamed = (text: string) => DANA.test(text) || (isEmail && ALEX.test(text))
  const heard = words(raw)
  if (!isNamed(heard) || heard.replaceAll(' ', '').length < FEWEST_LETTERS)
    return t('setup.practice.error.missed')

  const text = formatted.trim()
  const hasShape = isEmail ? BLANK_LINE.test(text) : practiceChecklist(text).items.length >= 3
  return !fallback && hasShape && isNamed(words(text)) ? null : t('setup.practice.error.format')
}

const practiceKind = (kind: string): PracticeKind => (kind === 'list' ? 'list' : 'email')

const words = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}]+/gu, ' ')
    .trim()

/** The people of the practice, as they are written where speech isn't written in Latin letters, too. */
const person = (latin: string, elsewhere: string[]) =>
  new RegExp(`(?<!\\p{Script=Latin})${latin}(?!\\p{Script=Latin})|${elsewhere.join('|')}`, 'u')

const DANA = person('dana', ['ダナ', 'デイナ', '다나', '데이나', '达娜', '黛娜', '達娜'])
const ALEX = person('alex', ['アレックス', '알렉스', '亚历克斯', '艾力克斯', '亞歷克斯'])

/** What there is to say in English, a word or two for each part of it. */
const DETAILS: Record<PracticeKind, RegExp[]> = {
  email: [DANA, /\bnotes\b/, /\bfriday\b/, /\broom\b/, /\bagenda\b/, ALEX],
  list: [/\bfreeze\b/, /\b(pricing|price) page\b/, DANA, /\bcheck ?list\b/, /\bretro(spective)?\b/],
}

/** Any recogniser mishears something: most of it is enough. */
const isMost = (kind: PracticeKind, words: string): boolean => {
  const details = DETAILS[kind]
  return details.filter((detail) => detail.test(words)).length > details.length / 2
}

const BLANK_LINE = /\n\s*\n/

const isLaidOut = (kind: PracticeKind, text: string): boolean =>
  kind === 'email' ? BLANK_LINE.test(text) : practiceChecklist(text).items.length > 1

const ITEM = /^(?:[-*•]\s+(?:\[[ x]\]\s+)?|\d+[.)]\s+)/i

/** The list in a text: its items without their markers, and the line above them, if there is one. */
export function practiceChecklist(text: string): { title: string | null; items: string[] } {
  const lines = text.split('\n').flatMap((line) => line.trim() || [])
  const [first] = lines
  return {
    title: first !== undefined && !ITEM.test(first) ? first.replace(/:$/, '') : null,
    items: lines.filter((line) => ITEM.test(line)).map((line) => line.replace(ITEM, '')),
  }
}
