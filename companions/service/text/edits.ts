import { withDigits } from '@ravvel/contract/numbers'
import { asking, CHANGES, type Change, inOrder, type KnownChange, POLITELY, plain } from './changes'
import { inOneParagraph, inParagraphs, listed, withCapitalStarts, withoutSentence } from './layout'
import { BEGINS_TASK } from './lists'
import { markNamed } from './marks'
import { properNames } from './names'
import { isCapital, isFirst, placesOf } from './places'
import { ADDRESS, capital } from './rules'
import { spelledToday } from './spellings'

export interface Edited {
  text: string
  /** Why it is still the same; null when it isn't. */
  reason: string | null
}

const UNKNOWN = 'I only know simple changes, such as “shorter”.'
export const NOTHING_FOUND = 'I found nothing to change that way.'
const IS_SO = 'Nothing needed changing.'

/** Carries out a spoken instruction, all of it or nothing. */
export function edited(text: string, instruction: string): Edited {
  const asked = stepsIn(instruction.trim().replace(/\s+/g, ' '))
  if (!asked) return { text, reason: UNKNOWN }
  const steps = inOrder(asked)
  let result = text
  for (const { change, isNeeded } of steps) {
    const next = change(result)
    if (isNeeded && next === result) return { text, reason: NOTHING_FOUND }
    result = next
  }
  if (result !== text) return { text: result, reason: null }
  return { text, reason: steps.length > 0 && steps.every(({ isExact }) => isExact) ? IS_SO : NOTHING_FOUND }
}

/** Carries out what needs no taste, such as "replace Monday with Tuesday"; null for anything else. */
export function editedExactly(text: string, instruction: string): Edited | null {
  const steps = stepsIn(instruction.trim().replace(/\s+/g, ' '))
  if (!steps?.every(({ isExact, isNeeded }) => isExact || isNeeded)) return null
  const result = edited(text, instruction)
  return result.reason === NOTHING_FOUND ? null : result
}

const DELETE = '(?:delete|remove|drop|cut|erase|take out|get rid of|cross out)(?: out)?'
const POINTS = '(?:bullets|bullet(?:ed)? points?|(?:bullet(?:ed)? )?list)'
const OF_IT = '(?: (?:out )?of (?:it|this|that|these|them))?'

/** What can be done to a selected text, but not to all that one dictates. */
const EDITS: KnownChange[] = [
  ...['first', 'second', 'third', 'fourth', 'fifth', 'last|final'].map((which, index, all) => ({
    asked: asking(`${DELETE} the (?:${which}) sentence`),
    change: (text: string) => withoutSentence(text, index < all.length - 1 ? index : -1),
    isNeeded: true as const,
  })),
  {
    asked: asking(
      `(?:make )?(?:an? )?(?:numbered(?: list| points)?|(?:numbered )?steps)${OF_IT}|number (?:it|this|these|them)`,
    ),
    change: (text) => listed(text, true),
  },
  { asked: asking(`(?:make |with )?(?:an? )?${POINTS}${OF_IT}`), change: (text) => listed(text, false) },
  { asked: asking('(?:all )?(?:in )?(?:one|a single) paragraph'), change: inOneParagraph },
  {
    asked: asking('(?:split (?:it|this|that)(?: up)? into )?(?:separate )?paragraphs'),
    change: inParagraphs,
  },
  {
    asked: asking('(?:fix|correct|add) (?:the )?capital(?:s| letters|i[sz]ation)'),
    change: withCapitalStarts,
    isExact: true,
  },
  { asked: asking('(?:clean|tidy) (?:(?:it|this|that)(?: up)?|up(?: (?:it|this|that))?)'), change: tidied },
]

/** Blanks that nobody needs; those that lay out a program or a table stay. */
function tidied(text: string): string {
  return /^[^\S\n]+\S/m.test(text) ? text : text.replace(/(?<=\S)[^\S\n]{2,}(?=\S)/g, ' ')
}

const JOINT = /[,.;]+ (?:(?:and|then|but|also) )*| (?:(?:and|then|but|also) )+/g
const HAS_VERB =
  /^(?:add|make|keep|write|turn|put|change|replace|delete|remove|drop|cut|shorten|use|fix|number|swap)\b/

const knownIn = (asked: string): Change | undefined => {
  const words = plain(asked)
  return [...CHANGES, ...EDITS].find((it) => it.asked.test(words))
}

/** Null unless all of it is understood. */
function stepsIn(asked: string): Change[] | null {
  const whole = knownIn(asked)
  if (whole) return [whole]
  for (const { 0: joint, index } of asked.matchAll(JOINT)) {
    const [first, rest] = [asked.slice(0, index), asked.slice(index + joint.length)]
    const known = knownIn(first)
    // "Replace long with short and formal" doesn't ask for a formal text.
    const step = known ?? (HAS_VERB.test(plain(rest)) ? wordingIn(first) : null)
    const others = step && stepsIn(rest)
    if (others) return [step, ...others]
  }
  const wording = wordingIn(asked)
  return wording && [wording]
}

/** What is asked for single words of a text. */
function wordingIn(asked: string): Change | null {
  const words = asked.replace(POLITELY, '').replace(POLITE_END, '')
  const change = replacementIn(words) ?? deletionIn(words) ?? markIn(words)
  return change && { change: (text) => asWritten(text, change), isNeeded: true }
}

/** Words as they were said, in the way in which a text has them. */
type Reading = (said: string) => string

/** "Two thirty" is written "2:30", "nineteen ninety" "1990", and "twenty dollars" "$20". */
const READINGS: Reading[] = [
  (said) => spelledToday(withDigits(`at ${said}`)).slice('at '.length),
  (said) => spelledToday(withDigits(`in ${said}`)).slice('in '.length),
  (said) => said,
]

