/*
 * Speaks the Wayland protocol over the compositor's socket. Requests are encoded and sent at once;
 * events are cut out of the incoming bytes and handed to the listener of the object they name.
 * Both sides know objects by number, so `make`, `hear` and `forget` keep the table by which events
 * find their way. `open` waits for one round trip, since `bind` can only find what the registry
 * has announced by then.
 */
import { isAbsolute, join } from 'node:path'
import { connectTo, hangUp, receive, send, untilReadable } from './native'

/** An argument of a request: a number, a text, or a file. */
type Argument = number | string | { file: number }

export type Listener = (opcode: number, read: Reader) => void

/** Reads the arguments of an event, in order. */
class Reader {
  private at = 0
  constructor(
    private readonly data: Buffer,
    private readonly files: number[],
  ) {}

  number(): number {
    this.at += 4
    return this.data.readUInt32LE(this.at - 4)
  }

  /**
   * The length counts a closing zero byte, and the text is padded to a multiple of 4. "abc" has
   * the length 4 and takes 4 bytes after it; "abcd" has 5 and takes 8. A length of 0 gives an
   * empty text.
   */
  text(): string {
    const length = this.number()
    const text = this.data.toString('utf8', this.at, this.at + Math.max(0, length - 1))
    this.at += (length + 3) & ~3
    return text
  }

  file(): number {
    // Descriptors travel beside the bytes, in one queue for all events, so each listener has to
    // take its own in turn.
    return this.files.shift() ?? -1
  }
}

const DISPLAY = 1
const SYNC = 0
const GET_REGISTRY = 1
const BIND = 0

/** A conversation with the compositor. */
export class WaylandConnection {
  private readonly listeners = new Map<number, Listener>()
  private readonly globals = new Map<string, { name: number; version: number }>()
  /**
   * Numbers that the compositor has confirmed as unused. Forgetting an object is not enough, as
   * events for it may still be on their way.
   */
  private readonly freed: number[] = []
  private last = DISPLAY
  private unread = Buffer.alloc(0)
  private readonly files: number[] = []
  private isOpen = true
  private readonly registry: number

  private constructor(private readonly socket: number) {
    // Object 1 exists from the start. Its event 1 gives a number back; the other one reports an
    // error with the object, a code and a text.
    this.listeners.set(DISPLAY, (opcode, read) => {
      if (opcode === 1) this.freed.push(read.number())
      else console.error(`the compositor refuses: ${[read.number(), read.number(), read.text()].join(' ')}`)
    })
    this.registry = this.make((opcode, read) => {
      if (opcode !== 0) return
      const name = read.number()
      this.globals.set(read.text(), { name, version: read.number() })
    })
    this.request(DISPLAY, GET_REGISTRY, this.registry)
    process.once('exit', () => hangUp(socket))
    void this.listen()
  }

  static async open(display = process.env.WAYLAND_DISPLAY ?? ''): Promise<WaylandConnection> {
    const path = isAbsolute(display) ? display : join(process.env.XDG_RUNTIME_DIR ?? '', display)
    const connection = new WaylandConnection(connectTo(path))
    await connection.sync()
    return connection
  }

  /** A new object of ours; `listener` hears its events. */
  make(listener: Listener = () => {}): number {
    // The first number made is 2, and it goes to the registry.
    const id = this.freed.pop() ?? ++this.last
    this.listeners.set(id, listener)
    return id
  }

  /** Listens to an object that the compositor has made. */
  hear(id: number, listener: Listener): void {
    this.listeners.set(id, listener)
  }

  forget(id: number): void {
    this.listeners.delete(id)
  }

  /** One of the things that every program can have, or null where the compositor lacks it. */
  bind(face: string, version: number, listener: Listener = () => {}): number | null {
    const found = this.globals.get(face)
    if (!found) return null
    const id = this.make(listener)
    // Asking for a higher version than announced is an error that ends the conversation, hence the
    // lower of the two. The face and version go along because the registry can't tell the type of
    // the new object otherwise.
    this.request(this.registry, BIND, found.name, face, Math.min(version, found.version), id)
    return id
  }

  request(object: number, opcode: number, ...args: Argument[]): void {
    // A file takes no room in the message itself; only its descriptor goes along.
    const parts = args.map((arg) => (typeof arg === 'object' ? Buffer.alloc(0) : encode(arg)))
    const files = args.flatMap((arg) => (typeof arg === 'object' ? [arg.file] : []))
    const length = parts.reduce((sum, part) => sum + part.length, 8)
    const head = Buffer.alloc(8)
    head.writeUInt32LE(object, 0)
    // The size, head included, is in the upper half: a request 0 with one number is 12 bytes long
    // and gives 12 << 16 = 786432. The shift by 0 keeps sizes from 32768 on from turning negative,
    // which the write would refuse.
    head.writeUInt32LE(((length << 16) | opcode) >>> 0, 4)
    send(this.socket, Buffer.concat([head, ...parts]), files)
  }

  /** Resolves when the compositor has carried out everything sent so far. */
  sync(): Promise<void> {
    return new Promise((resolve) => {
      // The compositor answers in order, so the events caused by earlier requests have been heard
      // when this one comes.
      const done = this.make(() => {
        this.forget(done)
        resolve()
      })
      this.request(DISPLAY, SYNC, done)
    })
  }

  close(): void {
    this.isOpen = false
    hangUp(this.socket)
  }

  private async listen(): Promise<void> {
    while (this.isOpen) {
      await untilReadable(this.socket)
      this.take()
    }
  }

  /**
   * Bytes arrive in pieces of any size. Of two events of 12 bytes each, 20 bytes may be here: the
   * first is handed on, and the 8 left over wait in `unread` for the rest.
   */
  private take(): void {
    const { data, files, isOver } = receive(this.socket)
    if (isOver) this.isOpen = false
    // Descriptors are queued before any event is handed on, since a listener may ask for one at
    // once.
    this.files.push(...files)
    this.unread = Buffer.concat([this.unread, data])
    while (this.unread.length >= 8) {
      const object = this.unread.readUInt32LE(0)
      const sizeAndOpcode = this.unread.readUInt32LE(4)
      const size = sizeAndOpcode >>> 16
      if (this.unread.length < size) return
      const body = this.unread.subarray(8, size)
      // Moved on before the listener is called, so that the rest is right even if it throws.
      this.unread = this.unread.subarray(size)
      this.listeners.get(object)?.(sizeAndOpcode & 0xffff, new Reader(body, this.files))
    }
  }
}

function encode(arg: number | string): Buffer {
  if (typeof arg === 'number') {
    // Negative numbers are sent as their unsigned counterpart: -1 becomes 4294967295.
    const number = Buffer.alloc(4)
    number.writeUInt32LE(arg >>> 0)
    return number
  }
  const length = Buffer.byteLength(arg) + 1
  // The buffer starts out as zeros, which gives the closing byte and the padding. "abc" makes 4 +
  // 4 bytes, "abcd" 4 + 8.
  const text = Buffer.alloc(4 + ((length + 3) & ~3))
  text.writeUInt32LE(length)
  text.write(arg, 4)
  return text
}
