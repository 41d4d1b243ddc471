import { Accessibility } from './accessibility'
import { Clipboard } from './clipboard'
import { Display } from './display'
import type { Field } from './field'
import { activeWindow, type Window } from './windows'

/** The person's desktop: its display, its clipboard, and what applications tell about themselves. */
export class Desktop {
  private constructor(
    readonly display: Display,
    readonly clipboard: Clipboard,
    private readonly accessibility: Accessibility | null,
  ) {}

  static async open(): Promise<Desktop> {
    const display = await Display.open()
    const accessibility = await Accessibility.connect().catch(() => null)
    return new Desktop(display, new Clipboard(display), accessibility)
  }

  window(): Promise<Window | null> {
    return activeWindow(this.display)
  }

  /** What has the keyboard focus in a window, or null when its application doesn't say. */
  async field({ app }: Window, patienceMs?: number): Promise<Field | null> {
    return (await this.accessibility?.focused(app.pid, patienceMs).catch(() => null)) ?? null
  }

  async close(): Promise<void> {
    await Promise.all([this.clipboard.handOver(), this.accessibility?.close()])
  }
}
