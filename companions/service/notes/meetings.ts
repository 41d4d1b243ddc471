/*
 * Keeps recordings beside the notes that devices sync under the same ids, and decides who may open
 * them. Either may arrive first, so an owner is looked for in both, and a note without a recording
 * gets its row when it is first opened. To answer a request, the meeting is found and access
 * checked, and then its stored chunks are put together into a transcript. Triggers remove the
 * words along with a deleted note; a running recording is left to an hourly look, which waits a
 * day.
 */
import { randomUUID } from 'node:crypto'
import {
  CreateMeeting,
  type EnhancedLine,
  type EnhanceTemplateId,
  Meeting,
  type MeetingStatus,
  type ShareVisibility,
  type TranscriptLine,
  type Writeup,
} from '@ravvel/contract/notes'
import { roleIn } from '../accounts/workspaces'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { type Held, held, mayRead } from '../sync/rows'
import { withoutEcho } from './hearing'
import { type HeardLine, labelled, type Names, speakersOf } from './voices'

/**
 * For so long a recording that was never ended outlives the deletion of its note.
 */
const DAY_MS = 24 * 60 * 60_000
/**
 * With the day above, a recording goes 24 to 25 hours after its note was deleted, if the service
 * runs and has heard of it by then.
 */
const LOOK_MS = 60 * 60_000

