/*
 * Answers questions about talks, notes and articles from their sentences alone. The first pattern
 * in WAYS that fits the question picks a way, which returns a Draft of points; `written` cuts that
 * to size, makes the text and collects the sentences behind it as sources. The ways build on
 * tasksOf, decisionsOf and telling, which leaves out the sentences of tasks and decisions so that
 * points don't repeat each other. Sentences are compared by identity, so a way may filter them but
 * has to pass on the same objects. followUp makes a whole mail from the same findings.
 */
import { capital } from '../text/rules'
import { isSmall } from '../text/small-words'
import { beside, type Decision, decisionsIn, questionsIn, type Task, tasksIn, toldBy } from './findings'
import { lookUp, WHEN } from './lookup'
import { inEnglish } from './offered'
import { plain, quoted } from './quoted'
import { refusedIn } from './replies'
import { retold, THEIR_WORDS_IN_NOTES, THEIR_WORDS_TO_THEM, WORDS_AMONG_OTHERS } from './retold'
import { isQuestion, isSmallTalk, mostTelling, type Sentence, subjectsOf } from './sentences'
import { isUnnamed } from './spoken'
import { UNTITLED } from './topic'

/** A text that questions are asked about: a talk, a note, or something to read. */
export interface Reading<S extends Sentence = Sentence> {
  title: string | null
  sentences: S[]
  /** Its write-up, which says most of it in fewer words. */
  written?: S[]
  /** Tasks that the person ticked off. */
  done?: string[]
  /** Whose note it is, where somebody else reads it. */
  writer?: string
  /** So many others are known to have been invited. */
  others?: number
  /** An article or a book: what it decides or demands is no task of its reader. */
  published?: boolean
}

export interface Answer<S extends Sentence = Sentence> {
  answer: string
  /** What it rests on, in the order of its points. */
  sources: S[]
}

interface Point<S extends Sentence> {
  /**
   * What the answer shows, which may be reworded from the sentence it rests on.
   */
  text: string
  /**
   * Becomes a source and leads to the title of its reading. It is left out where a point rests on
   * no single sentence, as with a whole mail.
   */
  said?: S
}

/** A sentence to begin with, its points, and what to say when there are none. */
interface Draft<S extends Sentence> {
  lead?: string
  points: Point<S>[]
  none: string
  /** Points that are a text by themselves. */
  prose?: boolean
  /** Sources beside those of the points. */
  more?: S[]
}

type Way = <S extends Sentence>(readings: Reading<S>[], question: string) => Draft<S>

/** Nobody reads more; a narrower question finds the rest. */
const MOST_POINTS = 20
/**
 * A point brings at most one source, so this limit matters only for a draft that adds some in
 * `more`.
 */
const SOURCES = MOST_POINTS

/** "Who wrote the e-mail?" wants none. */
const TO_WRITE =
  '^(?:(?:please|can you|could you|help me)\\b,? *)*(?:write|draft|compose|prepare|create)\\b.*\\b'

/**
 * "What did Anna say?" gives who "Anna" and a `says`; "What does Speaker 2 have to do?" gives who
 * "Speaker 2" and none. ofSpeaker tells the two questions apart by that.
 */
const OF_SPEAKER = /^what (?:did|does) (?<who>.+) (?:(?<says>say)|(?:have|need) to do)\W*$/i

