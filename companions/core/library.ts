/*
 * Keeps the words, snippets and styles of a person. Words and snippets take one path: the row is
 * built from checked input, an entry that is already in the list is refused, and only then does
 * the file write. Styles go their own way, since setting a kind again updates the style that is
 * there. Reading words and snippets includes what others share in the workspace, while styles are
 * read by owner alone.
 */
import type { CorePage, CorePageRequest, LibraryCalls, Scope } from '@ravvel/contract/core-module'
import { StyleCategory, Tone } from '@ravvel/contract/styles'
import { Visibility } from '@ravvel/contract/sync'
import { folded } from '@ravvel/database/derived'
import type { DataFile } from '@ravvel/database/file'
import { ofLength, oneOf, refuse } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { newestFirst, record } from './paging'

type Entry = 'word' | 'snippet'

/** A person sees their own entries of a workspace, and those that others share there. */
const VISIBLE = "workspace_id = ? AND (owner_id = ? OR visibility = 'shared')"

export function libraryCalls(file: DataFile): Required<LibraryCalls> {
  const { db } = file

  return {
    listWords: (scope, page) => list('word', scope, page),

    countWords: (scope) =>
      db.get<{ words: number }>(
        `SELECT count(*) AS words FROM word WHERE deleted_at IS NULL AND ${VISIBLE}`,
        scope.workspaceId,
        scope.ownerId,
      )!.words,

    addWord: (scope, text, visibility) => add('word', scope, wordRow(text, visibility)),

    updateWord: (id, text, visibility) => change('word', id, wordRow(text, visibility)),

    deleteWord: (id) => file.remove('word', id),

    listSnippets: (scope, page) => list('snippet', scope, page),

    // Reads all visible snippets at once, without the paging of `listSnippets`.
    snippetsForDictation: (scope) =>
      db
        .all(
          `SELECT * FROM snippet WHERE deleted_at IS NULL AND ${VISIBLE} ORDER BY folded`,
          scope.workspaceId,
          scope.ownerId,
        )
        .map((row) => record(row)),

    addSnippet: (scope, phrase, expansion, visibility) =>
      add('snippet', scope, snippetRow(phrase, expansion, visibility)),

    updateSnippet: (id, phrase, expansion, visibility) =>
      change('snippet', id, snippetRow(phrase, expansion, visibility)),

    deleteSnippet: (id) => file.remove('snippet', id),

    listStyles: (scope) =>
      db
        .all(
          'SELECT * FROM style WHERE deleted_at IS NULL AND workspace_id = ? AND owner_id = ? ORDER BY kind',
          scope.workspaceId,
          scope.ownerId,
        )
        .map((row) => record(row)),

    setStyle(scope, kind, tone, options) {
      const values = {
        kind: oneOf('the kind', kind, StyleCategory.options),
        tone: oneOf('the tone', tone, Tone.options),
        options,
      }
      // Setting the same kind twice leaves one row: the second call finds the id of the first and
      // updates it. A deleted style is not found, so setting its kind again adds a new row.
      const present = db.get<{ id: string }>(
        'SELECT id FROM style WHERE deleted_at IS NULL AND workspace_id = ? AND owner_id = ? AND kind = ?',
        scope.workspaceId,
        scope.ownerId,
        kind,
      )
      return record(present ? file.update('style', present.id, values) : file.add('style', scope, values))
    },

    deleteStyle: (id) => file.remove('style', id),
  }

  function list<T>(table: Entry, scope: Scope, page: CorePageRequest): CorePage<T> {
    // In the order of the placeholders in `VISIBLE`, workspace before owner. Swapped, the query
    // would still run but compare the wrong ids.
    const values = [scope.workspaceId, scope.ownerId]
    return newestFirst(db, { table, condition: VISIBLE, values, order: 'created_at' }, page)
  }

  function add<T>(entry: Entry, scope: Scope, values: Row): T {
    refuseSecond(entry, scope, values)
    return record(file.add(entry, scope, values))
  }

  function change<T>(entry: Entry, id: string, values: Row): T {
    // The caller gives only an id, so the owner and workspace for the check come from the stored
    // row.
    const row = file.get(entry, id)
    refuseSecond(entry, { workspaceId: String(row.workspace_id), ownerId: String(row.owner_id) }, values, id)
    return record(file.update(entry, id, values))
  }

  /** The same entry may stand once among a person's own, and once among those shared in a workspace. */
  function refuseSecond(entry: Entry, scope: Scope, values: Row, id = ''): void {
    // An own entry clashes whatever its visibility, one of somebody else only if both are shared.
    // A private word may therefore repeat a shared one of a colleague, but sharing it is then a
    // conflict. `id` keeps a changed entry from clashing with itself, as when only its visibility
    // changes.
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

/**
 * Trimmed before it is measured, so spaces around a word do not count towards the 100.
 */
function wordRow(text: string, visibility: string): Row {
  return {
    text: ofLength('a word', String(text).trim(), 100),
    visibility: oneOf('the visibility', visibility, Visibility.options),
  }
}

/**
 * The phrase is trimmed like a word; the expansion is handed on with the spaces and line breaks at
 * its ends.
 */
function snippetRow(phrase: string, expansion: string, visibility: string): Row {
  return {
    phrase: ofLength('a phrase', String(phrase).trim(), 100),
    expansion: ofLength('an expansion', expansion, 10_000),
    visibility: oneOf('the visibility', visibility, Visibility.options),
  }
}
