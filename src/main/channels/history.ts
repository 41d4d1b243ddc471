/*
 * Answers requests about the history: listing, paging, counting matches, and acting on one item by
 * its id. Page arguments are converted or replaced by defaults before the store sees them. Paging
 * and counting share `queryOf`, so both cut an overlong query at the same place. The counter in
 * the closure is the only state kept here between calls, and lets a newer count stop an older one.
 */
import { readFile } from 'node:fs/promises'
import { setImmediate as otherWork } from 'node:timers/promises'
import { t } from '../../shared/i18n'
import type { HistoryItem, HistoryPageRequest } from '../../shared/records/history'
import { messageOf } from '../message-of'
import type { StoreHub } from '../store/hub'
import type { Answers } from './answer'

export interface HistoryChannelDeps {
  store: Pick<StoreHub, 'list' | 'page' | 'get' | 'delete' | 'sources'>
  /** Tells the windows and sync. */
  historyChanged(): void
  copy(text: string): Promise<void>
  /** Has the service polish a dictation's raw text once more. */
  repolish(item: HistoryItem): Promise<string>
  log(line: string): void
}

const NO_SOURCES = { thisDeviceId: '', thisKind: 'mac', kinds: {} }
const MAX_QUERY = 500
const COUNTED_AT_ONCE = 200

const queryOf = (value: unknown): string => (typeof value === 'string' ? value.slice(0, MAX_QUERY) : '')

export function historyAnswers({ store, historyChanged, copy, repolish, log }: HistoryChannelDeps) {
  let lastCount = 0

  return {
    historyList: () => store.list(),
    historySources() {
      try {
        return store.sources() ?? NO_SOURCES
      } catch {
        return NO_SOURCES
      }
    },
    historyPage(_asker, request) {
      // Only these three fields go on to the store, and a cursor that isn't a string is left out
      // altogether.
      const { cursor, limit, query }: HistoryPageRequest = request ?? {}
      return store.page({
        ...(typeof cursor === 'string' && { cursor }),
        limit: typeof limit === 'number' ? limit : 50,
        query: queryOf(query),
      })
    },
    /** Counts page by page and lets other work run; a newer count ends this one. */
    async historySearchCount(_asker, text) {
      const query = queryOf(text).trim()
      // Raised even for an empty query, so clearing the search also stops a count that is still
      // running.
      const count = ++lastCount
      if (!query) return null
      let total = 0
      let cursor: string | undefined
      do {
        const page = await store.page({ cursor, limit: COUNTED_AT_ONCE, query })
        total += page.items.length
        cursor = page.nextCursor ?? undefined
        await otherWork()
        // Checked after both awaits, since a newer call can begin during either of them.
        if (count !== lastCount) return null
      } while (cursor)
      return total
    },
    historyGet: (_asker, id) => store.get(String(id)),
    async historyDelete(_asker, id) {
      await store.delete(String(id))
      // Reached only when the deletion didn't fail.
      historyChanged()
    },
    historyCopy: (_asker, text) => copy(String(text)),
    async historyRepolish(_asker, id) {
      const item = await store.get(String(id))
      // Covers an unknown id as well as an item whose raw text is blank.
      if (!item?.raw.trim()) return { ok: false, message: t('main.history.noTranscriptToPolish') }
      try {
        return { ok: true, formatted: await repolish(item) }
      } catch (error) {
        log(`repolish ${item.id} failed: ${messageOf(error)}`)
        return { ok: false, message: messageOf(error) }
      }
    },
    async historyAudio(_asker, id) {
      const path = (await store.get(String(id)))?.audioPath
      // An unknown id, an item without audio and an unreadable file all end as null.
      const bytes = path ? await readFile(path).catch(() => null) : null
      return bytes && `data:audio/wav;base64,${bytes.toString('base64')}`
    },
  } satisfies Answers
}
