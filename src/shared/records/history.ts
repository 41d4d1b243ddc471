import type { StyleKind } from './library'

/** One dictation as the rest of the system sees it; a field that nothing is known of is absent. */
export interface HistoryItem {
  id: string
  /** The polished text that was inserted. */
  formatted: string
  /** The text as recognised from speech. */
  raw: string
  appName?: string
  /** The bundle or executable identifier of that application. */
  appBundleId?: string
  language?: string
  styleKind?: StyleKind
  durationMs: number
  createdAt: number
  /** The recording, when it is on this computer. */
  audioPath?: string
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
