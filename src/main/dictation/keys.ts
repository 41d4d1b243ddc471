import type { Gesture } from '@ravvel/contract/helper'
import type { Desk } from './context'
import type { LiveBar } from './live'
import type { Feature } from './machine'
import { type Press, Presses } from './presses'

const LONG_HOLD_MS = 2000

/** Turns what the helper hears of the keyboard into the dictation's events. */
export class Keys {
  /** Another part of the application listens to the keys, as while a shortcut is being chosen. */
  suspended = false
  private keepsEscape = false
  private pressedAt = 0
  /** Whose the key's press is: a dictation's, or that of the text before, which a second tap sends. */
  private pressOf: 'dictation' | 'text' | null = null
  private readonly presses = new Presses()
  private readonly downAt = new Map<string, number>()

  constructor(
    private readonly desk: Desk,
    private readonly live: LiveBar,
    private readonly newId: () => string,
  ) {}

  gesture(kind: Gesture): void {
    for (const press of this.presses.hear(kind)) if (!this.suspended) this.follow(press)
  }

  private follow(press: Press): void {
    const { desk } = this
    switch (press) {
      case 'press':
        this.press()
        break
      case 'pressAgain':
        // Some people begin with two taps: the second one ends nothing, however long it lasts.
        if (desk.state.kind !== 'listening') this.press()
        break
      case 'hold':
        if (this.takeBackReturn()) this.press()
        if (this.pressOf) desk.dispatch({ type: 'holdStart' })
        break
      case 'holdEnd':
        if (this.pressOf) desk.dispatch({ type: 'holdEnd' })
        this.pressOf = null
        break
      case 'tap':
        if (this.pressOf) desk.dispatch({ type: 'tap', at: this.pressedAt })
        this.pressOf = null
        break
      case 'cancel':
        this.takeBackReturn()
        this.leave('otherKey')
        break
      case 'release':
        this.live.show()
    }
  }

  private press(): void {
    this.pressOf = 'dictation'
    if (this.refuseSignedOut()) return
    const id = this.newId()
    this.live.holdBack(id)
    this.pressedAt = this.desk.clock.now()
    this.desk.dispatch({ type: 'press', id, at: this.pressedAt })
    if (this.desk.state.kind !== 'listening') this.pressOf = 'text'
  }

  /** A press that seemed to send the text before has become a hold, a character or a shortcut. Answers whether it had. */
  private takeBackReturn(): boolean {
    if (this.pressOf !== 'text') return false
    this.pressOf = null
    this.desk.dispatch({ type: 'noReturn' })
    return true
  }

  shortcut(name: string, down: boolean): void {
    const { desk } = this
    if (this.suspended || desk.practice) return
    if (down && this.refuseSignedOut()) return
    if (down) this.takeBackReturn()
    if (name === 'listen' || name === 'ask') {
      if (!down) return
      this.leave('drop')
      desk.deps.onShortcut(name)
    } else if (name === 'edit' || name === 'translate') {
      const heldMs = this.heldMs(name, down)
      desk.dispatch({ type: 'shortcut', name, down, id: this.newId(), ...(!down && { heldMs }) })
    }
  }

  /** Another key joined the held one. That makes a character or a shortcut, but not after so much speech. */
  private leave(type: 'otherKey' | 'drop'): void {
    const { state } = this.desk
    const isHeld = state.kind === 'listening' && state.mode !== 'handsFree'
    const canBeUndone = isHeld && this.live.recordedMs() >= LONG_HOLD_MS
    this.desk.dispatch({ type: canBeUndone ? 'escape' : type })
  }

  escape(): void {
    if (!this.suspended) this.desk.dispatch({ type: 'escape' })
  }

  /**
   * Escape cancels a dictation. Until the text has landed, it must not close the dialog, too, that the person dictates
   * into. `anew`: the helper has just started, and keeps no key.
   */
  keepEscape(on: boolean, anew = false): void {
    if (on === (this.keepsEscape && !anew)) return
    this.keepsEscape = on
    this.desk.deps.helper.call('keepEscape', { on }).catch(() => {})
  }

  /** Tells someone who isn't signed in why nothing starts, and answers whether it did. */
  refuseSignedOut(): boolean {
    const { state, deps } = this.desk
    const mayStart = state.kind === 'idle' || state.kind === 'done' || state.kind === 'failed'
    if (!mayStart || deps.signedIn()) return false
    this.desk.dispatch({ type: 'signedOut', id: this.newId() })
    return true
  }

  private heldMs(name: Feature, down: boolean): number {
    const now = this.desk.clock.now()
    if (down) {
      this.downAt.set(name, now)
      return 0
    }
    const since = this.downAt.get(name) ?? now
    this.downAt.delete(name)
    return now - since
  }
}
