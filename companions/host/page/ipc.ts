/*
 * Carries messages between the bridge script and the host over one WebSocket, with a blocking HTTP
 * request beside it for `sendSync`. What is said before the socket opens gathers in `waiting`, and
 * leaves when it opens or inside a synchronous request, whichever comes first. Incoming frames are
 * pushes, handed to the listeners of a channel, or results, matched by number to the promises of
 * `invoke`.
 */
import { decode, encode } from '../codec'
import type { FromPage, SyncRequest, ToPage } from '../server'
import './setup'

type Listener = (event: { sender: typeof ipcRenderer }, ...args: unknown[]) => void

/** Tells this document from the one before a reload, whose calls have the same numbers. */
const documentId = Math.random().toString(36).slice(2)
const listeners = new Map<string, Listener[]>()
const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
let lastCall = 0
let socket: WebSocket | undefined
let waiting: FromPage[] = []
let sent = 0

export const ipcRenderer = {
  send(channel: string, ...args: unknown[]): void {
    say(['send', channel, args])
  },

  invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const call = ++lastCall
      say(['invoke', call, channel, args])
      // Kept only after `say` has returned: if the arguments can't be encoded, the promise rejects
      // and no entry stays behind.
      calls.set(call, { resolve, reject })
    })
  },

  sendSync(channel: string, ...args: unknown[]): unknown {
    const request = new XMLHttpRequest()
    request.open('POST', `http://${hostSetup.address}/sync`, false)
    // Each character then holds one byte: a synchronous request may not ask for an array buffer.
    request.overrideMimeType('text/plain; charset=x-user-defined')
    request.send(encode({ document: documentId, sent, waiting, channel, args } satisfies SyncRequest))
    // The request took these along; left here, they would go out a second time when the socket
    // opens.
    waiting = []
    // Bytes from 0x80 up arrive as U+F780 to U+F7FF, and the array keeps the low eight bits:
    // 0xF7E9 becomes 0xE9.
    return decode(Uint8Array.from(request.responseText, (character) => character.charCodeAt(0)))
  },

  on(channel: string, listener: Listener) {
    listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    return ipcRenderer
  },

  once(channel: string, listener: Listener) {
    const once: Listener = (...args) => {
      ipcRenderer.removeListener(channel, once)
      listener(...args)
    }
    return ipcRenderer.on(channel, once)
  },

  removeListener(channel: string, listener: Listener) {
    // A copy, so that a loop in `hear` goes on over the old array when a listener removes itself
    // meanwhile.
    const left = [...(listeners.get(channel) ?? [])]
    const at = left.lastIndexOf(listener)
    if (at >= 0) left.splice(at, 1)
    listeners.set(channel, left)
    return ipcRenderer
  },
}

export function say(message: FromPage): void {
  const frame = encode(message)
  if (socket?.readyState === WebSocket.OPEN) {
    sent++
    socket.send(frame)
  } else {
    waiting.push(decode(frame) as FromPage)
  }
}

/** Opened before the page's content policy is read, and for the page's whole life. */
if (hostSetup.preload && window === window.top) {
  socket = new WebSocket(`ws://${hostSetup.address}/${documentId}`)
  socket.binaryType = 'arraybuffer'
  socket.onopen = () => {
    // Emptied before the loop, as `say` puts a message back into `waiting` if the socket is no
    // longer open.
    const early = waiting
    waiting = []
    for (const message of early) say(message)
  }
  socket.onmessage = (event) => hear(decode(new Uint8Array(event.data)) as ToPage)
}

function hear(message: ToPage): void {
  if (message[0] === 'push') {
    const [, channel, args] = message
    for (const listener of listeners.get(channel) ?? []) listener({ sender: ipcRenderer }, ...args)
    return
  }
  const [kind, number, value] = message
  const call = calls.get(number)
  calls.delete(number)
  if (kind === 'answer') call?.resolve(value)
  else call?.reject(new Error(value as string))
}
