import koffi from 'koffi'

/** What Node has no words for: file descriptors that travel over a socket, and device controls. */
const libc = koffi.load(null)
const sendmsg = libc.func('int64_t sendmsg(int socket, void *message, int flags)')
const recvmsg = libc.func('int64_t recvmsg(int socket, void *message, int flags)')
const poll = libc.func('int poll(void *waiting, unsigned long count, int ms)')
const pipe2 = libc.func('int pipe2(void *ends, int flags)')
const open = libc.func('int socket(int domain, int type, int protocol)')
const connect = libc.func('int connect(int socket, void *address, uint32_t length)')
const shutdown = libc.func('int shutdown(int socket, int how)')

const UNIX = 1
const STREAM_CLOEXEC = 0x80001
const CLOEXEC = 0x80000
const NO_SIGNAL = 0x4000
const CLOEXEC_NOW = 0x4000_0040

export function connectTo(path: string): number {
  const socket = open(UNIX, STREAM_CLOEXEC, 0)
  const address = Buffer.alloc(110)
  address.writeUInt16LE(UNIX)
  address.write(path, 2)
  if (connect(socket, address, address.length) !== 0) throw new Error(`nothing answers at ${path}`)
  return socket
}

export const hangUp = (socket: number): void => void shutdown(socket, 2)

/** A pipe's two ends. */
export function makePipe(): [read: number, write: number] {
  const ends = Buffer.alloc(8)
  if (pipe2(ends, CLOEXEC) !== 0) throw new Error('no more pipes')
  return [ends.readInt32LE(0), ends.readInt32LE(4)]
}

export function send(socket: number, data: Buffer, files: number[]): void {
  const control = Buffer.alloc(files.length > 0 ? 16 + 8 * Math.ceil(files.length / 2) : 0)
  if (files.length > 0) {
    control.writeUInt32LE(16 + 4 * files.length, 0)
    control.writeUInt32LE(1, 8)
    control.writeUInt32LE(1, 12)
    for (const [index, file] of files.entries()) control.writeInt32LE(file, 16 + 4 * index)
  }
  for (let rest = data; rest.length > 0; ) {
    const { message } = envelope(rest, rest === data ? control : Buffer.alloc(0))
    const sent = Number(sendmsg(socket, message, NO_SIGNAL))
    if (sent <= 0) throw new Error('the desktop is gone')
    rest = rest.subarray(sent)
  }
}

const room = Buffer.alloc(65536)
const controlRoom = Buffer.alloc(256)

export function receive(socket: number): { data: Buffer; files: number[]; isOver: boolean } {
  const { message } = envelope(room, controlRoom)
  const length = Number(recvmsg(socket, message, CLOEXEC_NOW))
  const files: number[] = []
  if (length < 0) return { data: Buffer.alloc(0), files, isOver: false }
  const used = Number(message.readBigUInt64LE(40))
  for (let at = 0; at + 16 <= used; ) {
    const size = controlRoom.readUInt32LE(at)
    for (let file = at + 16; file < at + size; file += 4) files.push(controlRoom.readInt32LE(file))
    at += (size + 7) & ~7
  }
  return { data: Buffer.from(room.subarray(0, Math.max(0, length))), files, isOver: length === 0 }
}

/** The C library's `msghdr`. */
function envelope(data: Buffer, control: Buffer): { message: Buffer; parts: Buffer } {
  const parts = Buffer.alloc(16)
  parts.writeBigUInt64LE(BigInt(koffi.address(data)), 0)
  parts.writeBigUInt64LE(BigInt(data.length), 8)
  const message = Buffer.alloc(56)
  message.writeBigUInt64LE(BigInt(koffi.address(parts)), 16)
  message.writeBigUInt64LE(1n, 24)
  if (control.length > 0) message.writeBigUInt64LE(BigInt(koffi.address(control)), 32)
  message.writeBigUInt64LE(BigInt(control.length), 40)
  return { message, parts }
}

/** Resolves when there is something to read, at the latest after a second. */
export function untilReadable(socket: number): Promise<void> {
  const waiting = Buffer.alloc(8)
  waiting.writeInt32LE(socket, 0)
  waiting.writeInt16LE(1, 4)
  return new Promise((resolve) => {
    poll.async(waiting, 1, 1000, () => resolve())
  })
}
