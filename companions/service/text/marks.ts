import { inSentence } from './mended'
import { capital, DETERMINERS, notNamed } from './rules'

/** "The last bullet point", "a big question mark", "a brand new line of shoes" */
const NOT_DESCRIBED = '(?<!\\b(?:last|first|second|third|big|brand)[ -])'
/** "This bullet point", "Nike's new line", but "Who said that question mark" */
const NOT_SHOWN = "(?<!(?:\\b(?:this|that|each|which)|['’]s) )"
/** "She missed her period", "no notice period", "maths in second period": there it is a time. */
const PERIOD =
  '(?<!\\b(?:her|notice|waiting|grace|trial|rental|payment|billing|review|probation|warranty|peak|cooling.off|lock.in|first|second|third|(?:four|fif|six)th) )period'
/** No quote is longer than this. */
const QUOTE = '[^“”]{1,500}'

/** Marks that people say. The rarer meanings of these words lose. */
const SAID: [words: string, mark: string][] = [
  [`${NOT_SHOWN}${NOT_DESCRIBED}(?:new|next) paragraph`, '\n\n'],
  [`${NOT_SHOWN}${NOT_DESCRIBED}(?:new|next) line(?! of (?!course)| (?:items?|managers?)\\b)`, '\n'],
  [`${NOT_SHOWN}${NOT_DESCRIBED}(?:(?:new|next) |(?<!(?:new|next) ))bullet point`, '\n• '],
  [`${NOT_DESCRIBED}question mark`, '?'],
  [`${NOT_DESCRIBED}exclamation (?:mark|point)`, '!'],
  ['comma(?![ -]separated)', ','],
  ['semi ?colon(?![ -]separated)', ';'],
  ['colon(?![ -]separated| (?:cancer|disease|health|polyps?|screening|surgery)\\b)', ':'],
  // "How many open quotes do we have?" has no other half.
  [`open quotes?(?=${QUOTE}\\bclose quotes?\\b)`, ' “'],
  [`close quotes?(?<=“${QUOTE})`, '”'],
  // "It came to a sudden full stop."
  ['(?<!\\ba \\w+ )full stop(?=[,.!\\n]|$)', '.'],
  // "A difficult period." and "In which period?" are no marks, "See you then period." is.
  [`(?<!\\b(?:${DETERMINERS}|this|that) (?:[\\w-]+ ){0,2})${PERIOD}(?=[,.!]|$)`, '.'],
  [`${PERIOD}(?=\\n)`, '.'],
]

/** The mark that has this name: "question mark". */
export const markNamed = (name: string): string | undefined =>
  // What closes a quote is only known after one.
  SAID.find(([words]) => new RegExp(`^“ ${words}$`, 'i').test(`“ ${name}`))?.[1]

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

/** "Um, I think": who thinks aloud doesn't want to read it. "Uh-huh" says something. */
const THINKING = /(?:, )?(?<![\p{L}'’-])([Uu][hm]+|[Ee]rm?|[Hh]m+)\b(?!-)[,.…]* *(\p{L}?)/gu
/** "I went to the the station", but not "I told you you were right" and "check in in the morning". */
const SAID_TWICE = /\b(an|and|i|of|the|we) \1\b/gi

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
        // A quote may end its sentence, or not.
        if (mark === '”') return `${mark}${after.trim()}${next && ' '}${next}`
        const kept = /^\s/.test(mark) ? before.replace(/[ ,;:-]+$/, '') : ''
        const blank = next && /[^\s“]$/.test(mark) ? ' ' : ''
        return kept + mark + blank + following(next, mark, after)
      }),
    plain,
  )
  // Whoever says nothing but "new line" can't be given one.
  return capital(written.trim() ? written : plain)
}

/** A word's capital depends on the mark before it, which is another one now. */
function following(word: string, mark: string, before: string): string {
  if (/[.?!\n]|• /.test(mark)) return capital(word)
  return /[.?!]/.test(before) ? inSentence(word) : word
}
