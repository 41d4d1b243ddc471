import type { Style } from '@ravvel/contract/dictation'
import { PAUSE_MS, type Phrase } from '../speech/ear'
import { properNames } from './names'

type Rule = [pattern: RegExp, replacement: string]

const FILLERS: Rule[] = [
  [/\b(u[hm]+|erm?|hm+)\b/g, ''],
  // Said twice while thinking.
  [/\b(a|an|and|i|in|is|it|of|the|to|we|you) \1\b/g, '$1'],
]

/** "The period of the war", "my first house": after one of these words the next is no mark, nor an item's number. */
const notNamed = (said: RegExp): RegExp =>
  new RegExp(`(?<!\\b(?:a|an|the|every|my|your|his|its|our|their) ?)${said.source}`, said.flags)

/** Marks that people say. The rarer meanings of these words lose. */
const SPOKEN_MARKS = (
  [
    [/ *\b(new|next) paragraph\b */g, '\n\n'],
    [/ *\b(new|next) line\b */g, '\n'],
    [/ *\b(new )?bullet point\b */g, '\n• '],
    [/ +(full stop|period)(?! of\b)(?= |\n|$)/g, '.'],
    [/ +question mark\b/g, '?'],
    [/ +exclamation (mark|point)\b/g, '!'],
    [/ +comma\b/g, ','],
    [/ +(semicolon|semi colon)\b/g, ';'],
    [/ +colon\b/g, ':'],
    [/ *\bopen (quote|quotes)\b */g, ' “'],
    [/ *\b(close quote|close quotes|unquote)\b/g, '”'],
  ] satisfies Rule[]
).map<Rule>(([said, mark]) => [notNamed(said), mark])

