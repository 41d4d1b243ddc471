import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import type { Modifier } from '../../keys/keys'
import type { KeyListener, Keys, Layout } from '../../system'
import { Thread } from '../native/thread'
import type { FromHook, ToHook } from './hook'
import { NOTHING, sendKeys, tap } from './input'
import { currentLayout, readLayout } from './layout'

/** The keys that come in, as the thread with the hook tells of them. */
export class WindowsKeys implements Keys {
  private hook: Thread<ToHook, FromHook> | null = null
  /** Windows' number of the layout in use. */
  private known = 0n

  async listen(listener: KeyListener): Promise<'active'> {
    const hook = new Thread<ToHook, FromHook>('keys', (heard) => {
      if ('button' in heard) return listener.button(heard.button)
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
