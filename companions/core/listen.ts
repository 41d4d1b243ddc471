/*
 * Keeps the texts a person listens to, with the place they have reached in each. The group an item
 * is listed in is not stored: it follows from its position and its finishing time, so the calls
 * that set these also move it between groups. All listings go through one query builder, which
 * joins scope, group and search terms.
 */
import type {
  CorePage,
  CorePageRequest,
  ListenCalls,
  ListenGroup,
  ListenItemRow,
  ListenListRow,
  Scope,
} from '@ravvel/contract/core-module'
import { LISTEN_MAX_CHARS } from '@ravvel/contract/listen'
import { search } from '@ravvel/contract/search'
import { countWords } from '@ravvel/contract/words'
import type { DataFile } from '@ravvel/database/file'
import { ofLength, refuse } from '@ravvel/database/refusal'
import { newestFirst, record } from './paging'

/**
 * The three named groups do not overlap: a finishing time decides first, whatever the position,
 * and only unfinished items are told apart by it.
 */
const GROUPS: Record<ListenGroup | 'all', { condition: string; order: string }> = {
  in_progress: { condition: 'finished_at IS NULL AND position_chars > 0', order: 'updated_at' },
  up_next: { condition: 'finished_at IS NULL AND position_chars = 0', order: 'created_at' },
  finished: { condition: 'finished_at IS NOT NULL', order: 'created_at' },
  all: { condition: 'true', order: 'created_at' },
}

/** What a list shows; the text and all that stands behind it stay on the disk. */
const WITHOUT_TEXT = {
  columns: `listen_item.id, title, original_title, source_url, favicon_url, email, position_chars, finished_at,
    created_at, updated_at, "wordCount", "bodyLength"`,
  figures: `coalesce(book_words, word_count) AS "wordCount", coalesce(book_chars, body_length) AS "bodyLength"`,
}

export function listenCalls(file: DataFile): Required<ListenCalls> {
  return {
    addListenItem: (scope, title, bodyText, sourceUrl) =>
      record(
        file.add('listen_item', scope, {
          title,
          body_text: ofLength('a text', bodyText, LISTEN_MAX_CHARS),
          source_url: sourceUrl,
          word_count: countWords(bodyText),
          position_chars: 0,
        }),
      ),

    listListenItems: (scope, group, page) => list<ListenItemRow>(scope, '', group, page),

    searchListenItems: (scope, query, group, page) => list<ListenItemRow>(scope, query, group, page),

    listListenRows: (scope, query, group, page) =>
      list<ListenListRow>(scope, query, group, page, WITHOUT_TEXT),

    getListenItem: (id) => record(file.get('listen_item', id)),

    setListenPosition(id, chars, finished) {
      const row = file.get('listen_item', id)
      // 12.7 becomes 12, while -3 and NaN become 0. Finishing an item again keeps the first
      // finishing time; playing on without finishing clears it.
      const place = {
        position_chars: Math.max(0, Math.floor(chars) || 0),
        finished_at: finished ? (row.finished_at ?? file.now()) : null,
      }
      file.update('listen_item', id, place, { quiet: true })
    },

    setListenBookLength(id, words, chars) {
      // Written back unchanged, because `in_progress` is ordered by this time and learning the
      // length of a book is not listening to it.
      const { updated_at } = file.get('listen_item', id)
      file.update('listen_item', id, { book_words: words, book_chars: chars, updated_at }, { quiet: true })
    },

    // Puts the item back among `up_next`, also when it was finished.
    restartListenItem(id) {
      file.update('listen_item', id, { position_chars: 0, finished_at: null })
    },

    renameListenItem(id, title) {
      const row = file.get('listen_item', id)
      // Renaming "A" to "B" and then to "C" keeps "A" as the original throughout. A blank title,
      // or "A" itself, brings "A" back and clears `original_title`.
      const first = row.original_title ?? row.title
      const next = title.trim() || first
      return record(
        file.update('listen_item', id, { title: next, original_title: next === first ? null : first }),
      )
    },

    deleteListenItem: (id) => file.remove('listen_item', id),
  }

  function list<T>(
    scope: Scope,
    query: string,
    group: ListenGroup | null,
    page: CorePageRequest,
    read: Partial<typeof WITHOUT_TEXT> = {},
  ): CorePage<T> {
    // No group means all items; a name that is not in the table is refused.
    const { condition, order } = GROUPS[group ?? 'all'] ?? refuse('invalid', `no group "${group}"`)
    const terms = search.terms(query)
    const conditions = [
      'workspace_id = ?',
      'owner_id = ?',
      condition,
      ...terms.map(() => 'instr(search_text, ?) > 0'),
    ]
    // Each term brings its own placeholder, after the two of the scope. A condition in `GROUPS`
    // must not contain one, or every term would be bound a place too early.
    const values = [scope.workspaceId, scope.ownerId, ...terms]
    const wanted = {
      table: 'listen_item',
      condition: conditions.join(' AND '),
      values,
      order,
      ...read,
    } as const
    return newestFirst(file.db, wanted, page)
  }
}
