import { Turns } from '../turns'

/** Who comes first: whoever began to listen last, and in one text what is heard first. */
export interface Turn {
  /** 0 is for downloads, for which nobody waits. */
  run: number
  place: number
}

/** For a process that says one thing at a time. */
export const speakingTurns = (): Turns<Turn> => new Turns((a, b) => b.run - a.run || a.place - b.place)
