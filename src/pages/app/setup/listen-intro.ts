import type { SetupListen } from '../../../shared/records/setup'

export interface ListenIntro {
  phase: 'waiting' | 'starting' | 'reading' | 'done' | 'noSelection' | 'failed'
  /** From 0 to 1. */
  progress: number
  /** What is being read. */
  text: string
  /** The sample plays, and not the person's own selection. */
  isSample: boolean
  /** The person has had a selection read at least once. */
  isUsed: boolean
}

export const LISTEN_START: ListenIntro = {
  phase: 'waiting',
  progress: 0,
  text: '',
  isSample: false,
  isUsed: false,
}

/** Takes what the main process tells of the reading; the sample knows better how it gets on itself. */
export function followReading(
  intro: ListenIntro,
  { status, progress, text, problem }: SetupListen,
): ListenIntro {
  if (intro.isSample) return intro
  if (problem) return { ...intro, phase: problem, progress: 0 }
  if (status === 'playing') return { ...intro, phase: 'reading', progress, text, isUsed: true }
  if (status === 'loading' || status === 'buffering')
    return { ...intro, phase: 'starting', text: text || intro.text }
  if (status === 'paused') return { ...intro, progress }
  return intro.phase === 'reading' || intro.phase === 'starting' ? ended(intro) : intro
}

/** After a reading, the step is done only if the person began one by hand. */
export const ended = (intro: ListenIntro): ListenIntro => ({
  ...intro,
  isSample: false,
  phase: intro.isUsed ? 'done' : 'waiting',
  progress: intro.isUsed ? 1 : 0,
})

/** Where the word lies in the whole text that is heard now; null when nothing is left to read. */
export function spokenWord(
  whole: string,
  read: string,
  progress: number,
): [start: number, end: number] | null {
  const begin = Math.max(0, whole.indexOf(read))
  const position = begin + Math.floor(Math.min(1, Math.max(0, progress)) * read.length)
  for (const { index, 0: word } of whole.matchAll(/\S+/g)) {
    if (index + word.length > position) return [index, index + word.length]
  }
  return null
}
