import type { HistoryItem } from '../../../shared/records/history'
import type { PlaceRules } from '../app'

export type HistoryDialog = { kind: 'word' | 'report' | 'raw' | 'repolish'; item: HistoryItem }

export interface HistoryPlace {
  /** The open one. */
  dictation: string | null
  /** The row whose menu is open. */
  rowMenu: string | null
  /** Whether the open dictation comes with its menu open. */
  moreMenu: boolean
  dialog: HistoryDialog | null
  /** The search as typed. */
  query: string
}

const NOTHING_OPEN = { dictation: null, rowMenu: null, moreMenu: false, dialog: null }

/** A link names a dictation. */
export const historyPlace: PlaceRules<HistoryPlace> = {
  start: { ...NOTHING_OPEN, query: '' },
  enter: ({ query }, dictation) => ({ ...NOTHING_OPEN, query, dictation }),
  leave: () => historyPlace.start,
  changeWorkspace: (own) => ({ ...own, ...NOTHING_OPEN }),
  openForTest: (own, what, id) =>
    what === 'row-menu' ? { ...own, dictation: null, rowMenu: id } : { ...own, moreMenu: what === 'more' },
  stays: true,
}
