import { randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { decode, encode } from './codec'
import { answerScheme } from './protocol'

/**
 * What a page says: a message; a call whose answer carries its number; that the person takes hold of its frame; that
 * it may look different now.
 */
export type FromPage =
  | ['send', channel: string, args: unknown[]]
  | ['invoke', call: number, channel: string, args: unknown[]]
  | ['frame', grip: string, at: Electron.Point]
  | ['drawing']
/** What a page hears. */
export type ToPage =
  | ['push', channel: string, args: unknown[]]
  | ['answer', call: number, value: unknown]
  | ['failure', call: number, message: string]

/** A synchronous read: first everything said before it, then the read itself. */
export interface SyncRequest {
  document: string
  /** Messages that the page had put into its socket by then. */
  sent: number
  /** Messages that still wait for the socket. */
  waiting: FromPage[]
  channel: string
  args: unknown[]
}

export interface PageListener {
  /** Answers go to the document that asked, or nowhere once it has gone. */
  heard(message: FromPage, answer: (message: ToPage) => void): void
  answerSync(channel: string, args: unknown[]): unknown
}

/** The loopback channel of one page; each page has its own secret address. */
export class PageChannel {
  readonly secret = randomBytes(16).toString('hex')
  #document?: DocumentChannel

  constructor(private readonly listener: PageListener) {}

  say(message: ToPage): void {
    this.#document?.say(message)
  }

  connect(socket: WebSocket, id: string): void {
    const document = this.#of(id)
    socket.on('message', (data: Buffer) => {
      this.#hear(document, decode(data) as FromPage)
      document.countReceived()
    })
    document.open(socket)
  }

  async answer(request: SyncRequest): Promise<unknown> {
    const document = this.#of(request.document)
    await document.received(request.sent)
    for (const message of request.waiting) this.#hear(document, message)
    return this.listener.answerSync(request.channel, request.args)
  }

  /** The first sign of a new document ends the former one. */
  #of(id: string): DocumentChannel {
    if (this.#document?.id === id) return this.#document
    this.#document?.close()
    this.#document = new DocumentChannel(id)
    return this.#document
  }

  #hear(document: DocumentChannel, message: FromPage): void {
    this.listener.heard(message, (answer) => document.say(answer))
  }
}

/** What one document hears; answers may be ready before its socket is. */
class DocumentChannel {
  #socket?: WebSocket
  #unsent: Uint8Array[] = []
  #received = 0
  #waiting = new Set<() => void>()
  #closed = false

  constructor(readonly id: string) {}

  open(socket: WebSocket): void {
    this.#socket = socket
    for (const frame of this.#unsent.splice(0)) socket.send(frame)
  }

  say(message: ToPage): void {
    const frame = encode(message)
    if (this.#socket) this.#socket.send(frame)
    else if (!this.#closed) this.#unsent.push(frame)
  }

  close(): void {
    this.#closed = true
    this.#socket?.terminate()
  }

  countReceived(): void {
    this.#received++
    for (const check of this.#waiting) check()
  }

  /** Waits until as many messages have arrived. */
  received(count: number): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (this.#received < count) return
        this.#waiting.delete(check)
        resolve()
      }
      this.#waiting.add(check)
      check()
    })
  }
}

/** Serves the pages of this process on a loopback port: their channels, and the bodies of the application's schemes. */
export class Server {
  #channels = new Map<string, PageChannel>()
  #http = createServer((request, response) => this.#serve(request, response))
  #sockets = new WebSocketServer({ noServer: true, maxPayload: 0 })

  constructor() {
    this.#http.on('upgrade', (request, socket, head) => {
      const [, secret = '', document = ''] = (request.url ?? '').split('/')
      const channel = this.#channels.get(secret)
      if (!channel) return socket.destroy()
      this.#sockets.handleUpgrade(request, socket, head, (opened) => channel.connect(opened, document))
    })
  }

  async listen(): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.#http.once('error', reject).listen(0, '127.0.0.1', resolve)
    })
  }

  get origin(): string {
    return `127.0.0.1:${(this.#http.address() as AddressInfo).port}`
  }

  add(channel: PageChannel): void {
    this.#channels.set(channel.secret, channel)
  }

  remove(channel: PageChannel): void {
    this.#channels.delete(channel.secret)
  }

  #serve(request: IncomingMessage, response: ServerResponse): void {
    const [, secret = '', kind, ...rest] = (request.url ?? '').split('/')
    const channel = this.#channels.get(secret)
    response.setHeader('Access-Control-Allow-Origin', '*')
    if (!channel) return void response.writeHead(404).end()
    if (kind === 'scheme') return void answerScheme(decodeURIComponent(rest.join('/')), request, response)
    const chunks: Buffer[] = []
    request.on('data', (chunk: Buffer) => chunks.push(chunk))
    // Without an end the page went away while it asked.
    request.on('end', async () => {
      try {
        response.write(encode(await channel.answer(decode(Buffer.concat(chunks)) as SyncRequest)))
      } finally {
        // The page stands still until then, also when a listener of the application has failed.
        response.end()
      }
    })
  }
}
