/*
 * Carries a dictation over a WebSocket: start, audio, context and end go out, while progress,
 * partial text and one final come back. Until the start message is sent, frames and the newest
 * context wait in the client; then they leave in that order. `finish` sends the end and answers a
 * promise that the first final or failure settles, with `settled` guarding it against later
 * events. A refused handshake may be tried again with renewed credentials, but once audio has gone
 * out a failure ends the stream.
 */
import type { Style } from '@ravvel/contract/dictation'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { ReceivedFinal, type StreamContext, type StreamEncoding } from '@ravvel/contract/stream'
import { WebSocket } from 'ws'
import { notRegisteredSentence } from '../../shared/hotkey-texts'
import { messageOf } from '../message-of'
import { withRecovery } from './auth'
import { isEmpty, type ServiceAccess } from './client'
import type { TargetApp } from './dictation'
import { failureFor, refusalReason, ServiceFailed } from './failure'
import { appMember, wordsMember } from './metadata'
import { openSocket } from './socket'
import { countTraffic } from './traffic'

/** What the start message says of the dictation. */
export interface StreamMeta {
  /**
   * Goes into the start message in place of the stream's own id when it is set.
   */
  sessionId?: string
  encoding: StreamEncoding
  sampleRateHz?: number
  language?: string
  locale?: string
  translateTo?: string
  app?: TargetApp
  context?: StreamContext
  words?: string[]
  style?: Style
  noLog?: boolean
}

export interface StreamOptions {
  service: ServiceAccess
  sessionId: string
  /** Asked when the stream opens; without an answer the start message carries the session alone. */
  meta: () => Promise<StreamMeta>
  /**
   * Covers the opening of the socket and the wait for `meta`; a second attempt gets the full time
   * again.
   */
  connectTimeoutMs?: number
  /**
   * Replaces the limit that is otherwise worked out from the recording's length.
   */
  finalizeTimeoutMs?: number
  maxHeldBytes?: number
  log?: (line: string) => void
}

export type DictationStreamFactory = (
  dictation: Pick<StreamOptions, 'sessionId' | 'meta' | 'log'>,
) => DictationStreamClient

export function createDictationStreamFactory(
  bound: Pick<StreamOptions, 'service' | 'connectTimeoutMs' | 'finalizeTimeoutMs'>,
): DictationStreamFactory {
  return (dictation) => new DictationStreamClient({ ...bound, ...dictation })
}

/** 16 kHz mono, 16 bits. */
const PCM16_BYTES_PER_MS = 32
/** An estimate, for frames that don't say how long they are. */
const OPUS_EST_BYTES_PER_MS = 4
const DEFAULT_CONNECT_TIMEOUT_MS = 8000
const DEFAULT_BASE_FINALIZE_TIMEOUT_MS = 14_000
const MAX_FINALIZE_TIMEOUT_MS = 120_000
/** Audio kept while the stream connects: about 32 s of PCM. */
const MAX_HELD_BYTES = 1_048_576

/** How long the service may take for the text: recognising a longer dictation takes it longer. */
export function finalizeTimeoutFor(durationMs: number): number {
  // A recording of 30 s gives 14,000 + 3,000 = 17,000 ms, and the cap is reached at 1,060 s. A
  // negative length counts as 0.
  const wait = DEFAULT_BASE_FINALIZE_TIMEOUT_MS + 0.1 * Math.max(0, durationMs)
  return Math.min(MAX_FINALIZE_TIMEOUT_MS, Math.round(wait))
}

interface Frame {
  bytes: Uint8Array
  durationMs?: number
}

/**
 * One dictation's live stream: audio goes out while the person speaks, and the service answers with the text
 * at the end. Nothing here falls back by itself: every failure reaches the caller through `finish`.
 */
export class DictationStreamClient {
  /**
   * Settled by the metadata in `start`; it also decides how sent bytes are turned into time.
   */
  encoding: StreamEncoding = 'pcm16'
  audioSentBytes = 0
  framesSent = 0
  audioAckedMs = 0
  lastPartial: string | null = null
  isReady = false
  asrMode: string | null = null

