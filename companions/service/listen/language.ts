import { ListenLanguage } from '@ravvel/contract/listen'

/** Some of the most frequent signs that the two ways of writing Chinese don't share, in the same order. */
const SIMPLIFIED = /[这个们来时会说国学对开关点过还发没话里吗为后从无两见]/g
const TRADITIONAL = /[這個們來時會說國學對開關點過還發沒話裡嗎為後從無兩見]/g

/** Every eighth word of an English text is one of these, and hardly one of any other language. */
const ENGLISH = /\b(?:the|and|of|to|is|it|that|for|you|with|was|this)\b/gi
const ENGLISH_SHARE = 1 / 8

/** So much of a text tells its language. */
const SAMPLE = 3000

/** The language of a text; one too short to tell counts as English. */
export async function languageOf(text: string): Promise<string> {
  const sample = text.slice(0, SAMPLE)
  const count = (signs: RegExp) => sample.match(signs)?.length ?? 0
  if (count(ENGLISH) > count(/\p{L}+/gu) * ENGLISH_SHARE) return 'en'
  // Its tables take half a second to load.
  const { eld } = await import('eld/extrasmall')
  const guess = eld.detect(sample)
  if (!guess.language || (!guess.isReliable() && !/[^\u0000-\u024f\u2000-\u206f]/.test(sample))) return 'en'
  if (guess.language !== 'zh') return guess.language
  return count(TRADITIONAL) > count(SIMPLIFIED) ? 'zh-Hant' : 'zh-Hans'
}

/** Whether the service's own voices read it, and not the computer's. */
export const isServiceLanguage = (language: string): boolean => ListenLanguage.safeParse(language).success
