import type { Listeners } from '../channels'

export interface BarChannelDeps {
  act(action: string): void
}

export const barListeners = ({ act }: BarChannelDeps) =>
  ({
    barReadReport() {},
    barAction: (_asker, action) => act(String(action)),
    barInteractive: ({ window }, on) => window?.setIgnoreMouseEvents(on !== true, { forward: true }),
  }) satisfies Listeners
