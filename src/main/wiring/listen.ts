import type { BarReader } from '../windows/bar-actions'

/** Reading aloud as the shell uses it. */
export interface Listen {
  /** Reads selected text aloud; null while there is none that could. */
  reader: BarReader | null
}

export const noListen: Listen = { reader: null }
