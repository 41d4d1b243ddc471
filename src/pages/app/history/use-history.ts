import { useEffect, useEffectEvent } from 'react'
import type { HistoryItem } from '../../../shared/records/history'
import { ravvel } from '../../kit/bridge'
import { type Live, useLive } from '../../kit/live'
import { type Page, usePagedList } from '../../kit/paged-list'
import { useApplied, useLastLoaded } from '../../kit/searched'
import { useFading } from '../../kit/use-fading'

const PAGE_SIZE = 50
const COPIED_MS = 1600
const NO_PAGE: Page<HistoryItem> = { items: [], nextCursor: null }

/**
 * The dictations that the History screens share: the loaded list, the search, the open one and the row that was just
 * copied. `scope` names whose dictations they are; without one there are none.
 */
export function useHistory(scope: string | null, typed: string, openId: string | null) {
  const query = useApplied(typed)
  const key = `${scope ?? ''}:${query}`
  const list = usePagedList<HistoryItem>(
    {
      fetch: async (cursor) =>
        scope ? ravvel.history.page({ limit: PAGE_SIZE, query, ...(cursor && { cursor }) }) : NO_PAGE,
      keyOf: (item) => item.id,
    },
    key,
  )
  const refresh = useEffectEvent(() => {
    if (scope) list.refresh()
  })
  useEffect(() => ravvel.history.onChanged(() => refresh()), [])

  const [copiedId, markCopied] = useFading<string>(COPIED_MS)
  const { items, hasMore, loading } = list
  const total = useTotal(query, key)
  return {
    ...useLastLoaded({ scope, query, items, hasMore, loading, total, memoryKey: `history:${key}` }),
    more: list.more,
    remove: list.remove,
    refresh: list.refresh,
    open: useOpenItem(list.items, openId),
    copiedId,
    copy: (item: HistoryItem) =>
      ravvel.history.copy(item.formatted).then(
        () => markCopied(item.id),
        () => {},
      ),
    /** The row goes at once; should the deletion fail, the next refresh brings it back. */
    delete: (item: HistoryItem) => {
      list.remove(item.id)
      ravvel.history.delete(item.id).catch(() => list.refresh())
    },
  }
}

export type History = ReturnType<typeof useHistory>

/** Counted again whenever the History changes. */
function useTotal(query: string, key: string): number | undefined {
  const total: Live<number | null> = useLive(
    // A count that a newer one overtook answers null.
    async () => (query ? ((await ravvel.history.searchCount(query)) ?? total.value) : null),
    { changes: [ravvel.history.onChanged] },
    key,
  )
  return total.value ?? undefined
}

/** The open dictation may be older than everything that is loaded. */
function useOpenItem(items: HistoryItem[] | null, id: string | null): HistoryItem | null {
  const fetched: Live<HistoryItem | null> = useLive(
    async () => (id ? ravvel.history.get(id) : null),
    { changes: [ravvel.history.onChanged] },
    id ?? '',
  )
  return items?.find((it) => it.id === id) ?? fetched.value
}