  /**
   * The socket in use, null once it is let go. Its handlers compare themselves with this field, so
   * late events of an old socket change nothing.
   */
  private socket: WebSocket | null = null
  /**
   * Set by the first `open` and never cleared, which keeps the stream from connecting anew. It
   * doesn't reject, because failures are passed to `fail`.
   */
  private connecting: Promise<void> | null = null
  /**
   * Asked once in `open`, and shared by both connection attempts.
   */
  private meta: Promise<StreamMeta | null> = Promise.resolve(null)
  /**
   * From here on frames go straight to the socket instead of being held.
   */
  private started = false
  /**
   * Set before the end message, after which no audio or context may follow.
   */
  private ended = false
  private hasRecovered = false
  private sampleRateHz = SAMPLE_RATE
  /**
   * The sum of the lengths that frames stated; null while none did, and then the bytes serve as an
   * estimate.
   */
  private sentMs: number | null = null
  private held: Frame[] = []
  private heldBytes = 0
  private pendingContext: StreamContext | null = null

  /** Settles once: with the final message, or with the first failure. */
  private readonly outcome: Promise<ReceivedFinal>
  /**
   * Mirrors `outcome`, since a promise can't be asked whether it has settled.
   */
  private settled: 'final' | 'failed' | null = null
  private succeed!: (final: ReceivedFinal) => void
  private reject!: (failure: ServiceFailed) => void

  constructor(private readonly options: StreamOptions) {
    // The executor runs at once, so `succeed` and `reject` are set before any method can be
    // called.
    this.outcome = new Promise((resolve, reject) => {
      this.succeed = resolve
      this.reject = reject
    })
    // The failure is the caller's only when `finish` is asked for.
    this.outcome.catch(() => {})
  }

  get failed(): boolean {
    return this.settled === 'failed'
  }

  get heldFrameCount(): number {
    return this.held.length
  }

  /** How much of the recording has gone out. */
  get audioSentMs(): number {
    // PCM takes two bytes a sample: 16,000 × 2 / 1000 = 32 bytes per ms, so 3,200 bytes are 100
    // ms.
    const perMs = this.encoding === 'ogg_opus' ? OPUS_EST_BYTES_PER_MS : (this.sampleRateHz * 2) / 1000
    // The fallback avoids a division by zero when the metadata names a sample rate of 0.
    return Math.round(this.sentMs ?? this.audioSentBytes / (perMs || PCM16_BYTES_PER_MS))
  }

  /** Starts to connect; a failure shows at `finish`. */
  open(): void {
    if (this.connecting || this.settled) return
    this.meta = this.options.meta().catch(() => null)
    this.connecting = this.connect().catch((error) =>
      this.fail(asFailure(error, 'Could not connect dictation stream')),
    )
  }

  /** One Ogg page or piece of PCM, with its length when it is known. */
  pushFrame(bytes: Uint8Array, durationMs?: number): void {
    if (bytes.byteLength === 0 || this.settled || this.ended) return
    if (this.started) this.sendFrame({ bytes, durationMs })
    else this.hold({ bytes, durationMs })
  }

  /** The focused field's text, which is read after the recording has begun. */
  sendContextUpdate(context: StreamContext): void {
    const cleaned = cleanContext(context)
    if (!cleaned || this.settled || this.ended) return
    if (this.started) this.sendMessage({ type: 'context_update', context: cleaned })
    else this.pendingContext = cleaned
  }

  /** The recording has stopped: answers the text of the whole dictation. */
  async finish(durationMs: number): Promise<ReceivedFinal> {
    this.open()
    // The race ends the wait as soon as the stream settles, for instance by a cancel while the
    // credentials are still being fetched.
    await Promise.race([this.connecting, this.outcome])
    // Covers a final that came early, too; no end message is needed then.
    if (this.settled) return this.outcome

    this.ended = true
    this.sendMessage({ type: 'endStream', durationMs: Math.max(0, Math.round(durationMs)) })
    const limitMs = this.options.finalizeTimeoutMs ?? finalizeTimeoutFor(durationMs)
    // Starts only after the end was sent, so neither recording nor connecting uses up this limit.
    const timer = setTimeout(() => {
      const message = `Dictation stream timed out waiting for final after ${limitMs} ms`
      this.fail(new ServiceFailed('timeout', message), 'timeout')
    }, limitMs)
    return this.outcome.finally(() => clearTimeout(timer))
  }

