/*
 * Passes on what pages send about the bar: read reports, actions, and whether it takes the mouse.
 */
import type { BarReader } from '../read-selection/reader'
import type { OpenWindows } from '../windows/open-windows'
import type { Listeners } from './answer'

export interface BarChannelDeps {
  barAct(action: string): unknown
  reader: BarReader
  windows: OpenWindows
}

export const barListeners = ({ barAct, reader, windows }: BarChannelDeps) =>
  ({
    barReadReport: (_asker, report) => reader.report(report),
    barAction: (_asker, action) => void barAct(String(action)),
    barInteractive({ window }, on) {
      // Only the bar's own page can switch this. With `forward`, the page can still notice mouse
      // moves while clicks fall through to what lies beneath.
      if (window === windows.bar) window?.setIgnoreMouseEvents(on !== true, { forward: true })
    },
  }) satisfies Listeners
