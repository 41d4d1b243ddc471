/*
 * Turns a meeting's transcript and typed notes into two forms of the same write-up: flat lines,
 * and a record with sections, decisions, tasks and people. `writeUp` settles the template, strips
 * the Markdown from the notes, joins the decisions and tasks of both sources, hangs spoken
 * sentences under the notes they match, and lets the template's sections choose from what is left.
 * The steps share a set of `used` sentences, compared by identity and not by text. Their order
 * therefore decides where a sentence ends up: tasks, decisions and notes claim theirs before the
 * sections do.
 */
import { goesOn } from '@ravvel/contract/abbreviations'
import type { EnhancedLine, EnhanceTemplateId, TranscriptLine, Writeup } from '@ravvel/contract/notes'
import { lineText } from '@ravvel/markdown'
import { decisionsIn, questionsIn, tasksIn, toldBy } from '../answers/findings'
import { plain, quoted } from '../answers/quoted'
import { refusedIn } from '../answers/replies'
import { isQuestion, isSmallTalk, mostTelling, type Sentence, subjectsOf } from '../answers/sentences'
import { spokenIn } from '../answers/spoken'
import { topicOf, UNTITLED } from '../answers/topic'
import type { Minutes } from '../language-model/talks'
import { capital } from '../text/rules'

interface Material {
  /** The transcript with its speakers' names. */
  transcript: TranscriptLine[]
  typed: string
  title: string | null
  /**
   * 'auto' leaves the choice to `kindOf`; any other value picks its entry in `SECTIONS` directly.
   */
  template: EnhanceTemplateId
  attendees: string[]
  /** What a language model has found in it. */
  minutes?: Minutes
}

export interface WrittenUp {
  writeup: Writeup
  lines: EnhancedLine[]
}

/**
 * Keeps the transcript line that a sentence came from, because its times and its voice are read
 * from there later.
 */
type Said = Sentence<TranscriptLine>

type Template = Exclude<EnhanceTemplateId, 'auto'>

interface Section {
  heading: string
  /** What belongs here; absent: whatever says most. */
  about?: RegExp
  /** Chooses before the others. */
  first?: boolean
  /**
   * The limit of sentences. In a long general talk it is only the basis from which `byTopic` works
   * out the number for each part.
   */
  most: number
  /** Begins each line with who said it. */
  named?: boolean
  /** Sentences that follow each other, in place of points. */
  prose?: boolean
}

export const DECISIONS = 'Decisions'
export const ACTION_ITEMS = 'Action items'

/**
 * Stands in a template for a list that `writeUp` builds itself. A string in `SECTIONS` is a
 * finding and an object is a section, and the code tells them apart by that alone.
 */
type Finding = 'decisions' | 'tasks' | 'questions'

/** What each kind of meeting is read for, in the order in which it is written. */
const SECTIONS: Record<Template, (Section | Finding)[]> = {
  general: [{ heading: 'Key points', most: 10 }, 'decisions', 'tasks', 'questions'],
  one_on_one: [
    {
      heading: 'Check-in',
      about:
        /\b(feel|feeling|felt|happy|tired|busy|stress|stressful|overwhelmed|enjoy|difficult|hard|fun|proud|motivated|workload|holiday)\b/i,
      most: 5,
    },
    {
      heading: 'Feedback',
      about:
        /\b(feedback|well done|great job|good job|appreciate|improve|better|instead|helped|helpful|could have)\b/i,
      first: true,
      most: 5,
    },
    {
      heading: 'Growth',
      about:
        /\b(learn|learning|career|goal|goals|role|promotion|training|course|responsibility|mentor|grow)\b/i,
      first: true,
      most: 5,
    },
    { heading: 'Discussed', most: 5 },
    'decisions',
    'tasks',
  ],
  sales: [
    {
      heading: 'Pain points',
      about:
        /\b(problem|challenge|struggle|struggling|slow|manual|manually|error|errors|lose|losing|waste|hard|expensive|frustrat\w+|too (?:much|many|long))\b/i,
      first: true,
      most: 6,
    },
    {
      heading: 'Requirements',
      about:
        /\b(need|needs|looking for|want|wants|require|requires|must|important|asked for|would like|integrat\w+|support)\b/i,
      most: 6,
    },
    {
      heading: 'Budget and timing',
      about:
        /\b(budget|price|pricing|cost|costs|dollars?|euros?|pounds?|pay|contract|quarter|month|deadline|sign)\b|[$€£]/i,
      first: true,
      most: 5,
    },
    {
      heading: 'Concerns',
      about: /\b(concern|concerned|worried|worry|risk|however|competitor|already have|security|approval)\b/i,
      most: 5,
    },
    { heading: 'Discussed', most: 4 },
    'decisions',
    'tasks',
    'questions',
  ],
  standup: [
    {
      heading: 'Done',
      about:
        /\b(yesterday,? (?:I|we)|(?:I|we)\b.* yesterday|finished|completed|done|fixed|merged|shipped|released|wrote|solved|I (?:did|made|worked))\b/i,
      most: 12,
      named: true,
    },
    {
      heading: 'Next',
      about: /\b(today|tomorrow|next|will|going to|plan|planning|continue|start)\b/i,
      most: 12,
      named: true,
    },
    {
      heading: 'Blockers',
      about:
        /\b(block|blocked|blocker|stuck|waiting for|waiting on|can['’]?not|can['’]t|broken|fails|failing|problem|issue)\b/i,
      first: true,
      most: 8,
      named: true,
    },
    { heading: 'Discussed', most: 5, named: true },
    'decisions',
    'tasks',
  ],
  executive: [
    { heading: 'Bottom line', most: 3, prose: true },
    'decisions',
    {
      heading: 'Risks',
      about:
        /\b(risk|risks|delay|delayed|late|concern|problem|issue|blocked|over budget|behind|worried|too small)\b/i,
      first: true,
      most: 3,
    },
    'tasks',
  ],
}