/** What people ask for, by the words they use. What none of these is, is looked up in the text. */
const WAYS: [asked: RegExp, way: Way][] = [
  [new RegExp(`${TO_WRITE}e-?mail\\b`, 'i'), asMail],
  [/^(?:a )?follow-?up e-?mail\b/i, asMail],
  [new RegExp(`${TO_WRITE}(?:message|post|update)\\b`, 'i'), asMessage],
  [/\bsound smart\b|\bwhat (?:can|could|should) i say\b/i, clever],
  [/\b(?:suggest|which|what) questions\b|\bwhat (?:can|could|should) i ask\b/i, questionsToAsk],
  [
    /\bmy (?:action items?|tasks?|to-?dos?|next steps?)\b|\bdid i (?:promise|agree|commit|say i)\b|^what (?:else )?do i (?:have|need) to\b/i,
    mine,
  ],
  [
    /\bdid (?<who>\p{L}[\p{L} .’'-]*?\d*) (?:agree|promise|commit|offer|say (?:he|she|they) would|want) ?(?:to do|to)?\b/iu,
    ofSomebody,
  ],
  [OF_SPEAKER, ofSpeaker],
  [/\b(?:still open|open (?:points|questions|items)|unresolved|unanswered|outstanding)\b/i, open],
  // "Todos los clientes" are all of them.
  [
    /\baction items?\b|\bnext steps?\b|\btasks?\b|\bto-dos?\b|^todos?(?: list)?\W*$|\b(?:all|any|list|open|our|show|the|their|there|what|which) todos?\b/i,
    everybodys,
  ],
  [
    /^(?!when|who|why|how|where)(?:.*\b)?(?:decide|decided|decisions?|agree on|agreed on|(?:was|were|been|have we) agreed|conclusions?)\b/i,
    decided,
  ],
  [/\bwhat (?:did i|have i|i) miss(?:ed)?\b|\bcatch me up\b/i, missed],
  [/\bmain (?:point|idea|message)\b|\bbottom line\b/i, mainPoint],
  [/\b(?:remember|take ?aways?|(?:key|main) (?:points?|ideas|messages|topics)|important)\b/i, toRemember],
  [/\b(?:simply|simple (?:words|terms)|explain)\b/i, simply],
  [/^what (?:happened|was (?:discussed|said)|did we (?:discuss|talk about))\W*$/i, inShort],
  [/\b(?:summar\w+|tl;?dr|recap|overview|what (?:was|is) (?:this|it) about)\b/i, inShort],
]

/** Answers a question from the readings alone. `said` is how the person put it, where that was not in English. */
export function answer<S extends Sentence>(
  question: string,
  readings: Reading<S>[],
  said = question,
): Answer<S> {
  // The patterns are English, so the question is put into English before any of them is tried.
  const asked = inEnglish(question)
  // The first match wins, so the order of WAYS counts: "Write an e-mail with the next steps"
  // becomes a mail, although the pattern for tasks would fit it too.
  const way = WAYS.find(([way]) => way.test(asked))?.[1] ?? lookedUp
  const draft = way(readings, asked)
  // What the ways know of decisions and tasks is English.
  const more = draft.points.length === 0 && inEnglish(said) !== said && lookedUp(readings, said)
  // A question that wasn't in English gets a second chance: when its way found nothing, its own
  // words are looked up in the text. If that finds nothing either, the first draft stays and says
  // so in its own words.
  return written(more && more.points.length > 0 ? more : draft, readings)
}

/** The few sentences that say most about a text. */
export const summary = <S extends Sentence>(reading: Reading<S>): Answer<S> =>
  written(toRemember([reading]), [reading])

function written<S extends Sentence>(
  { lead, points, none, prose, more = [] }: Draft<S>,
  readings: Reading<S>[],
) {
  // Sources are taken from the points shown, so none refers to a point that was cut off. A
  // sentence behind two points is listed once.
  const shown = points.slice(0, MOST_POINTS)
  const sources = [...new Set([...shown.flatMap(({ said }) => said ?? []), ...more])].slice(0, SOURCES)
  if (points.length === 0) return { answer: none, sources }
  const from = ({ said }: Point<S>) => {
    // With several readings each point names the one it came from. The reading is found by looking
    // for the very same sentence object, so a copied sentence would lose its title.
    const title = readings.length > 1 && readings.find(({ sentences }) => sentences.includes(said!))?.title
    return title ? ` – ${title}` : ''
  }
  const text = prose
    ? shown.map(({ text }) => text).join(' ')
    : shown.map((point) => `- ${point.text}${from(point)}`).join('\n')
  // Of 25 tasks, the lead becomes "Action items: (20 of 25)". A draft without a lead gets the
  // count alone.
  if (points.length > shown.length) lead = `${lead ?? ''} (${shown.length} of ${points.length})`.trim()
  return { answer: [lead, text].filter(Boolean).join('\n\n'), sources }
}

/**
 * Finds the tasks of all readings, except in published texts. Ticked ones are recognised by their
 * exact text. In a note by somebody else, "You" means its writer, so the owner becomes that name:
 * a task of "You" with the writer "Anna" belongs to "Anna".
 */
const tasksOf = <S extends Sentence>(readings: Reading<S>[]): Task<S>[] =>
  readings.flatMap(({ sentences, published, done = [], writer = 'You' }) =>
    published
      ? []
      : tasksIn(sentences)
          .filter(({ text }) => !done.includes(text))
          .map((task) => (task.owner === 'You' ? { ...task, owner: writer } : task)),
  )

const decisionsOf = <S extends Sentence>(readings: Reading<S>[]): Decision<S>[] =>
  readings.flatMap(({ sentences, published }) => (published ? [] : decisionsIn(sentences)))

/** The decisions to which nobody said more than yes. */
const settledIn = <S extends Sentence>(readings: Reading<S>[]): Decision<S>[] =>
  decisionsOf(readings).filter(({ answer }) => !answer)

const sentencesOf = <S extends Sentence>(readings: Reading<S>[]): S[] =>
  readings.flatMap(({ sentences }) => sentences)

/** What says most beside the tasks and decisions. */
function telling<S extends Sentence>(readings: Reading<S>[], count: number): Point<S>[] {
  // Shares the count among the readings, rounded up and at least one each, so the total can exceed
  // it. A count of 5 over two readings gives 3 each; over ten readings it gives 1 each.
  const most = Math.max(1, Math.ceil(count / readings.length))
  return readings.flatMap(({ sentences }) => {
    // Sentences that were refused, or that tell of a task or decision, are left out here, because
    // most callers list those findings as points of their own.
    const found = new Set([
      ...refusedIn(sentences),
      ...tasksIn(sentences).flatMap(toldBy),
      ...decisionsIn(sentences).flatMap(toldBy),
    ])
    // Questions are dropped as well, since they state nothing that could sum up a text.
    const rest = sentences.filter((it) => !found.has(it) && !isQuestion(it))
    return mostTelling(rest, most).map((said) => ({ text: quoted(said), said }))
  })
}

const decisionPoints = <S extends Sentence>(readings: Reading<S>[]): Point<S>[] =>
  decisionsOf(readings).map(({ text, said }) => ({ text: `Decided: ${lower(text)}`, said }))

/** Whoever reads another's note doesn't know who "Speaker 2" is: it may be themselves. */
const taskPoints = <S extends Sentence>(readings: Reading<S>[]): Point<S>[] =>
  readings.flatMap((reading) =>
    tasksOf([reading]).map(({ text, owner, said }) => {
      // The owner is named in brackets, except where nobody owns the task or an unnamed speaker
      // does in another's note. tasksOf is called for one reading at a time so that its writer is
      // at hand.
      const isKnown = owner && !(reading.writer && isUnnamed(owner))
      return { text: isKnown ? `${text} (${owner})` : text, said }
    }),
  )

function mine<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // Which of its people reads another's note, nobody can tell.
  if (readings.every(({ writer }) => writer)) return everybodys(readings)
  // In a mixture of readings this leaves only the person's own, as tasksOf has already replaced
  // "You" by the writer in the others.
  const points = tasksOf(readings).filter(({ owner }) => owner === 'You')
  return { lead: 'You took these on:', points, none: 'I can’t find anything that you promised.' }
}

function everybodys<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  return {
    lead: 'Action items:',
    points: taskPoints(readings),
    none: 'I can’t find any action items.',
  }
}

