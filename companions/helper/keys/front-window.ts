import { setTimeout as pause } from 'node:timers/promises'
import type { Desktop } from '../system'

/** How long the desktop may take to do what its keys tell it. */
const DESKTOP_MS = 100

/** Remembers the window that the person writes into, because some desktops put it away at Alt and Escape. */
export class FrontWindow {
  private id = 0

  constructor(private readonly desktop: () => Promise<Desktop>) {}

  async note(): Promise<void> {
    this.id = await (await this.desktop()).frontWindowId()
  }

  async bringBack(): Promise<void> {
    const { id } = this
    const desktop = await this.desktop()
    await pause(DESKTOP_MS)
    if (id && (await desktop.frontWindowId()) !== id) await desktop.activateWindow(id)
  }
}
