/** Words that were said in one go, and the silence after them. */
export interface Phrase {
  text: string
  pauseMs: number
  /** When its words were said. */
  startMs?: number
  endMs?: number
  language: string
}

/** What has been understood: phrases that are settled, and words that may still change. */
export interface Heard {
  phrases: Phrase[]
  changing: string
}

/** One recording that is understood while it arrives. */
export interface Listening {
  /** Takes 16 kHz samples, mono, 16 bits. */
  hear(samples: Uint8Array): void
  finish(): Promise<Phrase[]>
  /** Gives the recording up. */
  stop(): void
}
