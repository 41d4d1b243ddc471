export type BarPhase = 'ready' | 'preparing' | 'listening' | 'polishing' | 'inserting' | 'reading'

export type BarToastKind =
  | 'idle'
  | 'inserted'
  | 'cancelled'
  | 'failed'
  | 'noMic'
  | 'secure'
  | 'nothingHeard'
  | 'noSelection'
  | 'learned'

export interface BarToastAction {
  label: string
  /** The bar action that the button sends back. */
  does: string
}

export interface BarToast {
  kind: BarToastKind
  text: string
  action?: BarToastAction
}

/** What the floating bar draws. */
export interface BarView {
  phase: BarPhase
  mode?: 'edit' | 'translate'
  secs: number
  /** Up to nine microphone levels from 0 to 1, newest last. */
  levels: number[]
  quiet: boolean
  hotkey: string
  toast: BarToast | null
  /** Key caps of the Listen shortcut, put in by the shell. */
  listenKeys?: string[]
  /** The capsule of the read-aloud reader, while the phase is `reading`. */
  read?: ReadingView | null
  /** Set by test runs alone, to take pictures of the bar in a state that needs a pointer. */
  preview?: { backdrop?: string; tip?: string; open?: boolean }
}

export type ReadingStatus = 'loading' | 'buffering' | 'playing' | 'paused'

/** The read-aloud capsule on the bar. */
export interface ReadingView {
  playing: boolean
  status?: ReadingStatus
  /** The time left, as a clock shows it. */
  left?: string
  /** From 0 to 1. */
  progress?: number
  rate: number
  note?: string
}

export interface ReadingChunk {
  id: string
  chars: number
  /** 0 while nobody knows how long it will take. */
  seconds: number
}

export interface ReadingRun {
  id: string
  chunks: ReadingChunk[]
  voice: string
  rate: number
}

/** A command for the bar's read-aloud player. */
export type BarReadCommand =
  | ({ op: 'start' } & ReadingRun)
  | { op: 'pause' | 'resume' | 'stop' }
  | { op: 'rate'; rate: number }
  | { op: 'seek'; index: number; at: number }

/** What the bar's read-aloud player tells the main process; times are in seconds. */
export interface BarReadReport {
  id: string
  index: number
  at: number
  rate?: number
  duration: number | null
  playing: boolean
  status: ReadingStatus
  done: boolean
  error?: string
}
