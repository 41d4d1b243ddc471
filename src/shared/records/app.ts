export type Theme = 'dark' | 'light'

/** What About and the developer controls show of the running application. */
export interface AppStatus {
  helper: string
  store: string
  service: string
  hotkey: string
  version: string
}

/** A rectangle in a page's own pixels. */
export interface HitRect {
  x: number
  y: number
  width: number
  height: number
}

export interface AnalyticsBoot {
  enabled: boolean
  launchId: string
  appVersion: string
}

export interface PageErrorReport {
  area: string
  code: string
  name?: string
  message?: string
  stack?: string
}

export interface ReleaseNotes {
  version: string
  notes: string[]
}

export type UpdateState =
  | { state: 'idle' | 'checking' }
  | { state: 'available'; version: string; critical?: true; manual?: true }
  | { state: 'downloading'; version: string; percent: number }
  | { state: 'downloaded'; version: string; critical?: true; notes?: string[] }
  | { state: 'installing'; version: string }
  | { state: 'upToDate'; version?: string; checkedAt?: number }
  | { state: 'error'; message: string }

/** What the person is doing, so that an update picks a quiet moment. */
export interface ActivityReport {
  page?: string
  sub?: string | null
  input?: boolean
  listenPlaying?: boolean
  noteUnsaved?: boolean
}