/** Meetings and voice notes: what was heard, and what was written about it. */
export const meetings: Area = (service) => {
  const { db, every, migrate, now, route } = service
  // A trigger acts only on what changes later, so two of the steps also put right the rows that
  // are there already. Chunks and rests go with their meeting by the cascade. The trigger for
  // deleted notes fires on an insert alone: were synced rows changed by UPDATE, the words would
  // stay. Where a note has moved, the space of its synced row counts before the workspace of the
  // recording.
  migrate('meetings', [
    `CREATE TABLE meeting (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'recording',
      title TEXT,
      started_at INTEGER NOT NULL,
      ended_at INTEGER,
      language TEXT,
      -- The person's own words, as a JSON list.
      words TEXT NOT NULL,
      typed TEXT NOT NULL DEFAULT '',
      template TEXT,
      writeup TEXT,
      lines TEXT,
      -- Who the person said the voices are, as JSON.
      names TEXT NOT NULL DEFAULT '{}',
      -- The missing chunks that a write-up has asked for already.
      asked_for TEXT,
      token TEXT NOT NULL UNIQUE,
      visibility TEXT NOT NULL DEFAULT 'private',
      allow_chat INTEGER NOT NULL DEFAULT 1,
      show_transcript INTEGER NOT NULL DEFAULT 1
    );
    CREATE INDEX meeting_of ON meeting (person_id, started_at);
    CREATE TABLE meeting_chunk (
      meeting_id TEXT NOT NULL REFERENCES meeting ON DELETE CASCADE,
      number INTEGER NOT NULL,
      start_ms INTEGER NOT NULL,
      duration_ms INTEGER NOT NULL,
      silent_you INTEGER NOT NULL,
      silent_them INTEGER NOT NULL,
      lines TEXT NOT NULL,
      PRIMARY KEY (meeting_id, number)
    );
    -- The end of each channel, whose last sentence goes on in the next chunk.
    CREATE TABLE meeting_rest (
      meeting_id TEXT NOT NULL REFERENCES meeting ON DELETE CASCADE,
      speaker TEXT NOT NULL,
      start_ms INTEGER NOT NULL,
      base64 TEXT NOT NULL,
      PRIMARY KEY (meeting_id, speaker)
    );`,
    `-- A note that is gone for good takes its recording's words along.
    CREATE TRIGGER meeting_without_note AFTER DELETE ON sync_row WHEN OLD.entity = 'note'
    BEGIN DELETE FROM meeting WHERE id = OLD.id; END;`,
    `-- Who has left a workspace can't close the public links to what stays there, nor can anybody else.
    CREATE TRIGGER meeting_of_former_member AFTER DELETE ON member
    BEGIN
      UPDATE meeting SET visibility = 'workspace'
      WHERE person_id = OLD.person_id AND visibility = 'public' AND OLD.workspace_id =
        coalesce((SELECT space FROM sync_row WHERE entity = 'note' AND id = meeting.id), workspace_id);
    END;
    UPDATE meeting SET visibility = 'workspace' WHERE visibility = 'public' AND NOT EXISTS (
      SELECT 1 FROM member WHERE member.person_id = meeting.person_id AND member.workspace_id =
        coalesce((SELECT space FROM sync_row WHERE entity = 'note' AND id = meeting.id), meeting.workspace_id)
    );`,
    `-- A deleted note takes its recording's words along at once. One that is recorded just now may come back.
    CREATE TRIGGER meeting_of_deleted_note AFTER INSERT ON sync_row
    WHEN NEW.entity = 'note' AND NEW.deleted_at IS NOT NULL
    BEGIN DELETE FROM meeting WHERE id = NEW.id AND status <> 'recording'; END;
    DELETE FROM meeting WHERE status <> 'recording' AND id IN (
      SELECT id FROM sync_row WHERE entity = 'note' AND deleted_at IS NOT NULL
    );`,
  ])
  // Only after the migration, since the look reads the table that it makes.
  every(LOOK_MS, () => forgetUnfinished(service))
  // Once at the start, too, or a service that is restarted within each hour would never look.
  forgetUnfinished(service)

  route('POST /v1/notes', { body: CreateMeeting, answer: Meeting }, ({ body, caller }) => {
    const { id, startedAt, language, title, words = [] } = body
    // No owner means that the id is free. One's own id passes, because the note may have been
    // synced first or the request repeated.
    const owner = noteOwner(service, id)
    if (owner && owner !== caller.person.id)
      refuse('conflict', 'This id belongs to another note', { reason: 'not_owner' })
    // A second call with the same id changes nothing: title, words and token stay those of the
    // first. A start that lies ahead, from a device whose clock is fast, becomes the present time.
    if (!db.get('SELECT 1 FROM meeting WHERE id = ?', id))
      db.run(
        `INSERT INTO meeting (id, person_id, workspace_id, title, started_at, language, words, token)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        id,
        caller.person.id,
        caller.workspaceId,
        title?.trim() || null,
        Math.min(startedAt, now()),
        language,
        JSON.stringify(words),
        newToken(),
      )
    // Read back instead of made from the body, so a repeated call answers with what is stored,
    // chunks included.
    return described(service, meetingOf(service, id, caller.person.id))
  })

  route('GET /v1/notes/:id', { answer: Meeting }, ({ params, query, caller }) => {
    const meeting = described(service, meetingOf(service, params.id, caller.person.id, 'reader'))
    const after = query.get('after')
    if (after === null) return meeting
    // Only the transcript is cut; all else describes the whole meeting. With `after=1`, lines of
    // chunk 2 and up remain. Echoes are taken out before, across all chunks, so a line sent
    // earlier may be gone from a later full answer.
    return { ...meeting, transcript: meeting.transcript.filter(({ chunk }) => chunk > Number(after)) }
  })

  route('DELETE /v1/notes/:id', {}, ({ params, caller }) => {
    const { id: personId } = caller.person
    const gone = db.run('DELETE FROM meeting WHERE id = ? AND person_id = ?', params.id, personId)
    // Nothing deleted can mean several things, and `meetingOf` tells them apart: not found for
    // whoever may not open the note, forbidden for a reader. An owner whose note has no recording
    // passes.
    if (gone === 0) meetingOf(service, params.id, personId)
    db.emptyLog()
  })
}

/** Whoever deletes a note without a connection never ends its recording here. So late, nobody records it any more. */
function forgetUnfinished({ db, now }: Service): void {
  // Both conditions are needed. A recording whose note was never synced has no such row and stays,
  // however old it is.
  const forgotten = db.run(
    `DELETE FROM meeting WHERE status = 'recording' AND EXISTS (
       SELECT 1 FROM sync_row WHERE entity = 'note' AND sync_row.id = meeting.id AND deleted_at <= ?)`,
    now() - DAY_MS,
  )
  if (forgotten > 0) db.emptyLog()
}

/** It alone opens a shared note, so nobody may guess it. */
export const newToken = (): string => randomUUID().replaceAll('-', '')

/**
 * A row as the table has it: `words`, `writeup`, `lines` and `names` are JSON still to be parsed,
 * and the two switches are 0 or 1. From `anyMeeting`, `workspace_id` may differ from the stored
 * one.
 */
export interface MeetingRow {
  id: string
  person_id: string
  workspace_id: string
  status: MeetingStatus
  title: string | null
  started_at: number
  ended_at: number | null
  language: string | null
  words: string
  typed: string
  template: EnhanceTemplateId | null
  /**
   * Null until it is written up, which also decides whether the transcript names its speakers.
   */
  writeup: string | null
  lines: string | null
  names: string
  asked_for: string | null
  token: string
  visibility: ShareVisibility
  allow_chat: number
  show_transcript: number
}

/** Whose note it is: a device may have synced it before its recording is known here, or after. */
export const noteOwner = (service: Service, id: string): string | undefined =>
  held(service, 'note', id)?.owner_id ??
  service.db.get<Pick<MeetingRow, 'person_id'>>('SELECT person_id FROM meeting WHERE id = ?', id)?.person_id

/** The note, for its owner, or also for those who may read it. To anybody else there is none. */
export function meetingOf(
  service: Service,
  id: string,
  personId: string,
  needs: 'owner' | 'reader' = 'owner',
): MeetingRow {
  const meeting = anyMeeting(service, id)
  // An unknown id and a closed note give the same answer, so nobody learns from it which ids
  // exist.
  if (!meeting || !mayOpen(service, meeting, personId)) return refuse('not_found', 'There is no such note')
  // Only those who may open the note get this far, so the refusal tells them nothing new.
  if (needs === 'owner' && meeting.person_id !== personId)
    refuse('forbidden', 'Only its owner changes a note', { reason: 'not_owner' })
  return meeting
}

/** The note, whoever asks. One that was never recorded is known from its owner's devices alone. */
export function anyMeeting(service: Service, id: string): MeetingRow | undefined {
  const { db } = service
  const row = held(service, 'note', id)
  // Goes first, as the row of a running recording is still there after its note was deleted.
  if (row?.deleted_at) return undefined
  const find = () => db.get<MeetingRow>('SELECT * FROM meeting WHERE id = ?', id)
  const known = find()
  if (!row) return known
  // A note may have left the workspace in which it was recorded.
  if (known) return { ...known, workspace_id: row.space }
  // The new token is stored at the first opening and read back below. Otherwise the address for
  // sharing would be another one each time.
  const { person_id, workspace_id, started_at, words, token } = unrecorded(row)
  // Selecting from `person` adds one row while the owner exists and none afterwards, where plain
  // values would break the reference to that table.
  db.run(
    `INSERT INTO meeting (id, person_id, workspace_id, status, started_at, words, token)
     SELECT ?, id, ?, 'done', ?, ?, ? FROM person WHERE id = ?`,
    id,
    workspace_id,
    started_at,
    words,
    token,
    person_id,
  )
  // Colleagues keep what was shared with them when its owner's account is gone.
  return find() ?? unrecorded(row)
}

/**
 * The insert above names only some columns and leaves the others to the table's defaults. These
 * values have to agree with those, or a note would look different once its owner's account is
 * gone.
 */
const unrecorded = ({ id, owner_id, space, row }: Held): MeetingRow => ({
  id,
  person_id: owner_id,
  workspace_id: space,
  status: 'done',
  title: null,
  started_at: startOf(JSON.parse(row)),
  ended_at: null,
  language: null,
  words: '[]',
  typed: '',
  template: null,
  writeup: null,
  lines: null,
  names: '{}',
  asked_for: null,
  token: newToken(),
  visibility: 'private',
  allow_chat: 1,
  show_transcript: 1,
})

/**
 * The last millisecond that a JavaScript `Date` can hold; beyond it, a date is invalid. So
 * `startOf` turns 1e20 into this, and -5, "soon" or nothing at all into 0.
 */
const LAST_DATE = 8.64e15

/** When a synced note began; its row may say anything. */
export const startOf = ({ started_at, created_at }: Record<string, unknown>): number =>
  Math.min(Math.max(0, Math.trunc(Number(started_at ?? created_at)) || 0), LAST_DATE)

/** A note opens for its owner, for those it is shared with, and for its workspace when the link says so. */
export function mayOpen(service: Service, meeting: MeetingRow, personId: string): boolean {
  if (meeting.person_id === personId) return true
  if (mayRead(service, personId, { entity: 'note', id: meeting.id })) return true
  // "public" counts like "workspace" here: without a role in the workspace, a person is not let in
  // by this line.
  return meeting.visibility !== 'private' && roleIn(service, meeting.workspace_id, personId) !== undefined
}

/** All that was recorded for a person. */
export const meetingsOf = (service: Service, personId: string): Meeting[] =>
  service.db
    .all<MeetingRow>('SELECT * FROM meeting WHERE person_id = ? ORDER BY started_at', personId)
    .map((meeting) => described(service, meeting))

export const writeupOf = ({ writeup }: MeetingRow): Writeup | null => (writeup ? JSON.parse(writeup) : null)

/**
 * `lines` is the JSON of what was heard, still with the voice of each line and with echoes.
 */
interface ChunkRow {
  number: number
  duration_ms: number
  lines: string
}

/**
 * The order is that of the numbers, which need not be that of time: chunks of the two sides may
 * start at the same moment.
 */
const chunksOf = ({ db }: Service, id: string): ChunkRow[] =>
  db.all<ChunkRow>(
    'SELECT number, duration_ms, lines FROM meeting_chunk WHERE meeting_id = ? ORDER BY number',
    id,
  )

/** What was said, in time order; once it is written up, with the name of each speaker. */
function transcriptIn(chunks: ChunkRow[], { names }: MeetingRow, isWrittenUp: boolean): TranscriptLine[] {
  // All chunks are joined first, because an echo and what it repeats can lie in different ones. Of
  // two lines that start together, the one that ends earlier comes first.
  const lines = withoutEcho(chunks.flatMap(({ lines }) => JSON.parse(lines) as HeardLine[])).sort(
    (a, b) => a.startMs - b.startMs || a.endMs - b.endMs,
  )
  // Until the write-up, the voice is taken off each line, so it does not reach the device as it is
  // stored.
  return isWrittenUp ? labelled(lines, JSON.parse(names)) : lines.map(({ voice: _, ...line }) => line)
}

/**
 * A caller can pass `true` to have the speakers named before a write-up is stored.
 */
export const transcriptOf = (
  service: Service,
  meeting: MeetingRow,
  isWrittenUp = meeting.writeup !== null,
): TranscriptLine[] => transcriptIn(chunksOf(service, meeting.id), meeting, isWrittenUp)

export function described(service: Service, meeting: MeetingRow): Meeting {
  // Read once, for the transcript as well as for the numbers and the length.
  const chunks = chunksOf(service, meeting.id)
  const transcript = transcriptIn(chunks, meeting, meeting.writeup !== null)
  const names = JSON.parse(meeting.names) as Names
  // A voice may have a name without a person; it is dropped here. Two voices given to one person
  // are counted once by the set below.
  const people = Object.values(names).flatMap(({ personId }) => personId ?? [])
  // `template` and `enhancedLines` are left out while there are none, whereas `writeup` is then
  // null.
  return {
    id: meeting.id,
    workspaceId: meeting.workspace_id,
    status: meeting.status,
    title: meeting.title,
    startedAt: meeting.started_at,
    endedAt: meeting.ended_at,
    language: meeting.language,
    recordedMs: chunks.reduce((sum, { duration_ms }) => sum + duration_ms, 0),
    chunks: chunks.map(({ number }) => number),
    transcript,
    writeup: writeupOf(meeting),
    speakers: speakersOf(transcript, names),
    link: `${service.address()}/n/${meeting.id}`,
    shareUrl: shareUrl(service, meeting),
    shareVisibility: meeting.visibility,
    ...(meeting.template && { template: meeting.template }),
    ...(meeting.lines && { enhancedLines: JSON.parse(meeting.lines) as EnhancedLine[] }),
    people: [...new Set(people)],
    costUsd: 0,
  }
}

/**
 * Built on the token, while `link` carries the id. Whoever knows the id of a note can't work out
 * this address from it.
 */
export const shareUrl = ({ address }: Service, { token }: MeetingRow): string => `${address()}/t/${token}`
