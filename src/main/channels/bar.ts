import type { BarReader } from '../bar-actions'
import type { Listeners } from '../channels'

export interface BarChannelDeps {
  barAct(action: string): unknown
  reader: BarReader | null
}

export const barListeners = ({ barAct, reader }: BarChannelDeps) =>
  ({
    barReadReport: (_asker, report) => reader?.report(report),
    barAction: (_asker, action) => void barAct(String(action)),
    barInteractive: ({ window }, on) => window?.setIgnoreMouseEvents(on !== true, { forward: true }),
  }) satisfies Listeners