/** What tells the kind of meeting when nobody chose one. */
const SIGNS: [Template, RegExp][] = [
  ['standup', /\b(?:stand-?up|blocked|blockers?|sprint|yesterday,? (?:I|we)|(?:I|we)\b.* yesterday)\b/i],
  ['sales', /\b(?:pricing|price|demo|trial|contract|license|proposal|quote|discount|your team)\b/i],
  ['one_on_one', /\b(?:one on one|feedback|career|promotion|workload|how are you feeling)\b/i],
]
/** So many sentences have to show it, and such a share of them all. */
const ENOUGH_SIGNS = 3
const ENOUGH_OF_ALL = 0.1

/**
 * Of 20 sentences 3 have to show a kind, since a tenth would be only 2; of 50 it takes 5. The
 * title is counted as a sentence too.
 */
function kindOf(sentences: string[]): Template {
  const counted = SIGNS.map(([template, signs]) => ({
    template,
    count: sentences.filter((text) => signs.test(text)).length,
  }))
  // Only a higher count replaces the best so far, so on a tie the kind listed earlier in `SIGNS`
  // wins.
  const best = counted.reduce((a, b) => (b.count > a.count ? b : a))
  return best.count >= Math.max(ENOUGH_SIGNS, ENOUGH_OF_ALL * sentences.length) ? best.template : 'general'
}