  /** Ends the stream; the service forgets what it heard. */
  cancel(): void {
    if (this.settled) return
    // Has to come before `fail`, which closes the socket and lets go of it.
    if (this.socket?.readyState === WebSocket.OPEN) this.socket.send('{"type":"cancel"}')
    this.fail(offline('Dictation stream was cancelled'), 'cancelled')
  }

  /** Credentials that weren't refused are left alone: renewing them would wait for a dead network. */
  private connect(): Promise<void> {
    // Once the stream is settled, for instance by a cancel, no new credentials are fetched for it.
    const recover = async (reason?: string) => !this.settled && (await this.recover(reason))
    return withRecovery({ recover }, async () => {
      const headers = await this.options.service.auth.headers()
      // The status 401 puts missing credentials on a par with refused ones.
      if (isEmpty(headers)) throw new ServiceFailed('offline', notRegisteredSentence(process.platform), 401)
      await this.openSocket(headers)
    })
  }

  /** Renews the credentials, once in the life of the stream. */
  private async recover(reason?: string): Promise<boolean> {
    if (this.hasRecovered) return false
    // Set before the wait, so a second call can't start another renewal. The handshake and a later
    // error message share this one chance.
    this.hasRecovered = true
    return this.options.service.auth.recover(reason).catch(() => false)
  }

  /** Completes when the start message and everything held have been sent. */
  private openSocket(headers: Record<string, string>): Promise<void> {
    // A cancel may have come while the headers were fetched; without this check a socket would
    // open that nobody closes.
    if (this.settled) return Promise.reject(offline('Dictation stream was cancelled'))
    const socket = this.createSocket(headers)
    this.socket = socket
    return new Promise<void>((resolve, reject) => {
      const limitMs = this.options.connectTimeoutMs ?? DEFAULT_CONNECT_TIMEOUT_MS
      // Ends this attempt. Before the start it just rejects, which leaves `withRecovery` free to
      // try again. After the start the promise has long been resolved, so the failure has to go
      // through `fail`.
      const lose = (failure: ServiceFailed, reason = 'error') => {
        clearTimeout(timer)
        reject(failure)
        if (this.socket !== socket) return
        this.closeSocket(reason)
        if (this.started) this.fail(failure)
      }
      const timer = setTimeout(() => {
        const message = `Dictation stream connect timed out after ${limitMs} ms`
        lose(new ServiceFailed('timeout', message), 'connect_timeout')
      }, limitMs)

      socket.on('open', async () => {
        // The timer keeps running here, so metadata that never comes ends as a connect timeout.
        const meta = await this.meta
        // The socket may have closed or been let go during the wait for the metadata.
        if (this.socket !== socket || socket.readyState !== WebSocket.OPEN) {
          lose(offline('Dictation stream closed during handshake'))
        } else {
          clearTimeout(timer)
          // Runs without a pause up to `resolve`, so the end message from `finish` can only follow
          // the held audio.
          this.start(meta)
          resolve()
        }
      })
      socket.on('message', (data) => {
        if (this.socket === socket) this.receive(String(data))
      })
      // With this listener `ws` leaves the refused handshake to us instead of raising an error.
      // The status and the reason in the body are what recovery goes by.
      socket.on('unexpected-response', async (_request, response) => {
        const body = await readAll(response)
        const message = `Unexpected server response: ${response.statusCode}`
        lose(new ServiceFailed('offline', message, response.statusCode, refusalReason(body)))
      })
      socket.on('error', (error) => lose(offline(error.message || 'WebSocket transport error')))
      // Also fires after our own close. `closeSocket` has cleared the field by then, so a final or
      // an earlier failure stays as it is.
      socket.on('close', (code, reason) => {
        const why = reason.length > 0 ? `${code} ${reason}` : `${code}`
        lose(offline(`WebSocket closed before ${this.started ? 'final result' : 'open'}: ${why}`))
      })
    })
  }

