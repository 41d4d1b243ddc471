import type { HelperAnswer } from '@ravvel/contract/helper'
import type { AnyCommand, HelperLink } from '../helper/manager'

type Selection = Promise<HelperAnswer<'selection'>>

export type SelectionBridge = ReturnType<typeof createSelectionBridge>

/**
 * Hands a selection that was just read to the reader that will ask for it next, so that the other application is
 * asked to copy only once.
 */
export function createSelectionBridge(base: Pick<HelperLink, 'call'>) {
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
