import type { Style } from '@ravvel/contract/dictation'
import { PAUSE_MS, type Phrase } from '../speech/ear'
import { codeOf } from '../speech/model'
import { asLetter } from './letter'
import { asList, heardTasks } from './lists'
import { heardMarks, withSpokenMarks } from './marks'
import { properNames } from './names'
import { withDigits } from './numbers'
import { apply, type Rule } from './rules'

const FILLERS: Rule[] = [
  [/\b(?:u[hm]+|erm?|hm+)\b ?/g, ''],
  // Said twice while thinking.
  [/\b(a|an|and|i|in|is|it|of|the|to|we|you) \1\b/g, '$1'],
]

const GREETING =
  /^(hi|hello|hey|dear|good (?:morning|afternoon|evening)) (?:(?:mr|mrs|ms|dr) )?([a-z’']+|every(?:one|body))$/
const QUESTION =
  /^((hi|hello|hey) \S+ )?((and |but |so )?(what(?! an?\b)|where|who|whose|which|why|how|when (?:is|are|was|were|do|does|did|can|could|will|would|should|has|have))\b|(can|could|will|would|do|does|did|is|are|am|was|were|have|has|should|shall|may) (i|you|he|she|it|we|they|this|that|there|anyone|somebody|the|your|my)\b)/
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

/** Turns what was said into written text: sentences, marks, lists, names and the person's own words. */
export function format(phrases: Phrase[], words: string[] = [], { kind, tone }: Style = NEUTRAL): string {
  const language = languageOf(phrases)
  const raw = rawOf(phrases)
  const isEnglish = language === 'en'
  const hasMarks = phrases.some((phrase) => phrase.language) && isWritten(raw, language)
  const written = hasMarks ? (isEnglish ? withSpokenMarks(raw) : raw) : composed(phrases, kind)
  const named = spelled(asList(written), words)
  const laidOut = (kind === 'email' ? asLetter(named) : named).replace(/^((?:•|- \[ \]) .*)\.$/gm, '$1')
  return toned(laidOut, tone, isEnglish).trim()
}

const NEUTRAL: Style = { kind: 'other', tone: 'neutral' }

/** Marks, capitals and names for words that were heard without them. */
function composed(phrases: Phrase[], kind: Style['kind']): string {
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

export const languageOf = (phrases: Phrase[]): string =>
  phrases.find(({ language }) => language)?.language ?? 'en'

/** Whether a text has marks and capitals; the English that PocketSphinx hears has none. */
const isWritten = (raw: string, language: string): boolean =>
  language !== 'en' || /[^a-z' ,.\n]|\.$/.test(raw)

/** What was said, word for word, with a full stop between its sentences. */
export const rawOf = (phrases: Phrase[]): string =>
  phrases.some(({ language }) => language)
    ? joined(phrases.map(({ text }) => text))
    : sentencesIn(phrases).join('. ')

/** Sentences of a written text after one another; Chinese and Japanese leave no blank between them. */
export const joined = (sentences: string[]): string =>
  sentences
    .filter(Boolean)
    .reduce((text, next) => text + (/(?:^|[。？！」』”])$/.test(text) ? '' : ' ') + next, '')

/** The phrases of such a text again. A long row of blanks would be gone through again from each of them. */
export const phrasesOf = (raw: string, language = 'en'): Phrase[] =>
  isWritten(raw, codeOf(language))
    ? [{ text: raw, pauseMs: 0, language: codeOf(language) }]
    : raw
        .replace(/[^\S\n]+/g, ' ')
        .split(/\.\s+|\n+/)
        .map((text) => ({ text, pauseMs: PAUSE_MS }))

function sentencesIn(heard: Phrase[]): string[] {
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
  return `${sentence}${QUESTION.test(last) ? '?' : '.'}`
}

const LONG_FORMS: Rule[] = [
  [/\b(can)['’]t\b/gi, '$1not'],
  [/\b(w)on['’]t\b/gi, '$1ill not'],
  [/n['’]t\b/g, ' not'],
  [/\b(I)['’]m\b/g, '$1 am'],
  [/\b(we|you|they)['’]re\b/gi, '$1 are'],
  [/\b(I|we|you|they)['’]ve\b/gi, '$1 have'],
  [/\b(I|he|she|it|we|you|they)['’]ll\b/gi, '$1 will'],
  [/\bHi\b|\bHey\b/g, 'Hello'],
  [/\bThanks\b(?! to)/g, 'Thank you'],
  [/\bthanks\b(?! to)/g, 'thank you'],
]

const SHORT_FORMS: Rule[] = [
  [/\b(do|does|did|is|are|was|were|has|have|had|could|should|would) not\b/gi, "$1n't"],
  [/\bcannot\b/gi, "can't"],
  [/\bI am\b/g, "I'm"],
  [/\b(we|you|they) are\b/gi, "$1're"],
  [/\b(I|he|she|it|we|you|they) will\b/gi, "$1'll"],
  [/\bThank you\b/g, 'Thanks'],
  [/\bthank you\b/g, 'thanks'],
  [/^(Hello|Dear)\b/gm, 'Hi'],
]

export const formal = (text: string): string => apply(LONG_FORMS, text)
export const casual = (text: string): string => apply(SHORT_FORMS, text)

function toned(text: string, tone: Style['tone'], isEnglish: boolean): string {
  if (tone === 'formal') return isEnglish ? formal(text) : text
  // One short message needs no full stop.
  return tone === 'casual' && !/[.?!\n]./.test(text) ? text.replace(/\.$/, '') : text
}

/** Starts every sentence with a capital. */
export const withCapitals = (text: string): string =>
  text
    .replace(
      /((?:^|\n)(?:• |\d+\. )?|[.?!]\s+)(“?)(\p{Ll})/gu,
      (_, before, quote, letter) => before + quote + letter.toUpperCase(),
    )
    .replace(/\bi\b(?=$|[ ,.?!'’])/g, 'I')

/** Names like "IT" and "US" must not take the place of these. */
const LITTLE_WORDS = new Set(
  'a am an as at be do he i if in is it me my no of on or so to up us we who'.split(' '),
)
/** In so many pieces may one word be heard ("git hub"). */
const MOST_PIECES = 4

/** Writes the person's own words as they do, wherever something was heard that sounds the same. */
function spelled(text: string, words: string[]): string {
  const spellings = new Map(
    words.filter((word) => !LITTLE_WORDS.has(word.toLowerCase())).map((word) => [soundOf(word), word]),
  )
  if (spellings.size === 0) return text
  // Words stand at the odd places, and what separates them at the even ones.
  const parts = text.split(/([\p{L}\p{N}'’]+)/u)
  for (let at = 1; at < parts.length; at += 2) {
    for (let pieces = MOST_PIECES; pieces > 0; pieces--) {
      const length = 2 * pieces - 1
      const said = parts.slice(at, at + length)
      if (said.length < length || said.some((part, index) => index % 2 === 1 && part !== ' ')) continue
      const spelling = spellings.get(soundOf(said.join('')))
      if (!spelling) continue
      parts.splice(at, length, spelling)
      break
    }
  }
  return parts.join('')
}

const SOUNDS: Rule[] = [
  [/[^\p{L}\p{N}]/gu, ''],
  [/ph/g, 'f'],
  [/ck|[cq]/g, 'k'],
  [/z/g, 's'],
  [/y/g, 'i'],
  [/(.)\1+/gu, '$1'],
]

/** Alike for spellings that sound alike, such as "Catherine" and "Katherine". */
const soundOf = (word: string): string => apply(SOUNDS, word.toLowerCase())
