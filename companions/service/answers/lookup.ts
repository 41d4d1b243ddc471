import { isQuestion, type Sentence, subjectsOf, wordsIn } from './sentences'

const DAYS = 'monday|tuesday|wednesday|thursday|friday|saturday|sunday'
const MONTHS = 'january|february|march|april|june|july|august|september|october|november|december'
const PERIODS = 'weeks?|months?|years?|spring|summer|autumn|winter|morning|noon|afternoon|evening'
const SMALL_NUMBERS = 'one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve'

/** Says when something is or was. */
export const WHEN = new RegExp(
  `\\b(?:today|tomorrow|tonight|yesterday|ago|${DAYS}|${MONTHS}|${PERIODS}|(?:in|until|since|by) may|1\\d{3}|20\\d\\d|\\d+(?:st|nd|rd|th)|the (?:\\w+-)?(?:first|second|third|\\w+th)|at (?:\\d+|${SMALL_NUMBERS})|by the end)\\b`,
  'i',
)
const NUMBER = new RegExp(
  `\\d|\\b(?:${SMALL_NUMBERS}|\\w+teen|(?:twen|thir|for|fif|six|seven|eigh|nine)ty|hundred|thousand|million|half|percent)\\b`,
  'i',
)

interface Wanted {
  asked: RegExp
  holds: RegExp
  /** Nothing else answers the question. */
  only?: boolean
}

/** What kind of thing a question wants to hear. */
const WANTED: Wanted[] = [
  { asked: /\b(?:e-?mail address|phone number)\b/i, holds: /@|\d{3}|\bat \w+ dot \w+/i, only: true },
  { asked: /^(?:when|what (?:day|date|time)|by when|until when)\b/i, holds: WHEN },
  { asked: /\bhow (?:much|many|long|old|far)\b|\b(?:price|number|costs?)\b/i, holds: NUMBER },
  { asked: /^who\b/i, holds: /\b(?:I|you|he|she|we)\b|(?<=\s)\p{Lu}\p{L}+/u },
  { asked: /^where\b/i, holds: /\b(?:at|for|in|on|near|to) (?:the )?\p{L}+/u },
  { asked: /^why\b/i, holds: /\b(?:because|since|so that|reason|due to|therefore)\b/i },
]
const wantedBy = (question: string): Wanted | undefined => WANTED.find(({ asked }) => asked.test(question))

