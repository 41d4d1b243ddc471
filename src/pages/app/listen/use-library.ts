import { useEffect, useEffectEvent, useState } from 'react'
import { localeTag, t } from '../../../shared/i18n'
import type { ListenRow } from '../../../shared/records/listen'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import { usePagedList } from '../../kit/paged-list'
import { useApplied, useLastLoaded } from '../../kit/searched'

/** The main process ends a page with its group, but people see the groups, and what a search found, at once. */
const FEWEST_ROWS = 200

/** The person's items as they are listed. `scope` says whose they are. */
export function useListenLibrary(
  scope: string | null,
  typed: string,
  onError: (message: string | null) => void,
) {
  const query = useApplied(typed)
  const [access, setAccess] = useState({ signedIn: false, available: true })
  const list = usePagedList<ListenRow>(
    {
      async fetch(cursor) {
        const items: ListenRow[] = []
        let next = cursor
        do {
          const page = await ravvel.listen.page({ query, ...(next && { cursor: next }) })
          setAccess({ signedIn: page.signedIn, available: page.available })
          items.push(...page.rows)
          next = page.nextCursor
        } while (next && items.length < FEWEST_ROWS)
        return { items, nextCursor: next }
      },
      keyOf: ({ id }) => id,
    },
    `${scope}:${localeTag()}:${query}`,
  )
  const refresh = useEffectEvent(() => list.refresh())
  useEffect(() => ravvel.listen.onChanged(() => refresh()), [])

  async function guarded(change: Promise<Result>, failure: string): Promise<void> {
    onError(null)
    const answer = await change.catch(() => ({ ok: false, message: failure }) as const)
    if (answer.ok) return
    onError(answer.message || failure)
    list.refresh()
  }

  return {
    ...useLastLoaded({ scope, query, items: list.items, hasMore: list.hasMore, loading: list.loading }),
    ...access,
    more: list.more,
    update: list.update,
    restart: (id: string) => guarded(ravvel.listen.restart(id), t('listen.action.restartFailed')),
    /** The row goes at once; should that fail, it comes back. */
    remove(id: string) {
      list.remove(id)
      guarded(ravvel.listen.remove(id), t('listen.action.removeFailed'))
    },
  }
}

export type ListenLibrary = ReturnType<typeof useListenLibrary>