const GREETING = /^(hi|hello|hey|dear|good (?:morning|afternoon|evening)) ([a-z’']+|every(?:one|body))$/
const QUESTION =
  /^((hi|hello|hey) \S+ )?((and |but |so )?(what(?! an?\b)|where|who|whose|which|why|how|when (?:is|are|was|were|do|does|did|can|could|will|would|should|has|have))\b|(can|could|will|would|do|does|did|is|are|am|was|were|have|has|should|shall|may) (i|you|he|she|it|we|they|this|that|there|anyone|somebody|the|your|my)\b)/
const SALUTATION =
  /(?<=^|[.?!] )(?:Hi|Hello|Hey|Dear|Good (?:morning|afternoon|evening)) (?:\p{Lu}[\p{L}'-]+|all|everybody|everyone|there|world)(?= \p{L})/gmu
/** A sentence that ends with one of these goes on after the pause. */
const UNFINISHED =
  /\b(a|an|and|as|at|because|but|by|for|from|if|in|into|is|my|of|on|or|our|so|than|that|the|their|to|was|with|your)$/
const GOES_ON = /^(and|because|but|for|if|in|of|on|or|so|that|to|which|while|with)\b/
/** How people begin a sentence; after a mere breath, only one of these is taken for a beginning. */
const BEGINS =
  /^(i|i'm|i'll|i've|we|we're|let's|please|thanks?|hello|hi|good (morning|afternoon|evening)|(can|could|would|do|are|will) (you|we|i)|(is|was) (it|there|that|this)|(here|there|this|that|it) (is|are)|(what|when|where|who|how|why) (is|are|do|does|did|can|will|should|time)|see you|sorry|yes|no|maybe|by the way|however)\b/
/** "When you arrive": another part must follow. */
const CONDITION = /^(after|although|as|before|if|once|since|when|while)\b[^,]*$/
/** Fewer words than this rarely make a sentence. */
const SENTENCE_WORDS = 4

/** Turns what was said into written text: sentences, marks, lists, names and the person's own words. */
export function format(phrases: Phrase[], words: string[] = [], { kind, tone }: Style = NEUTRAL): string {
  const sentences = sentencesIn(phrases).map(cleaned).filter(Boolean)
  const goesOn = (index: number) => kind === 'email' || index < sentences.length - 1
  const paragraphs = sentences
    .map((sentence, index) => marked(sentence, goesOn(index)))
    .join(' ')
    .split('\n')
  const written = asList(paragraphs.map((line) => withCapitals(line.trim())).join('\n'))
  const named = spelled(properNames(written), words).replace(SALUTATION, '$&,')
  const laidOut = kind === 'email' ? withCapitals(asLetter(named)) : named
  return toned(
    laidOut
      .replace(/ +([.,;:?!”])/g, '$1')
      .replace(/^(• .*)\.$/gm, '$1')
      .trim(),
    tone,
  )
}

const NEUTRAL: Style = { kind: 'other', tone: 'neutral' }

/** What was said, word for word, with a full stop between its sentences. */
export const rawOf = (phrases: Phrase[]): string => sentencesIn(phrases).join('. ')

/** The phrases of such a text again. A long row of blanks would be gone through again from each of them. */
export const phrasesOf = (raw: string): Phrase[] =>
  raw
    .replace(/[^\S\n]+/g, ' ')
    .split(/\.\s+|(?<=[?!])\s+|\n+/)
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
  if (UNFINISHED.test(sentence) || GOES_ON.test(next)) return false
  if (pauseMs >= PAUSE_MS) return true
  return BEGINS.test(next) && sentence.split(' ').length >= SENTENCE_WORDS
}

const cleaned = (text: string): string =>
  apply([...FILLERS, ...SPOKEN_MARKS], text.toLowerCase()).replace(/^ +| +$|(?<= ) +/g, '')

function marked(sentence: string, goesOn: boolean): string {
  if (/[.,;:?!\n]$/.test(sentence)) return sentence
  if (goesOn && GREETING.test(sentence)) return `${sentence},`
  const last = sentence.split(/[.?!\n] */).at(-1) ?? ''
  return `${sentence}${QUESTION.test(last) ? '?' : '.'}`
}

/** "First … second …" and "number one … number two" are what people say for a list. */
function asList(text: string): string {
  const marks = [
    /\b(?:first(?:ly)?|number one)[,:]? /i,
    /\b(?:second(?:ly)?|number two)[,:]? /i,
    /\b(?:third(?:ly)?|number three)[,:]? /i,
    /\b(?:fourth|number four)[,:]? /i,
    /\b(?:fifth|number five)[,:]? /i,
  ].map(notNamed)
  let rest = text
  const parts: string[] = []
  for (const mark of marks) {
    const found = mark.exec(rest)
    if (!found) break
    parts.push(rest.slice(0, found.index))
    rest = rest.slice(found.index + found[0].length)
  }
  if (parts.length < 2) return text
  const [lead = '', ...items] = [...parts, rest]
  const lines = items.map(
    (item, index) => `${index + 1}. ${withCapitals(item.replace(/( and)?(?<![ ,.])[ ,.]*$/, ''))}`,
  )
  return [lead.trim().replace(/[.,]?$/, lead.trim() && ':'), ...lines].filter(Boolean).join('\n')
}

/** A greeting stands on a line of its own, and so does a farewell with its name. */
const asLetter = (text: string): string =>
  text
    .replace(/^((?:Hi|Hello|Hey|Dear|Good \w+) [\p{L}’'-]+),? +(?=\p{L})/u, (whole, greeting: string) =>
      whole.includes(',') ? `${greeting},\n\n` : whole,
    )
    .replace(
      /[ \n]+((?:Best|Kind|Warm) regards|Best wishes|Many thanks|Yours sincerely|Cheers)[,.]?(?: (\p{L}+))?\.?$/iu,
      (_, farewell: string, name?: string) =>
        `\n\n${withCapitals(farewell.toLowerCase())},${name ? `\n${withCapitals(name)}` : ''}`,
    )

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

function toned(text: string, tone: Style['tone']): string {
  if (tone === 'formal') return formal(text)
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

const apply = (rules: Rule[], text: string): string =>
  rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text)
