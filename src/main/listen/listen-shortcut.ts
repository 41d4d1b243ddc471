import type { HelperLink } from '../helper/selection'

type Call = HelperLink['call']

/**
 * Hands a selection that was just read to the reader that will ask for it next, so that the other application is
 * asked to copy only once.
 */
export function createListenSelectionBridge(base: { call: Call }) {
  let stashed: ReturnType<Call> | null = null
  return {
    helper: {
      call: ((cmd, fields, timeoutMs) => {
        const result = cmd === 'selection' ? stashed : null
        if (!result) return base.call(cmd, fields, timeoutMs)
        stashed = null
        return result
      }) as Call,
    },
    stash(result: ReturnType<Call>): void {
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
