import { withoutLastStops } from '@ravvel/contract/abbreviations'
import { numbered, withoutStops } from './layout'
import { isGreeting } from './letter'
import { ADDRESS } from './rules'
import { casual, formal, shorter, withLongForms, withShortForms } from './tones'

/** One thing that is done to a text. */
export interface Change {
  change: (text: string) => string
  /** Done completely, so that a text that stays the same was right before. */
  isExact?: true
  /** Where it finds nothing to do, the rest isn't what was asked for either. */
  isNeeded?: true
  /** Knows only English texts. */
  isEnglish?: true
}

/** One that is understood by the words in which people ask for it. */
export interface KnownChange extends Change {
  asked: RegExp
}

const IT =
  '(?:it|this|that|them|these|those|everything|all(?: of (?:it|this))?|(?:the|this|my|these) (?:whole |entire |selected )?(?:text|selection|message|e-?mail|mail|letter|note|paragraph|draft|reply|list|thing|tone|wording|language|writing|style)s?)'
const MAKE =
  '(?:make|keep|write|rewrite|rephrase|reword|phrase|turn|put|change|convert|transform|have|get|set|say|format|want|like|prefer)'
const LINK = '(?:(?:to )?(?:be|sound|look|read|feel)|into|to|in|as)(?: an?)?'
const LEAD = [
  `(?:i(?:'d| would)? )?${MAKE} ${IT}(?: ${LINK})?(?: an?)?`,
  `${IT} (?:should|must|needs? to|ha(?:s|ve) to) (?:be|sound|look|read|stay)`,
  `(?:be|sound|stay|write|use|keep|prefer|i (?:want|like|prefer|need))(?: ${LINK})?(?: an?)?`,
  `(?:${IT} )?(?:in|as)(?: an?)?`,
  'an?',
].join('|')
const MORE =
  'a (?:little(?: bit)?|bit|lot|touch)|much|way|far|slightly|somewhat|very|really|quite|rather|fairly|pretty|always|more|even|as|nice and'
const MANNER =
  'tone|style|language|way|manner|english|wording|writing|texts?|messages?|e-?mails?|mails?|letters?'
const TAIL =
  'as possible|please|for me|now|then|again|a (?:bit|little)|thanks|thank you|if (?:you can|possible)|everywhere|throughout|overall|in general'

/** Whether these words are all that is asked for: "make it a bit more … please". */
export const asking = (words: string): RegExp =>
  new RegExp(`^(?:(?:${LEAD}) )?(?:(?:${MORE}) )*(?:${words})(?: (?:${MANNER}))?(?:,? (?:${TAIL}))*$`)

const WITHOUT =
  "(?:no|without|remove|drop|delete|skip|avoid|leave out|take out|get rid of|(?:never|don't|do not) use|use no)(?: (?:the|any|all|all the|more))?"

const FORMAL: KnownChange = {
  asked: asking('formal(?:ly)?|professional(?:ly)?|polite(?:ly|r)?|serious|business-?like'),
  change: formal,
  isEnglish: true,
}
const CASUAL: KnownChange = {
  asked: asking(
    'casual(?:ly)?|friendl(?:y|ier)|warm(?:er|ly)?|relaxed|informal(?:ly)?|conversational|chatty|easy-?going',
  ),
  change: casual,
  isEnglish: true,
}

/** What can be asked of a selected text and of all that one dictates, in the order in which it is done. */
export const CHANGES: KnownChange[] = [
  {
    asked: asking(
      'short(?:er)?(?: and sweet)?|(?:shorten|tighten|trim) (?:it|this|that)(?: up| down)?|cut (?:it|this|that) down|brief(?:er|ly)?|concise(?:ly)?|tight(?:er)?|succinct|crisp|to the point',
    ),
    change: shorter,
    isEnglish: true,
  },
  CASUAL,
  FORMAL,
  { asked: asking('(?:use |with )?contractions'), change: withShortForms, isEnglish: true },
  { asked: asking(`${WITHOUT} contractions`), change: withLongForms, isEnglish: true },
  { asked: asking(`${WITHOUT} exclamation (?:marks?|points?)`), change: withoutExclamations, isExact: true },
  { asked: asking(`${WITHOUT} commas?`), change: (text) => text.replace(/,(?!\d)/g, ''), isExact: true },
  { asked: asking(`${WITHOUT} (?:full stops?|periods?)`), change: withoutStops, isExact: true },
  {
    asked: asking(`${WITHOUT} (?:(?:final|last) (?:full stop|period)|(?:full stop|period) at the end)`),
    change: withoutLastStops,
    isExact: true,
  },
  { asked: asking('number(?:ed)? (?:the )?(?:lists|points)'), change: numbered, isExact: true },
  {
    asked: asking(
      `(?:all |only )?(?:in )?(?:lower ?case|small letters)(?: letters| only)?|(?:no|without|(?:never|don't|do not) use|use no)(?: any)? capital(?:s| letters)`,
    ),
    change: (text) => exceptAddresses(text, (word) => word.toLowerCase()),
    isExact: true,
  },
  {
    asked: asking(
      '(?:all |only )?(?:in )?upper ?case(?: letters| only)?|(?:in )?all (?:caps|capitals)|(?:in )?capitals only',
    ),
    change: (text) => exceptAddresses(text, (word) => word.toUpperCase()),
    isExact: true,
  },
]

/** What is wished for at once, the general first; what is both "friendly" and "professional" stays as it is. */
export function inOrder(wished: Change[]): Change[] {
  const known: Change[] = CHANGES
  if (!wished.every((it) => known.includes(it))) return wished
  const isBoth = wished.includes(FORMAL) && wished.includes(CASUAL)
  return known.filter((it) => wished.includes(it) && !(isBoth && (it === FORMAL || it === CASUAL)))
}

/** Addresses lead elsewhere with other letters. */
const exceptAddresses = (text: string, change: (word: string) => string): string =>
  text.replace(/\S+/g, (word) => (ADDRESS.test(word) ? word : change(word)))

function withoutExclamations(said: string): string {
  const text = said.replaceAll('¡', '')
  const greeting = /^[^\n]{1,60}!(?=\n)/.exec(text)?.[0]
  const greeted =
    greeting && isGreeting(greeting) ? greeting.replace(/!$/, ',') + text.slice(greeting.length) : text
  return (
    greeted
      .replace(/(?<=[?？])[!！]+|[!！]+(?=[?？])/g, '')
      .replace(/！+/g, '。')
      // "Super !", but "Type ! and a word"
      .replace(/(?<=[\p{L}\p{N})"”’'])(?:[^\S\n](?=!+(?:\s+\P{Ll}|\s*$)))?!+(?=\s|$|["”’)])/gu, '.')
  )
}

/** As it was said or written, but for what makes no difference. */
export const plain = (asked: string): string =>
  asked
    .toLowerCase()
    .replaceAll('’', "'")
    .replace(/^[\s,.!?:-]+|[\s,.!?:-]+$/g, '')
    .replace(POLITELY, '')

export const POLITELY =
  /^(?:(?:please|and|then|also|now|just|ok(?:ay)?|hey|um|uh|er|oh|well|maybe|perhaps|kindly|(?:can|could|would|will) you|i(?:'d| would) like you to|i (?:want|need) you to|try to|go ahead and),? )+/i
