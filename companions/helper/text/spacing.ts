/** Languages that are written without spaces between their words. */
const UNSPACED =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}'

const ENDS_WORD = new RegExp(`(?![${UNSPACED}])[\\p{L}\\p{N}.,;:!?…)\\]”»%]$`, 'u')
const BEGINS_WORD = new RegExp(`^(?![${UNSPACED}])[\\p{L}\\p{N}("“«¿¡]`, 'u')

/** Answers what has to stand between two texts so that their words don't run together: a space or nothing. */
export const apart = (before: string, after: string): string =>
  ENDS_WORD.test(before) && BEGINS_WORD.test(after) ? ' ' : ''
