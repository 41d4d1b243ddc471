import { literally } from '@ravvel/contract/patterns'
import { asking, CHANGES, type Change, inOrder, type KnownChange, POLITELY, plain } from './changes'
import { inOneParagraph, inParagraphs, listed, withCapitalStarts, withoutSentence } from './layout'
import { BEGINS_TASK } from './lists'
import { properNames } from './names'
import { capital } from './rules'

export interface Edited {
  text: string
  /** Why it is still the same; null when it isn't. */
  reason: string | null
}

const UNKNOWN = 'I only know simple changes, such as “shorter”.'
const NOTHING_FOUND = 'I found nothing to change that way.'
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

const DELETE = '(?:delete|remove|drop|cut|erase|take out|get rid of|cross out)(?: out)?'
const POINTS = '(?:bullets|bullet(?:ed)? points?|(?:bullet(?:ed)? )?list)'
const OF_IT = '(?: (?:out )?of (?:it|this|that|these|them))?'

/** What can be done to a selected text, but not to all that one dictates. */
const EDITS: KnownChange[] = [
  {
    asked: asking(`${DELETE} the (?:last|final) sentence`),
    change: (text) => withoutSentence(text, 'last'),
    isNeeded: true,
  },
  {
    asked: asking(`${DELETE} the first sentence`),
    change: (text) => withoutSentence(text, 'first'),
    isNeeded: true,
  },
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
  /^(?:make|keep|write|turn|put|change|replace|delete|remove|drop|cut|shorten|use|fix|number|swap)\b/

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
    const step = known ?? (HAS_VERB.test(plain(rest)) ? replacementIn(first) : null)
    const others = step && stepsIn(rest)
    if (others) return [step, ...others]
  }
  const replacement = replacementIn(asked)
  return replacement && [replacement]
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
  /[,;:]|^(?:it|this|that|them|these|those|everything|all|every|each|any|with|by|to|for)\b|\b(?:because|if|when|unless|but|except|instead|with|to|not|in the|different|another|something|better|correct|same)\b/i
const NAMED = /^(?:the|an?|my|our|your|his|her|their) /i

function replacementIn(asked: string): Change | null {
  const words = asked.replace(POLITELY, '').replace(POLITE_END, '')
  const found = REPLACE.map((pattern) => pattern.exec(words)?.groups).find(Boolean)
  const [old, other] = [found?.old, found?.other].map((it) =>
    it?.replace(QUOTES, '').replace(/\.\p{L}$/u, '$&.'),
  )
  if (!old || !other || UNCLEAR.test(old) || UNCLEAR.test(other)) return null
  if (NAMED.test(old) && !NAMED.test(other)) return null
  const [, added] = other.split(/ and /)
  if (added && (added.includes(' ') || BEGINS_TASK.test(added))) return null
  return { change: (text) => replaced(text, old, properNames(other)), isNeeded: true }
}

const BEGINNING = /(?:^|[.?!]["”’)]*\s+|\n\s*(?:[•*-] |\d+\. )?)$/

function replaced(text: string, old: string, other: string): string {
  const pattern = new RegExp(`(?<![\\p{L}\\p{N}])${literally(old)}(?![\\p{L}\\p{N}])`, 'giu')
  return text.replace(pattern, (found, at: number) =>
    /^\p{Lu}/u.test(found) && BEGINNING.test(text.slice(Math.max(0, at - 8), at)) ? capital(other) : other,
  )
}
