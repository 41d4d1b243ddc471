/*
 * Translates between a local note and its row in the core. On the way out, rowChange() fills the
 * row's own columns and packs the rest as JSON into the transcript column. On the way back,
 * fromCore() unpacks that JSON and checks each field by itself, so that one bad field falls back
 * to a default without costing the others. A new field has to be added to the interface, to
 * envelopeOf() and to fromCore(), or it is lost on the way.
 */
import type { CoreNoteHead, CoreNoteRow, NoteChange } from '@ravvel/contract/core-module'
import {
  EnhancedLine,
  EnhanceTemplateId,
  MeetingSpeaker,
  NOTE_TITLE_MAX_CHARS,
  ShareVisibility,
  type TranscriptLine,
  Writeup,
} from '@ravvel/contract/notes'
import { count } from '@ravvel/contract/values'
import * as z from 'zod'
import { cleanCalendarEvent } from '../../shared/notes/note-event'
import { NOTE_TITLE } from '../../shared/notes/titles'
import { writeupText } from '../../shared/notes/writeup'
import type { LocalNote } from '../../shared/records/notes'
import { jsonWithLines, linesIn } from './lines-json'
import { allSound, sound } from './sound'

/** What a note has beyond its row's own columns; it travels with the row, in the place of the transcript. */
interface NoteEnvelope
  extends Partial<
    Pick<
      LocalNote,
      | 'calendarEvent'
      | 'themName'
      | 'speakers'
      | 'callNames'
      | 'callApps'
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
  /**
   * parseEnvelope() takes no other number: with a different one the whole envelope counts as
   * absent, and the note is read from its columns alone.
   */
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
  // The type keeps `lines` empty here, since jsonWithLines() is given the transcript separately.
  // Empty names and lists become undefined, for which JSON has no place.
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
    callApps: note.callApps,
    enhancedLines: note.enhancedLines,
    template: note.template,
    shareUrl: note.shareUrl,
    shareToken: note.shareToken,
    shareVisibility: note.shareVisibility,
    shareAllowChat: note.shareAllowChat,
    shareShowTranscript: note.shareShowTranscript,
    expectedChunks: note.expectedChunks,
  }
  // The transcript goes along once the note is done or has enhanced lines; until then, whoever
  // reads the row gets an empty one.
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
  const writeup = sound(Writeup, kept.writeup) ?? null
  const enhancedLines = kept.enhancedLines ? allSound(EnhancedLine, kept.enhancedLines) : undefined
  // An empty list of enhanced lines counts as written up as well; only a missing one doesn't. For
  // such notes bodyText holds the write-up, so taking it for typed text would show it twice. An
  // envelope's own `typed` wins in either case, even when it is empty.
  const isWrittenUp = writeup || enhancedLines
  // Serves only when the envelope has no usable recordedMs: a start at 1,000 and an end at 61,000
  // give 60,000, and a missing end gives 0.
  const rowMs = row.startedAt !== null && row.endedAt !== null ? row.endedAt - row.startedAt : 0
  return {
    ...headOf(row),
    typed: sound(z.string(), kept.typed) ?? (isWrittenUp ? '' : row.bodyText),
    recordedMs: sound(z.number().min(0), kept.recordedMs) ?? rowMs,
    chunks: [],
    transcript: linesIn(kept.lines),
    writeup,
    ticked: allSound(count, kept.ticked),
    ...present({
      enhancedLines,
      template: sound(EnhanceTemplateId, kept.template),
      themName: sound(z.string(), kept.themName)?.trim() || undefined,
      speakers: filled(allSound(MeetingSpeaker, kept.speakers)),
      callNames: filled(allSound(z.string(), kept.callNames)),
      callApps: filled(allSound(z.string(), kept.callApps)),
      calendarEvent: cleanCalendarEvent(kept.calendarEvent) ?? undefined,
      shareUrl: sound(z.string().nullable(), kept.shareUrl),
      shareToken: sound(z.string().nullable(), kept.shareToken),
      shareVisibility: sound(ShareVisibility, kept.shareVisibility),
      shareAllowChat: sound(z.boolean(), kept.shareAllowChat),
      shareShowTranscript: sound(z.boolean(), kept.shareShowTranscript),
      expectedChunks: sound(count, kept.expectedChunks),
    }),
  }
}

/**
 * Needs only the columns of a row's head, not its transcript. An empty folderId, which rowChange()
 * writes for no folder, becomes null again.
 */
const headOf = (row: CoreNoteHead) => ({
  id: row.id,
  workspaceId: row.workspaceId,
  ownerId: row.ownerId,
  kind: row.kind,
  title: row.title.slice(0, NOTE_TITLE_MAX_CHARS),
  status: 'done' as const,
  startedAt: row.startedAt ?? row.createdAt,
  endedAt: row.endedAt,
  folderId: row.folderId || null,
  visibility: row.visibility,
  created: true,
  problem: null,
  updatedAt: row.updatedAt,
})

/** Plain text, or what another program has left, is no envelope; one from another computer may hold anything. */
function parseEnvelope(transcript: string): { [Name in keyof NoteEnvelope]?: unknown } {
  // Spares plain text the parsing. Text that merely begins with a brace fails in JSON.parse and
  // ends up the same way, as an empty envelope.
  if (!transcript?.startsWith('{')) return {}
  try {
    const value = JSON.parse(transcript)
    return value?.v === 1 ? value : {}
  } catch {
    return {}
  }
}

/**
 * Makes an empty list look like a missing one, which present() then drops.
 */
const filled = <T>(value: T[]): T[] | undefined => (value.length > 0 ? value : undefined)

/**
 * Drops undefined alone: a shareUrl of null and a shareAllowChat of false say something and stay.
 */
const present = <T extends object>(fields: T): T =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T
