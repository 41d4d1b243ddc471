import type { Style } from '@ravvel/contract/dictation'
import { codeOf } from '../speech/model'
import { PAUSE_MS } from '../speech/pauses'
import type { Phrase } from '../speech/phrases'
import { asLetter } from './letter'
import { asEnglishList, asList } from './lists'
import { withSpokenMarks } from './marks'
import { mended } from './mended'
import { spelled } from './own-words'
import { apply, type Rule } from './rules'
import { composed, sentencesIn } from './unmarked'

/** Turns what was said into written text: sentences, marks, lists, names and the person's own words. */
export function format(phrases: Phrase[], words: string[] = [], { kind, tone }: Style = NEUTRAL): string {
  const language = languageOf(phrases)
  const raw = rawOf(phrases)
  const isEnglish = language === 'en'
  const hasMarks = phrases.some((phrase) => phrase.language) && isWritten(raw, language)
  const written = hasMarks ? (isEnglish ? mended(withSpokenMarks(raw)) : raw) : composed(phrases, kind)
  // What ends a letter is no part of the list before it.
  const laidOut = kind === 'email' ? asLetter(written) : written
  const listed = (isEnglish ? asEnglishList(laidOut) : asList(laidOut)).replace(
    /^((?:•|- \[ \]) .*)\.$/gm,
    '$1',
  )
  return toned(spelled(listed, words), tone, isEnglish).trim()
}

const NEUTRAL: Style = { kind: 'other', tone: 'neutral' }

export const languageOf = (phrases: Phrase[]): string =>
  phrases.find(({ language }) => language)?.language ?? 'en'

/** Whether a text has marks and capitals; what was recognised by earlier versions has none. */
const isWritten = (raw: string, language: string): boolean =>
  language !== 'en' || /[^a-z' ,.\n]|\.$/.test(raw)

/** What was said, word for word, with a full stop between its sentences. */
export const rawOf = (phrases: Phrase[]): string =>
  phrases.some(({ language }) => language)
    ? joined(
        phrases.map(({ text }) => text),
        languageOf(phrases) === 'en',
      )
    : sentencesIn(phrases).join('. ')

/** Sentences of a written text after one another; Chinese and Japanese leave no blank between them. */
export const joined = (sentences: string[], isEnglish = false): string =>
  sentences.filter(Boolean).reduce((text, next) => {
    if (/(?:^|[。？！」』”])$/.test(text)) return text + next
    // A piece may end without its mark.
    const isOver = isEnglish && /[\p{Ll}\d],?$/u.test(text) && /^\p{Lu}\p{Ll}/u.test(next)
    return `${isOver ? `${text.replace(/,$/, '')}.` : text} ${next}`
  }, '')

/** The phrases of such a text again. A long row of blanks would be gone through again from each of them. */
export const phrasesOf = (raw: string, language = 'en'): Phrase[] =>
  isWritten(raw, codeOf(language))
    ? [{ text: raw, pauseMs: 0, language: codeOf(language) }]
    : raw
        .replace(/[^\S\n]+/g, ' ')
        .split(/\.\s+|\n+/)
        .map((text) => ({ text, pauseMs: PAUSE_MS }))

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
