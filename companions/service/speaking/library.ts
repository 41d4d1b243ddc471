import type { SpokenWord } from './speaker'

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
