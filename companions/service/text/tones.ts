import type { Style } from '@ravvel/contract/dictation'
import { apply, type Rule } from './rules'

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

/** A finished text in the tone of the application that it is for. */
export function toned(text: string, tone: Style['tone'], isEnglish: boolean): string {
  if (tone === 'formal') return isEnglish ? formal(text) : text
  // One short message needs no full stop.
  return tone === 'casual' && !/[.?!\n]./.test(text) ? text.replace(/\.$/, '') : text
}