function ofSomebody<S extends Sentence>(readings: Reading<S>[], question: string): Draft<S> {
  // The patterns in WAYS only choose the way, so the name is read from the question again.
  // ofSpeaker also calls this with a question it has put together to fit.
  const who = /\bdid (?<who>\p{L}[\p{L} .’'-]*?\d*) (?:agree|promise|commit|offer|say|want)\b/iu.exec(
    question,
  )?.groups?.who
  const name = who ?? ''
  // What a whole group agreed to is a decision and not anybody's task.
  if (/^(?:we|everybody|everyone|people)$/i.test(name)) return decided(readings, question)
  const others = /^(?:they|them|he|she|the other side|the others)$/i.test(name)
  // "They" and its like cover every owner except the person and nobody. A name has to equal the
  // owner in full, though capitals don't matter.
  const isTheirs = (owner: string | null) =>
    others ? owner !== 'You' && owner !== null : owner?.toLowerCase() === name.toLowerCase()
  const points = tasksOf(readings).filter(({ owner }) => isTheirs(owner))
  // Any of those pronouns is shown as "they", and "my boss" stays as it was typed; other names get
  // a capital.
  const shown = others ? 'they' : /^(?:the|my|our|your) /i.test(name) ? name : capital(name)
  return {
    lead: `${capital(shown)} agreed to:`,
    points,
    none: `I can’t find anything that ${shown} agreed to.`,
  }
}

/** What one of those said who spoke, or has to do. Of anybody else, the others may have told something. */
function ofSpeaker<S extends Sentence>(readings: Reading<S>[], question: string): Draft<S> {
  const { who, says } = OF_SPEAKER.exec(question)!.groups!
  // The person's own sentences have the speaker "You", so "I" is looked for under that name.
  const name = who!.toLowerCase().replace(/^i$/, 'you')
  // Copies the readings with one speaker's sentences in each. The sentences themselves stay the
  // same objects, which the sources depend on.
  const theirs = readings.map((reading) => ({
    ...reading,
    sentences: reading.sentences.filter(({ speaker }) => speaker?.toLowerCase() === name),
  }))
  // What somebody has to do is sought in the complete readings, because another speaker may have
  // given them the task.
  const draft = says ? inShort(theirs) : ofSomebody(readings, `What did ${who} agree to do?`)
  return draft.points.length > 0 ? draft : lookedUp(readings, question)
}

/** What a decision was about, after the word for it: "on the logo", "to sell the car". */
const DECIDED_ABOUT =
  /\b(?:deci\w+|agreed?|conclusions?) (?<what>(?:about|against|concerning|for|if|on|regarding|that|to|whether)\b.*)/i

function decided<S extends Sentence>(readings: Reading<S>[], question: string): Draft<S> {
  // Words for a time are taken out first, so "on the logo last week" asks about the logo only. The
  // pattern is rebuilt with the flag g to remove all of them.
  const what = DECIDED_ABOUT.exec(question)?.groups?.what?.replace(new RegExp(WHEN, 'gi'), '') ?? ''
  const about = subjectsOf(what)
  const points = decisionsOf(readings).filter(({ said }) => {
    const subjects = subjectsOf(said.text)
    // At least half of the subjects have to occur: one of two, or two of three. A question that
    // names none asks for 0 of 0, which lets every decision through.
    return about.filter((it) => subjects.includes(it)).length >= about.length / 2
  })
  return {
    lead: 'Decided:',
    points,
    none: `I can’t find a decision${about.length > 0 ? ' about that' : ''}.`,
  }
}

function open<S extends Sentence>(readings: Reading<S>[], question: string): Draft<S> {
  const customers = /\b(?:customers?|clients?)\b/i
  // A question about customers or clients narrows the search to readings that mention them in the
  // title or the text; any other question takes all readings.
  const theirs = customers.test(question)
    ? readings.filter(({ title, sentences }) =>
        customers.test(`${title} ${sentences.map(({ text }) => text).join(' ')}`),
      )
    : readings
  // Small talk goes, and so do questions with fewer than two subjects, which say too little when
  // they stand alone.
  const questions = theirs.flatMap(({ sentences }) =>
    questionsIn(sentences).filter(({ text }) => !isSmallTalk(text) && subjectsOf(text).length > 1),
  )
  // All tasks come first, then the last five questions. With many tasks, the limit in `written`
  // cuts the questions off.
  const points = [...taskPoints(theirs), ...questions.slice(-5).map((said) => ({ text: said.text, said }))]
  return { lead: 'Still open:', points, none: 'I can’t find anything that is still open.' }
}

function inShort<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // One reading gets about three telling sentences, several get two each. The tasks are capped
  // over all readings together: with four of them at most twelve are shown, which may all come
  // from the first.
  const points = [
    ...decisionPoints(readings),
    ...telling(readings, readings.length > 1 ? 2 * readings.length : 3),
    ...taskPoints(readings).slice(0, 3 * readings.length),
  ]
  return { points, none: 'There is nothing to summarize yet.' }
}

