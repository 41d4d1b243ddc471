import { type Speaker, writesTraditional } from '../speech/language'
import { codeOf } from '../speech/model'

export const TRADITIONAL = 'zh-Hant'
const SIMPLIFIED = 'zh-Hans'

/** The language in which somebody's words are written: one code for each, but for Chinese with its two scripts. */
export function writtenIn(speaker: Speaker & { language: string }): string {
  const code = codeOf(speaker.language)
  if (code !== 'zh') return code
  return writesTraditional(speaker) ? TRADITIONAL : SIMPLIFIED
}
