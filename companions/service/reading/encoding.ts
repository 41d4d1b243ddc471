import { decoded } from '@ravvel/contract/text-file'
import { eld } from 'eld/extrasmall'

/** What people wrote in before everybody wrote UTF-8, with the languages that each was for. */
type Encodings = Record<string, string>

/** With two bytes for a letter. Hardly a text of another language is valid in one of them and makes sense. */
const EAST_ASIAN: Encodings = { shift_jis: 'ja', 'euc-jp': 'ja', gb18030: 'zh', big5: 'zh', 'euc-kr': 'ko' }
const EASTERN_EUROPE = 'pl cs sk hu sl hr ro'
const CYRILLIC = 'ru uk be bg sr'
const OTHERS: Encodings = {
  'windows-1250': EASTERN_EUROPE,
  'iso-8859-2': EASTERN_EUROPE,
  'windows-1251': CYRILLIC,
  'koi8-u': CYRILLIC,
  ibm866: CYRILLIC,
  'windows-1253': 'el',
  'windows-1254': 'tr',
  'windows-1255': 'he',
  'windows-1256': 'ar fa ur',
  'windows-1257': 'lt lv',
  'windows-874': 'th',
}

const WESTERN = 'windows-1252'

/** So many bytes tell a language, from a little before the first one that isn't ASCII. */
const SAMPLE = 4000
const BEFORE = 200
/** No Western language has so many letters with accents. */
const MOST_ACCENTS = 0.3

/** A text that isn't UTF-8, in the encoding in which it makes most sense; null when it makes none in any. */
export function decodedByLanguage(file: Buffer): string | null {
  const first = Math.max(0, file.findIndex((byte) => byte > 0x7f) - BEFORE)
  const sample = file.subarray(first, first + SAMPLE)
  const encoding = bestFor(sample, EAST_ASIAN) ?? bestFor(sample, OTHERS)
  if (encoding) return new TextDecoder(encoding).decode(file)
  const accents = sample.filter((byte) => byte > 0x7f).length
  const isGibberish =
    accents > sample.length * MOST_ACCENTS && !eld.detect(decoded(sample, WESTERN) ?? '').isReliable()
  return isGibberish ? null : decoded(file, WESTERN)
}

function bestFor(sample: Buffer, encodings: Encodings): string | undefined {
  const fits = Object.entries(encodings).map(([encoding, languages]) => ({
    encoding,
    score: scoreOf(sample, encoding, languages),
  }))
  const [best] = fits.filter(({ score }) => score > 0).sort((one, other) => other.score - one.score)
  return best?.encoding
}

/** How surely a text is in one of the languages that an encoding was for; 0 when it isn't. */
function scoreOf(sample: Buffer, encoding: string, languages: string): number {
  try {
    // It may end within a letter.
    const text = new TextDecoder(encoding, { fatal: true }).decode(sample, { stream: true })
    const guess = eld.detect(text.replace(/<[^>]*>/g, ' '))
    const isOwn = guess.isReliable() && languages.split(' ').includes(guess.language)
    return isOwn ? (guess.getScores()[guess.language] ?? 0) : 0
  } catch {
    return 0
  }
}
