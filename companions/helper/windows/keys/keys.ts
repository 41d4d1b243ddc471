import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import type { Modifier } from '../../keys/keys'
import type { KeyListener, Keys, Layout } from '../../system'
import { Thread } from '../native/thread'
import type { FromHook, ToHook } from './hook'
import { letGo, NOTHING, sendKeys, tap } from './input'
import { currentLayout, readLayout } from './layout'

/** The keys that come in, as the thread with the hook tells of them. */
export class WindowsKeys implements Keys {
  private hook: Thread<ToHook, FromHook> | null = null
  /** What the person holds, as far as the hook has told. */
  private readonly held = new Set<number>()
  /** Of these, what we have let go and pressed again. */
  private readonly pressedAgain = new Set<number>()
  /** Windows' number of the layout in use. */
  private known = 0n

  async listen(listener: KeyListener): Promise<'active'> {
    const hook = new Thread<ToHook, FromHook>('keys', (heard) => {
      if ('button' in heard) return listener.button(heard.button)
      this.follow(heard)
      this.noticeLayout(listener)
      listener.key(heard.code, heard.key, heard.down)
      // The program in front saw a modifier go down, but not the key that we have kept.
      if (heard.kept && heard.down) void this.keepMenuClosed()
    })
    await hook.started()
    this.hook = hook
    this.noticeLayout(listener)
    return 'active'
  }

  async layout(): Promise<Layout> {
    return readLayout(currentLayout())
  }

  holdBackShortcuts(shortcuts: HelperShortcut[]): void {
    void this.hook?.post({ shortcuts })
  }

  holdBackEscape(held: Modifier[][][]): void {
    void this.hook?.post({ escape: held })
  }

  holdBackButton(button: MouseButton): void {
    void this.hook?.post({ button })
  }

  async keepMenuClosed(): Promise<void> {
    sendKeys(tap(NOTHING))
  }

  /** Which of these modifiers the person holds themselves, to be pressed again for them at once. */
  stillHeld(modifiers: number[]): number[] {
    const held = modifiers.filter((key) => this.held.has(key))
    for (const key of held) this.pressedAgain.add(key)
    return held
  }

  private follow({ code, down }: { code: number; down: boolean }): void {
    if (down) this.held.add(code)
    else this.held.delete(code)
    // They may have let go of it just before we pressed it again.
    if (!down && this.pressedAgain.delete(code)) sendKeys([letGo(code)])
  }

  async close(): Promise<void> {
    await this.hook?.stop()
  }

  /** Every window has a layout of its own, and Windows tells nobody else when it changes. */
  private noticeLayout(listener: KeyListener): void {
    const current = currentLayout()
    if (current === this.known) return
    this.known = current
    listener.layout(readLayout(current))
  }
}
