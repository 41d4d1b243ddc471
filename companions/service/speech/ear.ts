/** Words that were said in one go, and the silence after them. */
export interface Phrase {
  text: string
  pauseMs: number
  /** When its words were said; known of recordings that are understood whole. */
  startMs?: number
  endMs?: number
  /** Told by a model that writes marks and capitals itself. */
  language?: string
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

/** What an ear needs of a recogniser. */
export interface Decoder {
  begin(): void
  hear(samples: Uint8Array): boolean
  readonly text: string
  end(): Phrase[]
}

export const BYTES_PER_MS = 32
const SLICE_MS = 100

/** The recogniser reports silence only after this much of it. */
const SILENCE_MS = 500
/** A pause this long ends a phrase, and mostly a sentence; a long phrase ends at any silence. */
export const PAUSE_MS = 800
const LONG_PHRASE_MS = 8000
/** Noise can hide every pause, and the time to finish a phrase grows with its length. */
const ENDLESS_PHRASE_MS = 30_000
/** So much speech tells how a voice and its microphone sound. */
const ACQUAINTANCE_MS = 1500

/** The phrases with the silence that came after the last of them. */
export const followedBy = (pauseMs: number, phrases: Phrase[]): Phrase[] =>
  phrases.map((phrase, index) => (index === phrases.length - 1 ? { ...phrase, pauseMs } : phrase))

/**
 * Cuts what it hears into phrases at the pauses, so that little is left to do when the person stops. The first
 * words are heard twice: the second time, the recogniser has adapted itself to the microphone.
 */
export class Ear {
  private phrases: Phrase[] = []
  private beginning: Uint8Array[] = []
  private acquainted = false
  private spokenMs = 0
  private quietMs = 0

  constructor(
    private readonly decoder: Decoder,
    /** Whether it has heard this microphone before: then a short recording needs no second time, which takes 0.3 s. */
    private readonly knowsSound = false,
  ) {
    decoder.begin()
  }

  get heard(): Heard {
    return { phrases: this.phrases, changing: this.decoder.text }
  }

  hear(samples: Uint8Array): void {
    for (let at = 0; at < samples.length; at += SLICE_MS * BYTES_PER_MS) {
      this.hearSlice(samples.subarray(at, at + SLICE_MS * BYTES_PER_MS))
    }
  }

  finish(): Phrase[] {
    if (!this.acquainted && !this.knowsSound) this.startOver()
    this.endPhrase()
    return this.phrases
  }

  private hearSlice(slice: Uint8Array): void {
    const speaking = this.decoder.hear(slice)
    const ms = slice.length / BYTES_PER_MS
    if (!this.acquainted) this.beginning.push(slice)
    if (!speaking && this.spokenMs === 0) this.beginning = this.beginning.slice(-SILENCE_MS / SLICE_MS)
    if (speaking) {
      this.spokenMs += ms
      this.quietMs = 0
    } else if (this.spokenMs > 0) this.quietMs += ms
    else this.phrases = followedBy((this.phrases.at(-1)?.pauseMs ?? 0) + ms, this.phrases)

    if (!this.acquainted && this.spokenMs >= ACQUAINTANCE_MS) this.startOver()
    if (this.phraseIsOver()) {
      this.endPhrase()
      this.decoder.begin()
    }
  }

  private phraseIsOver(): boolean {
    const { spokenMs, quietMs } = this
    if (quietMs > 0) return quietMs + SILENCE_MS >= PAUSE_MS || spokenMs >= LONG_PHRASE_MS
    return spokenMs >= ENDLESS_PHRASE_MS
  }

  private endPhrase(): void {
    const pauseMs = this.quietMs > 0 ? this.quietMs + SILENCE_MS : 0
    this.phrases = [...this.phrases, ...followedBy(pauseMs, this.decoder.end())]
    this.spokenMs = 0
    this.quietMs = 0
  }

  private startOver(): void {
    const { beginning } = this
    this.acquainted = true
    this.beginning = []
    if (this.spokenMs === 0) return
    this.decoder.end()
    this.decoder.begin()
    for (const slice of beginning) this.decoder.hear(slice)
  }
}
