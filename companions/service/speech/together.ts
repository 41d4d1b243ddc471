import { inSentence } from '../text/mended'
import { UNFINISHED } from '../text/unfinished'
import type { Phrase } from './phrases'

const OPEN = new RegExp(`\\b(?:${UNFINISHED})[.,]?$`)
/** With these a sentence may end: "Is it the one that you asked for?" */
const HALF_OPEN =
  /\b(?:about|are|as|at|by|can|could|for|from|in|into|is|of|on|should|that|to|was|were|when|while|will|with|would)[.,]?$/
const BEGINS =
  /^(?:I|you|he|she|it|we|they|this|that|there|please|thanks?|can|could|do|is|are|what|when|where|who|why|how|and|but|so|yes|no)\b/i
const GOES_ON = /^(?:because(?= [^,]*$)|of(?! course)|or|than|which (?:is|was|are|were|means))\b/i

/**
 * The phrases of pieces that were understood by themselves. Where a recording was cut within a sentence, it becomes
 * one again: "We went there with. The children." was no end. After a pause that is long enough for an answer, it mostly
 * was.
 */
export function together(pieces: Phrase[][], answerPauseMs = Number.POSITIVE_INFINITY): Phrase[] {
  const said: Phrase[] = []
  for (const [first, ...others] of pieces.filter((piece) => piece.length > 0)) {
    const last = said.at(-1)
    const isAnswer = last !== undefined && first!.startMs! - last.endMs! >= answerPauseMs
    if (last && first!.language === 'en' && isOneSentence(last.text, first!.text, isAnswer))
      said[said.length - 1] = joined(last, first!)
    else said.push(first!)
    said.push(...others)
  }
  return said
}

function joined(before: Phrase, next: Phrase): Phrase {
  const [word = ''] = next.text.split(' ', 1)
  const text = `${before.text.replace(/[.,]$/, '')} ${inSentence(word)}${next.text.slice(word.length)}`
  return { ...next, text, startMs: before.startMs }
}

const isOneSentence = (before: string, next: string, isAnswer: boolean): boolean =>
  OPEN.test(before) ||
  (!isAnswer &&
    ((HALF_OPEN.test(before) && !BEGINS.test(next)) || (GOES_ON.test(next) && !/[?!]$/.test(before))))
