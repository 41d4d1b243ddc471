import { type Sentence, subjectsOf } from './sentences'

/** Something that a person took on, or was asked to do. */
export interface Task<S extends Sentence = Sentence> {
  text: string
  /** In the speaker's own words, without what led to it. */
  words: string
  /** "You", another speaker, or a name that was said; null when it was nobody in particular. */
  owner: string | null
  said: S
}

export interface Decision<S extends Sentence = Sentence> {
  text: string
  said: S
}

/** How people begin to speak before they say something. */
const OPENING =
  /^(?:(?:and|so|okay|ok|well|yes|yeah|right|then|great|good|sure|alright|all right|fine|now|also|but|perfect|actually|um|uh|no problem)\b[,.]? *)+/i

const THINGS_TO_DO =
  'add|arrange|ask|book|bring|build|buy|call|change|check|clean|collect|compare|complete|confirm|contact|copy|create|deliver|design|discuss|draft|email|file|fill|find|finish|fix|follow|forward|gather|handle|hire|install|introduce|invite|join|look|make|measure|meet|merge|move|open|order|organi[sz]e|pay|pick|plan|post|prepare|present|print|publish|put|read|record|remove|reply|report|research|reserve|review|run|schedule|send|set|share|ship|show|sign|sort|speak|start|submit|take|talk|test|try|update|upload|visit|work|write'
const DOING = `(?:please |also |then |just |maybe |quickly |definitely |try to |go and |make sure to )*(?:${THINGS_TO_DO})\\b.*`

/** A promise of the speaker, a request to the other side, or what falls to somebody named. */
const TASKS: { said: RegExp; owner: 'speaker' | 'listener' | 'named' | 'nobody' }[] = [
  {
    said: new RegExp(`^(?<name>\\p{Lu}\\p{L}+), (?:can|could|will|would) you (?<task>${DOING})`, 'u'),
    owner: 'named',
  },
  {
    said: new RegExp(
      `\\b(?<name>\\p{Lu}\\p{L}+) (?:will|is going to|has to|needs to|should|is to|agreed to|promised to) (?<task>${DOING})`,
      'u',
    ),
    owner: 'named',
  },
  { said: new RegExp(`^(?<name>\\p{Lu}\\p{L}+)(?: to|:) (?<task>${DOING})`, 'u'), owner: 'named' },
  {
    said: new RegExp(
      `\\bI(?: will|['’]ll| am going to|['’]m going to| can| have to| need to| should| promise to) (?<task>${DOING})`,
    ),
    owner: 'speaker',
  },
  { said: new RegExp(`\\b(?:can|could|would|will) you (?<task>${DOING})`, 'i'), owner: 'listener' },
  { said: new RegExp(`\\byou (?:should|need to|have to|will) (?<task>${DOING})`, 'i'), owner: 'listener' },
  { said: new RegExp(`^please (?<task>${DOING})`, 'i'), owner: 'listener' },
  {
    said: new RegExp(
      `\\b(?:we|somebody|someone) (?:need to|have to|must|should|has to|needs to) (?<task>${DOING})`,
      'i',
    ),
    owner: 'nobody',
  },
  { said: /^(?:to-?do|action(?: item)?|next step|task)s?\s*[:–-]\s*(?<task>.+)/i, owner: 'nobody' },
]

/** They begin sentences with a capital, and are nobody's name. */
const NO_NAMES = new Set(
  `I It He She We They You That This These Those There What Who Which Everybody Everyone Somebody Someone Nobody
  One The Then Monday Tuesday Wednesday Thursday Friday Saturday Sunday Customers People Marketing Sales Engineering
  Support Finance Legal Design Budget Launch Team Management`.split(/\s+/),
)

