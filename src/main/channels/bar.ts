import type { Listeners } from '../channels'

export interface BarChannelDeps {
  barAct(action: string): unknown
}

export const barListeners = ({ barAct }: BarChannelDeps) =>
  ({
    barReadReport() {},
    barAction: (_asker, action) => void barAct(String(action)),
    barInteractive: ({ window }, on) => window?.setIgnoreMouseEvents(on !== true, { forward: true }),
  }) satisfies Listeners
