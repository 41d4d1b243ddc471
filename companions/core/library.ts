import { StyleCategory, Tone } from '@ravvel/contract/styles'
import { Visibility } from '@ravvel/contract/sync'
import { folded } from '@ravvel/database/derived'
import type { DataFile, Scope } from '@ravvel/database/file'
import { ofLength, oneOf, refuse } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { newestFirst, type Page, type PageRequest, record } from './paging'

type Entry = 'word' | 'snippet'

/** A person sees their own entries of a workspace, and those that others share there. */
const VISIBLE = "workspace_id = ? AND (owner_id = ? OR visibility = 'shared')"

export function libraryCalls(file: DataFile) {
  const { db } = file

  return {
    listWords: (scope: Scope, page: PageRequest): Page<Row> => list('word', scope, page),

    addWord(scope: Scope, text: string, visibility: string): Row {
      return add('word', scope, wordRow(text, visibility))
    },

    updateWord(id: string, text: string, visibility: string): Row {
      return change('word', id, wordRow(text, visibility))
    },

    deleteWord: (id: string): void => file.remove('word', id),

    listSnippets: (scope: Scope, page: PageRequest): Page<Row> => list('snippet', scope, page),

    snippetsForDictation(scope: Scope): Row[] {
      return db
        .all(
          `SELECT * FROM snippet WHERE deleted_at IS NULL AND ${VISIBLE} ORDER BY folded`,
          scope.workspaceId,
          scope.ownerId,
        )
        .map(record)
    },

    addSnippet(scope: Scope, phrase: string, expansion: string, visibility: string): Row {
      return add('snippet', scope, snippetRow(phrase, expansion, visibility))
    },

    updateSnippet(id: string, phrase: string, expansion: string, visibility: string): Row {
      return change('snippet', id, snippetRow(phrase, expansion, visibility))
    },

    deleteSnippet: (id: string): void => file.remove('snippet', id),

    listStyles(scope: Scope): Row[] {
      return db
        .all(
          'SELECT * FROM style WHERE deleted_at IS NULL AND workspace_id = ? AND owner_id = ? ORDER BY kind',
          scope.workspaceId,
          scope.ownerId,
        )
        .map(record)
    },

    setStyle(scope: Scope, kind: string, tone: string, options: string): Row {
      const values = {
        kind: oneOf('the kind', kind, StyleCategory.options),
        tone: oneOf('the tone', tone, Tone.options),
        options,
      }
      const present = db.get<{ id: string }>(
        'SELECT id FROM style WHERE deleted_at IS NULL AND workspace_id = ? AND owner_id = ? AND kind = ?',
        scope.workspaceId,
        scope.ownerId,
        kind,
      )
      return record(present ? file.update('style', present.id, values) : file.add('style', scope, values))
    },

    deleteStyle: (id: string): void => file.remove('style', id),
  }

  function list(entry: Entry, scope: Scope, page: PageRequest): Page<Row> {
    return newestFirst(db, entry, VISIBLE, [scope.workspaceId, scope.ownerId], 'created_at', page)
  }

  function add(entry: Entry, scope: Scope, values: Row): Row {
    refuseSecond(entry, scope, values)
    return record(file.add(entry, scope, values))
  }

  function change(entry: Entry, id: string, values: Row): Row {
    const row = file.get(entry, id)
    refuseSecond(entry, { workspaceId: String(row.workspace_id), ownerId: String(row.owner_id) }, values, id)
    return record(file.update(entry, id, values))
  }

  /** The same entry may stand once among a person's own, and once among those shared in a workspace. */
  function refuseSecond(entry: Entry, scope: Scope, values: Row, id = ''): void {
    const second = db.get(
      `SELECT id FROM ${entry} WHERE deleted_at IS NULL AND folded = ? AND workspace_id = ? AND id <> ?
       AND (owner_id = ? OR (visibility = 'shared' AND ? = 'shared'))`,
      folded(values.text ?? values.phrase),
      scope.workspaceId,
      id,
      scope.ownerId,
      String(values.visibility),
    )
    if (second) refuse('conflict', `this ${entry} is in the list`)
  }
}

function wordRow(text: string, visibility: string): Row {
  return {
    text: ofLength('a word', String(text).trim(), 100),
    visibility: oneOf('the visibility', visibility, Visibility.options),
  }
}

function snippetRow(phrase: string, expansion: string, visibility: string): Row {
  return {
    phrase: ofLength('a phrase', String(phrase).trim(), 100),
    expansion: ofLength('an expansion', expansion, 10_000),
    visibility: oneOf('the visibility', visibility, Visibility.options),
  }
}