/** The first reading that finds something counts; the text itself is never rewritten. */
function asWritten(text: string, change: (text: string, reading: Reading) => string): string {
  for (const reading of READINGS) {
    const result = change(text, reading)
    if (result !== text) return result
  }
  return text
}

/** "Replace" is often heard as "replaced". */
const REPLACE = [
  /^(?:replaced?|exchanged?) (?:the (?:word|name|phrase) )?(?<old>.+?) (?:with|by) (?<other>.+)$/i,
  /^(?:swap|switch) (?:the (?:word|name|phrase) )?(?<old>.+?) (?:for|with|to) (?<other>.+)$/i,
  /^changed? (?:the (?:word|name|phrase) )?(?<old>.+?) (?:to|into) (?<other>.+)$/i,
  /^(?:write|say|put) (?<other>.+?) instead of (?<old>.+)$/i,
]
const POLITE_END = /[\s,.!?]*(?:,? (?:please|thanks|thank you|for me|everywhere|throughout))*[\s,.!?]*$/i
const QUOTES = /^["“”‘’']|["“”‘’']$/g

/** What says more than a word and the one for it: "the date", "it", "Friday because Tom is ill", "another day". */
const UNCLEAR =
  /[,;:](?!\d)|^(?:it|this|that|them|these|those|everything|all|every|each|any|with|by|to|for)\b|\b(?:because|if|when|unless|but|except|instead|with|to|not|in the|different|another|something|better|correct|same)\b/i
const NAMED = /^(?:the|an?|my|our|your|his|her|their) /i

const clean = (words: string | undefined): string | undefined =>
  words?.replace(QUOTES, '').replace(/\.\p{L}$/u, '$&.')

type Wording = ((text: string, reading: Reading) => string) | null

function replacementIn(asked: string): Wording {
  const found = REPLACE.map((pattern) => pattern.exec(asked)?.groups).find(Boolean)
  const [old, other] = [clean(found?.old), clean(found?.other)]
  if (!old || !other || UNCLEAR.test(old) || UNCLEAR.test(other)) return null
  if (NAMED.test(old) && !NAMED.test(other)) return null
  const [, added] = withDigits(other).split(/ and /)
  if (added && (added.includes(' ') || BEGINS_TASK.test(added))) return null
  const named = ADDRESS.test(other) ? other : properNames(other)
  return (text, reading) => replaced(text, reading(old), reading(named))
}

/** "Delete the word blue": "Delete Tom" may mean more than his name. */
function deletionIn(asked: string): Wording {
  const found = new RegExp(`^${DELETE} the (?:words?|name|phrase) (.+)$`, 'i').exec(asked)
  const old = clean(found?.[1])
  if (!old || (old.includes(' ') && UNCLEAR.test(old))) return null
  return (text, reading) => without(text, reading(old))
}

/** "Add a comma after Paris" */
function markIn(asked: string): Wording {
  const found = /^(?:add|put|insert) an? (.+?) after (?:the (?:word|name) )?(.+)$/i.exec(asked)
  const [mark, word] = [found && markNamed(found[1]!), clean(found?.[2])]
  if (!mark || mark !== mark.trim() || !word || UNCLEAR.test(word)) return null
  return (text, reading) => marked(text, mark, reading(word))
}

/** "Replace mark with Tom" means a person, too. */
const replaced = (text: string, old: string, other: string): string =>
  placesOf(text, old, isCapital(old) || isCapital(other)).reduceRight((result, { start, end }) => {
    const word = isCapital(text.slice(start, end)) && isFirst(text, start) ? capital(other) : other
    return withArticle(result.slice(0, start), word + result.slice(end))
  }, text)

/** Closes the gap; a sentence begins with the next word. */
const without = (text: string, old: string): string =>
  placesOf(text, old).reduceRight((result, { start, end }) => {
    const [before, after] = [result.slice(0, start), result.slice(end)]
    if (isFirst(text, start) && /^,? +\S/.test(after)) return before + capital(after.replace(/^,? +/, ''))
    if (!before.endsWith(' ')) return result
    if (after.startsWith(' ')) return withArticle(before, after.slice(1))
    return before.replace(/^(?:[,.?!\n]|$)/.test(after) ? /,? $/ : / $/, '') + after
  }, text)

/** "An hour", but "a university". */
const WITH_AN = /^(?:(?!uni(?![mn])|us[eu]|U[A-Z]|[Ee]u|one\b)[AEIOUaeiou]|hour|honest|honou?r)/
/** Other languages have an "a" and an "an", too, and mostly before names: "Voy a Madrid". */
const IS_ENGLISH = /\b(?:the|and|of|is|are|you|we|with)\b/i

/** Puts the rest of a text behind what may end with an article. */
function withArticle(before: string, rest: string): string {
  const isSure = /^\p{Ll}/u.test(rest) || IS_ENGLISH.test(before) || IS_ENGLISH.test(rest)
  return (isSure ? before.replace(/(?<=\b[Aa])n? $/, WITH_AN.test(rest) ? 'n ' : ' ') : before) + rest
}

/** Only where there is one such place. What ends a sentence takes the place of another mark. */
function marked(text: string, mark: string, word: string): string {
  const [place, another] = placesOf(text, word)
  if (!place || another) return text
  const [before, after] = [text.slice(0, place.end), text.slice(place.end)]
  if (!/[.?!]/.test(mark)) return /^[.,;:?!]/.test(after) ? text : before + mark + after
  return (
    before +
    mark +
    after.replace(/^[.,;:?!]?( *)(\S*)/, (_, blank: string, next: string) => blank + capital(next))
  )
}
