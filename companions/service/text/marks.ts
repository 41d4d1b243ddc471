import { inSentence } from './mended'
import { capital, DETERMINERS, notNamed } from './rules'

/** Marks that people say. The rarer meanings of these words lose. */
const SAID: [words: string, mark: string][] = [
  ['(?:new|next) paragraph', '\n\n'],
  ['(?<!\\b(?:this|that) )(?:new|next) line', '\n'],
  ['(?:new )?bullet point', '\n• '],
  ['question mark', '?'],
  ['exclamation (?:mark|point)', '!'],
  ['comma', ','],
  ['semi ?colon', ';'],
  ['colon(?! (?:cancer|health|polyps?|screening|surgery)\\b)', ':'],
  ['open quotes?', ' “'],
  ['(?:close quotes?|unquote)', '”'],
  // "A difficult period." is no mark, "See you then period." is.
  [`(?<!\\b(?:${DETERMINERS}|this|that) (?:[\\w-]+ ){0,2})(?:full stop|period)(?=[,.?!]|$)`, '.'],
]

/** Models join words that they take for one: "milk-bullet-point". */
const MARKS = ' ,.;:?!-'

/** The marks around a spoken one belong to it: "Hello, comma, how". */
const SPOKEN = SAID.map(([words, mark]) => ({
  mark,
  pattern: notNamed(
    new RegExp(
      `(?<![${MARKS}])([${MARKS}]*)\\b${words.replaceAll(/(?<!^) (?=\w)/g, '[ -]')}\\b([${MARKS}]*)([\\p{L}’']*)`,
      'giu',
    ),
  ),
}))

/** "Um, I think": who thinks aloud doesn't want to read it. */
const THINKING = /(?:, )?(?<![\p{L}'’-])([Uu][hm]+|[Ee]rm?|[Hh]m+)\b[,.…]* *(\p{L}?)/gu
/** "I went to the the station" */
const SAID_TWICE = /\b(a|an|and|i|in|is|it|of|the|to|we|you) \1\b/gi

export function withSpokenMarks(text: string): string {
  const plain = text
    .replace(THINKING, (said: string, thought: string, next: string, at: number) => {
      if (said.startsWith(',')) return at > 0 ? ` ${next}` : next
      return /^\p{Lu}/u.test(thought) ? capital(next) : next
    })
    .replace(SAID_TWICE, '$1')
  const written = SPOKEN.reduce(
    (result, { pattern, mark }) =>
      result.replace(pattern, (_, before: string, after: string, next: string) => {
        const kept = /^\s/.test(mark) ? before.replace(/[ ,;:-]+$/, '') : ''
        const blank = next && /[^\s“]$/.test(mark) ? ' ' : ''
        return kept + mark + blank + following(next, mark, after)
      }),
    plain,
  )
  return capital(written)
}

/** A word's capital depends on the mark before it, which is another one now. */
function following(word: string, mark: string, before: string): string {
  if (/[.?!\n]|• /.test(mark)) return capital(word)
  return /[.?!]/.test(before) ? inSentence(word) : word
}
