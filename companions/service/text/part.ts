import { goesOn } from '@ravvel/contract/abbreviations'
import type { StreamContext } from '@ravvel/contract/stream'
import { sentencesIn } from '../answers/sentences'
import { inSentence } from './mended'

const IS_OPEN = /[\p{L}\p{N},;，、；][^\S\n]*$/u
const GOES_ON = /^[^\S\n]*[\p{Ll}\p{Lo},;:.?!)，、；：。？！）]/u

/** One sentence that was dictated into the middle of another is a part of it: "The house is [Very.] old." */
export function asPart(text: string, around: StreamContext, isEnglish: boolean): string {
  const { beforeText = '', afterText = '' } = around
  const isPart = IS_OPEN.test(beforeText) && GOES_ON.test(afterText) && sentencesIn(text).length === 1
  if (!isPart) return text
  const after = afterText.trimStart()
  const open = /^[.。]/.test(after) || !goesOn(text, after) ? text.replace(/(?<![.。])[.。]$/, '') : text
  return open.replace(/^\p{Lu}[\p{L}'’-]*/u, (word) => {
    const small = word.charAt(0).toLowerCase() + word.slice(1)
    // In languages whose names we don't know, the text around tells that a word is none.
    const isSmall = new RegExp(`(?<![\\p{L}'’-])${small}(?![\\p{L}'’-])`, 'u').test(beforeText + afterText)
    return isEnglish ? inSentence(word) : isSmall ? small : word
  })
}