/** Writes a meeting up: first what the person typed, with what was said about it, and then the rest. */
export function writeUp({ transcript, typed, title, template, attendees, minutes }: Material): WrittenUp {
  const all = spokenIn(transcript, (line) => line)
  const kind = template === 'auto' ? kindOf([title ?? '', ...all.map(({ text }) => text)]) : template
  const { said, ...heard } = minutes ?? { said: all, decisions: decisionsIn(all), tasks: tasksIn(all) }
  const notes = typedIn(typed)
  // Headings and code are left out. The note itself stays as the source, so that `sourceOf` can
  // tell later that a task or decision was typed.
  const written = notes
    .filter(isPoint)
    .map((source): Sentence<EnhancedLine> => ({ text: source.text, source }))
  const decisions = eachOnce(decisionsIn(written), heard.decisions)
  const tasks = eachOnce(tasksIn(written), heard.tasks)

  // Lines without a label share the key null, which is also what a task without an owner looks up.
  // If a label occurs with several voices, the last one counts.
  const voices = new Map(transcript.map(({ label, voice }) => [label ?? null, voice]))
  // What was typed names nobody by their voice.
  const voiceOf = (owner: string | null, said: Sentence<TranscriptLine | EnhancedLine>) =>
    'from' in said.source ? undefined : voices.get(owner)

  // A task may carry a second sentence in `promised`; without one, `said` stands in for it. Both
  // are barred from the notes, or a task would be told again beneath a note.
  const takenOn = tasks.flatMap(({ said, promised = said }): Sentence[] => [said, promised])
  const typedLines = withWhatWasSaid(notes, said, new Set(takenOn))
  const used = new Set([
    ...refusedIn(said),
    ...[...tasks, ...decisions].flatMap((it): Sentence[] => toldBy<Sentence>(it)),
    ...typedLines.about,
  ])
  const sections = sectionsFor(kind, said, used, minutes?.topics)
  const found: Record<Finding, EnhancedLine[]> = {
    decisions: under(
      DECISIONS,
      decisions.map(({ text, said }) => bullet(text, sourceOf(said))),
    ),
    tasks: under(
      ACTION_ITEMS,
      tasks.map(({ text, owner, said }) => ({
        ...bullet(owner ? `${text} (${owner})` : text, sourceOf(said)),
        voice: voiceOf(owner, said),
      })),
    ),
    questions: under(
      'Questions raised',
      questionsIn(said.filter((it) => !used.has(it)))
        .filter(({ text }) => !isSmallTalk(text) && subjectsOf(text).length > 1)
        .slice(-5)
        .map(({ text }) => bullet(plain(text))),
    ),
  }
  // The map is asked with the same section objects that `SECTIONS` holds. That brings the sections
  // from the order of choosing back into the order of writing.
  const shown = SECTIONS[kind].map((it) => (typeof it === 'string' ? found[it] : (sections.get(it) ?? [])))
  const discussed = [...typedLines.lines, ...[...sections.values()].flat()]
  return {
    lines: [...typedLines.lines, ...shown.flat()],
    writeup: {
      title: title?.trim() || titleFor(notes, minutes?.topic || topicOf(all)) || UNTITLED,
      sections: asSections(discussed),
      decisions: decisions.map(({ text }) => text),
      actionItems: tasks.map(({ text, owner, said }) => ({
        ...{ text, owner, from: sourceOf(said) },
        voice: voiceOf(owner, said),
      })),
      people: peopleIn(transcript, tasks, attendees),
      model: 'ravvel-local',
    },
  }
}

/** What was typed and said is listed as it was said: that tells whose it is. */
function eachOnce<Typed extends { text: string }, Said extends { text: string }>(
  typed: Typed[],
  said: Said[],
): (Typed | Said)[] {
  // Case is ignored: a typed "Call the bank" gives way to a spoken "call the bank". Typed entries
  // that nobody said come first.
  const known = new Set(said.map(({ text }) => text.toLowerCase()))
  return [...typed.filter(({ text }) => !known.has(text.toLowerCase())), ...said]
}

const bullet = (text: string, from: EnhancedLine['from'] = 'transcript'): EnhancedLine => ({
  kind: 'bullet',
  text,
  from,
})

/** What somebody said. Their voice stays with it, for they may get another name. */
const spoken = (it: Said, isNamed?: boolean) => ({ ...bullet(quoted(it, isNamed)), voice: it.source.voice })

/**
 * Without lines the heading goes too, so a section that found nothing leaves no trace.
 */
const under = (heading: string, lines: EnhancedLine[]): EnhancedLine[] =>
  lines.length > 0 ? [{ kind: 'heading', text: heading, from: 'transcript' }, ...lines] : []

/** A heading says nothing, and code says it to a machine. */
const isPoint = ({ kind }: EnhancedLine): boolean => kind === 'bullet' || kind === 'subbullet'

/** The typed notes, each with the sentences that it was about. */
function withWhatWasSaid(notes: EnhancedLine[], said: Said[], told: Set<Sentence>) {
  const about: Said[] = []
  const saidAbout = finderIn(said)
  // What a note finds goes into the caller's `told` at once, so a sentence stands under the first
  // note that matches it and not under a later one too.
  const lines = notes.flatMap((note): EnhancedLine[] => {
    const more = isPoint(note) ? saidAbout(note.text, told) : []
    for (const it of more) told.add(it)
    about.push(...more)
    return [note, ...more.map((it) => ({ ...spoken(it), kind: 'subbullet' as const }))]
  })
  // Notes that don't begin with a heading get one, because `asSections` has nowhere to put lines
  // that come before the first heading.
  return { about, lines: notes[0] && notes[0].kind !== 'heading' ? under('Notes', lines) : lines }
}

