import { literally } from '@ravvel/contract/patterns'
import type { Span } from '../answers/sentences'
import { ADDRESS, isQuestion } from './rules'
import { isSmall } from './small-words'

/** "20" stands neither in "2024" nor in "$20.50", and "can" not in "can't". */
const standing = (words: string): RegExp =>
  new RegExp(
    `(?<![\\p{L}\\p{N}]|\\d[.,:])${literally(words)}(?![\\p{L}\\p{N}]|[.,:]\\d|['’](?!s)\\p{L})`,
    'giu',
  )

const BEGINNING = /(?:^|[.?!]["”’)]*\s+|\n\s*(?:[•*-] |\d+\. )?)$/
/** Whether a sentence begins there. */
export const isFirst = (text: string, at: number): boolean =>
  BEGINNING.test(text.slice(Math.max(0, at - 8), at))

export const isCapital = (words: string): boolean => /^\p{Lu}/u.test(words)

/** Where words stand in a text, but for what nobody means who asks to change them. */
export function placesOf(text: string, words: string, isName = isCapital(words)): Span[] {
  const all = spansOf(text, standing(words))
  const addresses = ADDRESS.test(words)
    ? []
    : spansOf(text, /\S+/g).filter(({ start, end }) => ADDRESS.test(text.slice(start, end)))
  const outside = all.filter((it) => !addresses.some(({ start, end }) => start <= it.start && it.end <= end))
  const places = outside.length > 0 ? outside : all
  return isName ? namesAmong(places, text, words) : places
}

const spansOf = (text: string, pattern: RegExp): Span[] =>
  Array.from(text.matchAll(pattern), ({ 0: found, index }) => ({ start: index, end: index + found.length }))

/** In "I may be late. We meet in May.", only the month is meant. Where a sentence begins, both look alike. */
function namesAmong(places: Span[], text: string, words: string): Span[] {
  const capitals = places.filter(({ start }) => isCapital(text.slice(start)))
  return capitals.some(({ start }) => !isFirst(text, start) || !isSmall(words))
    ? capitals.filter(({ start }) => !isFirst(text, start) || !isQuestion(text.slice(start, start + 16)))
    : places
}
