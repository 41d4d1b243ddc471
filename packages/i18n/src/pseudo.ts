/**
 * Turns English text into a test rendering by swapping letters through a table, then padding and
 * bracketing it; the two alphabets pair up by position.
 */
const LETTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ'
const ACCENTED = 'áƀçðéƒĝĥíĵķļɱñóþǫŕšţúṽŵẋýžÁƁÇÐÉƑĜĤÍĴĶĻṀÑÓÞǪŔŠŢÚṼŴẊÝŽ'

export const PSEUDO_MAP: ReadonlyMap<string, string> = new Map(
  [...LETTERS].map((letter, place) => [letter, [...ACCENTED][place]!]),
)

/** "Settings" becomes "[Šéţţíñĝš ~~~]": about a third longer, as translations often are. */
export function pseudoLocalize(text: string): string {
  const accented = Array.from(text, (char) => PSEUDO_MAP.get(char) ?? char).join('')
  // "Settings" has 8 characters: 8 * 0.35 = 2.8, so 3 tildes. Even an empty text gets one.
  const padding = Math.max(1, Math.round(text.length * 0.35))
  return `[${accented} ${'~'.repeat(padding)}]`
}
