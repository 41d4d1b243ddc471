import { Accessibility } from './accessibility'
import { Clipboard } from './clipboard'
import { Display } from './display'
import type { Field } from './field'
import { activeWindow, type Window } from './windows'

/** Some desktops never tell of any field. */
const RAREST_MS = 600_000

/** The person's desktop: its display, its clipboard, and what applications tell about themselves. */
export class Desktop {
  private accessibility: Accessibility | null = null

  private constructor(
    readonly display: Display,
    readonly clipboard: Clipboard,
  ) {}

  static async open(): Promise<Desktop> {
    const display = await Display.open()
    const desktop = new Desktop(display, new Clipboard(display))
    await desktop.learnOfFields()
    return desktop
  }

  /** While a desktop starts, applications can't tell of their fields yet; without them we don't know a password's. */
  private async learnOfFields(againMs = 1000): Promise<void> {
    this.accessibility = await Accessibility.connect().catch(() => null)
    if (this.accessibility) return
    setTimeout(() => void this.learnOfFields(Math.min(2 * againMs, RAREST_MS)), againMs)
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
