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
  const { isComplete, isWellFormed } = RULES[practiceKind(kind)]
  if (!isComplete(words(text.raw))) return t('setup.practice.error.missed')
  const { formatted, fallback } = text
  const stands = !fallback && isWellFormed(formatted.trim()) && isComplete(words(formatted))
  return stands ? null : t('setup.practice.error.format')
}

/** The fewest letters that anybody needs for either text, in any language. */
const FEWEST_LETTERS = 20

/** For all languages but English, where the words can't be known: who is named, and how the text is laid out. */
function practiceShapeProblem(kind: string, { raw, formatted, fallback }: PracticeText): string | null {
  const isEmail = practiceKind(kind) === 'email'
  const namesAll = (text: string) => DANA.test(text) && (!isEmail || ALEX.test(text))
  const heard = words(raw)
  if (!namesAll(heard) || heard.replaceAll(' ', '').length < FEWEST_LETTERS)
    return t('setup.practice.error.missed')

  const text = formatted.trim()
  const hasShape = isEmail
    ? BLANK_LINE.test(text) && DANA.test(words(text.split('\n')[0]!))
    : practiceChecklist(text).items.length >= 3
  return !fallback && hasShape && namesAll(words(text)) ? null : t('setup.practice.error.format')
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

const EMAIL_DETAILS = [
  /\bthanks?\b.*\bnotes\b/,
  /\bfriday\b/,
  /\b(book|reserve)\b.*\broom\b/,
  /\b(send|share|forward)\b.*\bagenda\b/,
]

/** In the order in which they are read out. */
const LIST_TASKS = [
  /\b(update|edit|revise)\b.*\b(pricing|price) page\b/,
  /\b(send|share|forward)\b.*\blaunch check ?list\b/,
  /\b(book|schedule|set up)\b.*\bretro(spective)?\b/,
]

const GREETING = /^(hi|hello|hey|dear)\s+dana[,!:]?[ \t]*\n/i
const BLANK_LINE = /\n\s*\n/
const SIGNATURE = /\n(thanks|thank you|best|regards)[,.]?[ \t]*\n\s*alex[.!]?$/i

interface Rule {
  /** Whether these words hold all that there was to say. */
  isComplete(words: string): boolean
  isWellFormed(text: string): boolean
}

const RULES: Record<PracticeKind, Rule> = {
  email: {
    isComplete: (said) =>
      /\bdana\b.*\balex\b/.test(said) && EMAIL_DETAILS.every((detail) => detail.test(said)),
    isWellFormed: (text) => [GREETING, BLANK_LINE, SIGNATURE].every((part) => part.test(text)),
  },
  list: {
    isComplete: (said) => DANA.test(said) && LIST_TASKS.every((task) => task.test(said)),
    isWellFormed(text) {
      const items = practiceChecklist(text).items.map(words)
      const isInOrder = LIST_TASKS.every((task, place) => task.test(items[place] ?? ''))
      return items.length === LIST_TASKS.length && isInOrder && DANA.test(items[1]!)
    },
  },
}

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
