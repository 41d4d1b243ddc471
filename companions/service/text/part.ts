import { goesOn } from '@ravvel/contract/abbreviations'
import type { StreamContext } from '@ravvel/contract/stream'
import { sentencesIn } from '../answers/sentences'
import { isGreeting } from './letter'
import { inSentence } from './mended'

const IS_OPEN = /[\p{L}\p{N},;，、；][^\S\n]*$/u
/** What stands after the cursor in its line: a word, or whatever else comes first. */
const NEXT = /^[^\S\n]*(\p{Lu}[\p{L}'’-]*|\S)/u

/** One sentence that was dictated into the middle of another is a part of it: "The house is [Very.] old." */
export function asPart(text: string, around: StreamContext, isEnglish: boolean): string {
  const { beforeText = '', afterText = '' } = around
  const next = NEXT.exec(afterText)?.[1]
  if (!next || !IS_OPEN.test(beforeText) || sentencesIn(text).length !== 1) return text
  const line = beforeText.split('\n').at(-1)!.trim()
  // "Hi Tom, [Thanks for the report.] I will read it.", but "Hi [Tom.], are you there?"
  if (/^\p{Lu}/u.test(next) && line.endsWith(',') && isGreeting(line)) return text
  // "See you." is a sentence of its own, though none has ended before it; "I", "Paris" and a German noun aren't.
  const after = afterText.trimStart()
  if (isEnglish && /^\p{Lu}/u.test(next) && inSentence(after) !== after) return text
  const open = /^[.。]/.test(after) || !goesOn(text, after) ? text.replace(/(?<![.。])[.?。？]$/, '') : text
  if (isEnglish) return inSentence(open)
  return open.replace(/^\p{Lu}[\p{L}'’-]*/u, (word) => {
    const small = word.charAt(0).toLowerCase() + word.slice(1)
    // In languages whose names we don't know, the text around tells that a word is none.
    const isSmall = new RegExp(`(?<![\\p{L}'’-])${small}(?![\\p{L}'’-])`, 'u').test(beforeText + afterText)
    return isSmall ? small : word
  })
}
