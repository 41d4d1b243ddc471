import { capital } from '../text/rules'
import { SMALL_WORDS } from '../text/small-words'
import { type Claim, claimsIn, timeIn } from './clauses'
import { AT_ONCE, ERRAND, FAVOUR, ONCE, ONE_THING, READY, WORK } from './errands'
import {
  answerTo,
  goesFurther,
  isAgreed,
  isAgreedByEcho,
  isRefused,
  isRefusedByEcho,
  saysNo,
} from './replies'
import { OWN_WORDS_IN_NOTES, retold, THEIR_WORDS_IN_NOTES, WORDS_AMONG_OTHERS } from './retold'
import { isQuestion, type Sentence, subjectsOf, wordsIn } from './sentences'
import { UNKNOWN } from './spoken'

interface Finding<S extends Sentence> {
  text: string
  /** In the speaker's own words, without what led to it. */
  words: string
  said: S
  /** Somebody has to agree to it. */
  asks?: boolean
  /** What came back, where it settles nothing. Its text has it, its words don't. */
  answer?: S
  /** Said to somebody else than the reader: its "you" are others, too. */
  amongOthers: boolean
}

/** Something that a person took on, or was asked to do. */
export interface Task<S extends Sentence = Sentence> extends Finding<S> {
  /** "You", another speaker, or a name that was said; null when it was nobody in particular. */
  owner: string | null
  /** Where its owner took it on, in words that add nothing but a day. */
  promised?: S
}

export type Decision<S extends Sentence = Sentence> = Finding<S>

type Owner = 'speaker' | 'listener' | 'named' | 'nobody'

const NAME = '(?<name>(?:(?:Mrs?|Ms|Dr)\\.? |\\p{Lu}\\p{L}+ )?\\p{Lu}\\p{L}+)'
const WILL = "(?: will|['’]ll| am going to|['’]m going to| promise to)"
/** "Task-based" and "decision-making" are words. */
const COLON = '(?:\\s*[:：]|\\s+[–-])\\s*'
const SOMEBODY = '(?:We|Somebody|Someone) (?:also |still |really |first )?'

/**
 * A promise of the speaker, a request to the other side, or what falls to somebody named; a whole clause each. Some
 * are a task only with a day, others only once somebody agrees, or of somebody called by name.
 */
const TASKS = (
  [
    ['nobody', `(?:T[Oo]-?[Dd][Oo]|Action(?: item)?|Next step|Task)s?${COLON}(?<task>.+)`],
    ['named', `${NAME} (?:will|is going to|has to|needs to|should|is to) ${ONCE}${READY}${ERRAND}`],
    ['named', `${NAME} (?:has )?(?:agreed|promised) to ${READY}${ERRAND}`],
    ['named', `${NAME}(?: to|:) ${READY}${ERRAND}`],
    ['speaker', `I${WILL} ${READY}${ERRAND}`],
    ['speaker', `I(?:${WILL}| have to| need to) ${ONCE}${READY}${WORK}`, 'dated'],
    [
      'speaker',
      `I(?: will|['’]ll)?(?: also| still| really)? (?:have to|need to|must|should) ${ONCE}${READY}(?!pay)${ERRAND}`,
    ],
    ['speaker', `I can ${ONCE}${READY}${ONE_THING}(?!find|get|make|pay|take|drive|cook)${ERRAND}`],
    ['speaker', `I can ${ONCE}${READY}${ERRAND}`, 'dated'],
    ['listener', `(?:Can|Could) you ${READY}${ONE_THING}${ERRAND}`],
    ['listener', `(?:Will|Would) you please ${ERRAND}`],
    ['listener', `(?:Will|Would) you ${READY}${ERRAND}`, 'called'],
    [
      'listener',
      `(?:(?:Will|Would) you|(?:If|It would be (?:good|great|nice) if) you could) ${READY}${FAVOUR}`,
    ],
    [
      'listener',
      `You(?:['’]ll| will| should| need to| have to| must) ${ONCE}${READY}(?!find|get)${ERRAND}`,
      'dated',
    ],
    ['listener', `(?:Please|Remember to) ${READY}${ERRAND}`],
    ['listener', `(?:Just )?${FAVOUR}`],
    ['nobody', `(?:${SOMEBODY}needs? to|Some(?:body|one) has to) ${ONCE}${READY}${ERRAND}`],
    ['nobody', `${SOMEBODY}(?:have to|must) ${ONCE}${READY}${ERRAND}`, 'dated'],
    ['nobody', `${SOMEBODY}should ${ONCE}${READY}${ERRAND}`, 'agreed'],
  ] satisfies [Owner, clause: string, only?: 'dated' | 'agreed' | 'called'][]
).map(([owner, clause, only]) => ({ owner, said: new RegExp(`^${clause}`, 'u'), only }))

