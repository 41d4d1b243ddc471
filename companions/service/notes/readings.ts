import { setImmediate as otherWork } from 'node:timers/promises'
import type { EnhancedLine, TranscriptLine } from '@ravvel/contract/notes'
import { lineText } from '@ravvel/markdown'
import { personOf } from '../accounts/me'
import type { Reading } from '../answers/answer'
import { retold, wordsOf } from '../answers/retold'
import { type Sentence, sentencesIn } from '../answers/sentences'
import { spokenIn } from '../answers/spoken'
import type { Service } from '../service'
import { type Held, held, seenIn } from '../sync/rows'
import { type MeetingRow, startOf, transcriptOf, writeupOf } from './meetings'
import { renamed } from './voices'
import { ACTION_ITEMS, DECISIONS, marksOf } from './writeup'

/** Where a sentence stands: in a note, and at a time of its recording when it was said. */
export interface Place {
  note: { id: string; title: string | null; startedAt: number }
  line?: TranscriptLine
}

export type NoteReading = Reading<Sentence<Place>>

export interface Note {
  place: Place['note']
  folderId: string | null
  transcript: TranscriptLine[]
  /** What the person wrote, as Markdown. */
  text: string
  /** The write-up, as its owner last left it. */
  lines: EnhancedLine[]
  /** The tasks that are ticked off. */
  done: string[]
  /** The owner's name, for anybody else. */
  writer?: string
  /** How many others are known to have been invited. */
  others: number
}

export function readingOf({
  place: note,
  transcript,
  text,
  done,
  writer,
  others,
  lines,
}: Omit<Note, 'folderId'>): NoteReading {
  const written = text.split('\n').flatMap((line) => {
    const marks = marksOf(line)
    const sorted = marks.trimStart().startsWith('#') ? ('heading' as const) : undefined
    return sentencesIn(lineText(line.slice(marks.length))).map((text) => ({ text, sorted, source: { note } }))
  })
  return {
    title: note.title,
    done,
    writer,
    others,
    sentences: [...written, ...spokenIn(transcript, (line): Place => ({ note, line }))],
    written: sentencesOf(
      underHeadings(lines).filter(({ line }) => line.kind !== 'heading' && line.from === 'transcript'),
      note,
    ),
  }
}

/** A write-up's lines, each as what it lists. */
const sentencesOf = (lines: Headed[], note: Place['note']): Sentence<Place>[] =>
  lines.map(({ line: { text, from }, heading }) => ({
    text,
    sorted: LISTS.get(heading.text) ?? (from === 'typed' ? undefined : ('point' as const)),
    source: { note },
  }))

/** A note as a page shows it. The write-up repeats the transcript, but for what was typed. */
export function shownReading(note: Note): NoteReading {
  const { place, lines, transcript } = note
  if (lines.length === 0) return readingOf(note)
  const written = underHeadings(lines).filter(({ line }) => line.kind !== 'heading')
  if (transcript.length === 0) {
    return { ...readingOf(note), sentences: sentencesOf(written, place) }
  }
  const typed = written.filter(
    ({ line, heading }) =>
      line.from === 'typed' && !(heading.from === 'transcript' && LISTS.has(heading.text)),
  )
  return readingOf({ ...note, text: typed.map(({ line }) => line.text).join('\n') })
}

/** The headings of what is told in the words of the note's owner. */
const LISTS = new Map<string, Sentence['sorted']>([
  [DECISIONS, 'decision'],
  [ACTION_ITEMS, 'task'],
])

interface Headed {
  line: EnhancedLine
  heading: EnhancedLine
}

/** Each line with the heading that it stands under. */
function underHeadings(lines: EnhancedLine[]): Headed[] {
  let heading: EnhancedLine = { kind: 'heading', text: '', from: 'transcript' }
  return lines.map((line) => {
    if (line.kind === 'heading') heading = line
    return { line, heading }
  })
}

/** A note as it stands now: what devices have changed since the write-up counts. */
function noteOf(service: Service, meeting: MeetingRow): Note {
  const recorded = recordedNote(service, meeting)
  const row = held(service, 'note', meeting.id)
  if (!row || meeting.status === 'recording') return recorded
  const synced = syncedNote(row)
  return {
    ...synced,
    transcript: recorded.transcript.length > 0 ? recorded.transcript : synced.transcript,
    lines: synced.lines.length > 0 ? synced.lines : recorded.lines,
    others: Math.max(synced.others, recorded.others),
  }
}