/** Enough to come back into a talk: its last minutes. */
const LATEST = 60

function missed<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // Cut before anything is searched, so tasks and decisions come from these last sentences too.
  const latest = readings.map((reading) => ({ ...reading, sentences: reading.sentences.slice(-LATEST) }))
  // Keeps what somebody else laid upon the person; a task they took on in their own words is
  // nothing they missed.
  const forYou = tasksOf(latest)
    .filter(({ owner, said }) => owner === 'You' && said.speaker !== 'You')
    .map(({ text, said }) => ({ text: `You were asked to: ${lower(text)}`, said }))
  return {
    points: [...telling(latest, 4), ...decisionPoints(latest), ...forYou],
    none: 'Nothing much has been said yet.',
  }
}

function mainPoint<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  const decisions = decisionsOf(readings).map(({ said }) => ({ text: said.text, said }))
  // The first decision wins over everything else and is shown in the words it was made in. Without
  // one, each reading gives its most telling sentence.
  const points = decisions.length > 0 ? decisions.slice(0, 1) : telling(readings, 1)
  return { points, prose: true, none: 'I can’t find a main point.' }
}

function toRemember<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // Also serves as the summary of a single text, so changes here show in both places.
  return {
    points: [...decisionPoints(readings), ...telling(readings, 5), ...taskPoints(readings).slice(0, 3)],
    none: 'There is too little here to pick anything out.',
  }
}

