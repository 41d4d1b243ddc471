import type { Style } from '@ravvel/contract/dictation'
import { PAUSE_MS } from '../speech/pauses'
import type { Phrase } from '../speech/phrases'
import { heardTasks } from './lists'
import { heardMarks } from './marks'
import { properNames } from './names'
import { withDigits } from './numbers'
import { apply, isQuestion, type Rule, SAID_TWICE, withCapitals } from './rules'

const FILLERS: Rule[] = [
  [/\b(?:u[hm]+|erm?|hm+)\b ?/g, ''],
  [SAID_TWICE, '$1'],
]

const GREETING =
  /^(hi|hello|hey|dear|good (?:morning|afternoon|evening)) (?:(?:mr|mrs|ms|dr) )?([a-z’']+|every(?:one|body))$/
const SALUTATION =
  /(?<=^|[.?!] )(?:Hi|Hello|Hey|Dear|Good (?:morning|afternoon|evening)) (?:(?:(?:Mr|Mrs|Ms|Dr) )?(?!(?:Mr|Mrs|Ms|Dr) )\p{Lu}[\p{L}'-]+|all|everybody|everyone|there|world)(?= \p{L})/gmu
/** A sentence that ends with one of these goes on after the pause. */
const UNFINISHED =
  /\b(a|an|and|as|at|because|but|by|for|from|if|in|into|is|my|of|on|or|our|so|than|that|the|their|to|was|with|your)$/
const GOES_ON = /^(and|because|but|for|if|in|of|on|or|so|that|to|which|while|with)\b/
/** How people begin a sentence; after a mere breath, only one of these is taken for a beginning. */
const BEGINS =
  /^(i|i'm|i'll|i've|we|we're|let's|please|thanks?|to do|(two|three|four|five) things|hello|hi|good (morning|afternoon|evening)|(can|could|would|do|are|will) (you|we|i)|(is|was) (it|there|that|this)|(here|there|this|that|it) (is|are)|(what|when|where|who|how|why) (is|are|do|does|did|can|will|should|time)|see you|sorry|yes|no|maybe|by the way|however)\b/
/** "When you arrive": another part must follow. */
const CONDITION = /^(after|although|as|before|if|once|since|when|while)\b[^,]*$/
/** Fewer words than this rarely make a sentence. */
const SENTENCE_WORDS = 4

/** Marks, capitals and names for words that were heard without them. */
export function composed(phrases: Phrase[], kind: Style['kind']): string {
  const sentences = heardTasks(sentencesIn(phrases).map(cleaned).filter(Boolean))
  const goesOn = (index: number) => kind === 'email' || index < sentences.length - 1
  const paragraphs = sentences
    .map((sentence, index) => marked(sentence, goesOn(index)))
    .join(' ')
    .split('\n')
  return properNames(paragraphs.map((line) => withCapitals(line.trim())).join('\n'))
    .replace(SALUTATION, '$&,')
    .replace(/ +([.,;:?!”])/g, '$1')
}

export function sentencesIn(heard: Phrase[]): string[] {
  const phrases = withoutGaps(heard)
  const sentences: string[] = []
  let sentence = ''
  phrases.forEach(({ text, pauseMs }, index) => {
    sentence = sentence ? `${sentence} ${text}` : text
    const next = phrases[index + 1]?.text
    if (next && CONDITION.test(sentence) && BEGINS.test(next)) sentence += ','
    else if (!next || isOver(sentence, next, pauseMs)) {
      sentences.push(sentence)
      sentence = ''
    }
  })
  return sentences
}

/** Adds a silence that came on its own to the pause before it. */
const withoutGaps = (phrases: Phrase[]): Phrase[] =>
  phrases.reduce<Phrase[]>((said, phrase) => {
    const last = said.at(-1)
    if (phrase.text) said.push(phrase)
    else if (last) said[said.length - 1] = { ...last, pauseMs: last.pauseMs + phrase.pauseMs }
    return said
  }, [])

/** Whether the next words begin a sentence of their own. */
export function isOver(sentence: string, next: string, pauseMs: number): boolean {
  if (/[.?!。？！]$/.test(sentence)) return true
  if (UNFINISHED.test(sentence) || GOES_ON.test(next)) return false
  if (pauseMs >= PAUSE_MS) return true
  return BEGINS.test(next) && sentence.split(' ').length >= SENTENCE_WORDS
}

const cleaned = (text: string): string =>
  withDigits(heardMarks(apply(FILLERS, text.toLowerCase()))).replace(/^ +| +$|(?<= ) +/g, '')

function marked(sentence: string, goesOn: boolean): string {
  if (/[.,;:?!\n]$/.test(sentence)) return sentence
  if (goesOn && GREETING.test(sentence)) return `${sentence},`
  const last = sentence.split(/[.?!\n] */).at(-1) ?? ''
  return `${sentence}${isQuestion(last) ? '?' : '.'}`
}