  private createSocket(headers: Record<string, string>): WebSocket {
    try {
      return openSocket(this.options.service, '/v1/dictation/stream', headers)
    } catch (error) {
      // The constructor can throw at once, for example on an address it can't parse.
      throw offline(`Could not open WebSocket: ${messageOf(error)}`)
    }
  }

  /** Sends the start, the held audio and the waiting context in one go, so that nothing overtakes them. */
  private start(meta: StreamMeta | null): void {
    // Whatever isn't `ogg_opus`, including missing metadata, is announced as PCM.
    this.encoding = meta?.encoding === 'ogg_opus' ? 'ogg_opus' : 'pcm16'
    this.sampleRateHz = meta?.sampleRateHz ?? SAMPLE_RATE
    this.started = true
    this.sendMessage(
      startMessage(meta, this.options.sessionId, this.encoding, this.options.service.auth.noLog()),
    )
    // `splice(0)` empties the list as it hands the frames over, so none can be sent twice.
    for (const frame of this.held.splice(0)) this.sendFrame(frame)
    this.heldBytes = 0
    if (this.pendingContext) this.sendMessage({ type: 'context_update', context: this.pendingContext })
    this.pendingContext = null
  }

  private hold(frame: Frame): void {
    this.heldBytes += frame.bytes.byteLength
    this.held.push(frame)
    // Filling the limit exactly is allowed. Beyond it the stream fails as a whole, because
    // dropping frames would leave a gap in the text.
    if (this.heldBytes > (this.options.maxHeldBytes ?? MAX_HELD_BYTES)) {
      this.fail(offline('Dictation stream pre-connect buffer overflowed'))
    }
  }

  private sendFrame({ bytes, durationMs }: Frame): void {
    if (this.settled) return
    this.socket?.send(bytes)
    this.framesSent += 1
    this.audioSentBytes += bytes.byteLength
    // A stated length of 0 counts as known and ends the estimate by bytes; a negative one is
    // ignored.
    if (durationMs !== undefined && durationMs >= 0) this.sentMs = (this.sentMs ?? 0) + durationMs
  }

  private sendMessage(message: object): void {
    // A message for a socket that isn't open is dropped without an error; the close handler
    // reports the loss.
    if (this.socket?.readyState !== WebSocket.OPEN) return
    const text = JSON.stringify(message)
    countTraffic(Buffer.byteLength(text))
    this.socket.send(text)
  }

  private receive(text: string): void {
    const message = parseMessage(text)
    // Unreadable text gives null and, like an unknown type, matches no case.
    switch (message?.type) {
      case 'ready':
        this.isReady = true
        this.asrMode = typeof message.asrMode === 'string' ? message.asrMode : null
        break
      case 'ack':
        if (typeof message.audioReceivedMs === 'number') this.audioAckedMs = message.audioReceivedMs
        break
      case 'partial':
        this.lastPartial = typeof message.text === 'string' ? message.text : ''
        break
      case 'final':
        this.receiveFinal(message)
        break
      case 'error':
        void this.receiveError(message)
    }
  }

  private receiveFinal(message: object): void {
    const final = ReceivedFinal.safeParse(message)
    if (final.success) {
      // Set before the socket closes, so nothing that follows can turn the final into a failure.
      this.settled = 'final'
      this.closeSocket('done')
      // The stream's own id fills in when the service leaves it out.
      this.succeed({ ...final.data, sessionId: final.data.sessionId ?? this.options.sessionId })
    } else {
      this.fail(new ServiceFailed('service', 'Dictation stream returned an unknown final shape'))
    }
  }

