import { inSentence } from '../text/mended'
import { isQuestion } from '../text/rules'
import { UNFINISHED } from '../text/unfinished'
import type { Phrase } from './phrases'

const OPEN = new RegExp(`\\b(?:${UNFINISHED})[.,]?$`)
/** With these a sentence may end: "Is it the one that you asked for?" */
const HALF_OPEN =
  /\b(?:about|are|as|at|by|can|could|for|from|in|into|is|of|on|should|that|to|was|were|when|while|will|with|would)[.,]?$/
const BEGINS =
  /^(?:I|you|he|she|it|we|they|this|that|there|please|thanks?|can|could|do|is|are|what|when|where|who|why|how|and|but|so|yes|no)\b/i
const GOES_ON = /^(?:because(?= [^,]*$)|of(?! course)|or|than|which (?:is|was|are|were|means))\b/i
/** With these it goes on, or another one begins. */
const MAY_GO_ON =
  /^(?:(?:and|are|at|behind|between|by|during|for|from|had|has|in|instead|into|is|near|next to|on|through|to|under|until|was|were|who|whose|will|with|without)\b|(?:as|before|if|since|when|where|while) [^,]+$)/i
/** "By the way, the door is open", "In the end we stayed", "Is it late?" */
const BEGINS_SO = /^(?:\S+ ){0,3}\S+,|^(?:\S+ ){0,5}(?:I|you|he|she|it|we|they|there)\b/i
/** Alone, "is the delivery date" sounds like a question. */
const ASKS = /^(?:are|had|has|is|was|were|will)\b/i
/** "The reason I'm calling" and "My problem with this plan" wait for their verb. */
const WAITS =
  /(?:^|, )(?:(?:and|but|so) )?(?:the|my|our|one) (?:\S+ )?(?:idea|problem|reason|thing|trouble)(?: (?:about|for|I|that|they|we|why|with|you)\b(?:(?! (?:are|is|was|were)\b).)*)?[.,]$/i

export const mayGoOn = ([first]: Phrase[]): boolean =>
  first !== undefined && MAY_GO_ON.test(first.text) && !BEGINS_SO.test(first.text)

/**
 * The phrases of pieces that were understood by themselves. Where a recording was cut within a sentence, it becomes
 * one again: "We went there with. The children." was no end. What was understood `across` the cut before a piece may
 * tell, too. After a pause that is long enough for an answer, it mostly was an end.
 */
export function together(
  pieces: Phrase[][],
  across: string[] = [],
  answerPauseMs = Number.POSITIVE_INFINITY,
): Phrase[] {
  const said: Phrase[] = []
  for (const [index, [first, ...others]] of pieces.entries()) {
    if (!first) continue
    const last = said.at(-1)
    const isAnswer = last !== undefined && first.startMs! - last.endMs! >= answerPauseMs
    if (last && first.language === 'en' && isOneSentence(last.text, first.text, across[index], isAnswer))
      said[said.length - 1] = joined(last, first)
    else said.push(first)
    said.push(...others)
  }
  return said
}

function joined(before: Phrase, next: Phrase): Phrase {
  const text = `${before.text.replace(/[.,]$/, '')} ${inSentence(next.text)}`
  const isAsked = !ASKS.test(next.text) || isQuestion(before.text)
  return { ...next, text: isAsked ? text : text.replace(/\?$/, '.'), startMs: before.startMs }
}

const isOneSentence = (
  before: string,
  next: string,
  across: string | undefined,
  isAnswer: boolean,
): boolean =>
  OPEN.test(before) ||
  (WAITS.test(before) && ASKS.test(next)) ||
  (!isAnswer &&
    ((HALF_OPEN.test(before) && !BEGINS.test(next)) ||
      (GOES_ON.test(next) && !/[?!]$/.test(before)) ||
      isUnmarked(before, next, across)))

/** Whether the model writes no mark between them once it hears both sides. */
function isUnmarked(before: string, next: string, across = ''): boolean {
  // What has no mark at its end either, was written without any: that tells nothing about a question.
  if (next.endsWith('?') && !across.endsWith('.')) return false
  const [last] = before.match(/[\p{L}\p{N}'’]+(?=[.,]?$)/u) ?? []
  const [first = ''] = next.split(' ', 1)
  return last !== undefined && `${across} `.includes(` ${last} ${first.toLowerCase()} `)
}