/** A note as anybody but its owner reads it: "You" is the owner, and not whoever looks at it. */
export function noteFor(service: Service, meeting: MeetingRow, personId: string | null): Note {
  const note = noteOf(service, meeting)
  return personId === meeting.person_id ? note : withOwner(service, note, meeting.person_id)
}

function withOwner(service: Service, note: Note, ownerId: string): Note {
  const owner = personOf(service, ownerId)
  const name = owner?.name ?? owner?.email.split('@')[0] ?? 'Somebody'
  return {
    ...note,
    transcript: note.transcript.map((line) => (line.speaker === 'You' ? { ...line, label: name } : line)),
    lines: linesFor(note.lines, name),
    writer: name,
  }
}

/** The write-up for others than its owner, who is its "You". */
function linesFor(lines: EnhancedLine[], owner: string): EnhancedLine[] {
  return underHeadings(lines).map(({ line, heading }) => {
    const text = line !== heading && LISTS.has(heading.text) ? findingFor(line.text, owner) : line.text
    return { ...line, text: renamed(text, 'You', owner) }
  })
}

/** "Send me the list (Speaker 2)" as "Send Anna the list": whoever reads it may be that speaker. */
function findingFor(text: string, owner: string): string {
  if (text.endsWith(' (You)')) return text
  const [, found = '', context = ''] =
    /^(.*?)((?::| –) “.*”)?(?: \((?:Them|Speaker \d+)\))?$/s.exec(text) ?? []
  return retold(found, wordsOf(owner)) + context
}

/**
 * Every note of a workspace that the person may read, the latest first; also one that none of their devices has
 * synced yet. Long transcripts take their time, and others are heard in between.
 */
export async function notesFor(service: Service, workspaceId: string, personId: string): Promise<Note[]> {
  const notes: Note[] = []
  for (const row of seenIn(service, workspaceId, personId, 'note')) {
    const note = syncedNote(row)
    notes.push(row.owner_id === personId ? note : withOwner(service, note, row.owner_id))
    await otherWork()
  }
  const meetings = service.db.all<MeetingRow>(
    `SELECT * FROM meeting WHERE person_id = ? AND workspace_id = ?
     AND id NOT IN (SELECT id FROM sync_row WHERE entity = 'note')`,
    personId,
    workspaceId,
  )
  notes.push(...meetings.map((meeting) => recordedNote(service, meeting)))
  return notes.sort((a, b) => b.place.startedAt - a.place.startedAt)
}

const recordedNote = (service: Service, meeting: MeetingRow): Note => ({
  place: {
    id: meeting.id,
    title: meeting.title ?? writeupOf(meeting)?.title ?? null,
    startedAt: meeting.started_at,
  },
  folderId: null,
  others: service.db.get<{ count: number }>(
    'SELECT count(*) AS count FROM guest WHERE meeting_id = ?',
    meeting.id,
  )!.count,
  transcript: transcriptOf(service, meeting),
  text: meeting.typed,
  lines: JSON.parse(meeting.lines ?? '[]'),
  done: [],
})

const isText = (value: unknown): value is string => typeof value === 'string'
const listIn = <T>(value: T[] | undefined): T[] => (Array.isArray(value) ? value : [])

/** What the application keeps in a note's row: all that it knows of it, or plain text from elsewhere. */
interface Envelope {
  v: 1
  lines?: TranscriptLine[]
  typed?: string
  ticked?: number[]
  enhancedLines?: EnhancedLine[]
  writeup?: { actionItems?: { text?: string }[] } | null
  calendarEvent?: { attendees?: { self?: boolean }[] }
}

function syncedNote({ id, row }: Held): Note {
  const columns = JSON.parse(row)
  const { title, body_text, transcript, folder_id } = columns
  const envelope = envelopeIn(transcript)
  const items = listIn(envelope?.writeup?.actionItems)
  return {
    place: { id, title: title || null, startedAt: startOf(columns) },
    folderId: folder_id || null,
    transcript: listIn(envelope?.lines).filter((line) => isText(line?.text)),
    text: [envelope?.typed, envelope?.writeup ? '' : body_text].find(isText) ?? '',
    lines: listIn(envelope?.enhancedLines).filter((line) => isText(line?.text)),
    done: listIn(envelope?.ticked).flatMap((at) => items[at]?.text ?? []),
    others: listIn(envelope?.calendarEvent?.attendees).filter((it) => !it?.self).length,
  }
}

function envelopeIn(text: unknown): Envelope | null {
  if (!isText(text) || !text.startsWith('{')) return null
  try {
    const value = JSON.parse(text)
    return value?.v === 1 ? value : null
  } catch {
    return null
  }
}
