import { CHANGES, type Change, inOrder, plain } from './changes'
import { inEnglish } from './examples'

/** A sentence goes on in what limits it, and a heading in the points under it. */
const SENTENCE_END =
  /(?<![.;!\n])[.;!\n]+(?![.;!\n]|\s*(?:[-•*]\s|(?:only|except|unless|but|not|otherwise)\b))/i
const PART_END = /,|[.;!\n]+|\s(?=but\b)|\s[–—-]\s|(?:^|\n)\s*[-•*]\s/
/** "Tone: friendly" */
const HEADING = /^(?:tone|style|language|wording|rules?|format(?:ting)?|length)\s*:\s*/

const TIMES = 'if|when(?:ever)?|unless|until|while|sometimes|usually|mostly|only|except|otherwise'
const PEOPLE =
  'boss(?:es)?|customers?|clients?|friends?|family|colleagues?|team|managers?|strangers|others|everyone|work'
const EXCEPTIONS = 'names?|ok(?:ay)?|fine|allowed|not (?:always|everywhere|necessarily|for|with|in)'
/** Whatever stands beside one of these holds only at times, or for some. */
const LIMITS = new RegExp(
  `:|\\b(?:${TIMES}|${PEOPLE}|${EXCEPTIONS})\\b|^(?:but|or|nor|for|with|to|in|on|at|from|towards?|as|like|than)\\b`,
)
/** "Avoid slang, all caps": what follows is to be avoided, too, unless it has a verb of its own. */
const DENIES = /^(?:don't|do not|never|avoid|not|stop|without)\b/
const HAS_VERB = /^(?:be|sound|stay|write|use|keep|make|prefer|i)\b/

/**
 * Shapes a text as its person wrote down for it. Only wishes that are understood as a whole count: the opposite of
 * what was meant would spoil every dictation.
 */
export const asWished = (text: string, wishes: string, isEnglish = true): string =>
  inOrder(inEnglish(wishes).split(SENTENCE_END).flatMap(wishedIn))
    .filter((it) => isEnglish || !it.isEnglish)
    .reduce((result, { change }) => change(result), text)

/** Whether rules do all that is wished for, and nothing of it is a matter of taste: "no exclamation marks". */
export const isExactWish = (wishes: string): boolean =>
  inEnglish(wishes)
    .split(SENTENCE_END)
    .flatMap((sentence) => sentence.split(PART_END))
    .map(plain)
    .filter(Boolean)
    .every((part) => changesIn(part)?.every(({ isExact }) => isExact))

function wishedIn(sentence: string): Change[] {
  if (sentence.includes('?')) return []
  const parts = sentence
    .split(PART_END)
    .map((part) => plain(part).replace(HEADING, ''))
    .filter(Boolean)
  const found: Change[] = []
  let isDenied = false
  for (const part of parts) {
    // "Warm but brief" limits nothing, "lowercase but with names" does.
    const changes = changesIn(part.replace(/^but /, ''))
    if (!changes && LIMITS.test(part)) return []
    if (changes && (!isDenied || HAS_VERB.test(part))) found.push(...changes)
    isDenied ||= DENIES.test(part)
  }
  return found
}

/** "Friendly and short"; null unless all of it is known. */
function changesIn(part: string): Change[] | null {
  const whole = CHANGES.find(({ asked }) => asked.test(part))
  if (whole) return [whole]
  const changes = part.split(/ and /).map((one) => CHANGES.find(({ asked }) => asked.test(one)))
  return changes.every((it) => it !== undefined) ? changes : null
}
