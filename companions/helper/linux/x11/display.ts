import x11, { type XClient, type XDisplay, type XEvent } from 'x11'
import { Refusal } from '../../lines'

const CONNECT_MS = 3000

/** The connection to the X server: requests as promises, events to every listener. */
export class Display {
  readonly root: number
  /** A window of our own that is never shown; clipboard conversations need one. */
  readonly window: number
  private readonly client: XClient
  private readonly atoms = new Map<string, Promise<number>>()
  private readonly extensions = new Map<string, Promise<unknown>>()

  private constructor(readonly info: XDisplay) {
    this.client = info.client
    this.root = info.screen[0]!.root
    this.window = this.client.AllocID()
    this.send('CreateWindow', this.window, this.root, 0, 0, 1, 1, 0, 0, 0, 0, {
      eventMask: x11.eventMask.PropertyChange,
    })
  }

  static open(): Promise<Display> {
    return new Promise((resolve, reject) => {
      if (!process.env.DISPLAY) return reject(new Refusal('noDisplay', 'there is no X display'))
      const late = setTimeout(
        () => reject(new Refusal('noDisplay', 'the X display does not answer')),
        CONNECT_MS,
      )
      const client = x11.createClient({ shm: false }, (error, info) => {
        clearTimeout(late)
        if (error) reject(error)
        else resolve(new Display(info))
      })
      // Errors of requests without an answer arrive here, for example about a window that has just been closed.
      client.on('error', reject)
    })
  }

  /** A request with an answer. */
  ask<T>(request: string, ...args: unknown[]): Promise<T> {
    return promised((callback) => (this.client[request] as (...all: unknown[]) => void)(...args, callback))
  }

  /** A request without an answer. */
  send(request: string, ...args: unknown[]): void {
    ;(this.client[request] as (...all: unknown[]) => void)(...args)
  }

  /** Resolves when the server has carried out everything sent so far. */
  async sync(): Promise<void> {
    await this.ask('GetInputFocus')
  }

  extension<T>(name: string): Promise<T> {
    let extension = this.extensions.get(name)
    if (!extension) {
      extension = promised((callback) => this.client.require(name, callback))
      this.extensions.set(name, extension)
    }
    return extension as Promise<T>
  }

  atom(name: string): Promise<number> {
    let atom = this.atoms.get(name)
    if (!atom) {
      atom = this.ask<number>('InternAtom', false, name)
      this.atoms.set(name, atom)
    }
    return atom
  }

  atomName(atom: number): Promise<string> {
    return this.ask('GetAtomName', atom)
  }

  /** A window's property, empty when it has none or the window is gone. */
  async property(window: number, name: string): Promise<Buffer> {
    const atom = await this.atom(name)
    return this.ask<{ data: Buffer }>('GetProperty', 0, window, atom, 0, 0, 1 << 20).then(
      ({ data }) => data,
      () => Buffer.alloc(0),
    )
  }

  onEvent(listener: (event: XEvent) => void): () => void {
    this.client.on('event', listener)
    return () => this.client.off('event', listener)
  }

  onClose(listener: () => void): void {
    this.client.on('end', listener)
  }

  /** The process behind a window, as the server knows it: sandboxed applications don't know their own number. */
  async pidOf(window: number): Promise<number | null> {
    try {
      const res = await this.extension<ClientIds>('res')
      const specs = [{ client: window, mask: res.ClientIdMask.LocalClientPID }]
      const [owner] = await promised<Array<{ value: number[] }>>((callback) =>
        res.QueryClientIds(specs, callback),
      )
      if (owner?.value[0]) return owner.value[0]
    } catch {
      // A server without the extension, or a window that is gone.
    }
    const declared = await this.property(window, '_NET_WM_PID')
    return declared.length >= 4 ? declared.readUInt32LE(0) : null
  }
}

type Callback = (error: Error | null, answer: unknown) => boolean

interface ClientIds {
  ClientIdMask: { LocalClientPID: number }
  QueryClientIds(specs: Array<{ client: number; mask: number }>, callback: Callback): void
}

function promised<T>(request: (callback: Callback) => void): Promise<T> {
  return new Promise((resolve, reject) => {
    request((error, answer) => {
      if (error) reject(error)
      else resolve(answer as T)
      // Tells the client that the error has been dealt with.
      return true
    })
  })
}
