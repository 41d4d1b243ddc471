/**
 * Turns numbers in small-letter English words into digits within running text. The word lists feed
 * both the patterns that find a run of number words and the map that gives their values.
 * withDigits replaces years first, then clock times, then other numbers, and finally sets signs
 * such as "$" around the digits. Years and times have to come before the general pass, because
 * numberIn rejects "nineteen ninety nine" as a single number and would leave it in words.
 */
const DIGITS = 'one two three four five six seven eight nine'.split(' ')
const TEENS = 'ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(' ')
const TENS = 'twenty thirty forty fifty sixty seventy eighty ninety'.split(' ')
const SCALES: Record<string, number> = { thousand: 1e3, million: 1e6, billion: 1e9 }
/** "The first", "the twentieth"; the others add "th". */
const ORDINALS: Record<string, string> = {
  first: 'one',
  second: 'two',
  third: 'three',
  fifth: 'five',
  eighth: 'eight',
  ninth: 'nine',
  twelfth: 'twelve',
}

const VALUES = new Map([
  ...DIGITS.map((word, index) => [word, index + 1] as const),
  ...TEENS.map((word, index) => [word, index + 10] as const),
  ...TENS.map((word, index) => [word, 10 * index + 20] as const),
])

const one = (words: string[]): string => `(?:${words.join('|')})`
const TWO_DIGITS = `(?:${one(TENS)}(?: ${one(DIGITS)})?|${one(TEENS)})`
/**
 * A single digit needs "oh" before it: "nineteen oh five" is 1905, while "twenty five" is no year
 * and is left for NUMBER.
 */
const YEAR = new RegExp(`\\b(eighteen|nineteen|twenty) (${TWO_DIGITS}|oh ${one(DIGITS)})\\b`, 'g')
/**
 * Only a word such as "at" before it makes a time of "two thirty"; without one, the words stay as
 * they are.
 */
const TIME = new RegExp(
  `(?<=\\b(?:at|until|till|from|to|by|before|after|around) )(${one(DIGITS)}|ten|eleven|twelve) (${TWO_DIGITS}|oh ${one(DIGITS)})\\b`,
  'g',
)
const PARTS = [...VALUES.keys(), 'hundred', ...Object.keys(SCALES)]
/**
 * This has alternatives at its top level, so it must be wrapped in a group wherever it is used.
 */
const ORDINAL = `${one(Object.keys(ORDINALS))}|${one([...TEENS, ...DIGITS])}th|${one(TENS.map((it) => it.slice(0, -1)))}ieth`
const NUMBER = new RegExp(
  `\\b${one(PARTS)}(?: (?:and )?${one(PARTS)})*(?: (?:${ORDINAL}))?\\b|\\b(?:${ORDINAL})\\b`,
  'g',
)
/** Up to here, a number reads better as a word. */
const WORDS_UNTIL = 10

const MEASURES = /^ (?:percent|dollars|euros|[ap]\.? ?m)\b/
/**
 * " percent" and " dollars" have eight characters, and the ninth lets \b see whether the word ends
 * there. A longer measure needs a higher number here.
 */
const LONGEST_MEASURE = 9

/**
 * In a replacement, "$$" is a plain dollar sign, so "$$$1" writes "$" and then the number.
 */
const UNITS: [RegExp, string][] = [
  [/\b([\d.,]+) percent\b/g, '$1%'],
  [/\b([\d.,]+) dollars\b/g, '$$$1'],
  [/\b([\d.,]+) euros\b/g, '€$1'],
  [/\b([\d:]+) ([ap])\.? ?m\b\.?/g, '$1 $2m'],
]

/** Writes the numbers that were heard as words in digits, as people would: "25 people", "at 2:30", "ten minutes". */
export function withDigits(text: string): string {
  const digits = text
    .replace(YEAR, (_, century: string, years: string) => `${VALUES.get(century)}${twoDigits(years)}`)
    .replace(TIME, (_, hour: string, minutes: string) => `${VALUES.get(hour)}:${twoDigits(minutes)}`)
    .replace(NUMBER, inDigits)
  // These patterns look for digits, so they run last: "five percent" is first "5 percent", then
  // "5%".
  return UNITS.reduce((result, [pattern, unit]) => result.replace(pattern, unit), digits)
}

const twoDigits = (words: string): string => String(numberIn(words.replace('oh ', ''))).padStart(2, '0')

/**
 * An ordinal is counted by its cardinal: "twenty first" is read as "twenty one", and 21 gets its
 * ending back as "21st".
 */
function inDigits(words: string, at: number, text: string): string {
  const last = words.split(' ').at(-1)!
  const cardinal = cardinalOf(last)
  const value = numberIn(cardinal ? words.slice(0, -last.length) + cardinal : words)
  const isMeasured = MEASURES.test(text.slice(at + words.length, at + words.length + LONGEST_MEASURE))
  if (value === null || (value <= WORDS_UNTIL && !isMeasured)) return words
  const digits = value < 10_000 ? String(value) : value.toLocaleString('en')
  return cardinal ? digits + endingOf(value) : digits
}

/**
 * Undefined means that the word is no ordinal. "Twentieth" becomes "twentyth" and loses its "th",
 * which leaves "twenty".
 */
const cardinalOf = (word: string): string | undefined =>
  VALUES.has(word) ? undefined : (ORDINALS[word] ?? /^(.+)th$/.exec(word.replace('ieth', 'yth'))?.[1])

/**
 * A tens digit of 1 rules out the short endings, so 12 and 112 get "th" but 22 gets "nd". The
 * empty or absent entries for 20 and 25 fall through to "th" too.
 */
const endingOf = (value: number): string =>
  (Math.floor(value / 10) % 10 !== 1 && ['', 'st', 'nd', 'rd'][value % 10]) || 'th'

/** Null when the words are no single number: "one two three". */
function numberIn(text: string): number | null {
  // "Two thousand three hundred five" puts 2000 into total and 305 into group. A further value
  // must be below room, and a further scale below the last one.
  let [total, group, room, scale] = [0, 0, 100, Number.POSITIVE_INFINITY]
  for (const word of text.split(' ')) {
    const value = VALUES.get(word)
    if (word === 'and') continue
    if (value) {
      // "Twenty" leaves room for a digit, so "twenty five" is 25 but "twenty twelve" is null;
      // after a digit or a teen, nothing more fits.
      if (value >= room) return null
      group += value
      room = value >= 20 ? 10 : 1
    } else if (word === 'hundred') {
      // Up to 99 may stand before it, so "nineteen hundred" is 1900; a bare "hundred" is null and
      // stays a word.
      if (group === 0 || group >= 100) return null
      group *= 100
      room = 100
    } else {
      const next = SCALES[word]!
      if (group === 0 || next >= scale) return null
      total += group * next
      ;[group, room, scale] = [0, 100, next]
    }
  }
  return total + group
}