/** Shares the sentences out; each stands in one section. */
function sectionsFor(
  kind: Template,
  said: Said[],
  used: Set<Sentence>,
  topics?: Minutes['topics'],
): Map<Section, EnhancedLine[]> {
  const sections = SECTIONS[kind].filter((it) => typeof it !== 'string')
  // Sections marked `first` choose before the others with a subject, and those that take anything
  // choose last, or they would use up what the others look for. In a standup, a sentence with both
  // "blocked" and "tomorrow" is offered to Blockers before Next.
  const choosing = [
    ...sections.filter(({ first }) => first),
    ...sections.filter(({ first, about }) => !first && about),
    ...sections.filter(({ about }) => !about),
  ]
  return new Map(
    choosing.map((section) => {
      const { heading, about, most, named, prose } = section
      // Worked out anew for each section, since `used` grows with what the earlier ones chose.
      const open = said.filter((it) => !used.has(it) && !isQuestion(it) && !isSmallTalk(it.text))
      if (kind === 'general' && lengthOf(said) > LONG_MS) return [section, byTopic(open, most, topics)]
      // A section with a subject takes the earliest sentences that match; one without leaves the
      // choice to `mostTelling`.
      const chosen = about
        ? open.filter(({ text }) => isAbout(text, about) && subjectsOf(text).length > 1).slice(0, most)
        : mostTelling(open, most)
      for (const it of chosen) used.add(it)
      const lines = chosen.map((it) => spoken(it, named))
      return [section, under(heading, prose ? lines.map((line) => ({ ...line, kind: 'text' })) : lines)]
    }),
  )
}

/**
 * Tested on the text before a sign: the denial may stand right in front of it or up to two words
 * away, as in "not yet quite done".
 */
const DENIED = /(?:\b(?:no|not|never|without)|n['’]t)(?: \w+){0,2} $/i

/** "The date is not fixed" tells of nothing that is done. */
function isAbout(text: string, about: RegExp): boolean {
  // Only the first sign in the sentence is judged. A sign that is a denial itself, such as "can't"
  // under Blockers, still counts, because the test sees only what stands before it.
  const found = about.exec(text)
  return found !== null && !DENIED.test(text.slice(0, found.index))
}

const LONG_MS = 10 * 60_000
const TOPIC_MS = 7 * 60_000
const MOST_TOPICS = 8

const lengthOf = (said: Said[]): number => (said.at(-1)?.source.endMs ?? 0) - (said[0]?.source.startMs ?? 0)

/** A long talk part by part, each under what it was about. */
function byTopic(said: Said[], most: number, topics?: Minutes['topics']): EnhancedLine[] {
  // The parts are equal in sentences, not in minutes: 100 sentences over 30 minutes make 5 parts
  // of 20. Without sentences the count is 0 and the result is empty.
  const count = Math.min(MOST_TOPICS, Math.ceil(lengthOf(said) / TOPIC_MS))
  const size = Math.ceil(said.length / count)
  const headings = new Set<string>()
  return Array.from({ length: count }, (_, at) => said.slice(at * size, (at + 1) * size)).flatMap(
    (part, at) => {
      const topic = capital(topics?.get(part[0]!) || topicOf(part, said)) || `Part ${at + 1}`
      // A topic that returns is marked as continued. The set keeps the bare topic, so a third part
      // on it is recognised as well.
      const heading = headings.has(topic) ? `${topic}, continued` : topic
      headings.add(topic)
      // With `most` at 10, two parts get 10 points each, five get 4, and eight get the minimum of
      // 3.
      const points = mostTelling(part, Math.max(3, Math.ceil((2 * most) / count)))
      return under(
        heading,
        points.map((it) => spoken(it)),
      )
    },
  )
}

/** The names that the guests' list, the transcript or the notes give. */
function peopleIn(
  transcript: TranscriptLine[],
  tasks: { owner: string | null }[],
  attendees: string[],
): string[] {
  const names = [
    ...attendees.map((it) => it.replace(/ *<[^>]*>/, '').trim()),
    ...transcript.flatMap(({ speaker, label }) => (speaker === 'Them' ? (label ?? []) : [])),
    ...tasks.flatMap(({ owner }) => owner ?? []),
  ]
  // Names are compared exactly as written. Guests come first in the list, so the limit of 30 cuts
  // the owners of tasks before them.
  return [...new Set(names)].filter((name) => name && !/^(?:You|Them|Speaker \d+)$/.test(name)).slice(0, 30)
}

/**
 * Only a note has a `from` of its own; a transcript line is recognised by lacking it.
 */
const sourceOf = ({ source }: Sentence<TranscriptLine | EnhancedLine>): EnhancedLine['from'] =>
  'from' in source ? source.from : 'transcript'

/** Opens or ends a block of code, in a list or a quote too. */
const FENCE = /^[\s>]*(?:(?:[-*+]|\d+[.)])\s+)?(?<fence>`{3,}|~{3,}) *(?<language>[^\s`]*)\s*$/

