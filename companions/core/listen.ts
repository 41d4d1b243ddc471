import { LISTEN_MAX_CHARS } from '@ravvel/contract/listen'
import { search } from '@ravvel/contract/search'
import type { DataFile, Scope } from '@ravvel/database/file'
import { ofLength, refuse } from '@ravvel/database/refusal'
import type { Row, Value } from '@ravvel/database/sqlite'
import { countWords } from '@ravvel/database/words'
import { newestFirst, type Page, type PageRequest, record } from './paging'

const GROUPS = {
  in_progress: { condition: 'finished_at IS NULL AND position_chars > 0', order: 'updated_at' },
  up_next: { condition: 'finished_at IS NULL AND position_chars = 0', order: 'created_at' },
  finished: { condition: 'finished_at IS NOT NULL', order: 'finished_at' },
  all: { condition: 'true', order: 'created_at' },
} as const

export type ListenGroup = Exclude<keyof typeof GROUPS, 'all'>

export function listenCalls(file: DataFile) {
  return {
    addListenItem(scope: Scope, title: string, bodyText: string, sourceUrl: string | null): Row {
      return record(
        file.add('listen_item', scope, {
          title,
          body_text: ofLength('a text', bodyText, LISTEN_MAX_CHARS),
          source_url: sourceUrl,
          word_count: countWords(bodyText),
          position_chars: 0,
        }),
      )
    },

    listListenItems: (scope: Scope, group: ListenGroup | null, page: PageRequest): Page<Row> =>
      list(scope, group, page, []),

    searchListenItems: (
      scope: Scope,
      query: string,
      group: ListenGroup | null,
      page: PageRequest,
    ): Page<Row> => list(scope, group, page, search.terms(query)),

    getListenItem: (id: string): Row => record(file.get('listen_item', id)),

    setListenPosition(id: string, chars: number, finished: boolean): void {
      const row = file.get('listen_item', id)
      file.update('listen_item', id, {
        position_chars: Math.max(0, Math.floor(chars) || 0),
        finished_at: finished ? (row.finished_at ?? file.now()) : null,
      })
    },

    restartListenItem(id: string): void {
      file.update('listen_item', id, { position_chars: 0, finished_at: null })
    },

    /** An empty title brings back the one that the item came with. */
    renameListenItem(id: string, title: string): Row {
      const row = file.get('listen_item', id)
      const first = row.original_title ?? row.title
      const next = title.trim() || first
      return record(
        file.update('listen_item', id, { title: next, original_title: next === first ? null : first }),
      )
    },

    deleteListenItem: (id: string): void => file.remove('listen_item', id),
  }

  function list(scope: Scope, group: ListenGroup | null, page: PageRequest, terms: string[]): Page<Row> {
    const { condition, order } = GROUPS[group ?? 'all'] ?? refuse('invalid', `no group "${group}"`)
    const conditions = [
      'workspace_id = ?',
      'owner_id = ?',
      condition,
      ...terms.map(() => 'instr(search_text, ?) > 0'),
    ]
    const values: Value[] = [scope.workspaceId, scope.ownerId, ...terms]
    return newestFirst(file.db, 'listen_item', conditions.join(' AND '), values, order, page)
  }
}