  private async receiveError(message: Record<string, unknown>): Promise<void> {
    const code = typeof message.code === 'string' ? message.code : 'internal'
    const text = typeof message.message === 'string' ? message.message : `Stream error (${code})`
    const reason = typeof message.reason === 'string' ? message.reason : undefined
    const isRefused = code === 'unauthorized'
    // Let go before the renewal is awaited; otherwise the service's close could report a plain
    // lost connection first.
    this.closeSocket('error')
    // Even after a renewal the stream fails, since sent audio isn't kept and can't be sent again.
    // If a cancel or the time limit settled the stream meanwhile, this call does nothing.
    this.fail(
      isRefused && (await this.recover(reason))
        ? offline('Auth refreshed after stream 401; falling back')
        : new ServiceFailed(failureFor(code), text, isRefused ? 401 : undefined, reason),
    )
  }

  private fail(failure: ServiceFailed, closeReason = 'error'): void {
    if (this.settled) return
    // Set first, so that a second failure during the cleanup returns at once.
    this.settled = 'failed'
    this.held = []
    this.pendingContext = null
    this.closeSocket(closeReason)
    this.reject(failure)
  }

  private closeSocket(reason: string): void {
    const socket = this.socket
    // Cleared before the close, so the handlers already see the socket as let go.
    this.socket = null
    socket?.close(1000, reason)
  }

  private log(line: string): void {
    this.options.log?.(`stream ${this.options.sessionId}: ${line}`)
  }
}

const CONTEXT_TEXT_CHARS = 4000

/** Keeps what the service takes: the text nearest to the cursor, and an address only when it is whole. */
export function cleanContext(context: StreamContext): StreamContext | null {
  const cleaned: StreamContext = {
    beforeText: context.beforeText?.slice(-CONTEXT_TEXT_CHARS),
    afterText: context.afterText?.slice(0, CONTEXT_TEXT_CHARS),
    selectedText: context.selectedText?.slice(0, CONTEXT_TEXT_CHARS),
    windowTitle: context.windowTitle?.slice(0, 500),
    url: context.url && context.url.length <= 2048 ? context.url : undefined,
  }
  // Absent and empty texts are removed; a context with nothing left becomes null and isn't sent.
  const kept = Object.entries(cleaned).filter(([, text]) => text)
  return kept.length > 0 ? Object.fromEntries(kept) : null
}

/**
 * Spreading a missing value adds no member, so the message names only what is known. `noLog` is
 * sent when either the metadata or the account setting asks for it.
 */
function startMessage(
  meta: StreamMeta | null,
  sessionId: string,
  encoding: StreamEncoding,
  noLog: boolean,
): object {
  const context = meta?.context && cleanContext(meta.context)
  return {
    type: 'start',
    sessionId: meta?.sessionId ?? sessionId,
    encoding,
    sampleRateHz: meta?.sampleRateHz ?? SAMPLE_RATE,
    ...(meta?.language && { language: meta.language }),
    ...(meta?.locale && { locale: meta.locale.slice(0, 35) }),
    ...(meta?.translateTo && { translateTo: meta.translateTo }),
    ...appMember(meta?.app),
    ...(context && { context }),
    ...wordsMember(meta?.words),
    ...(meta?.style && { style: meta.style }),
    ...((meta?.noLog || noLog) && { noLog: true }),
  }
}

function parseMessage(text: string): Record<string, unknown> | null {
  try {
    const message = JSON.parse(text)
    // Valid JSON such as `5` or `"x"` is no message and becomes null as well.
    return typeof message === 'object' ? message : null
  } catch {
    return null
  }
}

/**
 * A body that is cut off or isn't JSON gives undefined, so the handshake's status is still
 * reported, just without a reason.
 */
async function readAll(stream: AsyncIterable<Buffer>): Promise<unknown> {
  try {
    const chunks: Buffer[] = []
    for await (const chunk of stream) chunks.push(chunk)
    return JSON.parse(Buffer.concat(chunks).toString())
  } catch {
    return undefined
  }
}

const offline = (message: string): ServiceFailed => new ServiceFailed('offline', message)

/**
 * A `ServiceFailed` passes unchanged and keeps its kind and status; other errors count as offline.
 */
const asFailure = (error: unknown, what: string): ServiceFailed =>
  error instanceof ServiceFailed ? error : offline(`${what}: ${messageOf(error)}`)
