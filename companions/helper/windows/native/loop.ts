import { parentPort, receiveMessageOnPort } from 'node:worker_threads'
import { koffi } from './koffi'

const user32 = koffi.load('user32.dll')
const PeekMessageW = user32.func(
  'int PeekMessageW(void *message, void *window, uint32 first, uint32 last, uint32 remove)',
)
const DispatchMessageW = user32.func('intptr DispatchMessageW(void *message)')
const MsgWaitForMultipleObjectsEx = user32.func(
  'uint32 MsgWaitForMultipleObjectsEx(uint32 count, void *handles, uint32 ms, uint32 wake, uint32 flags)',
)
const GetCurrentThreadId = koffi.load('kernel32.dll').func('uint32 GetCurrentThreadId()')

/** Tells the thread that something waits in its port. */
export const RECEIVE = 0x8000

const QUIT = 0x12
const REMOVE = 1
const FOREVER = 0xffff_ffff
const ANY_INPUT = 0x4ff
const ALSO_WHAT_WAITS = 4

interface Loop<In> {
  /** What the main thread has posted. */
  receive(message: In): void
  /** A message of Windows for the thread itself, such as a timer's. */
  message?(kind: number): void
  /** Events to wait for besides, each with what happens then. */
  events?: Array<{ handle: bigint; happened(): void }>
}

/** `moved`: memory that the message takes along, in place of a copy. */
export const tell = (message: unknown, moved: ArrayBufferLike[] = []): void =>
  parentPort!.postMessage(message, moved as ArrayBuffer[])

/** Runs a thread's life: it sleeps in Windows until something comes, and returns when it is told to end. */
export function loop<In>({ receive, message, events = [] }: Loop<In>): void {
  const current = Buffer.alloc(48)
  const handles = Buffer.alloc(8 * events.length + 8)
  for (const [index, { handle }] of events.entries()) handles.writeBigUInt64LE(handle, 8 * index)
  // A thread can be sent messages only after it has looked for one.
  PeekMessageW(current, null, 0, 0, 0)
  tell(GetCurrentThreadId())
  for (;;) {
    while (PeekMessageW(current, null, 0, 0, REMOVE)) {
      const kind = current.readUInt32LE(8)
      if (kind === QUIT) return
      if (kind === RECEIVE) {
        for (let next = take<In>(); next; next = take<In>()) receive(next.message)
      } else {
        message?.(kind)
        DispatchMessageW(current)
      }
    }
    const woken = MsgWaitForMultipleObjectsEx(events.length, handles, FOREVER, ANY_INPUT, ALSO_WHAT_WAITS)
    events[woken]?.happened()
  }
}

const take = <In>() => receiveMessageOnPort(parentPort!) as { message: In } | undefined
