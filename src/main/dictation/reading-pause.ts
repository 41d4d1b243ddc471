import type { BarView } from '../../shared/records/bar'
import { type DictationState, isOnlyPress } from './machine'

/** Whatever reads aloud at the moment. */
export interface Reader {
  readonly active: boolean
  readonly paused: boolean
  pause(): void
  resume(): void
  stop(): void
}

/**
 * The microphone must not hear what is read aloud. A pressed dictation key only pauses the reader, since it may
 * be the first half of a shortcut; a dictation that goes on ends it. Answers what to call with every bar view.
 */
export function pauseReading(reader: Reader): (view: BarView, state: DictationState) => void {
  /** A press of ours silenced the reader. */
  let isOurPause = false
  let wasPaused = false

  return ({ phase }, state) => {
    const isDictating = phase === 'preparing' || phase === 'listening'
    if (isDictating && reader.active) {
      if (!isOnlyPress(state)) {
        isOurPause = false
        reader.stop()
      } else if (!isOurPause) {
        isOurPause = true
        wasPaused = reader.paused
        if (!wasPaused) reader.pause()
      }
    } else if (isOurPause && phase === 'ready') {
      isOurPause = false
      if (!wasPaused) reader.resume()
    }
  }
}
