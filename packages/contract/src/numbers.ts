import { goesOn } from './abbreviations'

const DIGITS = 'one two three four five six seven eight nine'.split(' ')
const TEENS = 'ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(' ')
const TENS = 'twenty thirty forty fifty sixty seventy eighty ninety'.split(' ')
const SCALES: Record<string, number> = { thousand: 1e3 }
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
/** "Twelve oh five" is also heard as "twelve o' five". */
const OH = "(?:oh|o['’]?)"
const TWO_DIGITS = `(?:${one(TENS)}(?:[ -]${one(DIGITS)})?|${one(TEENS)})`
const PARTS = one([...VALUES.keys(), 'hundred', ...Object.keys(SCALES)])
const ORDINAL = `${one(Object.keys(ORDINALS))}|${one([...TEENS, ...DIGITS])}th|${one(TENS.map((it) => it.slice(0, -1)))}ieth`

const MONTH = `${one('January February March April May June July August September October November December'.split(' '))}(?: (?:the )?(?:\\d{1,2}\\w{0,2}|(?:(?:twenty|thirty)[ -])?(?:${ORDINAL})))?,?`
/** What is counted makes another number of it: "in twenty twenty-five minutes", "between one twenty and one forty pounds". */
const ALONE = `\\b(?!-|[ -]${PARTS}\\b| (?:(?:to|and) ${PARTS}(?:[ -]${PARTS})* )?(?:hundred|thousand|minutes?|hours?|days|years?|people|times|per ?cent|degrees|dollars|euros|pounds|miles)\\b)`
/** "In nineteen fifty" tells a year; "it costs nineteen fifty" and "a price of nineteen fifty" don't. */
const YEAR = new RegExp(
  `(?<=\\b(?:in|since|by|until|(?<!\\b(?:an? [\\w-]+|price|cost) )of|${MONTH}) )(eighteen|nineteen|twenty)[ -](${TWO_DIGITS}|${OH} ${one(DIGITS)})${ALONE}`,
  'gi',
)

const HOURS = one([...DIGITS, 'ten', 'eleven', 'twelve'])
const MINUTES = `(?:${one(TENS.slice(0, 4))}(?:[ -]${one(DIGITS)})?|${one(TEENS)}|${OH} ${one(DIGITS)})`
/** "Move it to three thirty" tells a time; "turn it to three fifty" and "around one eighty" don't. */
const AT =
  "(?:at|until|till|by|before|after|from|between|(?:(?:move|postpone|reschedule)d?|push(?:ed)?) (?:[\\w’'-]+ ){0,4}to)"
const TIME = new RegExp(
  `(?:(?<=\\b${AT} (?:${HOURS}(?:[ -]${MINUTES})? (?:to|and|or|until|till) )?)|(?=${HOURS}[ -]${MINUTES} [ap]\\.? ?m\\b))(${HOURS})[ -](${MINUTES})${ALONE}`,
  'gi',
)

/** "Twenty-one", "twenty one", but in "twenty one-page letters" the second number counts the pages. */
const FURTHER = `(?:-${PARTS}| ${PARTS}(?!-(?!${PARTS}\\b)[a-z]))`
const NUMBER = new RegExp(
  `\\b${PARTS}(?:(?:(?<=hundred|thousand) and)?${FURTHER})*(?:[ -](?:${ORDINAL}))?\\b|\\b(?:${ORDINAL})\\b`,
  'gi',
)
/** Up to here, a number reads better as a word. */
const WORDS_UNTIL = 10
/** "Ten to 15 minutes" */
const RANGE = new RegExp(`\\b(${one([...DIGITS.slice(1), 'ten'])}) (to|or) (?=\\d)`, 'gi')

/** Where a number, here in angle brackets, is left as it was said: it has two readings, or is only a part of one. */
const STAYS = new RegExp(
  [
    // "Two million twenty", "three point fifteen", "twelve oh five", "nineteen euros fifty"
    `\\b(?:(?:million|billion|point)(?: and)?|${OH}|euros?|dollars|pounds) <`,
    `>,? (?:point|${OH}|(?:euros?|dollars|pounds) ${PARTS})(?![\\w'’])`,
    // "Half past eleven", "ten to twelve"
    `\\b(?:past|to) <(?:eleven|twelve)>|> (?:past|to) ${HOURS}\\b`,
    // "The nineteen eighties", "the nineteen hundreds"
    '> (?:\\w+ties|hundreds)\\b',
    // "Two thousand, three hundred", "nineteen, ninety-nine", "two or three hundred"
    `\\b${PARTS}(?:, <|>, ${PARTS}\\b)|\\b${one([...DIGITS, 'ten'])} (?:to|or) <[^>]*(?:hundred|thousand)>`,
    // "Twenty fifteen-year-olds"
    `> ${TWO_DIGITS}-`,
  ].join('|'),
  'i',
)
const MEASURES = /^ (?:per ?cent|dollars|euros|[ap]\.? ?m)\b/i
/** How much of a text before and after a number tells whether it stays. */
const NEAR = 20

