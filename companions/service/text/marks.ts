import { inSentence } from './mended'
import { apply, capital, DETERMINERS, notNamed, type Rule, SAID_TWICE } from './rules'

/** Marks that people say. The rarer meanings of these words lose. */
const SAID: [words: string, mark: string][] = [
  ['(?:new|next) paragraph', '\n\n'],
  ['(?:new|next) line', '\n'],
  ['(?:new )?bullet point', '\n• '],
  ['question mark', '?'],
  ['exclamation (?:mark|point)', '!'],
  ['comma', ','],
  ['semi ?colon', ';'],
  ['colon', ':'],
  ['open quotes?', ' “'],
  ['(?:close quotes?|unquote)', '”'],
]

const HEARD: Rule[] = [
  ...SAID.map<Rule>(([words, mark]) => {
    const isOutside = /^\s/.test(mark)
    return [notNamed(new RegExp(isOutside ? ` *\\b${words}\\b *` : ` +${words}\\b`, 'g')), mark]
  }),
  [notNamed(/ +(?:full stop|period)(?! of\b)(?= |\n|$)/g), '.'],
]

/** Writes the marks in words that were heard without any. */
export const heardMarks = (text: string): string => apply(HEARD, text)

/** Models join words that they take for one: "milk-bullet-point". */
const MARKS = ' ,.;:?!-'

/**
 * In a text that has its own marks, those around a spoken one belong to it: "Hello, comma, how". "A difficult period."
 * is no mark, "See you then period." is.
 */
const WRITTEN = [
  ...SAID,
  [`(?<!\\b(?:${DETERMINERS}|this|that) (?:[\\w-]+ ){0,2})(?:full stop|period)(?=[,.?!]|$)`, '.'],
].map(([words, mark]) => ({
  mark: mark!,
  pattern: notNamed(
    new RegExp(
      `(?<![${MARKS}])([${MARKS}]*)\\b${words!.replaceAll(/(?<!^) (?=\w)/g, '[ -]')}\\b([${MARKS}]*)([\\p{L}’']*)`,
      'giu',
    ),
  ),
}))

/** "Um, I think": who thinks aloud doesn't want to read it. */
const THINKING = /(?:, )?(?<![\p{L}'’-])(?:[Uu][hm]+|[Ee]rm?|[Hh]m+)\b[,.…]* */gu

export function withSpokenMarks(text: string): string {
  const plain = text
    .replace(THINKING, (said, at: number) => (at > 0 && said.startsWith(',') ? ' ' : ''))
    .replace(SAID_TWICE, '$1')
  const written = WRITTEN.reduce(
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
