import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import type { Modifier } from '../../keys/keys'
import type { AltGrLetters, KeyListener, Keys } from '../../system'
import { Thread } from '../native/thread'
import type { FromHook, ToHook } from './hook'
import { NOTHING, sendKeys, tap } from './input'
import { currentLayout, readAltGr } from './layout'

/** The keys that come in, as the thread with the hook tells of them. */
export class WindowsKeys implements Keys {
  private hook: Thread<ToHook, FromHook> | null = null
  private layout = 0n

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

  async altGrLetters(): Promise<AltGrLetters | null> {
    return readAltGr(currentLayout())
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
    const layout = currentLayout()
    if (layout === this.layout) return
    this.layout = layout
    listener.layout(readAltGr(layout))
  }
}
