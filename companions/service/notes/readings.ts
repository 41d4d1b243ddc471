import type { TranscriptLine } from '@ravvel/contract/notes'
import type { Reading } from '../answers/answer'
import { type Sentence, sentencesIn } from '../answers/sentences'
import type { Service } from '../server'
import { type Held, seenIn } from '../sync/rows'
import { type MeetingRow, transcriptOf } from './meetings'

/** Where a sentence stands: in a note, and at a time of its recording when it was said. */
export interface Place {
  note: { id: string; title: string | null; startedAt: number }
  line?: TranscriptLine
}

export type NoteReading = Reading<Sentence<Place>>

interface Contents {
  transcript: TranscriptLine[]
  /** What the person wrote, as Markdown. */
  text: string
  done?: string[]
}

export function readingOf(note: Place['note'], { transcript, text, done }: Contents): NoteReading {
  const written = text.split('\n').flatMap((line) => sentencesIn(line.replace(MARKS, '')))
  return {
    title: note.title,
    done,
    sentences: [
      ...written.map((text) => ({ text, source: { note } })),
      ...transcript.flatMap((line) =>
        sentencesIn(line.text).map((text) => ({
          text,
          speaker: line.label ?? line.speaker,
          source: { note, line },
        })),
      ),
    ],
  }
}

/** What Markdown puts before a line. */
const MARKS = /^\s*(?:#{1,6}\s+|>\s*|(?:[-*•+]|\d+[.)])\s+(?:\[[ xX]\]\s+)?)*/u

export const placeOf = ({ id, title, started_at }: MeetingRow): Place['note'] => ({
  id,
  title,
  startedAt: started_at,
})

export interface Note extends Contents {
  note: Place['note']
  folderId: string | null
}

/** Every note of a workspace that the person may read, also one that none of their devices has synced yet. */
export function notesFor(service: Service, workspaceId: string, personId: string): Note[] {
  const rows = seenIn(service, workspaceId, personId, 'note')
  const meetings = service.db.all<MeetingRow>(
    `SELECT * FROM meeting WHERE person_id = ? AND workspace_id = ?
     AND id NOT IN (SELECT id FROM sync_row WHERE entity = 'note')`,
    personId,
    workspaceId,
  )
  return [
    ...rows.map(syncedNote),
    ...meetings.map((meeting) => ({
      note: placeOf(meeting),
      folderId: null,
      transcript: transcriptOf(service, meeting),
      text: meeting.typed,
    })),
  ].sort((a, b) => b.note.startedAt - a.note.startedAt)
}

/** What the application keeps in a note's row: all that it knows of it, or plain text from elsewhere. */
interface Envelope {
  v: 1
  lines?: TranscriptLine[]
  typed?: string
  ticked?: number[]
  writeup?: { actionItems?: { text?: string }[] } | null
}

function syncedNote({ id, row }: Held): Note {
  const { title, body_text, transcript, started_at, created_at, folder_id } = JSON.parse(row)
  const { lines, typed, ticked, writeup } = envelopeIn(transcript) ?? {}
  const items = writeup?.actionItems ?? []
  return {
    note: { id, title: title || null, startedAt: Math.trunc(Number(started_at ?? created_at)) || 0 },
    folderId: folder_id || null,
    transcript: Array.isArray(lines) ? lines.filter((line) => typeof line?.text === 'string') : [],
    text: typeof typed === 'string' ? typed : typeof body_text === 'string' ? body_text : '',
    done: Array.isArray(ticked) ? ticked.flatMap((at) => items[at]?.text ?? []) : [],
  }
}

function envelopeIn(text: unknown): Envelope | null {
  if (typeof text !== 'string' || !text.startsWith('{')) return null
  try {
    const value = JSON.parse(text)
    return value?.v === 1 ? value : null
  } catch {
    return null
  }
}
