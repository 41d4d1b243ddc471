/*
 * Builds the note and folder calls on top of one data file. Writes go through `file.add`,
 * `file.update` and `file.remove`, and a row handed back passes `record`, which renames its
 * columns and drops the internal ones. The note lists and the count share the condition that
 * `wanted` builds, so they agree on what a scope may see, and `newestFirst` does the paging. A
 * condition and its values meet through the positions of the `?` marks, so both must grow in the
 * same order.
 */
import type {
  CoreNoteHead,
  CoreNoteRow,
  CorePage,
  CorePageRequest,
  NoteCalls,
  NoteChange,
  Scope,
} from '@ravvel/contract/core-module'
import { search } from '@ravvel/contract/search'
import { NoteVisibility, Visibility } from '@ravvel/contract/sync'
import type { DataFile } from '@ravvel/database/file'
import { ofLength, oneOf } from '@ravvel/database/refusal'
import type { Row, Value } from '@ravvel/database/sqlite'
import { newestFirst, record } from './paging'

/**
 * Takes three values: the workspace, then the owner twice. The outer parentheses hold the ORs
 * together; without them, a filter joined on with AND would bind to the last branch alone.
 */
const VISIBLE = `workspace_id = ? AND (owner_id = ? OR visibility = 'shared'
  OR (visibility = 'people' AND instr(shared_with, ?) > 0))`

/** When a note began: one that was imported may be older than its row. */
const BEGUN = 'coalesce(started_at, created_at)'

/**
 * `id` must stay in here, because `newestFirst` makes the cursor from it; `place` is added there.
 */
const HEAD = [
  'id',
  'workspace_id',
  'owner_id',
  'kind',
  'title',
  'folder_id',
  'visibility',
  'started_at',
  'ended_at',
  'created_at',
  'updated_at',
].join(', ')

export function noteCalls(file: DataFile): Required<NoteCalls> {
  const { db } = file

  return {
    addNote(scope, input, id) {
      const kind = oneOf('the kind', input.kind, ['meeting', 'voice'])
      // The default stands before the spread, so a visibility in the input replaces it. `noteRow`
      // drops undefined fields, so one left out doesn't.
      return record(file.add('note', scope, { visibility: 'private', ...noteRow(input), kind }, id))
    },

    updateNote: (id, change) => record(file.update('note', id, noteRow(change))),

    getNote: (id) => record(file.get('note', id)),

    listNotes: (scope, page) => list(wanted(scope, null, null, ''), page),

    listNotesFiltered: (scope, kind, folderId, query, page) =>
      list(wanted(scope, kind, folderId, query ?? ''), page),

    listNoteHeads: (scope, kind, folderId, query, page) =>
      list<CoreNoteHead>(wanted(scope, kind, folderId, query ?? ''), page, HEAD),

    countNotes(scope, kind, folderId) {
      const { condition, values } = wanted(scope, kind, folderId, '')
      const row = db.get<{ notes: number }>(
        `SELECT count(*) AS notes FROM note WHERE deleted_at IS NULL AND ${condition}`,
        ...values,
      )
      return row?.notes ?? 0
    },

    deleteNote: (id) => file.remove('note', id),

    moveNote(id, workspaceId) {
      // Sharing doesn't travel along: in the new workspace the note shows to its owner alone.
      file.update('note', id, { workspace_id: workspaceId, visibility: 'private' })
    },

    // An id without a stored row is left out too, as it has no numeric `deleted_at`.
    deletedNotes: (ids) => ids.filter((id) => typeof file.stored('note', id)?.deleted_at === 'number'),

    addFolder: (scope, name, visibility) =>
      record(
        file.add('folder', scope, {
          name: ofLength('a name', name, 200),
          visibility: oneOf('the visibility', visibility, Visibility.options),
        }),
      ),

    listFolders(scope, page) {
      const condition = "workspace_id = ? AND (owner_id = ? OR visibility = 'shared')"
      const values = [scope.workspaceId, scope.ownerId]
      return newestFirst(db, { table: 'folder', condition, values, order: 'created_at' }, page)
    },

    renameFolder: (id, name) => record(file.update('folder', id, { name: ofLength('a name', name, 200) })),

    deleteFolder: (id) => file.remove('folder', id),
  }

  function list<T = CoreNoteRow>(
    notes: ReturnType<typeof wanted>,
    page: CorePageRequest,
    columns?: string,
  ): CorePage<T> {
    return newestFirst(db, { table: 'note', ...notes, order: BEGUN, columns }, page)
  }
}

/** No kind, folder or query means any; the folder "" means none. */
function wanted(scope: Scope, kind: string | null, folderId: string | null, query: string) {
  const conditions = [VISIBLE]
  const values: Value[] = [scope.workspaceId, scope.ownerId, scope.ownerId]
  if (kind) {
    conditions.push('kind = ?')
    values.push(kind)
  }
  if (folderId !== null) {
    // A note without a folder holds null, which `=` would never match; as '' it can be asked for.
    conditions.push("coalesce(folder_id, '') = ?")
    values.push(folderId)
  }
  // Each term adds a condition, so a note must contain them all.
  for (const term of search.terms(query)) {
    conditions.push('instr(search_text, ?) > 0')
    values.push(term)
  }
  return { condition: conditions.join(' AND '), values }
}

const COLUMNS: Record<keyof NoteChange, string> = {
  title: 'title',
  bodyText: 'body_text',
  transcript: 'transcript',
  folderId: 'folder_id',
  startedAt: 'started_at',
  endedAt: 'ended_at',
  visibility: 'visibility',
}

/**
 * Turns a change into columns. A field left out is dropped and so keeps its stored value: `{
 * title: 'Shorter' }` touches the title alone.
 */
function noteRow(change: NoteChange): Row {
  const row: Row = Object.fromEntries(
    Object.entries(COLUMNS)
      .map(([name, column]) => [column, change[name as keyof NoteChange]] as const)
      .filter(([, value]) => value !== undefined),
  )
  if (row.folder_id === '') row.folder_id = null
  if (row.visibility !== undefined) oneOf('the visibility', String(row.visibility), NoteVisibility.options)
  return row
}
