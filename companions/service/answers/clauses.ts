import { sentencesIn } from './sentences'

const DAY = '(?:mon|tues|wednes|thurs|fri|satur|sun)day'
const MONTH = '(?:january|february|march|april|may|june|july|august|september|october|november|december)'

const PART = '(?: (?:morning|afternoon|evening|night))?'
const PERIOD = '(?:week|weekend|month|morning|afternoon|evening)'
const EVENT = '(?:lunch|break|holidays|meeting|call)'

/** A time to come, as it may stand before what somebody will do then. */
const TIME = `(?:(?:on |by |until )?(?:today|tomorrow|tonight|now|${DAY})${PART}|(?:this|next) (?:${PERIOD}|${DAY})|(?:at|by|in|on|until|before|after|over|during) (?:the |this |next )?(?:(?:end|beginning|middle) of (?:the |this |next )?)?(?:${PERIOD}|${EVENT}|${MONTH}))`

const DATED = new RegExp(
  `\\b(?:today|tomorrow|tonight|(?:this|next) (?:week|month|quarter|morning|afternoon|evening|${DAY})|(?:by|on|until|before) (?:the end of|I|you|he|she|we|they|the \\w+th|next|noon|lunch|${DAY}|${MONTH}))\\b`,
  'i',
)

const SOMEBODY =
  '(?:I|you|we|he|she|they|it|that|this|there|somebody|someone|everybody|everyone|\\p{Lu}\\p{L}+|(?:my|our|your|his|her|their|the) \\p{L}+)'
const DOES =
  "(?:['’](?:ll|m|re|ve|d|s)|(?: (?:also|still|just|really|then|never|all))? (?:will|won['’]t|can|can['’]t|could|should|would|must|might|may|have|has|had|need|needs|am|are|is|was|were|do|does|did|don['’]t|doesn['’]t|didn['’]t|think|know|want|wants|hope|said|says|decided|agreed))\\b"
const WISHES = "(?:(?:can|could|would|will) you|please|just send|let['’]s|let us)\\b"
const BEGINS = `(?:${TIME},? )?(?:then )?(?:${SOMEBODY}${DOES}|${WISHES})`
const LINK = '(?:and|but|so|otherwise|then)'

/** Where a clause ends and another one begins that has a subject of its own. */
const BREAK = new RegExp(
  `(?:(?<!^(?:\\p{Lu}\\p{L}*[.,]? )?\\p{Lu}\\p{L}+),|[;:]| [–-]) +(?=(?:${LINK},? )*${BEGINS})| +(?=(?:and|but|so|otherwise) (?:then )?${BEGINS})`,
  'u',
)

/** Adds nothing to what follows. */
const OPENING =
  /^(?:(?:and|so|okay|ok|well|yes|yeah|right|then|great|good|sure|alright|all right|fine|also|but|perfect|actually|um|uh|oh|hm+|hi|hey|hello|sorry|look|later|afterwards|meanwhile|no problem|of course|thanks|thank you|by the way|that['’]s why|I think|otherwise|as (?:I|we) said)\b[,.]? *)+(?=.)/i
const BEGINS_WITH_TIME = new RegExp(`^(?<time>${TIME}),? +(?:then )?(?=(?:I|we|you|\\p{Lu}\\p{L}+)\\b)`, 'iu')
const HAS_CAPITAL = new RegExp(`^(?:${DAY}|${MONTH})`, 'i')
/** A time at the end of these could belong to another verb. */
const HAS_PARTS = /\b(?:that|who|which|what|how|if|when|because|whether|where|and|or)\b|,/i

/** After these, nobody says for themselves that it is so. */
const IN_DOUBT =
  /\b(?:if|unless|in case|whether|says|said|tells|told|asks|asked|(?:he|she|they|people) (?:say|tell)|wrote|was like|were like|thought|heard|wish|hoped|imagine|suppose|pretend|when \w+ (?:was|were|came|began|went|got|\w+ed)|never)\b|n['’]t (?:think|believe|know|mean|want)\b/i
const MEANS_NOTHING =
  /\bas (?:I|we|you) (?:said|told \w+)\b|\bif (?:that|it)['’]s (?:okay|ok|all right|fine)\b|\bif (?:you don['’]t mind|possible)\b/gi
/** "She said it's broken, so I'll buy a new one." */
const OWN_CONCLUSION = /^(?:so|but) (?:then )?I\b/i
const TAKEN_BACK = /^but (?:I|we) (?:won['’]t|don['’]t want|would(?:n['’]t| not| rather)|['’]d rather)/i

export interface Claim {
  /** From its subject on. */
  words: string
  /** Says when. */
  isDated: boolean
}

/**
 * The clauses that their speaker stands for: nothing that hangs on an "if", and nothing that others are told to have
 * said. What follows a sentence may correct its end, and stays with it.
 */
export const claimsIn = (text: string): Claim[] =>
  sentencesIn(text).flatMap((sentence, at, all) => claimsOf(sentence, all.slice(at + 1)))

function claimsOf(sentence: string, rest: string[]): Claim[] {
  let isClaimed = true
  return sentence.split(BREAK).flatMap((clause, at, clauses) => {
    const stands = isClaimed || OWN_CONCLUSION.test(clause)
    isClaimed = stands && !IN_DOUBT.test(clause.replace(MEANS_NOTHING, ''))
    if (!stands || TAKEN_BACK.test(clauses[at + 1] ?? '')) return []
    const words = withTimeLast(clause.replace(OPENING, ''))
    const more = at === clauses.length - 1 ? rest : []
    return [{ words: [words, ...more].join(' '), isDated: DATED.test(clause) }]
  })
}

/** "Tomorrow I'll call him" as "I'll call him tomorrow". */
function withTimeLast(clause: string): string {
  const time = BEGINS_WITH_TIME.exec(clause)?.groups?.time
  if (!time) return clause
  const [, words = '', mark = ''] = /^,? *(?:then )?(.*?)([.?!]*)$/s.exec(clause.slice(time.length))!
  const when = HAS_CAPITAL.test(time) ? time : time.charAt(0).toLowerCase() + time.slice(1)
  return HAS_PARTS.test(words) ? words + mark : `${words} ${when}${mark}`
}

const ENDS_WITH_TIME = new RegExp(` (?:${TIME}|right away)$`, 'iu')

/** The time at the end of what somebody will do, with the blank before it. */
export const timeIn = (words: string): string => ENDS_WITH_TIME.exec(words)?.[0] ?? ''
