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
  /** Messages that the page had put into its socket by then. */
  sent: number
  /** Messages that still wait for the socket. */
  waiting: FromPage[]
  channel: string
  args: unknown[]
}

export interface PageListener {
  opened(): void
  heard(message: FromPage): void
  answerSync(channel: string, args: unknown[]): unknown
}

/** The loopback channel of one page; each page has its own secret address. */
export class PageChannel {
  readonly secret = randomBytes(16).toString('hex')
  #socket?: WebSocket
  #received = 0
  #onReceived = new Set<() => void>()

  constructor(private readonly listener: PageListener) {}

  say(message: ToPage): void {
    this.#socket?.send(encode(message))
  }

  /** A new document of the page connects: what the former one had open is over. */
  connect(socket: WebSocket): void {
    this.#socket?.terminate()
    this.#socket = socket
    this.#received = 0
    socket.on('message', (data: Buffer) => {
      if (this.#socket !== socket) return
      this.listener.heard(decode(data) as FromPage)
      this.#received++
      for (const check of this.#onReceived) check()
    })
    socket.on('close', () => {
      if (this.#socket === socket) this.#socket = undefined
    })
    this.listener.opened()
  }

  async answer(request: SyncRequest): Promise<unknown> {
    await this.#allReceived(request.sent)
    for (const message of request.waiting) this.listener.heard(message)
    return this.listener.answerSync(request.channel, request.args)
  }

  #allReceived(count: number): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (this.#received < count) return
        this.#onReceived.delete(check)
        resolve()
      }
      this.#onReceived.add(check)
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
      const channel = this.#channels.get(request.url?.split('/')[1] ?? '')
      if (!channel) return socket.destroy()
      this.#sockets.handleUpgrade(request, socket, head, (opened) => channel.connect(opened))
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

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, secret = '', kind, ...rest] = (request.url ?? '').split('/')
    const channel = this.#channels.get(secret)
    response.setHeader('Access-Control-Allow-Origin', '*')
    if (!channel) return void response.writeHead(404).end()
    if (kind === 'scheme') {
      return answerScheme(decodeURIComponent(rest.join('/')), request, response)
    }
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const answer = await channel.answer(decode(Buffer.concat(chunks)) as SyncRequest)
    response.end(encode(answer))
  }
}