/** "Tom, could you …" and "Dear Tom, I'll …", but also "Anyway, could you …" and "Hopefully, I'll …". */
const CALLED = new RegExp(`^${NAME}, (?=(?<asked>can|could|will|would|please)?)`, 'u')

const WE = "(?:We|The team|Everybody|Everyone)(?:['’]ve| have| has)?(?: just| all| finally| also| now)*"
const PLANS = "(?:Let['’]s|Let us|We['’]ll|We will|We['’]re going to|We are going to)"
/** "Keep going", "move on": the talk itself. */
const NO_PLAN =
  '(?!drop (?:by|in|you)|keep (?:going|in|you|(?:it|that|this) (?:in mind|short|simple))|move (?:on|to the next))'

const DECISIONS = (
  [
    [
      `${WE} (?:decided|agreed|settled|chosen)(?: on| to| that(?! (?:at|in|on|already|yesterday)\\b)|,| (?=not |against )) ?(?<what>.+)`,
    ],
    ["(?:It is|It['’]s|That is|That['’]s)(?: now)? (?:decided|agreed|settled)(?:[,:]| that) ?(?<what>.+)"],
    ['(?:The|Our) decision is (?:to |that )?(?<what>.+)'],
    [`Decision${COLON}(?<what>.+)`],
    [
      `${PLANS} ${NO_PLAN}(?<what>(?:go (?:with|ahead with)|stick (?:with|to)|launch|ship|choose|postpone|cancel|keep|drop|move)\\b.+)`,
    ],
    ["We(?:['’]re| are) going with .+"],
    [`Let['’]s ${READY}(?<what>(?:meet|speak|talk)\\b.+)`, 'dated'],
  ] satisfies [clause: string, only?: 'dated'][]
).map(([clause, only]) => ({ said: new RegExp(`^${clause}`, 'u'), only }))

/** What was decided then may be over by now. */
const LONG_AGO =
  /\b(?:last (?:year|spring|summer|autumn|fall|winter|time)|ago|back then|at the time|at first|originally|when (?:I|we)|in (?:19|20)\d\d|mistake|regret\w*)\b/i
const REGRETTED = /^(?:and |but |which |yes,? |yeah,? )*(?:that|it|this|which) (?:was|turned out)\b/i

/** "We agreed to close for a week, and I cried." What broke may well lead to a decision. */
const STORY = /\b(?:broke(?! down)|cried|died)\b/i

const speakersIn = (sentences: Sentence[]): string[] => [
  ...new Set(sentences.flatMap(({ speaker }) => (speaker && speaker !== UNKNOWN ? speaker : []))),
]

export function tasksIn<S extends Sentence>(sentences: S[]): Task<S>[] {
  const speakers = speakersIn(sentences)
  const names = namesIn(sentences)
  const saysAll = sentences.some(({ text }) => TODO.test(text)) && isSpanish(sentences)
  const tasks = sentences.flatMap((said, at): Task<S>[] => {
    if (said.sorted) return said.sorted === 'task' ? [listedTask(said)] : []
    if (isRefused(sentences, at) || (saysAll && TODO.test(said.text))) return []
    return claimsIn(said.text).flatMap((claim): Task<S>[] => {
      const found = taskIn(claim, said.text, !said.speaker || isAgreed(sentences, at), names)
      if (!found) return []
      const { owner, name } = found
      const asks = owner === 'listener'
      if (asks && isRefusedByEcho(sentences, at)) return []
      const owners = {
        speaker: said.speaker ?? 'You',
        listener: askedOf(sentences, at, name, speakers),
        named: name,
        nobody: null,
      }
      const isMine = asks && owners.listener === 'You'
      const task = bare(found.task)
      // Whoever is asked is none of "us".
      const words = isMine ? task.replace(/^(\p{L}+) us\b/u, '$1 me') : task
      const amongOthers = !speakers.includes('You') || (asks && !isMine)
      const text =
        asNote(words, said.speaker, amongOthers) + contextOf(words, sentences.slice(Math.max(0, at - 3), at))
      return [{ text, words, owner: owners[owner], said, asks, amongOthers }]
    })
  })
  return withoutRepeats(withoutPromises(tasks, sentences))
    .map((task) => (task.promised ? task : withAnswer(task, sentences)))
    .map((task) => (task.owner === UNKNOWN ? { ...task, owner: null } : task))
}

