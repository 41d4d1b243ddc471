/** The part of the package `x11` that the helper uses; it ships without types. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events'

  // One shape serves for all kinds of events, so look at `name` before reading a field: `detail`
  // counts for raw keys and buttons, `data` for a `ClientMessage`.
  export interface XEvent {
    name: string
    wid: number
    detail: number
    deviceId: number
    owner: number
    requestor: number
    selection: number
    target: number
    property: number
    atom: number
    state: number
    time: number
    keycode: number
    request: number
    data: number[]
  }

  // Returning true marks an error as dealt with; otherwise the client emits it as an `error`
  // event.
  type Callback = (error: Error | null, answer: unknown) => boolean | undefined

  export interface XClient extends EventEmitter {
    AllocID(): number
    require(extension: string, callback: (error: Error | null, extension: unknown) => void): void
    terminate(): void
    /**
     * Requests are found by name, as `QueryTree` is, and need a cast before a call.
     */
    [request: string]: unknown
  }

  export interface XDisplay {
    client: XClient
    screen: Array<{ root: number }>
    min_keycode: number
    max_keycode: number
    resource_mask: number
  }

  const x11: {
    createClient(
      options: { display?: string; shm?: false },
      callback: (error: Error | null | undefined, display: XDisplay) => void,
    ): XClient
    eventMask: Record<string, number>
    keySyms: Record<string, { code: number; description: string | null }>
  }
  export default x11
}
