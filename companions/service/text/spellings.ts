import { DAYS_AND_MONTHS } from './names'
import { capital } from './rules'

/** Words that speech models write as books did a hundred years ago, or in pieces: "the ninety s". */
const OLD: [RegExp, string][] = [
  [/(?<!-)\b(to)-(day|morrow|night)\b/gi, '$1$2'],
  [/\b(good)-(bye)\b/gi, '$1$2'],
  [/\b((?:twen|thir|for|fif|six|seven|eigh|nine)t)y s\b(?:\.(?=\.))?/gi, '$1ies'],
  // "At any one moment" and "every one percent" count.
  [
    /(?<!\b(?:at|in|on) )\b(any|every|some) (one)\b(?!-| (?:of|thing|person|man|woman|company|option|item|time|minute|hour|day|week|month|year|degree|point|dollar|per ?cent|hundred|thousand|million)\b)/gi,
    '$1$2',
  ],
]

/** Names of letters, which models take for words: "Usb". */
const LETTERS =
  'api asap atm bbc ceo cfo cpu cto dna dvd faq fbi gps gpu html https http json mri nasa nato pdf sdk sms sql ssd tv url usb vip vpn xml'
/** Alone, and not in an address: "monday.com", "https://". */
const standing = (words: string[], flags: string) =>
  new RegExp(`(?<![\\w./@-])(${words.join('|')})(?=s?\\b(?![./@]\\w|://))`, flags)
const IN_LETTERS = standing(LETTERS.split(' '), 'gi')
const SMALL_DATES = standing(
  DAYS_AND_MONTHS.map((name) => name.toLowerCase()),
  'g',
)

/** Writes words as people do today, and as they write them on a computer. */
export const spelledToday = (text: string): string =>
  OLD.reduce((result, [old, today]) => result.replace(old, today), text)
    .replace(IN_LETTERS, (name) => name.toUpperCase())
    .replace(SMALL_DATES, capital)