function withAnswer<S extends Sentence, F extends Finding<S>>(found: F, sentences: S[]): F {
  const answer = answerTo(sentences, found)
  return answer ? { ...found, text: found.text + beside(answer), answer } : found
}

/** An answer as it stands beside what it answers. */
export const beside = (answer: Sentence | undefined): string =>
  answer ? ` – “${answer.text.replace(/[.]$/, '')}”` : ''

/** Every sentence that a finding tells. */
export const toldBy = <S extends Sentence>({
  said,
  promised,
  answer,
}: Finding<S> & Pick<Task<S>, 'promised'>): S[] => [said, promised, answer].filter((it) => it !== undefined)

/** So soon after a request somebody takes it on. */
const SOON = 6

/** "Yes, I'll call them tomorrow" adds no more than a day to "Can you call the hotel?" */
function withoutPromises<S extends Sentence>(tasks: Task<S>[], sentences: S[]): Task<S>[] {
  const kept: Task<S>[] = []
  for (const task of tasks) {
    const asked = kept.at(-1)
    const since = asked
      ? sentences.slice(sentences.indexOf(asked.said) + 1, sentences.indexOf(task.said))
      : []
    if (asked && isPromiseOf(asked, task) && !goesFurther(since) && since.length < SOON)
      kept.splice(-1, 1, promised(asked, task))
    else kept.push(task)
  }
  return kept
}

function isPromiseOf(asked: Task, { words, owner, said }: Task): boolean {
  const deed = (words: string) => words.split(' ', 1)[0]!.toLowerCase()
  if (owner !== said.speaker || owner !== (asked.owner ?? owner) || deed(words) !== deed(asked.words))
    return false
  const known = subjectsOf(asked.words)
  return subjectsOf(words.slice(0, words.length - timeIn(words).length)).every((it) => known.includes(it))
}

/** The day that its owner named counts. */
function promised<S extends Sentence>(asked: Task<S>, { words, owner, said }: Task<S>): Task<S> {
  const [before, time] = [timeIn(asked.words), timeIn(words)]
  const dated = (text: string) => (time ? text.replace(before || /(?=: “|$)/, time) : text)
  return { ...asked, text: dated(asked.text), words: dated(asked.words), owner, promised: said }
}

/** "Book the room (Tom)", as write-ups list a task. */
function listedTask<S extends Sentence>(said: S): Task<S> {
  const [, text = '', owner = null] = /^(.*?)(?: \(([^()]+)\))?$/s.exec(said.text) ?? []
  return { text, words: text, owner, said, amongOthers: false }
}

/** In Spanish, "Todo: está listo" says that all is ready. */
const TODO = /^todos?\s*:/i
const SPANISH = new Set('con del el es está las los para por una y'.split(' '))

function isSpanish(sentences: Sentence[]): boolean {
  const words = sentences.flatMap(({ text }) => wordsIn(text))
  return words.filter((word) => SPANISH.has(word)).length > words.length / 16
}

/** Whoever takes a request on, or was called by name, or else the only one who can be meant. */
function askedOf(sentences: Sentence[], at: number, name: string | null, speakers: string[]): string | null {
  const { speaker } = sentences[at]!
  const agreed = isAgreed(sentences, at) && sentences[at + 1]!.speaker
  if (agreed === 'You') return agreed
  if (name || !speaker) return name
  if (agreed) return agreed
  if (isAgreedByEcho(sentences, at)) return speaker
  const others = speakers.filter((it) => it !== speaker)
  return others.length === 1 ? others[0]! : null
}

function taskIn(
  { words, isDated }: Claim,
  sentence: string,
  isAgreed: boolean,
  names: Set<string>,
): { owner: Owner; name: string | null; task: string } | null {
  const isName = (word: string) =>
    sentence.includes(word) && !/day$/.test(word) && (names.has(word) || !isWord(word))
  const { name: called = '', asked } = CALLED.exec(capital(words))?.groups ?? {}
  const listener = called.split(' ').filter(isName).join(' ')
  const clause = capital(listener || asked ? words.slice(`${called}, `.length) : words)
  for (const { owner, said, only } of TASKS) {
    const { name = listener, task } = said.exec(clause)?.groups ?? {}
    if (!task || (only === 'dated' && !isDated) || (only === 'agreed' && !isAgreed)) continue
    if (!isDated && AT_ONCE.test(task)) continue
    if ((only === 'called' && !listener) || (owner === 'named' && !name!.split(' ').every(isName))) continue
    const isRequest = owner === 'listener' && !clause.startsWith('You')
    if (isRequest || !isAsked(words)) return { owner, name: name || null, task }
  }
  return null
}