/**
 * Takes out brackets with their content, and side clauses from the comma up to the next
 * punctuation mark, which stays: "We sold the car, which was old." becomes "We sold the car." A
 * clause that no mark ends is left alone.
 */
const ASIDES =
  / ?\([^)]*\)| ?\[[^\]]*\]|, (?:which|who|whose|where|although|though|however|for example|in fact|of course)\b[^,.;]*(?=[,.;])/g
/**
 * Applied from top to bottom, each to the result of the one before. Patterns without a closing \b
 * keep the ending of the word, so "demonstrates" becomes "shows".
 */
const PLAIN_WORDS: [RegExp, string][] = [
  [/\butili[sz]e/gi, 'use'],
  [/\bapproximately\b/gi, 'about'],
  [/\bin order to\b/gi, 'to'],
  [/\bdemonstrate/gi, 'show'],
  [/\bcommence/gi, 'begin'],
  [/\bsufficient\b/gi, 'enough'],
  [/\bnumerous\b/gi, 'many'],
  [/\bpurchase/gi, 'buy'],
  [/\bdue to the fact that\b/gi, 'because'],
  [/\bprior to\b/gi, 'before'],
  [/\bsubsequently\b/gi, 'later'],
  [/\bfacilitate/gi, 'help'],
]

/** The shortest of what matters, in plain words and without asides. */
function simply<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // Takes more sentences than it needs, shortens them, and keeps the three that are shortest
  // afterwards. Sorting by length comes after the shortening, so a long aside doesn't count
  // against a sentence.
  const points = telling(readings, 8)
    .map(({ text, said }) => ({
      text: PLAIN_WORDS.reduce((rest, [word, plain]) => rest.replace(word, plain), text.replace(ASIDES, '')),
      said,
    }))
    .sort((a, b) => a.text.length - b.text.length)
    .slice(0, 3)
  // Puts the three back into the order of the text, since sorting by length has mixed them up.
  const order = sentencesOf(readings)
  return {
    lead: 'In simple words:',
    points: points.sort((a, b) => order.indexOf(a.said!) - order.indexOf(b.said!)),
    none: 'There is too little here to explain.',
  }
}

/** What nobody has settled yet makes the best questions. */
function questionsToAsk<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  // Only tasks that got no answer and name no time, as it would be odd to ask for a date that was
  // given.
  const undated = tasksOf(readings).filter(({ text, answer }) => !answer && !WHEN.test(text))
  // The order is a ranking, because only four are kept: two open tasks and two settled decisions
  // leave no room for the quoted sentences. Of tasks and decisions the last two are taken, which
  // came up most recently.
  const points = [
    ...undated
      .slice(-2)
      .map((task) => ({ text: `By when ${whoCan(task)} ${lower(toOthers(task))}?`, said: task.said })),
    ...settledIn(readings)
      .slice(-2)
      .map(({ text, said }) => ({ text: `What still has to happen before we ${lower(text)}?`, said })),
    ...telling(readings, 2).map(({ said }) => ({
      text: `“${plain(said!.text).replace(/[.!]$/, '')}”: what does that mean for our next steps?`,
      said,
    })),
  ]
  return {
    lead: 'You could ask:',
    points: points.slice(0, 4),
    none: 'You could ask what everybody wants to get out of this talk.',
  }
}