const GOES_ON = /^(?:It|They|He|She)\b/
/** "Fourth, the summer party." */
const ANNOUNCED =
  /^(?:(?:and|so|okay|now|then),? )*(?:(?:first|second|third|\w+th|next|finally|lastly)(?:,|:| up| point| topic)|let['’]s (?:talk about|(?:come|go on|move on|turn) to)|(?:now|back) to)(?!.*\b(?:I|you|he|she|we|they|is|are|was|were|has|have|had|will|can)\b)/i

const isHeading = ({ text, sorted }: Sentence): boolean =>
  sorted === 'heading' || (ANNOUNCED.test(text) && !text.endsWith('?'))
/** So many sentences after a heading are surely about it, and so is a note of no more about its title. */
const UNDER_HEADING = 5

/**
 * Each sentence; a question only with its reply, and a heading with what stands under it; and what goes on about "it"
 * once more with what it is about.
 */
const passagesIn = <S extends Sentence>(sentences: S[]): S[][] =>
  sentences.flatMap((it, at) => {
    if (isHeading(it)) {
      const after = sentences.slice(at + 1, at + 1 + UNDER_HEADING)
      // What was typed stands before what was said.
      const end = after.findIndex((next) => isHeading(next) || !next.speaker !== !it.speaker)
      const under = after.slice(0, end < 0 ? UNDER_HEADING : end).filter((next) => !isQuestion(next))
      return under.length > 0 ? under.map((said) => [it, said]) : [[it]]
    }
    const next = sentences[at + 1]
    const isAnswered = !it.speaker || next?.speaker !== it.speaker
    const belongs = next && !isQuestion(next) && (isQuestion(it) ? isAnswered : GOES_ON.test(next.text))
    return [...(isQuestion(it) ? [] : [[it]]), ...(belongs ? [[it, next]] : [])]
  })

/** Whether a passage tells what is wanted, or somebody wanted the same and got a reply. */
function fits([first, ...rest]: Sentence[], wanted: Wanted): boolean {
  if (!isQuestion(first!)) return wanted.holds.test((rest[0] ?? first!).text)
  return (
    wantedBy(first!.text.replace(/^(?:and|so|but|okay),? /i, '')) === wanted || wanted.holds.test(first!.text)
  )
}

/** Who speaks of whom changes between a talk and a question about it. */
const wordsAlike = (text: string): string[] =>
  wordsIn(text).map((word) => (/^(?:i|we|you|he|she|they)$/.test(word) ? 'you' : word))

/** What Chinese and Japanese questions hold beside what they are about. */
const ASKING = new Set(
  `是 的 了 在 有 和 吗 嗎 呢 我 你 我们 我們 你们 你們 什么 什麼 什么时候 什麼時候 为什么 為什麼 怎么 怎麼 怎么样 怎麼樣 多少 多久 几 幾
  几个 幾個 谁 哪 哪里 哪裡 哪儿 哪個 哪个 は が を に で と も の か 何 いつ いくら いくつ どこ どの なぜ 誰 から まで です すか ます まし
  ました ま した し た てい あり ありま`.split(/\s+/),
)

/** A text that shares less with the question is about something else; of little words it has to be nearly all. */
const ENOUGH = 0.4
const ENOUGH_WORDS = 0.75
/** What shares much less than the best is no answer beside it. */
const NEARLY_BEST = 0.6
const MOST = 4

/** What a title says counts for all that stands under it, but less than a sentence's own words. */
const IN_TITLE = 0.5

interface Talk<S extends Sentence> {
  title: string | null
  sentences: S[]
}

/** Finds the passages that are about what a question is about; a rare word tells more than a frequent one. */
export function lookUp<S extends Sentence>(question: string, talks: Talk<S>[]): S[][] {
  const bySubject = subjectsOf(question).length > 0
  const read = bySubject ? subjectsOf : wordsAlike
  const asked = [...new Set(read(question))].filter((word) => !ASKING.has(word))
  const passages = talks.flatMap(({ title, sentences }) => {
    const titled = read(title ?? '')
    const isShort = sentences.length <= UNDER_HEADING
    return passagesIn(sentences).map((said) => {
      const about = new Set(said.flatMap(({ text }) => read(text)))
      return { said, about, titled: titled.filter((it) => !about.has(it)), isShort }
    })
  })
  const weights = new Map(
    asked.map((it) => {
      const count = passages.filter(({ about }) => about.has(it)).length
      return [it, Math.log(1 + passages.length / Math.max(1, count))]
    }),
  )
  const weigh = (words: string[]) => words.reduce((sum, it) => sum + weights.get(it)!, 0)
  const enough = weigh(asked) * (bySubject ? ENOUGH : ENOUGH_WORDS)
  const found = passages
    .map(({ said, about, titled, isShort }) => {
      const own = weigh(asked.filter((it) => about.has(it)))
      const above = weigh(asked.filter((it) => titled.includes(it)))
      return { said, weight: own + IN_TITLE * above, shared: own + (isShort ? 1 : IN_TITLE) * above }
    })
    .filter(({ shared }) => shared > 0 && shared >= enough)
    .sort((a, b) => b.weight - a.weight || a.said.length - b.said.length)
  const wanted = wantedBy(question)
  const fitting = found.filter(({ said }) => wanted && fits(said, wanted))
  const best = fitting.length > 0 || wanted?.only ? fitting : found
  const told = new Set<S>()
  return best
    .filter(({ weight }) => weight >= best[0]!.weight * NEARLY_BEST)
    .map(({ said }) => said)
    .filter((said) => !said.some((it) => told.has(it)) && said.every((it) => told.add(it)))
    .slice(0, MOST)
}
