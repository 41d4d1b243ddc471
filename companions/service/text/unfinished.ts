import { PAUSE_MS } from '../speech/pauses'

/** No sentence ends with one of these, though its speaker may have paused there. */
export const UNFINISHED = 'a|an|and|because|but|if|my|or|our|than|the|their|your'

/** With these it may, but without a mark after them it mostly goes on. */
const GOES_ON_AFTER = new RegExp(
  `\\b(?:${UNFINISHED}|as|at|by|for|from|in|into|is|of|on|so|that|to|was|with)$`,
)
const GOES_ON = /^(and|because|but|for|if|in|of|on|or|so|that|to|which|while|with)\b/
/** How people begin a sentence; after a mere breath, only one of these is taken for a beginning. */
const BEGINS =
  /^(i|i'm|i'll|i've|we|we're|let's|please|thanks?|to do|(two|three|four|five) things|hello|hi|good (morning|afternoon|evening)|(can|could|would|do|are|will) (you|we|i)|(is|was) (it|there|that|this)|(here|there|this|that|it) (is|are)|(what|when|where|who|how|why) (is|are|do|does|did|can|will|should|time)|see you|sorry|yes|no|maybe|by the way|however)\b/
/** Fewer words than this rarely make a sentence. */
const SENTENCE_WORDS = 4

/** Whether the next words begin a sentence of their own. */
export function isOver(sentence: string, next: string, pauseMs: number): boolean {
  if (/[.?!。？！]$/.test(sentence)) return true
  if (GOES_ON_AFTER.test(sentence) || GOES_ON.test(next)) return false
  if (pauseMs >= PAUSE_MS) return true
  return BEGINS.test(next) && sentence.split(' ').length >= SENTENCE_WORDS
}
