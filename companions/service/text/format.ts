import type { Style } from '@ravvel/contract/dictation'
import { withDigits } from '@ravvel/contract/numbers'
import { codeOf } from '../speech/model'
import type { Phrase } from '../speech/phrases'
import { asLetter } from './letter'
import { asEnglishList, asList } from './lists'
import { withSpokenMarks } from './marks'
import { mended } from './mended'
import { spelled, withAddresses } from './own-words'
import { withCapitals } from './rules'
import { spelledToday } from './spellings'
import { formal, relaxed } from './tones'

/** Turns what was said into written text: sentences, marks, lists, names and the person's own words. */
export function format(phrases: Phrase[], words: string[] = [], { kind, tone }: Style = NEUTRAL): string {
  const raw = rawOf(phrases)
  const language = languageOf(phrases)
  const isEnglish = language === 'en'
  const written = isEnglish
    ? mended(withSpokenMarks(spelledToday(BARE.test(raw) ? withCapitals(raw) : raw)))
    : raw
  // What ends a letter is no part of the list before it.
  const laidOut = kind === 'email' ? asLetter(written, language) : written
  const listed = (isEnglish ? asEnglishList(laidOut) : asList(laidOut, language)).replace(
    /^((?:•|- \[ \]) .*)\.$/gm,
    '$1',
  )
  const named = spelled(withAddresses(listed, words), words, language)
  // "Tom eighty-four at example dot com" is an address only now.
  const text = (isEnglish ? withAddresses(withDigits(named), words) : named).trim()
  // Last: the capital after "5 p.m." tells that a sentence ended there.
  if (tone === 'casual') return relaxed(text, language, words)
  return isEnglish && tone === 'formal' ? formal(text) : text
}

const NEUTRAL: Style = { kind: 'other', tone: 'neutral' }

export const languageOf = (phrases: Phrase[]): string => phrases[0]?.language ?? 'en'

/** English without a capital or a last full stop, as earlier versions heard it. */
const BARE = /^[a-z' ,.\n]*[a-z' ,\n]$/

/** What was said, word for word. */
export const rawOf = (phrases: Phrase[]): string =>
  joined(
    phrases.map(({ text }) => text),
    languageOf(phrases) === 'en',
  )

/** Sentences of a written text after one another; Chinese and Japanese leave no blank between them. */
export const joined = (sentences: string[], isEnglish = false): string =>
  sentences.filter(Boolean).reduce((text, next) => {
    if (/(?:^|[。？！」』”])$/.test(text)) return text + next
    // A piece may end without its mark.
    const isOver = isEnglish && /[\p{Ll}\d],?$/u.test(text) && /^\p{Lu}\p{Ll}/u.test(next)
    return `${isOver ? `${text.replace(/,$/, '')}.` : text} ${next}`
  }, '')

/** The phrases of such a text again. */
export const phrasesOf = (raw: string, language = 'en'): Phrase[] => [
  { text: raw, pauseMs: 0, language: codeOf(language) },
]
