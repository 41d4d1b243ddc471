import { EventEmitter } from 'node:events'

/** An event of the X server, with the fields that the host reads. */
export interface XEvent {
  name: string
  /** The window that the event is about; for a changed place, the one that listened for it. */
  wid: number
  parent: number
  atom: number
  overrideRedirect: boolean
  width: number
  height: number
  detail: number
  mode: number
}

type Callback = (error: Error | null, answer: never) => void
interface Requests {
  [request: string]: (...args: unknown[]) => void
}
type Client = Requests &
  EventEmitter & { eventMask: Record<string, number>; require: (name: string, callback: Callback) => void }

/** A connection to the X server, with promises in place of callbacks and names in place of atoms. */
export class XDisplay extends EventEmitter<{ event: [event: XEvent]; gone: [] }> {
  readonly root: number
  readonly eventMask: Record<string, number>
  #client: Client
  #atoms = new Map<string, Promise<number>>()
  #extensions = new Map<string, Promise<Requests>>()

  static connect(): Promise<XDisplay> {
    const x11 = require('x11')
    return new Promise((resolve, reject) => {
      x11.createClient((error: Error | null, display: { client: Client; screen: { root: number }[] }) => {
        if (error) reject(new Error(`The display ${process.env.DISPLAY} can't be reached: ${error.message}`))
        else resolve(new XDisplay(display.client, display.screen[0]!.root, x11.eventMask))
      })
    })
  }

  private constructor(client: Client, root: number, eventMask: Record<string, number>) {
    super()
    this.setMaxListeners(0)
    this.#client = client
    this.root = root
    this.eventMask = eventMask
    client.on('end', () => this.emit('gone'))
    client.on('event', (event: XEvent) => this.emit('event', event))
    // A window may go at any moment; what was still asked of it fails, and nothing depends on that.
    client.on('error', () => {})
  }

  /** A request without an answer. */
  do(request: string, ...args: unknown[]): void {
    this.#client[request]!(...args)
  }

  ask<Answer>(request: string, ...args: unknown[]): Promise<Answer> {
    return asPromise((callback) => this.#client[request]!(...args, callback))
  }

  extension(name: string): Promise<Requests> {
    const known = this.#extensions.get(name)
    if (known) return known
    const loaded = asPromise<Requests>((callback) => this.#client.require(name, callback))
    this.#extensions.set(name, loaded)
    return loaded
  }

  async askExtension<Answer>(name: string, request: string, ...args: unknown[]): Promise<Answer> {
    const extension = await this.extension(name)
    return asPromise((callback) => extension[request]!(...args, callback))
  }

  atom(name: string): Promise<number> {
    const known = this.#atoms.get(name)
    if (known) return known
    const made = this.ask<number>('InternAtom', false, name)
    this.#atoms.set(name, made)
    return made
  }

  /** The numbers that a property holds; none when the window hasn't got it. */
  async numbers(window: number, property: string): Promise<number[]> {
    const name = await this.atom(property)
    const { data, format } = await this.ask<{ data: Buffer; format: number }>(
      'GetProperty',
      0,
      window,
      name,
      0,
      0,
      1024,
    )
    if (format !== 32) return []
    return Array.from({ length: data.length / 4 }, (_, index) => data.readUInt32LE(index * 4))
  }

  async text(window: number, property: string): Promise<string> {
    const name = await this.atom(property)
    const { data } = await this.ask<{ data: Buffer }>('GetProperty', 0, window, name, 0, 0, 1024)
    return data.toString()
  }

  async setNumbers(window: number, property: string, type: string, values: number[]): Promise<void> {
    const [name, kind] = await Promise.all([this.atom(property), this.atom(type)])
    this.do('ChangeProperty', 0, window, name, kind, 32, values)
  }

  async setText(window: number, property: string, value: string): Promise<void> {
    const [name, kind] = await Promise.all([this.atom(property), this.atom('UTF8_STRING')])
    this.do('ChangeProperty', 0, window, name, kind, 8, Buffer.from(value))
  }

  /** Asks the window manager for something that concerns a window. */
  async tellManager(window: number, message: string, values: number[]): Promise<void> {
    const { SubstructureNotify = 0, SubstructureRedirect = 0 } = this.eventMask
    this.do(
      'SendClientMessage',
      this.root,
      window,
      await this.atom(message),
      32,
      values,
      SubstructureNotify | SubstructureRedirect,
    )
  }
}

function asPromise<Answer>(call: (callback: Callback) => void): Promise<Answer> {
  return new Promise((resolve, reject) => {
    call((error, answer) => (error ? reject(error) : resolve(answer)))
  })
}
