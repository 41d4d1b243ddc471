import { capital } from '../text/rules'
import type { Sentence } from './sentences'

/** A sentence without what only led to it. In German, "so" and "also" may mean more than that. */
export const plain = (text: string): string =>
  capital(text.replace(/^(?:(?:(?:and|okay|ok|well|yes|yeah|right|sure|then|but)\b,?|(?:so|also),) +)+/i, ''))

/** "I" and "you" are nobody where others read it, unless it says who spoke. */
const IS_PERSONAL = /\b(?:I|me|my|mine|myself|your?|yours|yourself)\b/i

export const quoted = ({ text, speaker }: Sentence, isNamed = IS_PERSONAL.test(text)): string =>
  speaker && isNamed ? `${speaker}: ${plain(text)}` : plain(text)
