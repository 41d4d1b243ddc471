/** One dictation as History shows it. */
export interface HistoryItem {
  id: string
  formatted: string
  raw: string
  appName: string | null
  bundleId: string | null
  language: string | null
  styleKind: string | null
  durationMs: number
  createdAt: number
  audioPath: string | null
  deviceId: string | null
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
  kinds: Record<string, string>
}
