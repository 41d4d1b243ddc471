/*
 * Turns the table `BRIDGE` into the object that pages call, area by area. An entry's kind decides
 * whether its function sends without an answer, asks and returns a promise, or subscribes and
 * returns what ends the subscription. The channels come in as a `Wire`, so the same code runs over
 * Electron's and over a fake.
 */
import { BRIDGE, type Bridge } from '../shared/bridge'
import { CH } from '../shared/ipc'

/** What the bridge needs of the platform's message channels. */
export interface Wire {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  sendSync(channel: string): unknown
  on(channel: string, listener: (event: unknown, ...payload: unknown[]) => void): unknown
  removeListener(channel: string, listener: (event: unknown, ...payload: unknown[]) => void): unknown
}

type Method = (typeof BRIDGE)[keyof typeof BRIDGE] extends infer Area ? Area[keyof Area] : never
type Callback = (...payload: unknown[]) => void

function method(wire: Wire, entry: Method) {
  const { kind, channel } = entry as { kind: string; channel: string }
  if (kind === 'send') return (...args: unknown[]) => wire.send(channel, ...args)
  if (kind === 'invoke') {
    // An entry's `args` completes what the page passed: `listen.list()` sends an empty string.
    // Without it the arguments go out as they are.
    const fill = (entry as { args?: (...args: unknown[]) => unknown[] }).args
    return (...args: unknown[]) => wire.invoke(channel, ...(fill ? fill(...args) : args))
  }
  const bare = !(entry as { payload?: boolean }).payload
  return (callback: Callback) => {
    // The event stays here in both cases, and the payload too unless the entry promises one.
    const listener = (_event: unknown, ...payload: unknown[]) => (bare ? callback() : callback(...payload))
    wire.on(channel, listener)
    // Removal must name this very wrapper, not the callback. Each subscription has its own, so
    // ending one leaves others with the same callback alone.
    return () => {
      wire.removeListener(channel, listener)
    }
  }
}

/** Builds `window.ravvel` over the given channels; the page waits while its locale is read. */
export function buildBridge(wire: Wire, env: NodeJS.ProcessEnv, platform: string, appStore: boolean): Bridge {
  // This may be false, undefined or an empty string; `||` below then takes the real platform.
  const pretended = env.RAVVEL_E2E === '1' && env.RAVVEL_E2E_RENDER_PLATFORM
  const areas = Object.entries(BRIDGE).map(([area, methods]) => [
    area,
    Object.fromEntries(Object.entries(methods).map(([name, entry]) => [name, method(wire, entry as Method)])),
  ])
  return {
    platform: pretended || platform,
    locale: wire.sendSync(CH.uiLocaleSync),
    appStore,
    ...Object.fromEntries(areas),
  } as Bridge
}
