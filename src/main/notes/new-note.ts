import { randomUUID } from 'node:crypto'
import type { LocalNote, NoteKind } from '../../shared/records/notes'

/** Who makes a note, and where. */
export interface Author {
  personId: string
  workspaceId: string
}

/** A note that holds nothing yet, and begins now. */
export const emptyNote = (
  { personId, workspaceId }: Author,
  kind: NoteKind,
  now = Date.now(),
): LocalNote => ({
  id: randomUUID(),
  workspaceId,
  ownerId: personId,
  kind,
  title: '',
  typed: '',
  status: 'recording',
  startedAt: now,
  endedAt: null,
  recordedMs: 0,
  chunks: [],
  transcript: [],
  writeup: null,
  ticked: [],
  folderId: null,
  created: false,
  problem: null,
  updatedAt: now,
})
