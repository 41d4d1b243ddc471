import { apply, capital, type Rule } from './rules'

/** Names like "IT" and "US" must not take the place of these. */
const LITTLE_WORDS = new Set(
  'a am an as at be do he i if in is it me my no of on or so to up us we who'.split(' '),
)
/** In so many pieces may one word be heard ("git hub"). */
const MOST_PIECES = 4

/** Writes the person's own words as they do, wherever something was heard that sounds the same. */
export function spelled(text: string, words: string[]): string {
  const spellings = new Map(words.flatMap(spellingIn))
  if (spellings.size === 0) return text
  // Words stand at the odd places, and what separates them at the even ones.
  const parts = text.split(/([\p{L}\p{N}'’]+)/u)
  for (let at = 1; at < parts.length; at += 2) {
    for (let pieces = MOST_PIECES; pieces > 0; pieces--) {
      const length = 2 * pieces - 1
      const said = parts.slice(at, at + length)
      if (said.length < length || said.some((part, index) => index % 2 === 1 && part !== ' ')) continue
      const spelling = spellings.get(soundOf(said.join('')))
      if (!spelling) continue
      parts.splice(at, length, /^\p{Lu}/u.test(parts[at]!) ? spelling.first : spelling.within)
      break
    }
  }
  return parts.join('')
}

interface Spelling {
  /** Where a sentence begins, and everywhere else. */
  first: string
  within: string
}

/** "Ravvel", or "get push → git push" for what is always misheard. */
function spellingIn(word: string): [sound: string, Spelling][] {
  const [heard, corrected] = word.split(' → ')
  if (heard && corrected) return [[soundOf(heard), { first: capital(corrected), within: corrected }]]
  return LITTLE_WORDS.has(word.toLowerCase()) ? [] : [[soundOf(word), { first: word, within: word }]]
}

const SOUNDS: Rule[] = [
  [/[^\p{L}\p{N}]/gu, ''],
  [/ph/g, 'f'],
  [/ck|[cq]/g, 'k'],
  [/z/g, 's'],
  [/y/g, 'i'],
  [/(.)\1+/gu, '$1'],
]

/** Alike for spellings that sound alike, such as "Catherine" and "Katherine". */
const soundOf = (word: string): string => apply(SOUNDS, word.toLowerCase())
