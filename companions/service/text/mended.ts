import { properNames } from './names'
import { isQuestion } from './rules'
import { isSmall } from './small-words'
import { UNFINISHED } from './unfinished'

const AFTER_PAUSE = new RegExp(`(?<=\\b(?:${UNFINISHED}))[.,] (\\p{Lu}[\\p{L}'’]*(?: \\p{Lu}\\p{L}*)?)`, 'gu')
/** "Because the garage is closed." belongs to the sentence before; "Because it rained, we stayed." doesn't. */
const REASON = /(?<=[\p{L}\p{N}])[.,] Because(?= [^,.?!]*(?:[.?!]|$))/gu

/** Takes the model's marks for what they are: it hears a sentence's end in every pause, and none at the very end. */
export const mended = (text: string): string =>
  ended(text)
    // "First of all,, thank you.."
    .replace(/(?<=[\p{L}\p{N}])(?:,(?=,\s)|\.(?=\.(?:$|\s\p{Lu})))/gu, '')
    .replace(AFTER_PAUSE, (_, next: string) => ` ${inSentence(next)}`)
    .replace(REASON, ' because')

function ended(text: string): string {
  if (!/[\p{L}\p{N}\s,;-]$/u.test(text)) return text
  const said = text.trimEnd()
  const whole = said.replace(/(?<![\s,;-])[\s,;-]+$/, '')
  // "Dear Tom, new line": there the mark was meant.
  const isLaidOut = said.endsWith('•') || text.includes('\n', said.length)
  if (!whole || (isLaidOut && !/[\p{L}\p{N}]$/u.test(said))) return said
  const last = whole.split(/[.?!]\s+|\n/).at(-1)!
  return whole + (isQuestion(last) ? '?' : '.')
}

/** English words as they are written within a sentence; what may be a name, as "New York", keeps its capital. */
export function inSentence(words: string): string {
  const [start = '', word = ''] = /^([\p{L}'’-]+)(?: \S+)?/u.exec(words) ?? []
  const isNamed = /^\p{Lu}/u.test(properNames(start.toLowerCase()))
  return isNamed || /^I\b|^.+\p{Lu}/u.test(word) || !isSmall(word)
    ? words
    : words.charAt(0).toLowerCase() + words.slice(1)
}