const UNITS: [RegExp, string][] = [
  [/\b([\d.,]+) per ?cent\b/g, '$1%'],
  [/\b(\d+) (and|to|or) (\d+) dollars\b/g, '$$$1 $2 $$$3'],
  [/\b(\d+) (and|to|or) (\d+) euros\b/g, '€$1 $2 €$3'],
  [/\b([\d.,]+) dollars\b/g, '$$$1'],
  [/\b([\d.,]+) euros\b/g, '€$1'],
  [/([$€]\d+) and (\d\d) cents\b/g, '$1.$2'],
]
/** "7 p. M. on Friday", "7 p. M..", "7 p m.", but not "2 PM candidates". */
const HALF_OF_DAY = /(?<=\d )([ap])(?:\. ?[mM]| ?m)\b(\.*)/g

/** Writes the numbers that were heard as words in digits, as people would: "25 people", "at 2:30", "ten minutes". */
export function withDigits(text: string): string {
  const digits = text
    .replace(YEAR, (_, century: string, years: string) => `${numberOf(century)}${twoDigits(years)}`)
    .replace(TIME, inTime)
    .replace(NUMBER, inDigits)
    .replace(RANGE, (_, from: string, to: string) => `${numberOf(from)} ${to} `)
  return UNITS.reduce((result, [pattern, unit]) => result.replace(pattern, unit), digits).replace(
    HALF_OF_DAY,
    halfOfDay,
  )
}

const numberOf = (word: string): number => VALUES.get(word.toLowerCase())!

/** "Forty-five" as "forty five" */
const plain = (words: string): string => words.toLowerCase().replaceAll('-', ' ')

const twoDigits = (words: string): string =>
  String(numberIn(plain(words).replace(/^oh?['’]? /, ''))).padStart(2, '0')

/** "At two twenty-one Baker Street" tells no time, and neither do "after nine eleven" and "at Seven Eleven". */
const inTime = (said: string, hour: string, minutes: string, at: number, text: string): string =>
  /^(?:nine|seven)[ -]eleven$/i.test(said) ||
  /^ (?!\p{Lu}\p{Ll}+day\b)\p{Lu}\p{Ll}/u.test(text.slice(at + said.length, at + said.length + NEAR))
    ? said
    : `${numberOf(hour)}:${twoDigits(minutes)}`

/** Its last dot ends a sentence at most: "at 3 pm. Please", "at 3 pm on Friday", "at 3 pm Friday". */
function halfOfDay(said: string, half: string, dots: string, at: number, text: string): string {
  const after = text.slice(at + said.length, at + said.length + NEAR)
  const ends = /^(?:$|\n| \p{Lu})/u.test(after) && !goesOn(`${half}.m.`, after.trimStart())
  return `${half}m${dots && ends ? '.' : ''}`
}

function inDigits(said: string, at: number, text: string): string {
  const before = text.slice(Math.max(0, at - NEAR), at)
  const after = text.slice(at + said.length, at + said.length + NEAR)
  // Capitals within a sentence make a name: "Twelfth Night".
  const isNamed = /\p{Lu}/u.test(said) && (/[\p{L}\p{N},] $/u.test(before) || /^ \p{Lu}/u.test(after))
  if (isNamed || STAYS.test(`${before}<${said}>${after}`)) return said
  const words = plain(said)
  const last = words.split(' ').at(-1)!
  // "A thirty-second break"
  if (last === 'second' && !after.startsWith(' of ')) return said
  const cardinal = cardinalOf(last)
  const value = numberIn(cardinal ? words.slice(0, -last.length) + cardinal : words)
  if (value === null || (value <= WORDS_UNTIL && !MEASURES.test(after))) return said
  const digits = value < 10_000 ? String(value) : value.toLocaleString('en')
  return cardinal ? digits + endingOf(value) : digits
}

const cardinalOf = (word: string): string | undefined =>
  VALUES.has(word) ? undefined : (ORDINALS[word] ?? /^(.+)th$/.exec(word.replace('ieth', 'yth'))?.[1])

const endingOf = (value: number): string =>
  (Math.floor(value / 10) % 10 !== 1 && ['', 'st', 'nd', 'rd'][value % 10]) || 'th'

/** Null when the words are no single number: "one two three". */
function numberIn(text: string): number | null {
  let [total, group, room, scale] = [0, 0, 100, Number.POSITIVE_INFINITY]
  for (const word of text.split(' ')) {
    const value = VALUES.get(word)
    if (word === 'and') continue
    if (value) {
      if (value >= room) return null
      group += value
      room = value >= 20 ? 10 : 1
    } else if (word === 'hundred') {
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