/**
 * Makes the middle of "By when … send the offer?": "do you need me to" for the person's own task,
 * "do we have to" without an owner, "can you" for an unnamed speaker, and "can Anna" for a known
 * one.
 */
function whoCan({ owner }: Task): string {
  if (owner === 'You') return 'do you need me to'
  if (owner === null) return 'do we have to'
  return isUnnamed(owner) ? 'can you' : `can ${owner}`
}

function clever<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  const facts = telling(readings, 2).map(({ said }) => ({
    text: `Come back to this: “${plain(said!.text)}”`,
    said,
  }))
  const decisions = settledIn(readings)
    .slice(-1)
    .map(({ text, said }) => ({
      text: `Sum it up: “So we ${lower(text)}. Does anything speak against it?”`,
      said,
    }))
  // Borrows the best of those questions, which is about an undated task if there is one.
  const { points } = questionsToAsk(readings)
  const ask = points.slice(0, 1).map(({ text, said }) => ({ text: `Ask: “${text}”`, said }))
  return {
    lead: 'You could say:',
    points: [...decisions, ...facts, ...ask],
    none: 'Listen a little longer: too little has been said yet.',
  }
}

/**
 * With several readings the first one gives the title. Null stands for no reading, no title, or
 * the placeholder for untitled ones.
 */
const titleOf = <S extends Sentence>([reading]: Reading<S>[]): string | null =>
  reading && reading.title !== UNTITLED ? reading.title : null

export interface Mail {
  subject: string
  body: string
}

/** A mail to the other people of a talk. What they said themselves stands with their names. */
export function followUp<S extends Sentence>(readings: Reading<S>[], from = ''): Mail & { sources: S[] } {
  // Whether their "we" has the reader in it, nobody can tell.
  const tasks = tasksOf(readings).filter(
    ({ words, said }) => !isOthers(said) || !/\b(?:we|us|our)\b/i.test(words),
  )
  // Kept as decisions rather than points, because the mail rewords them for its readers further
  // down.
  const decisions = decisionsOf(readings)
  // Collected from the complete readings. The next line searches readings without their unnamed
  // speakers, where a finding may no longer be recognised, so its sentences are taken out by this
  // set.
  const known = new Set<Sentence>([...tasks, ...decisions].flatMap(toldBy))
  const points = telling(readings.map(withoutUnnamed), 4).filter(({ said }) => !known.has(said!))
  // Gives an empty list when there are no lines, so that spreading it leaves no heading without
  // content.
  const block = (heading: string, lines: string[]) =>
    lines.length > 0
      ? [
          `${heading}\n${lines
            .slice(0, MOST_POINTS)
            .map((line) => `- ${line}`)
            .join('\n')}`,
        ]
      : []
  // Only real names are greeted, as in "Hello Anna and Bob,"; without any the mail begins with
  // "Hello,".
  const named = othersIn(sentencesOf(readings)).filter((speaker) => !isUnnamed(speaker))
  // The mail goes to several people if more than one other was invited or spoke. Where the number
  // of those invited isn't known, it counts as one.
  const isToSeveral =
    readings.some(({ sentences, others = 1 }) => others > 1 || othersIn(sentences).length > 1) ||
    // One of the others asked another one.
    tasks.some(({ owner, said, amongOthers }) => amongOthers && owner === said.speaker)
  // Decides how the others' words are turned: for one reader they can be addressed to them, for
  // several they have to read like notes.
  const readers = isToSeveral ? THEIR_WORDS_IN_NOTES : THEIR_WORDS_TO_THEM
  const title = titleOf(readings)
  return {
    subject: title ? `Follow-up: ${title}` : 'Follow-up on our meeting',
    body: [
      `Hello${named.length > 0 ? ` ${new Intl.ListFormat('en-GB').format(named)}` : ''},`,
      'Thank you for your time. Here is what we talked about.',
      ...block(
        'In short:',
        points.map(({ said }) => quoted(said!, isOthers(said!))),
      ),
      ...block(
        'Decided:',
        decisions.map((decision) => capital(toOthers(decision, readers)) + beside(decision.answer)),
      ),
      ...block(
        'Next steps:',
        tasks.map((task) => stepFor(task, toOthers(task, readers), isToSeveral) + beside(task.answer)),
      ),
      'Please tell me if I missed anything.',
      `Best regards${from && `\n${from}`}`,
    ].join('\n\n'),
    sources: [
      ...points.flatMap(({ said }) => said ?? []),
      ...[...decisions, ...tasks].map(({ said }) => said),
    ],
  }
}

