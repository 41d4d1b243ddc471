import { ALNUM_CHAR_RE, isCjkCodePoint } from './home-counting'

const KANA_OR_IDEOGRAPH = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff]/g
const WORD = /[\p{L}\p{N}]+(?:['’-][\p{L}\p{N}]+)*/gu

/** The words of a dictation. Kana and ideographs count one by one. */
export function countWords(text: string): number {
  let single = 0
  const rest = text.replace(KANA_OR_IDEOGRAPH, () => {
    single += 1
    return ' '
  })
  return single + (rest.match(WORD)?.length ?? 0)
}

/** The words of a written-up note, counted as every device does. Hangul syllables count one by one here too. */
export function countWrittenNoteWords(text: string): number {
  let words = 0
  let inWord = false
  for (const character of text) {
    if (isCjkCodePoint(character.codePointAt(0)!)) {
      words += inWord ? 2 : 1
      inWord = false
    } else if (ALNUM_CHAR_RE.test(character)) {
      inWord = true
    } else if (!(inWord && /['’-]/.test(character))) {
      words += inWord ? 1 : 0
      inWord = false
    }
  }
  return words + (inWord ? 1 : 0)
}