/** The typed notes line by line, without the signs of Markdown. */
function typedIn(typed: string): EnhancedLine[] {
  let open = ''
  return typed.split('\n').flatMap((line): EnhancedLine[] => {
    const { fence = '', language } = FENCE.exec(line)?.groups ?? {}
    // Inside a block, only a fence of the same sign, at least as long and without a language, ends
    // it: three backticks don't close a block opened with four. A block that is never closed runs
    // to the end of the notes.
    if (open ? fence.startsWith(open) && !language : fence) {
      open = open ? '' : fence
      return []
    }
    // Code keeps its indentation and gets the kind 'text', which `isPoint` turns down, so no tasks
    // or decisions are read from it.
    if (open) return line.trim() ? [{ kind: 'text', text: line.trimEnd(), from: 'typed' }] : []
    return noteIn(line)
  })
}

function noteIn(line: string): EnhancedLine[] {
  const marks = marksOf(line)
  const kind = marks.trimStart().startsWith('#') ? 'heading' : /^\s{2}/.test(marks) ? 'subbullet' : 'bullet'
  const text = lineText(line.slice(marks.length)).trim()
  return text ? [{ kind, text, from: 'typed' }] : []
}

const MARKS = /^\s*(?:#{1,6}\s+|>\s*|(?:[-*•+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?)*/u

/** What Markdown puts before a line. The number of "3. Mai" belongs to the day. */
export function marksOf(line: string): string {
  const [marks] = MARKS.exec(line)!
  // In "- 3. Mai" the marks are first read as "- 3. ". If `goesOn` says that the number belongs to
  // what follows, only "- " is left as the mark.
  const [number = ''] = /\d+\.\s+$/.exec(marks) ?? []
  return goesOn(number.trim(), line.slice(marks.length)) ? marks.slice(0, -number.length) : marks
}

/** Finds at most two sentences that a typed line was about. */
function finderIn(said: Said[]): (note: string, told: Set<Sentence>) => Said[] {
  // An index from subject to sentences, built once, so that a note looks only at sentences that
  // share a subject with it.
  const bySubject = new Map<string, Said[]>()
  for (const it of said.filter(({ text }) => !isSmallTalk(text)))
    for (const subject of new Set(subjectsOf(it.text))) {
      const known = bySubject.get(subject)
      if (known) known.push(it)
      else bySubject.set(subject, [it])
    }
  return (note, told) => {
    const subjects = new Set(subjectsOf(note))
    const common = new Map<Said, number>()
    for (const it of [...subjects].flatMap((subject) => bySubject.get(subject) ?? []))
      if (!told.has(it)) common.set(it, (common.get(it) ?? 0) + 1)
    // A sentence has to share at least half of the note's subjects, so 2 of 3. The two with most
    // in common are kept and then put back in the order in which they were said. A note without
    // subjects finds nothing.
    return [...common]
      .filter(([, count]) => count >= subjects.size / 2)
      .sort(([, a], [, b]) => b - a)
      .slice(0, 2)
      .map(([it]) => it)
      .sort((a, b) => a.source.startMs - b.source.startMs)
  }
}

function asSections(lines: EnhancedLine[]): Writeup['sections'] {
  const sections: Writeup['sections'] = []
  for (const { kind, ...bullet } of lines) {
    if (kind === 'heading') sections.push({ heading: bullet.text, bullets: [] })
    else sections.at(-1)?.bullets.push(bullet)
  }
  return sections
}

/** The first short note, or what was clearly the topic. */
function titleFor(notes: EnhancedLine[], topic: string): string {
  // Code can't be the title, but a typed heading can. A first note of more than 60 characters
  // gives way to the topic, not to the next note.
  const first = notes.find(({ kind }) => kind !== 'text')?.text
  return capital(first && first.length <= 60 ? first.replace(/[.。]$/, '') : topic)
}
