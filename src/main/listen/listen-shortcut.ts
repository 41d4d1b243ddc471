import type { HelperAnswer } from '@ravvel/contract/helper'
import type { AnyCommand, HelperLink } from '../helper/manager'

type Selection = Promise<HelperAnswer<'selection'>>

/**
 * Hands a selection that was just read to the reader that will ask for it next, so that the other application is
 * asked to copy only once.
 */
export function createListenSelectionBridge(base: Pick<HelperLink, 'call'>) {
  let stashed: Selection | null = null
  return {
    helper: {
      call: ((cmd: string, fields?: object, timeoutMs?: number) => {
        const result = cmd === 'selection' ? stashed : null
        if (!result) return (base as AnyCommand).call(cmd, fields, timeoutMs)
        stashed = null
        return result
      }) as HelperLink['call'],
    },
    stash(result: Selection): void {
      // Nobody may ever ask for a failure.
      result.catch(() => {})
      stashed = result
    },
  }
}

const PENDING_STOP_WINDOW_MS = 1000

/**
 * The dictation key may be the first half of the Listen shortcut. Its press has then stopped the reading already,
 * and the shortcut must not start it again.
 */
export function createListenToggleGuard(now: () => number = Date.now) {
  let stoppedAt = 0
  return {
    noteStoppedByDictation(wasPending: boolean): void {
      stoppedAt = wasPending ? now() : 0
    },
    consumeJustStopped(): boolean {
      const isRecent = stoppedAt !== 0 && now() - stoppedAt < PENDING_STOP_WINDOW_MS
      stoppedAt = 0
      return isRecent
    },
    clear(): void {
      stoppedAt = 0
    },
  }
}
