import { capital } from '../text/rules'
import type { Sentence } from './sentences'

/** A sentence without what only led to it. */
export const plain = (text: string): string =>
  capital(text.replace(/^(?:(?:and|so|okay|ok|well|yes|yeah|right|sure|then|also|but)\b,? +)+/i, ''))

/** "I" and "you" are nobody where others read it, unless it says who spoke. */
const IS_PERSONAL = /\b(?:I|me|my|mine|myself|your?|yours|yourself)\b/i

export const quoted = ({ text, speaker }: Sentence, isNamed = IS_PERSONAL.test(text)): string =>
  speaker && isNamed ? `${speaker}: ${plain(text)}` : plain(text)
