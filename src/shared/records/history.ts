import type { DictationDetails } from '@ravvel/contract/core-module'
import type { StyleKind } from './library'

/** One dictation as the rest of the system sees it. */
export interface HistoryItem extends DictationDetails {
  id: string
  /** The polished text that was inserted. */
  formatted: string
  /** The text as recognised from speech. */
  raw: string
  styleKind?: StyleKind
  durationMs: number
  createdAt: number
  /** The device that recorded it. */
  deviceId?: string
}

export interface HistoryPageRequest {
  cursor?: string
  limit?: number
  query?: string
}

export interface HistoryPage {
  items: HistoryItem[]
  nextCursor: string | null
}

export interface HistorySources {
  thisDeviceId: string
  thisKind: string
  /** Which kind of device each known device id is. */
  kinds: Record<string, string>
}
