/** Where a word stands in its text, and when it is heard. */
export interface SpokenWord {
  start: number
  end: number
  fromMs: number
  toMs: number
}

export interface Said {
  mp3: Uint8Array
  ms: number
  words: SpokenWord[]
}

/** What every library that speaks does for us. */
export interface Library {
  say(text: string, speaker: string, encode: Encode): Heard
}

/** Makes MP3 of a library's samples. */
export type Encode = (samples: unknown, count: number, rate: number) => Uint8Array

export interface Heard {
  mp3: Uint8Array
  words: SpokenWord[]
}

export const MP3_RATE = 24_000
/** Constant, so that the size of a sound tells its length. */
export const KILOBITS = 48
/** So much silence an encoder puts before a sound, and decoders leave there. */
const DELAY_MS = 46

export const said = ({ mp3, words }: Heard): Said => ({
  mp3,
  ms: mp3.length / (KILOBITS / 8),
  words: words.map((word) => ({
    ...word,
    fromMs: word.fromMs + DELAY_MS,
    toMs: word.toMs + DELAY_MS,
  })),
})