const DECISIONS: RegExp[] = [
  /\b(?:we|they|the team|everybody|everyone) (?:have |has |just |all |finally |also )*(?:decided|agreed|chose|settled)(?: on| to| that|,)? (?<what>.+)/i,
  /\b(?:it is|it['’]s|that is|that['’]s|then it is) (?:decided|agreed|settled)[,:]? ?(?:that )?(?<what>.*)/i,
  /\b(?:the|our) decision is (?:to |that )?(?<what>.+)/i,
  /^decision\s*[:–-]\s*(?<what>.+)/i,
  /\b(?:let['’]s|let us|we['’]ll|we will|we['’]re going to|we are going to) (?<what>(?:go (?:with|ahead)|stick (?:with|to)|launch|ship|choose|postpone|cancel|keep|drop|move)\b.+)/i,
]

/** The listener's name in a talk of two; a note to oneself has none. */
const listenerOf = (speaker: string | undefined, speakers: string[]): string | null => {
  if (speaker === undefined) return null
  return speakers.find((it) => it !== speaker) ?? null
}

export function tasksIn<S extends Sentence>(sentences: S[]): Task<S>[] {
  const speakers = [...new Set(sentences.flatMap(({ speaker }) => speaker ?? []))]
  const tasks = sentences.flatMap((said, at): Task<S>[] => {
    const spoken = said.text.replace(OPENING, (start) => (start.length < said.text.length ? '' : start))
    for (const { said: pattern, owner } of TASKS) {
      const found = pattern.exec(capital(spoken))?.groups
      if (!found?.task || (owner === 'named' && NO_NAMES.has(found.name!))) continue
      const owners = {
        speaker: said.speaker ?? 'You',
        listener: listenerOf(said.speaker, speakers),
        named: found.name!,
        nobody: null,
      }
      const text = asNote(found.task, said.speaker) + contextOf(found.task, sentences[at - 1])
      return [{ text, words: found.task, owner: owners[owner], said }]
    }
    return []
  })
  return withoutRepeats(tasks)
}

/** "Ask them" says nothing without the sentence before it. */
const contextOf = (task: string, before: Sentence | undefined): string =>
  before && subjectsOf(task).length === 0 ? `: “${before.text.replace(/[.]$/, '')}”` : ''

export function decisionsIn<S extends Sentence>(sentences: S[]): Decision<S>[] {
  const decisions = sentences.flatMap((said): Decision<S>[] => {
    if (said.text.endsWith('?')) return []
    const what = DECISIONS.map((pattern) => pattern.exec(said.text)?.groups?.what).find(
      (it) => it !== undefined,
    )
    if (what === undefined) return []
    // "We decided not to" loses its sense without its beginning.
    const clear = what.split(' ').length > 1 && !/^(?:not|against|it|that|this)\b/i.test(what)
    return [{ text: asNote(clear ? what : said.text.replace(OPENING, ''), said.speaker), said }]
  })
  return withoutRepeats(decisions)
}

/** Questions that nobody is asked to act on. */
export const questionsIn = <S extends Sentence>(sentences: S[]): S[] =>
  sentences.filter(
    ({ text }) =>
      text.endsWith('?') && text.split(' ').length > 4 && tasksIn([{ text, source: null }]).length === 0,
  )

function withoutRepeats<T extends { text: string }>(found: T[]): T[] {
  const seen = new Set<string>()
  return found.filter(({ text }) => {
    const key = text.toLowerCase()
    return !seen.has(key) && seen.add(key)
  })
}

type Words = [RegExp, string][]

/** The reader is "you" to others, and speaks of the others as "you". */
const FROM_READER: Words = [
  [/\byour\b/gi, 'their'],
  [/\byou\b/gi, 'them'],
]
const FROM_OTHERS: Words = [
  [/\bI['’]ll\b/g, 'they will'],
  [/\bI['’]m\b/g, 'they are'],
  [/\bI\b/g, 'they'],
  [/\bme\b/gi, 'them'],
  [/\bmy\b/gi, 'their'],
]

/** What was said, as its reader would write it down. */
function asNote(text: string, speaker: string | undefined): string {
  const words = speaker === undefined ? [] : speaker === 'You' ? FROM_READER : FROM_OTHERS
  const turned = words.reduce((rest, [pattern, word]) => rest.replace(pattern, word), text)
  return capital(
    turned
      .replace(/^(?:please|also|then|just|maybe) /i, '')
      .replace(/[,;]? (?:please|okay|right|you know|if that['’]s okay)(?=[.?!]*$)/i, '')
      .replace(/[.?!]+$/, ''),
  )
}

export const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
