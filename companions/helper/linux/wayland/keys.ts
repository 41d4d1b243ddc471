import { setTimeout as pause } from 'node:timers/promises'
import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import { ESCAPE, type Modifier } from '../../keys/keys'
import type { KeyListener, Keys } from '../../system'
import type { Keymap } from '../keymap'
import type { XKeys } from '../x11/keys'
import { type RootKeys, X_OFFSET } from './root-keys'

/** The kernel's numbers for what people know as one button. */
const BUTTONS: Record<MouseButton, number[]> = {
  off: [],
  middle: [274],
  back: [275, 278],
  forward: [276, 277],
}

const LOOK_MS = 10

/**
 * Hears the keys wherever they are pressed. X hears those of its own windows, and is listened to for as long as nothing
 * else may be. What it holds back there, nobody can hold back elsewhere.
 */
export class WaylandKeys implements Keys {
  private listener: KeyListener | null = null
  private buttons = BUTTONS.off
  /** The modifiers that are down. */
  private readonly held = new Set<number>()
  private hasShortcut = false

  constructor(
    private readonly x: XKeys,
    private readonly root: RootKeys,
    private readonly closeMenu: () => void,
  ) {
    root.on('key', (code, down) => this.hear(code, down))
    // Nobody would tell of their release any more.
    root.on('change', () => {
      for (const keycode of this.held) this.hear(keycode - X_OFFSET, false)
    })
  }

  async listen(listener: KeyListener): Promise<'listenOnly'> {
    const { root } = this
    await this.x.listen({
      ...listener,
      key: (...heard) => !root.isOpen && listener.key(...heard),
      button: (down) => !root.isOpen && listener.button(down),
    })
    this.listener = listener
    return 'listenOnly'
  }

  layout(): Promise<Keymap> {
    return this.x.layout()
  }

  holdBackShortcuts(shortcuts: HelperShortcut[]): void {
    this.x.holdBackShortcuts(shortcuts)
  }

  holdBackEscape(held: Modifier[][][]): void {
    this.x.holdBackEscape(held)
  }

  holdBackButton(button: MouseButton): void {
    this.x.holdBackButton(button)
    this.buttons = BUTTONS[button]
    this.root.setButtons(this.buttons)
  }

  async keepMenuClosed(): Promise<void> {
    if (!this.root.isOpen) return this.x.keepMenuClosed()
    const nothing = (await this.layout()).unused.find((keycode) => keycode > X_OFFSET)
    if (nothing) await this.root.press([nothing])
  }

  /** Resolves when no modifier is down any more, and answers whether that came in time. */
  async areLetGo(ms: number): Promise<boolean> {
    for (const end = performance.now() + ms; this.held.size > 0; await pause(LOOK_MS)) {
      if (performance.now() > end) return false
    }
    return true
  }

  private hear(code: number, down: boolean): void {
    if (this.buttons.includes(code)) {
      this.listener?.button(down)
      return
    }
    // Some key, whichever. Of its release we aren't told.
    if (code === 0) {
      for (const isDown of [true, false]) this.listener?.key(0, 0, isDown)
      return
    }
    const keycode = code + X_OFFSET
    const key = this.x.meaningOf(keycode)
    if (!down) this.held.delete(keycode)
    else if (typeof key === 'string') this.held.add(keycode)
    // The window in front gets it, too, and Alt with a letter opens a menu there.
    if (down && key !== ESCAPE && this.listener?.isOurs(key)) this.hasShortcut = true
    this.listener?.key(keycode, key, down)
    if (this.held.size > 0 || key === ESCAPE) return
    if (this.hasShortcut) this.closeMenu()
    this.hasShortcut = false
  }
}
