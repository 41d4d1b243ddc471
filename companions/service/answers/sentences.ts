import { goesOn } from '@ravvel/contract/abbreviations'

/** A sentence that somebody said or wrote, with whatever its reader can be led back to. */
export interface Sentence<Source = unknown> {
  text: string
  /** As the transcript names the speaker; "You" is the reader. Absent in a written text. */
  speaker?: string
  /** What a write-up took it for, or its writer meant it for. Absent: as somebody said or typed it. */
  sorted?: 'decision' | 'task' | 'point' | 'heading'
  source: Source
}

/** Where something stands in its text. */
export interface Span {
  start: number
  end: number
}

/** Blanks after a word, and the full-width marks that need none. */
const GAP = /(?<!\s)\s+|[。？！]+["”’）」』]*\s*/gu
const ENDED = /(?:^|[^.])[.?!…]["”’)]*$|\.\.["”’)]*$/u
/** The number before a list's point */
const POINT = /(?:^|\n)\s*\d{1,2}\.$/
const BEGINS = /^["“‘„«¿¡(]*[\p{Lu}\p{Lo}\p{N}]/u
const BEGINS_SMALL = /^["“‘(]*\p{Ll}/u

/** Where each sentence of a text stands, without the blanks around it. */
export function spansIn(text: string): Span[] {
  const spans: Span[] = []
  // Who writes no capitals ends sentences all the same.
  const isSmall = BEGINS_SMALL.test(text)
  let start = 0
  const add = (end: number) => {
    if (end > start) spans.push({ start, end })
  }
  for (const { 0: gap, index } of text.matchAll(GAP)) {
    const next = index + gap.length
    const end = next - (/\s+$/.exec(gap)?.[0].length ?? 0)
    if (
      index > 0 &&
      !endsAt(text.slice(Math.max(0, index - 16), index), gap, text.slice(next, next + 16), isSmall)
    )
      continue
    add(end)
    start = next
  }
  add(text.length)
  return spans
}

function endsAt(before: string, gap: string, after: string, isSmall: boolean): boolean {
  if (/[\n。？！]/.test(gap)) return true
  if (!ENDED.test(before) || POINT.test(before) || goesOn(before, after)) return false
  return BEGINS.test(after) || (isSmall && BEGINS_SMALL.test(after) && !/(?:\.\.|…)["”’)]*$/.test(before))
}

export const sentencesIn = (text: string): string[] =>
  spansIn(text).map(({ start, end }) => text.slice(start, end))

export const isQuestion = ({ text }: Sentence): boolean => /[?？]$/.test(text)

const COMMON = new Set(
  `a about after again all also am an and any are as at back be because been before being but by can could did do does
  doing done down each even every few for from get gets getting give go goes going gone good got had has have having
  he her here him his how i if in into is it its just know let like little look lot make many may maybe me mean might
  more most much must my need new next no not now of off okay on one only or other our out over own people please put
  really right said same say see she should since so some something soon still such sure take tell than thank thanks
  that the their them then there these they thing things think this those through time to today too two under until up
  us use very want was way we well were what when where which while who whose why will with without would yeah yes yet
  you your yours don't it's i'm i'll we'll we're that's let's can't didn't doesn't isn't you're they're i've we've
  tell ask asked anybody anyone everybody everyone somebody someone note notes meeting meetings talk talked discuss
  discussed mention mentioned happen happened nobody perhaps`.split(/\s+/),
)

const ENDINGS = /(?:['’]s|ings?|edly|ed|es|s|ly|e)$/

/** Words alike for "launch", "launches" and "launching". */
const stemOf = (word: string): string =>
  word.length > 4 ? word.replace(ENDINGS, (ending) => (word.length - ending.length < 3 ? ending : '')) : word

/** Chinese and Japanese set no blanks between their words. */
const UNSPACED = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u
const segmenter = new Intl.Segmenter('ja', { granularity: 'word' })

/** The words of a text, in small letters. */
export const wordsIn = (text: string): string[] =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+(?:['’.,][\p{L}\p{N}]+)*/gu) ?? []).flatMap((word) =>
    UNSPACED.test(word) ? Array.from(segmenter.segment(word), ({ segment }) => segment) : word,
  )

/** What a text is about: its words without the little ones, in their common form. */
export const subjectsOf = (text: string): string[] =>
  wordsIn(text)
    .filter((word) => !COMMON.has(word.replace('’', "'")))
    .map(stemOf)

const SMALL_TALK =
  /\b(weather|weekend|how are you|how is it going|nice to (?:meet|see)|good (?:morning|afternoon|evening)|(?:can|do) you (?:hear|see) me|you(?:'re| are) (?:on mute|muted)|see you|shall we (?:talk|start|begin|go|move|look)|let['’]?s (?:start|begin|get started)|talk to you|bye|goodbye|have a (?:good|nice|great)|thank you|thanks|hello|hi|welcome)\b/i
const SPECIFIC =
  /\d|\b(?:one|two|three|four|five|six|seven|eight|nine|ten|twenty|thirty|fifty|hundred|thousand|million|percent|dollars?|euros?|pounds?|january|february|march|april|june|july|august|september|october|november|december|monday|tuesday|wednesday|thursday|friday|tomorrow|quarter|deadline)\b/gi

/** A few polite words may stand before something that matters. */
export const isSmallTalk = (text: string): boolean =>
  SMALL_TALK.test(text) && (/\bweather\b/i.test(text) || subjectsOf(text).length < 4)

/** The sentences that say most, in their order: what is talked about often, and with figures, days and names. */
export function mostTelling<T extends Sentence>(sentences: T[], count: number): T[] {
  const often = new Map<string, number>()
  const subjects = sentences.map(({ text }) => [...new Set(subjectsOf(text))])
  for (const subject of subjects.flat()) often.set(subject, (often.get(subject) ?? 0) + 1)
  const weigh = (text: string, about: string[]) => {
    if (isSmallTalk(text) || about.length < 2) return 0
    const shared = about.reduce((sum, subject) => sum + Math.log(often.get(subject)!), 0)
    const names = text.slice(1).match(/(?<=\s)\p{Lu}\p{L}+/gu)?.length ?? 0
    const specific = text.match(SPECIFIC)?.length ?? 0
    // Long sentences hold more of everything.
    return (1 + shared + Math.min(names, 2) + 1.5 * Math.min(specific, 3)) / Math.sqrt(about.length + 4)
  }
  return sentences
    .map((sentence, at) => ({ sentence, at, weight: weigh(sentence.text, subjects[at]!) }))
    .filter(({ weight }) => weight > 0)
    .sort((a, b) => b.weight - a.weight)
    .slice(0, count)
    .sort((a, b) => a.at - b.at)
    .map(({ sentence }) => sentence)
}