/**
 * A sentence without a speaker counts as the person's own, so its words are not retold.
 */
const isOthers = ({ speaker }: Sentence): boolean => speaker !== undefined && speaker !== 'You'

const othersIn = (sentences: Sentence[]): string[] => [
  ...new Set(sentences.flatMap((it) => (isOthers(it) ? it.speaker! : []))),
]

/**
 * Sentences without any speaker stay, as in a written note; only those of speakers without a name
 * go.
 */
const withoutUnnamed = <S extends Sentence>(reading: Reading<S>): Reading<S> => ({
  ...reading,
  sentences: reading.sentences.filter(({ speaker }) => !speaker || !isUnnamed(speaker)),
})

/** A finding as the others read or hear it, in whose words it may have been said. */
const toOthers = ({ words, said, amongOthers }: Task | Decision, readers = THEIR_WORDS_TO_THEM): string =>
  isOthers(said) ? retold(words, amongOthers ? WORDS_AMONG_OTHERS : readers) : words

function stepFor({ owner, asks, answer }: Task, what: string, isToSeveral: boolean): string {
  if (owner === 'You') return asks && answer ? capital(what) : `I will ${lower(what)}`
  // For a single reader, the unnamed speaker must be that reader and is addressed as "You". Among
  // several nobody could tell who is meant, so the step stands without an owner.
  if (owner && isUnnamed(owner)) return isToSeveral ? capital(what) : `You: ${lower(what)}`
  return `${owner ?? 'We'}: ${lower(what)}`
}

function asMail<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  const { subject, body, sources } = followUp(readings)
  // The whole mail is one point, which keeps `written` from making a list of it. That point has no
  // sentence of its own, so the sources travel in `more`.
  return { points: [{ text: `Subject: ${subject}\n\n${body}` }], prose: true, none: '', more: sources }
}

function asMessage<S extends Sentence>(readings: Reading<S>[]): Draft<S> {
  const title = titleOf(readings)
  return {
    lead: `Hi all, a short update${title ? ` on “${title}”` : ''}:`,
    points: [...decisionPoints(readings), ...telling(readings, 3), ...taskPoints(readings)],
    none: 'There is nothing to report yet.',
  }
}

/**
 * Makes a text fit into the middle of a sentence. A start of two capitals, as in "UK", stays, and
 * so does any first word that isSmall doesn't accept.
 */
const lower = (text: string): string =>
  !/^\p{Lu}{2}/u.test(text) && isSmall(text.split(' ', 1)[0]!)
    ? text.charAt(0).toLowerCase() + text.slice(1)
    : text

/** What is said about the same as the question. */
function lookedUp<S extends Sentence>(readings: Reading<S>[], question: string): Draft<S> {
  // The title of a published text is withheld from the search, so there only its sentences can
  // match.
  const found = lookUp(
    question,
    readings.map(({ title, sentences, published }) => ({ title: published ? null : title, sentences })),
  )
  // Each find is a run of sentences shown together, and its last one serves as the source. A
  // single find reads as plain text, several become a list.
  return {
    points: found.map((said) => ({ text: spoken(said), said: said.at(-1)! })),
    none: `I can’t find anything about that ${readings.length > 1 ? 'in these notes' : 'here'}.`,
    prose: found.length === 1,
  }
}

/** Sentences with who said them, once for each turn. */
const spoken = (said: Sentence[]): string =>
  said
    .map(({ speaker, text, sorted }, at) => {
      // A heading is followed by a colon and by no name. Elsewhere the speaker is named only when
      // it changes: two sentences by Anna and one by Bob give "Anna: … … – Bob: …".
      if (sorted === 'heading') return `${text}:`
      if (!speaker || speaker === said[at - 1]?.speaker) return text
      return `${at > 0 ? '– ' : ''}${speaker}: ${text}`
    })
    .join(' ')
