import type { ServerResponse } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'
import { Session } from '@ravvel/contract/account'
import { ErrorCode } from '@ravvel/contract/errors'
import { email } from '@ravvel/contract/values'
import type { WebSocket } from 'ws'
import * as z from 'zod'
import { signInAs } from './accounts/sign-in'
import { Refusal } from './refusal'
import type { Service } from './service'

/** How the service misbehaves in a test, for the next calls of one route or of any. */
export const Fault = z.object({
  /** Such as "POST /v1/dictations", with parameters as the route names them; absent: any call. */
  route: z.string().optional(),
  times: z.int().min(1).default(1),
  refuse: z
    .object({
      code: ErrorCode,
      message: z.string().default('Refused for a test'),
      reason: z.string().optional(),
      status: z.int().optional(),
      retryAfter: z.number().optional(),
    })
    .optional(),
  /** Answers so much later. A live stream sends each of its messages later. */
  delayMs: z.number().optional(),
  /** Ends the connection after so many bytes of the answer. */
  cutAfterBytes: z.int().min(0).optional(),
  /** Lets the answer arrive as slowly as this. */
  bytesPerSecond: z.number().positive().optional(),
  /** Leaves out how long the answer is. */
  noLength: z.boolean().optional(),
  /** Takes the call and never answers. */
  silent: z.boolean().optional(),
  /** Ends the connection at once. */
  drop: z.boolean().optional(),
})
export type Fault = z.infer<typeof Fault>

export class Faults {
  private waiting: Fault[] = []

  /** The fault that befalls this call; it is used up after its times. */
  take(route: string): Fault | undefined {
    const fault = this.waiting.find((it) => !it.route || it.route === route)
    if (fault && --fault.times === 0) this.waiting = this.waiting.filter((it) => it !== fault)
    return fault
  }

  /** The addresses that only a test may reach: they set and clear faults, and sign in without a code. */
  area(service: Service): void {
    const { route } = service
    const SignIn = z.object({ email })
    route('POST /test/sign-in', { auth: 'anyone', body: SignIn, answer: Session }, ({ body }) =>
      signInAs(service, null, body),
    )
    route('POST /test/faults', { auth: 'anyone', body: Fault }, ({ body }) => {
      this.waiting.push(body)
    })
    route('DELETE /test/faults', { auth: 'anyone' }, () => {
      this.waiting = []
    })
  }
}

const never = new Promise<never>(() => {})

/** Lets a fault befall an answer that has not begun; what it leaves alone goes on as usual. */
export async function befall(fault: Fault, response: ServerResponse): Promise<void> {
  if (fault.delayMs) await pause(fault.delayMs)
  if (fault.silent) await never
  if (fault.drop) {
    response.socket?.destroy()
    await never
  }
  if (fault.refuse) throw refusalOf(fault.refuse)
  if (fault.cutAfterBytes !== undefined) cutOff(response, fault.cutAfterBytes)
  if (fault.bytesPerSecond) slowDown(response, fault.bytesPerSecond)
  if (fault.noLength) hideLength(response)
}

const refusalOf = ({ code, message, ...details }: NonNullable<Fault['refuse']>): Refusal =>
  new Refusal(code, message, details)

function cutOff(response: ServerResponse, limit: number): void {
  let left = limit
  const write = response.write.bind(response) as (piece: Uint8Array, done?: () => void) => boolean
  const cut = (piece?: unknown): boolean => {
    const whole = typeof piece === 'string' ? Buffer.from(piece) : piece
    if (!(whole instanceof Uint8Array)) return true
    const part = whole.subarray(0, left)
    left -= part.length
    return write(part, left > 0 ? undefined : () => response.socket?.destroy())
  }
  response.write = cut as typeof response.write
  response.end = ((piece?: unknown) => {
    cut(piece)
    return response
  }) as typeof response.end
}

const SLOW_STEP_MS = 50

function slowDown(response: ServerResponse, bytesPerSecond: number): void {
  const write = response.write.bind(response) as (piece: Uint8Array) => boolean
  const end = response.end.bind(response) as () => ServerResponse
  const step = Math.max(1, Math.round((bytesPerSecond * SLOW_STEP_MS) / 1000))
  let sent = Promise.resolve()
  const send = async (whole: Uint8Array) => {
    for (let at = 0; at < whole.length && !response.destroyed; at += step) {
      write(whole.subarray(at, at + step))
      await pause(SLOW_STEP_MS)
    }
    response.emit('drain')
  }
  response.write = ((piece: Uint8Array | string) => {
    sent = sent.then(() => send(Buffer.from(piece as Uint8Array)))
    return false
  }) as typeof response.write
  response.end = ((piece?: Uint8Array | string) => {
    if (piece) response.write(piece)
    void sent.then(() => end())
    return response
  }) as typeof response.end
}

function hideLength(response: ServerResponse): void {
  const writeHead = response.writeHead.bind(response)
  response.writeHead = ((status: number, { 'Content-Length': _, ...headers }: Record<string, string> = {}) =>
    writeHead(status, headers)) as typeof response.writeHead
}

/** The same faults on a socket that is open. */
export function befallSocket(fault: Fault, socket: WebSocket): void {
  const send = socket.send.bind(socket) as (data: string) => void
  let left = fault.cutAfterBytes ?? Number.POSITIVE_INFINITY
  socket.send = ((data: string) => {
    if (fault.silent) return
    left -= data.length
    if (left < 0) socket.terminate()
    else if (fault.delayMs) setTimeout(() => send(data), fault.delayMs)
    else send(data)
  }) as typeof socket.send
  if (fault.drop) socket.terminate()
}
