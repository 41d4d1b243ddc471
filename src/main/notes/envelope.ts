import type { CoreNoteHead, CoreNoteRow, NoteChange } from '@ravvel/contract/core-module'
import type { TranscriptLine } from '@ravvel/contract/notes'
import { NOTE_TITLE } from '../../shared/notes/titles'
import { writeupText } from '../../shared/notes/writeup'
import type { LocalNote } from '../../shared/records/notes'
import { jsonWithLines, linesIn } from './lines-json'

/** What a note has beyond its row's own columns; it travels with the row, in the place of the transcript. */
interface NoteEnvelope
  extends Partial<
    Pick<
      LocalNote,
      | 'calendarEvent'
      | 'themName'
      | 'speakers'
      | 'callNames'
      | 'enhancedLines'
      | 'template'
      | 'shareUrl'
      | 'shareToken'
      | 'shareVisibility'
      | 'shareAllowChat'
      | 'shareShowTranscript'
      | 'expectedChunks'
    >
  > {
  v: 1
  lines: TranscriptLine[]
  writeup: LocalNote['writeup']
  typed: string
  ticked: number[]
  recordedMs: number
}

function envelopeOf(note: LocalNote): string {
  const { transcript, writeup, typed, ticked, recordedMs, status, enhancedLines } = note
  // They grow all the time, and each change of the row would send them all again.
  const isUnwritten = status !== 'done' && !enhancedLines
  const envelope: NoteEnvelope & { lines: never[] } = {
    v: 1,
    lines: [],
    writeup,
    typed,
    ticked,
    recordedMs,
    calendarEvent: note.calendarEvent || undefined,
    themName: note.themName || undefined,
    speakers: note.speakers?.length ? note.speakers : undefined,
    callNames: note.callNames?.length ? note.callNames : undefined,
    enhancedLines: note.enhancedLines,
    template: note.template,
    shareUrl: note.shareUrl,
    shareToken: note.shareToken,
    shareVisibility: note.shareVisibility,
    shareAllowChat: note.shareAllowChat,
    shareShowTranscript: note.shareShowTranscript,
    expectedChunks: note.expectedChunks,
  }
  return jsonWithLines(envelope, 'lines', isUnwritten ? [] : transcript)
}

/** The note as its row keeps it. */
export function rowChange(
  note: LocalNote,
): Required<Omit<NoteChange, 'startedAt' | 'endedAt' | 'visibility'>> {
  const title = note.title || NOTE_TITLE[note.kind]
  return {
    title,
    bodyText: writeupText({ ...note, title }),
    transcript: envelopeOf(note),
    folderId: note.folderId ?? '',
  }
}

/** A row as a finished note; one that was made elsewhere has its text alone. */
export function fromCore(row: CoreNoteRow): LocalNote {
  const kept = parseEnvelope(row.transcript)
  const isWrittenUp = kept.writeup || kept.enhancedLines
  const { recordedMs } = kept
  const rowMs = row.startedAt !== null && row.endedAt !== null ? row.endedAt - row.startedAt : 0
  return {
    ...headOf(row),
    typed: text(kept.typed) ?? (isWrittenUp ? '' : row.bodyText),
    recordedMs: typeof recordedMs === 'number' ? recordedMs : rowMs,
    chunks: [],
    transcript: linesIn(kept.lines),
    writeup: kept.writeup ?? null,
    ticked: list(kept.ticked),
    ...present({
      enhancedLines: kept.enhancedLines && list(kept.enhancedLines),
      template: kept.template,
      themName: text(kept.themName)?.trim() || undefined,
      speakers: filled(kept.speakers),
      callNames: filled(list<string>(kept.callNames).filter((name) => typeof name === 'string')),
      calendarEvent: kept.calendarEvent,
      shareUrl: kept.shareUrl,
      shareToken: kept.shareToken,
      shareVisibility: kept.shareVisibility,
      shareAllowChat: flag(kept.shareAllowChat),
      shareShowTranscript: flag(kept.shareShowTranscript),
      expectedChunks: kept.expectedChunks,
    }),
  }
}

const headOf = (row: CoreNoteHead) => ({
  id: row.id,
  workspaceId: row.workspaceId,
  ownerId: row.ownerId,
  kind: row.kind,
  title: row.title,
  status: 'done' as const,
  startedAt: row.startedAt ?? row.createdAt,
  endedAt: row.endedAt,
  folderId: row.folderId || null,
  visibility: row.visibility,
  created: true,
  problem: null,
  updatedAt: row.updatedAt,
})

/** Plain text, or what another program has left, is no envelope. */
function parseEnvelope(transcript: string): Partial<NoteEnvelope> {
  if (!transcript?.startsWith('{')) return {}
  try {
    const value = JSON.parse(transcript)
    return value?.v === 1 ? value : {}
  } catch {
    return {}
  }
}

const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined)
const list = <T>(value: unknown): T[] => (Array.isArray(value) ? value : [])
const filled = <T>(value: T[] | undefined): T[] | undefined => (list(value).length > 0 ? value : undefined)

const present = <T extends object>(fields: T): T =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T
