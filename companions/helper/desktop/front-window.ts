import { setTimeout as pause } from 'node:timers/promises'
import { activateWindow } from './apps'
import type { Display } from './display'
import { activeWindowId } from './windows'

/** How long the desktop may take to do what its keys tell it. */
const DESKTOP_MS = 100

/** Remembers the window that the person writes into, because some desktops put it away at Alt and Escape. */
export class FrontWindow {
  private id = 0

  constructor(private readonly display: () => Promise<Display>) {}

  async note(): Promise<void> {
    this.id = await activeWindowId(await this.display())
  }

  async bringBack(): Promise<void> {
    const { id } = this
    const display = await this.display()
    await pause(DESKTOP_MS)
    if (id && (await activeWindowId(display)) !== id) await activateWindow(display, id)
  }
}
