import { search } from '@ravvel/contract/search'
import { NoteVisibility, Visibility } from '@ravvel/contract/sync'
import type { DataFile, Scope } from '@ravvel/database/file'
import { ofLength, oneOf } from '@ravvel/database/refusal'
import type { Row, Value } from '@ravvel/database/sqlite'
import { newestFirst, type Page, type PageRequest, record } from './paging'

export interface NoteInput {
  kind: 'meeting' | 'voice'
  title: string
  bodyText: string
  transcript: string
  folderId?: string | null
  startedAt?: number | null
  endedAt?: number | null
}

export interface NoteChange extends Partial<Omit<NoteInput, 'kind'>> {
  visibility?: string
}

const VISIBLE = `workspace_id = ? AND (owner_id = ? OR visibility = 'shared'
  OR (visibility = 'people' AND instr(shared_with, ?) > 0))`

export function noteCalls(file: DataFile) {
  const { db } = file

  return {
    addNote(scope: Scope, input: NoteInput, id?: string): Row {
      const kind = oneOf('the kind', input.kind, ['meeting', 'voice'])
      return record(file.add('note', scope, { visibility: 'private', ...noteRow(input), kind }, id))
    },

    updateNote: (id: string, change: NoteChange): Row => record(file.update('note', id, noteRow(change))),

    getNote: (id: string): Row => record(file.get('note', id)),

    listNotes: (scope: Scope, page: PageRequest): Page<Row> => list(scope, null, null, '', page),

    listNotesFiltered: (
      scope: Scope,
      kind: string | null,
      folderId: string | null,
      query: string | null,
      page: PageRequest,
    ): Page<Row> => list(scope, kind, folderId, query ?? '', page),

    countNotes(scope: Scope, kind: string | null, folderId: string | null): number {
      const { condition, values } = wanted(scope, kind, folderId, '')
      const row = db.get<{ notes: number }>(
        `SELECT count(*) AS notes FROM note WHERE deleted_at IS NULL AND ${condition}`,
        ...values,
      )
      return row?.notes ?? 0
    },

    deleteNote: (id: string): void => file.remove('note', id),

    addFolder(scope: Scope, name: string, visibility: string): Row {
      return record(
        file.add('folder', scope, {
          name: ofLength('a name', name, 200),
          visibility: oneOf('the visibility', visibility, Visibility.options),
        }),
      )
    },

    listFolders(scope: Scope, page: PageRequest): Page<Row> {
      const condition = "workspace_id = ? AND (owner_id = ? OR visibility = 'shared')"
      return newestFirst(db, 'folder', condition, [scope.workspaceId, scope.ownerId], 'created_at', page)
    },

    renameFolder: (id: string, name: string): Row =>
      record(file.update('folder', id, { name: ofLength('a name', name, 200) })),

    deleteFolder: (id: string): void => file.remove('folder', id),
  }

  function list(
    scope: Scope,
    kind: string | null,
    folderId: string | null,
    query: string,
    page: PageRequest,
  ): Page<Row> {
    const { condition, values } = wanted(scope, kind, folderId, query)
    return newestFirst(db, 'note', condition, values, 'created_at', page)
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
    conditions.push("coalesce(folder_id, '') = ?")
    values.push(folderId)
  }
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

function noteRow(change: NoteChange): Row {
  const row = Object.fromEntries(
    Object.entries(COLUMNS)
      .map(([name, column]) => [column, change[name as keyof NoteChange]] as const)
      .filter(([, value]) => value !== undefined),
  )
  if (row.folder_id === '') row.folder_id = null
  if (row.visibility !== undefined) oneOf('the visibility', String(row.visibility), NoteVisibility.options)
  return row
}
