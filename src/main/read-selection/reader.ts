import type { BarReadReport, BarToast, ReadingChunk, ReadingView } from '../../shared/records/bar'
import type { Reader } from '../dictation/reading-pause'

/** What the bar shows of the reader that reads selected text aloud. */
export interface BarReading {
  view: ReadingView | null
  toast: BarToast | null
}

/** A text that is cut into chunks already. */
export interface PreparedReading {
  title: string
  voice: string
  chunks: ReadingChunk[]
}

/** Reads selected text aloud, as the shell uses it. */
export interface BarReader extends Reader, BarReading {
  /** What is being read; null while nothing is, or nobody knows what is selected. */
  readonly title: string | null
  /** Begins, pauses or goes on. */
  toggle(): void
  /** Begins with what is selected. `readAlong: false` leaves its words unmarked. */
  start(options?: { readAlong: boolean }): unknown
  /** Plays what `load` answers, under this title until then. */
  play(title: string, load: () => Promise<PreparedReading>): unknown
  skip(seconds: number): void
  setRate(rate: number): void
  /** How the bar's page gets on with playing. */
  report(report: BarReadReport): void
}
