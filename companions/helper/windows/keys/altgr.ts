import type { Layout } from '../../system'

const LETTERS = Array.from({ length: 26 }, (_, index) => 65 + index)
/** Digits and punctuation: many layouts have nothing else on AltGr. */
const OTHERS = [
  48, 49, 50, 51, 52, 53, 54, 55, 56, 57, 186, 187, 188, 189, 190, 191, 192, 219, 220, 221, 222, 226,
]

/**
 * Sorts what the keys type with AltGr, given by their codes: "dead" for an accent that waits for its letter, and nothing
 * or a control character where AltGr has no meaning.
 */
export function altGrLettersOf(typed: (key: number) => string): Layout['altGrLetters'] {
  const characterOf = (key: number) => typed(key).replace(/^[\0-\x1f]/, '')
  const letters = LETTERS.map((key) => [String.fromCharCode(key), characterOf(key)] as const)
  const known = letters.filter(([, character]) => character)
  if (known.length === 0 && !OTHERS.some(characterOf)) return null
  return Object.fromEntries(known)
}
