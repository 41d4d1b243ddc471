import type {
  ActionItem,
  EnhancedLine,
  EnhanceTemplateId,
  TranscriptLine,
  Writeup,
} from '@ravvel/contract/notes'
import { capital, decisionsIn, questionsIn, tasksIn } from '../answers/findings'
import { isSmallTalk, mostTelling, type Sentence, sentencesIn, subjectsOf } from '../answers/sentences'

export interface Material {
  /** The transcript with its speakers' names. */
  transcript: TranscriptLine[]
  typed: string
  title: string | null
  template: EnhanceTemplateId
  attendees: string[]
}

export interface WrittenUp {
  writeup: Writeup
  lines: EnhancedLine[]
}

type Said = Sentence<TranscriptLine>

export const spokenIn = (transcript: TranscriptLine[]): Said[] =>
  transcript.flatMap((line) =>
    sentencesIn(line.text).map((text) => ({ text, speaker: line.label ?? line.speaker, source: line })),
  )

type Template = Exclude<EnhanceTemplateId, 'auto'>

interface Section {
  heading: string
  /** What belongs here; absent: whatever says most. */
  about?: RegExp
  most: number
  /** Begins each line with who said it. */
  named?: boolean
  /** Sentences that follow each other, in place of points. */
  prose?: boolean
}

/** What each kind of meeting is read for. A sentence stands in the first section that it fits. */
const SECTIONS: Record<Template, Section[]> = {
  general: [{ heading: 'Key points', most: 10 }],
  one_on_one: [
    {
      heading: 'How things are going',
      about:
        /\b(feel|feeling|felt|happy|tired|busy|stress|stressful|overwhelmed|enjoy|difficult|hard|fun|proud|motivated|workload|holiday)\b/i,
      most: 5,
    },
    {
      heading: 'Feedback',
      about:
        /\b(feedback|well done|great job|good job|appreciate|improve|better|instead|helped|helpful|could have)\b/i,
      most: 5,
    },
    {
      heading: 'Growth',
      about:
        /\b(learn|learning|career|goal|goals|role|promotion|training|course|responsibility|mentor|grow)\b/i,
      most: 5,
    },
    { heading: 'Also discussed', most: 5 },
  ],
  sales: [
    {
      heading: 'What they need',
      about:
        /\b(need|needs|looking for|want|wants|problem|challenge|struggle|struggling|goal|currently|today we)\b/i,
      most: 6,
    },
    {
      heading: 'Budget and timing',
      about:
        /\b(budget|price|pricing|cost|costs|dollars?|euros?|pounds?|pay|contract|quarter|month|deadline|start|sign)\b|[$€£]/i,
      most: 5,
    },
    {
      heading: 'Concerns',
      about:
        /\b(concern|concerned|worried|worry|expensive|risk|but|however|competitor|already have|security|approval)\b/i,
      most: 5,
    },
    { heading: 'Also discussed', most: 4 },
  ],
  standup: [
    {
      heading: 'Blockers',
      about:
        /\b(block|blocked|blocker|stuck|waiting for|waiting on|can['’]?not|can['’]t|broken|fails|failing|problem|issue)\b/i,
      most: 8,
      named: true,
    },
    {
      heading: 'Done',
      about:
        /\b(yesterday|finished|completed|done|fixed|merged|shipped|released|wrote|solved|I (?:did|made|worked))\b/i,
      most: 10,
      named: true,
    },
    {
      heading: 'Next',
      about: /\b(today|tomorrow|next|will|going to|plan|planning|continue|start)\b/i,
      most: 10,
      named: true,
    },
  ],
  executive: [
    { heading: 'Summary', most: 3, prose: true },
    {
      heading: 'Risks',
      about: /\b(risk|risks|delay|delayed|late|concern|problem|issue|blocked|over budget|behind|worried)\b/i,
      most: 3,
    },
  ],
}

/** What tells the kind of meeting when nobody chose one. */
const SIGNS: [Template, RegExp][] = [
  ['standup', /\b(stand ?up|yesterday|blocked|blocker|sprint|ticket)\b/gi],
  ['sales', /\b(pricing|price|demo|trial|contract|license|proposal|quote|discount|your team)\b/gi],
  ['one_on_one', /\b(one on one|feedback|career|promotion|workload|how are you feeling)\b/gi],
]
const ENOUGH_SIGNS = 3

function kindOf(text: string): Template {
  const counted = SIGNS.map(([template, signs]) => ({ template, count: text.match(signs)?.length ?? 0 }))
  const best = counted.reduce((a, b) => (b.count > a.count ? b : a))
  return best.count >= ENOUGH_SIGNS ? best.template : 'general'
}