/** "Then I'll send it, okay?" asks nothing. */
const isAsked = (claim: string): boolean =>
  claim.endsWith('?') && !/[, ](?:okay|ok|right|all right)\?$/i.test(claim)

/** What has its capital within a sentence, too. */
const namesIn = (sentences: Sentence[]): Set<string> =>
  new Set(sentences.flatMap(({ text }) => text.match(/(?<=[^:–] )\p{Lu}\p{L}+/gu) ?? []))

/** "Delivery" and "Hopefully" may have their capitals only because a sentence begins. */
const isWord = (word: string): boolean =>
  subjectsOf(word).length === 0 ||
  [word, word.replace(/(?:ly|s)$/, '')].some((it) => SMALL_WORDS.has(it.toLowerCase()))

/** "Ask them" says nothing without what was said before it. */
function contextOf(task: string, before: Sentence[]): string {
  const about =
    subjectsOf(task).length === 0 &&
    before.findLast(({ text }) => subjectsOf(text).length > 1 && !saysNo(text))
  return about ? `: “${about.text.replace(/[.]$/, '')}”` : ''
}

export function decisionsIn<S extends Sentence>(sentences: S[]): Decision<S>[] {
  const amongOthers = !speakersIn(sentences).includes('You')
  const decisions = sentences.flatMap((said, at): Decision<S>[] => {
    const { text, sorted } = said
    if (sorted) return sorted === 'decision' ? [{ text, words: text, said, amongOthers: false }] : []
    if (STORY.test(`${sentences[at - 1]?.text} ${said.text}`)) return []
    if (LONG_AGO.test(said.text) || REGRETTED.test(sentences[at + 1]?.text ?? '')) return []
    if (isRefused(sentences, at)) return []
    return claimsIn(said.text).flatMap((claim): Decision<S>[] => {
      const words = bare(decisionIn(claim) ?? '')
      if (!words || isAsked(claim.words)) return []
      const asks = PROPOSED.test(claim.words)
      return [{ text: asNote(words, said.speaker, amongOthers), words, said, asks, amongOthers }]
    })
  })
  return withoutRepeats(decisions).map((decision) => withAnswer(decision, sentences))
}

const PROPOSED = /^(?:let['’]?s|let us|we(?:['’]| will| are))\b/i

function decisionIn({ words, isDated }: Claim): string | null {
  const clause = capital(words)
  for (const { said, only } of DECISIONS) {
    const found = said.exec(clause)
    if (!found || (only === 'dated' && !isDated)) continue
    const what = found.groups?.what
    // "Let's go with that" tells nobody what.
    if (what && subjectsOf(what).length === 0) return null
    // "We decided not to" loses its sense without its beginning.
    return what?.includes(' ') && !/^(?:not|against|it|that|this)\b/i.test(what) ? what : words
  }
  return null
}

/** Questions that nobody is asked to act on. */
export const questionsIn = <S extends Sentence>(sentences: S[]): S[] =>
  sentences.filter(
    (it) =>
      isQuestion(it) &&
      wordsIn(it.text).length > 4 &&
      tasksIn([{ text: it.text, source: null }]).length === 0,
  )

function withoutRepeats<T extends { text: string }>(found: T[]): T[] {
  const seen = new Set<string>()
  return found.filter(({ text }) => {
    const key = text.toLowerCase()
    return !seen.has(key) && seen.add(key)
  })
}

/** What was said without the small words around it. */
const bare = (text: string): string =>
  text
    .replace(/^(?:please|also|then|just|maybe) /i, '')
    .replace(
      /(?:[,;]? (?:please|okay|right|(?<!\b(?:after|before|by|from|right|since|till|until) )then|if that['’]s okay)|, you know)(?=[.?!]*$)/i,
      '',
    )
    .replace(/[.?!]+$/, '')

/** As its reader would write it down. */
function asNote(text: string, speaker: string | undefined, amongOthers: boolean): string {
  const theirs = amongOthers ? WORDS_AMONG_OTHERS : THEIR_WORDS_IN_NOTES
  return capital(speaker ? retold(text, speaker === 'You' ? OWN_WORDS_IN_NOTES : theirs) : text)
}
