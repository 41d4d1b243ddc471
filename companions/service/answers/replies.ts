import { type Sentence, subjectsOf } from './sentences'
import { takesBack } from './spoken'

const FILLER = '(?:oh|ah|well|um|uh|hm+|sorry|actually)\\b\\W*'
const SURE = 'yes|yeah|yep|sure|of course|no problem|will do|gladly'
const FINE =
  "okay|ok|all right|alright|right|exactly|agreed|absolutely|definitely|deal|great|perfect|fine|good(?: idea| point)?|sounds good|I agree|let['’]s do that|thanks|thank you"

/** "No, that's perfect" refuses nothing, nor does "No rush". */
const NO = new RegExp(
  `^(?:${FILLER})*(?:nope\\b|no(?:[.!…]*$| (?:way|need|time|thanks|I|we)\\b|,(?! not\\b|.*\\b(?:perfect|great|fine|good|problem|rush)\\b))|(?:(?:that|it)['’]s )?(?:already |all )?done[.!]*$|I(?:['’]d| would| could)(?: (?:like|love) to)?,? but|(?:please )?don['’]t(?: do (?:it|that))?[.!]*$|I (?:really )?(?:can['’]?t|cannot)(?: today)?(?:[.,!]|$))`,
  'i',
)
const SAYS_SURE = new RegExp(`^(?:${FILLER})*(?:${SURE})\\b(?!\\?)`, 'i')
const AGREES = new RegExp(
  `^(?:${FILLER})*(?:${SURE}|${FINE}|I (?:will|can)|I['’]ll)\\b(?!['’]|.*\\bbut\\b)`,
  'i',
)
/** "I'll be in Rome" is no yes. */
const YES = new RegExp(
  `^(?:${FILLER})*(?=\\w)(?:(?:${SURE}|${FINE})\\b[^\\w?]*)*(?:I(?:['’]ll| will| can)(?: do (?:it|so|that))?\\W*)?$`,
  'i',
)
const SAYS_NOTHING = new RegExp(`^(?:${FILLER})+$`, 'i')
/** "Can you call Anna?" – "Yes." – "And Ben?" */
const GOES_FURTHER = /^(?:and|(?:what|how) about)\b.*\?$/i

export const goesFurther = (sentences: Sentence[]): boolean =>
  sentences.some(({ text }) => GOES_FURTHER.test(text))

/** What another person answered at once. */
function replyTo(sentences: Sentence[], at: number): string {
  const { speaker } = sentences[at]!
  const next = sentences[at + 1]
  return speaker && next && next.speaker !== speaker ? next.text : ''
}

/** What the same voice said next, if that may be another person: until voices are told apart, all others are one. */
function echoOf(sentences: Sentence[], at: number): string {
  const { speaker } = sentences[at]!
  const next = sentences[at + 1]
  if (!speaker || speaker === 'You' || next?.speaker !== speaker) return ''
  return sentences.every((it) => [speaker, 'You', undefined].includes(it.speaker)) ? next.text : ''
}

export const saysNo = (text: string): boolean => NO.test(text)
export const isRefused = (sentences: Sentence[], at: number): boolean => saysNo(replyTo(sentences, at))
/** What somebody else said no to is none of the points that a talk leaves behind. */
export const refusedIn = <S extends Sentence>(sentences: S[]): S[] =>
  sentences.filter((_, at) => isRefused(sentences, at))
export const isRefusedByEcho = (sentences: Sentence[], at: number): boolean => saysNo(echoOf(sentences, at))
export const isAgreed = (sentences: Sentence[], at: number): boolean => AGREES.test(replyTo(sentences, at))
export const isAgreedByEcho = (sentences: Sentence[], at: number): boolean =>
  SAYS_SURE.test(echoOf(sentences, at))

/** So soon an answer comes, if there is one. */
const SOON = 4

/**
 * What was answered, where that is neither a plain yes nor a plain no: what it means is for the reader to say. Whoever
 * asks waits for an answer; anybody else gets one when the other speaks of the same.
 */
export function answerTo<S extends Sentence>(
  sentences: S[],
  { said, words, asks }: { said: S; words: string; asks?: boolean },
): S | undefined {
  const at = sentences.indexOf(said)
  const next = sentences[at + 1]
  if (!said.speaker || !next) return undefined
  if (next.speaker === said.speaker && takesBack(next.text)) return next
  const soon = sentences.slice(at + 1, at + 1 + SOON)
  const answers = soon.filter(({ speaker, text }) => speaker !== said.speaker && !SAYS_NOTHING.test(text))
  // "Okay. But ask Ben."
  const answer = answers.find(({ text }, at) => !YES.test(text) || !takesBack(answers[at + 1]?.text ?? ''))
  const isYes = answer && (YES.test(answer.text) || answer.text === said.text)
  if (!answer || isYes || goesFurther(soon.slice(0, soon.indexOf(answer)))) return undefined
  const subjects = subjectsOf(words)
  return asks || subjectsOf(answer.text).some((it) => subjects.includes(it)) ? answer : undefined
}