/** Writes a meeting up: first what the person typed, with what was said about it, and then the rest. */
export function writeUp({ transcript, typed, title, template, attendees }: Material): WrittenUp {
  const said = spokenIn(transcript)
  const kind = template === 'auto' ? kindOf(`${title} ${said.map(({ text }) => text).join(' ')}`) : template
  const notes = typedIn(typed)
  const written = notes
    .filter(({ kind }) => kind !== 'heading')
    .map((source): Sentence<EnhancedLine> => ({ text: source.text, source }))
  const used = new Set<Sentence>()
  const decisions = [...decisionsIn(written), ...decisionsIn(said)]
  const tasks = [...tasksIn(written), ...tasksIn(said)]
  for (const { said } of [...decisions, ...tasks]) used.add(said)
  // A decision also stands under the note that it is about.
  const told = new Set<Sentence>(tasks.map(({ said }) => said))

  const lines: EnhancedLine[] = []
  const heading = (text: string) => lines.push({ kind: 'heading', text, from: 'transcript' })
  const bullet = (text: string, from: EnhancedLine['from'] = 'transcript') =>
    lines.push({ kind: 'bullet', text, from })

  if (notes.length > 0 && notes[0]!.kind !== 'heading') heading('Notes')
  for (const note of notes) {
    lines.push(note)
    if (note.kind === 'heading') continue
    for (const more of saidAbout(note.text, said, told)) {
      told.add(more)
      used.add(more)
      lines.push({ kind: 'subbullet', text: plain(more.text), from: 'transcript' })
    }
  }
  for (const { heading: name, about, most, named, prose } of SECTIONS[kind]) {
    const open = said.filter((it) => !used.has(it) && !it.text.endsWith('?') && !isSmallTalk(it.text))
    const chosen = about
      ? open.filter(({ text }) => about.test(text) && subjectsOf(text).length > 1).slice(0, most)
      : mostTelling(open, most)
    if (chosen.length === 0) continue
    heading(name)
    for (const it of chosen) {
      used.add(it)
      const text = named ? `${it.speaker}: ${plain(it.text)}` : plain(it.text)
      lines.push({ kind: prose ? 'text' : 'bullet', text, from: 'transcript' })
    }
  }
  const sections = sectionsOf(lines)
  if (decisions.length > 0) heading('Decisions')
  for (const { text, said } of decisions) bullet(text, sourceOf(said))
  if (tasks.length > 0) heading('Action items')
  for (const { text, owner, said } of tasks) bullet(owner ? `${text} (${owner})` : text, sourceOf(said))
  const questions = kind === 'executive' ? [] : questionsIn(said.filter((it) => !used.has(it))).slice(-5)
  const open = questions.filter(({ text }) => !isSmallTalk(text) && subjectsOf(text).length > 1)
  if (open.length > 0) {
    heading('Questions raised')
    for (const { text } of open) bullet(plain(text))
  }
  const actionItems: ActionItem[] = tasks.map(({ text, owner, said }) => ({
    text,
    owner,
    from: sourceOf(said),
  }))
  const people = [
    ...attendees.map((it) => it.replace(/ *<[^>]*>/, '').trim()),
    ...transcript.flatMap(({ speaker, label }) =>
      speaker === 'Them' && label && !/\d$/.test(label) ? label : [],
    ),
    ...tasks.flatMap(({ owner }) => (owner && owner !== 'You' && !/\d$/.test(owner) ? owner : [])),
  ]
  return {
    lines,
    writeup: {
      title: title?.trim() || titleFor(said, notes) || 'Meeting notes',
      sections,
      decisions: decisions.map(({ text }) => text),
      actionItems,
      people: [...new Set(people.filter(Boolean))].slice(0, 30),
      model: 'ravvel-local',
    },
  }
}

const sourceOf = ({ source }: Sentence<TranscriptLine | EnhancedLine>): EnhancedLine['from'] =>
  'from' in source ? source.from : 'transcript'

/** The typed notes line by line, without the signs that Markdown puts before them. */
function typedIn(typed: string): EnhancedLine[] {
  return typed.split('\n').flatMap((line): EnhancedLine[] => {
    const [, indent = '', marks = '', text = ''] =
      /^(\s*)((?:#{1,6}\s+|>\s*|(?:[-*•+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?)*)(.*)$/u.exec(line) ?? []
    const kind = marks.startsWith('#') ? 'heading' : indent.length >= 2 ? 'subbullet' : 'bullet'
    return text.trim() ? [{ kind, text: text.trim(), from: 'typed' }] : []
  })
}

/** At most two sentences that a typed line was about. */
function saidAbout(note: string, said: Said[], used: Set<Sentence>): Said[] {
  const subjects = new Set(subjectsOf(note))
  const common = (text: string) => new Set(subjectsOf(text).filter((it) => subjects.has(it))).size
  const needed = Math.ceil(subjects.size / 2)
  return said
    .filter((it) => !used.has(it) && needed > 0 && common(it.text) >= needed)
    .sort((a, b) => common(b.text) - common(a.text))
    .slice(0, 2)
    .sort((a, b) => a.source.startMs - b.source.startMs)
}

const plain = (text: string): string =>
  capital(text.replace(/^(?:(?:and|so|okay|ok|well|yes|yeah|right|then|also|but)\b,? +)+/i, ''))

function sectionsOf(lines: EnhancedLine[]): Writeup['sections'] {
  const sections: Writeup['sections'] = []
  for (const { kind, text, from } of lines) {
    if (kind === 'heading') sections.push({ heading: text, bullets: [] })
    else sections.at(-1)!.bullets.push({ text, from })
  }
  return sections
}

/** The two things that were talked about most. */
function titleFor(said: Said[], notes: EnhancedLine[]): string {
  const first = notes[0]?.text
  if (first && first.length <= 60) return first
  const often = new Map<string, { word: string; count: number }>()
  for (const { text } of said) {
    for (const word of text.match(/\p{L}{4,}/gu) ?? []) {
      const [stem] = subjectsOf(word)
      if (!stem) continue
      const known = often.get(stem) ?? { word, count: 0 }
      often.set(stem, { word: word.length < known.word.length ? word : known.word, count: known.count + 1 })
    }
  }
  const [one, two] = [...often.values()].filter(({ count }) => count > 1).sort((a, b) => b.count - a.count)
  return capital([one, two].flatMap((it) => it?.word ?? []).join(' and '))
}
