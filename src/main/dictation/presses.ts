import type { Gesture } from '@ravvel/contract/helper'

/** What the person does with the dictation key. `pressAgain`: right after a tap. */
export type Press = 'press' | 'pressAgain' | 'hold' | 'holdEnd' | 'tap' | 'release' | 'cancel'

/**
 * Tells the same of each press, whichever way a helper does: to some, a second tap is a `doubleTap` from its beginning,
 * with or without a `tap` at its end; others say `doubleTap` at the end, in place of `tap`.
 */
export class Presses {
  /** How the press began that isn't known to be a tap, a hold or something else yet. */
  private open: 'first' | 'second' | null = null

  hear(kind: Gesture): Press[] {
    const { open } = this
    switch (kind) {
      case 'pressStart':
        this.open = 'first'
        return ['press']
      case 'doubleTap':
        this.open = open ? null : 'second'
        return [open ? 'tap' : 'pressAgain']
      case 'release':
        if (open !== 'second') return ['release']
        this.open = null
        return ['release', 'tap']
      case 'holdStart':
        this.open = null
        return ['hold']
      case 'tap':
        this.open = null
        return open ? ['tap'] : []
      default:
        this.open = null
        return [kind]
    }
  }
}
