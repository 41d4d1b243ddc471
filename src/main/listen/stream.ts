import { AccountFailure } from '@ravvel/contract/errors'
import { isSound } from '../../shared/listen/ids'
import { messageOf } from '../message-of'
import { Recent } from './recent'

export interface ListenStreamDeps {
  /** The chunk's sound, from wherever it can be had. */
  fetch(chunkId: string, voice: string, next: readonly string[]): Promise<Response>
  /** What the person is told of a failure. */
  sentence(error: unknown): string
  log(line: string): void
}

/** A chunk's sound as it arrives; any number of readers follow it, each at its own place. */
interface Sound {
  parts: Uint8Array[]
  size: number
  /** The whole length, as soon as it is known. */
  contentLength: number | null
  done: boolean
  error: { status: number; message: string } | null
  /** Ends when the answer began or failed. */
  headersReady: Promise<void>
  /** Readers that wait for more. */
  wakers: Set<() => void>
}

const MAX_CACHED_CHUNKS = 8
const SOUND = { 'content-type': 'audio/mpeg', 'cache-control': 'no-store' }

/** The sounds that were played last. Each is fetched once, and heard from its first byte on while the rest arrives. */
export class ListenStreamCache {
  private readonly sounds = new Recent<Sound>(MAX_CACHED_CHUNKS)
  private readonly errors = new Recent<string>(MAX_CACHED_CHUNKS * 8)

  constructor(private readonly deps: ListenStreamDeps) {}

  /** The sound itself, still arriving perhaps. */
  private ensure(chunkId: string, voice: string, next: readonly string[] = []): Sound {
    const kept = this.sounds.get(keyOf(chunkId, voice))
    return kept ?? this.follow(chunkId, voice, this.deps.fetch(chunkId, voice, next))
  }

  /** Fetches a chunk that will be played soon. */
  warm(chunkId: string, voice: string, next?: readonly string[]): void {
    if (isSound(chunkId, voice)) this.ensure(chunkId, voice, next)
  }

  /** Takes over a chunk that the service speaks already. */
  ingest(chunkId: string, voice: string, answer: Response): void {
    if (!isSound(chunkId, voice)) return
    if (this.sounds.get(keyOf(chunkId, voice))) void answer.body?.cancel().catch(() => {})
    else this.follow(chunkId, voice, Promise.resolve(answer))
  }

  /** Answers the address of a chunk, or the range of it that the player asks for. */
  async respond(
    chunkId: string,
    voice: string,
    next: readonly string[] = [],
    range: string | null = null,
  ): Promise<Response> {
    if (!isSound(chunkId, voice)) return new Response('Invalid chunk request', { status: 400 })
    const sound = this.ensure(chunkId, voice, next)
    if (next[0]) this.warm(next[0], voice, next.slice(1))
    await sound.headersReady
    if (sound.error) {
      const headers = { ...SOUND, 'content-type': 'text/plain; charset=utf-8' }
      return new Response(sound.error.message, { status: sound.error.status, headers })
    }
    return answerOf(sound, range)
  }

  /** What the person is told of a chunk that failed; null once it is fetched again. */
  lastError(chunkId: string, voice: string): string | null {
    return this.errors.peek(keyOf(chunkId, voice)) ?? null
  }

  clear(): void {
    this.sounds.clear()
    this.errors.clear()
  }

  private follow(chunkId: string, voice: string, answer: Promise<Response>): Sound {
    const key = keyOf(chunkId, voice)
    const sound: Sound = {
      parts: [],
      size: 0,
      contentLength: null,
      done: false,
      error: null,
      headersReady: Promise.resolve(),
      wakers: new Set(),
    }
    this.errors.delete(key)
    this.sounds.set(key, sound)
    const failed = (error: unknown) => {
      const status = error instanceof AccountFailure && error.status >= 400 ? error.status : 503
      sound.error = { status, message: this.deps.sentence(error) }
      this.deps.log(`listen stream ${chunkId.slice(0, 8)} failed: ${messageOf(error)}`)
      if (this.sounds.peek(key) === sound) {
        this.errors.set(key, sound.error.message)
        this.sounds.delete(key)
      }
      end(sound)
    }
    sound.headersReady = answer.then(({ headers, body }) => {
      sound.contentLength = lengthIn(headers)
      void take(sound, body).catch((error) => failed(new AccountFailure(0, 'offline', messageOf(error))))
    }, failed)
    return sound
  }
}

const keyOf = (chunkId: string, voice: string): string => `${voice}/${chunkId}`

function lengthIn(headers: Headers): number | null {
  const length = Number(headers.get('content-length'))
  return Number.isInteger(length) && length > 0 ? length : null
}

async function take(sound: Sound, body: Response['body']): Promise<void> {
  for await (const part of body ?? []) {
    if (part.length === 0) continue
    sound.parts.push(part)
    sound.size += part.length
    wake(sound)
  }
  sound.contentLength = sound.size
  end(sound)
}

function end(sound: Sound): void {
  sound.done = true
  wake(sound)
}

function wake({ wakers }: Sound): void {
  const waiting = [...wakers]
  wakers.clear()
  for (const go of waiting) go()
}

/** Without a known length, no range can be told, and the player gets everything. */
function answerOf(sound: Sound, header: string | null): Response {
  const total = sound.contentLength
  if (total === null) return new Response(streamSlice(sound, 0), { headers: SOUND })
  const range = parseRange(header)
  const first = range?.start ?? 0
  const last = Math.min(range?.end ?? Infinity, total - 1)
  if (range && first > last) {
    return new Response(null, { status: 416, headers: { 'content-range': `bytes */${total}` } })
  }
  const headers = {
    ...SOUND,
    'accept-ranges': 'bytes',
    'content-length': String(last - first + 1),
    ...(range && { 'content-range': `bytes ${first}-${last}/${total}` }),
  }
  return new Response(streamSlice(sound, first, last), { status: range ? 206 : 200, headers })
}

/** One range with a first byte; for anything else the whole sound is the answer. */
function parseRange(header: string | null): { start: number; end: number | null } | null {
  const [, from, to] = /^bytes=(\d+)-(\d*)$/i.exec(header?.trim() ?? '') ?? []
  if (from === undefined) return null
  const start = Number(from)
  const end = to ? Number(to) : null
  return end !== null && end < start ? null : { start, end }
}

/** The bytes from `first` to `last`, each as soon as it is there. */
function streamSlice(sound: Sound, first: number, last = Infinity): ReadableStream<Uint8Array> {
  let at = first
  let index = 0
  /** Where the part at `index` begins. */
  let start = 0
  let isCancelled = false
  let waiting = () => {}

  /** The next bytes that have arrived already. */
  function take(): Uint8Array | undefined {
    for (; index < sound.parts.length; index++) {
      const part = sound.parts[index]!
      const piece = part.subarray(at - start, last - start + 1)
      if (piece.length > 0) {
        at += piece.length
        return piece
      }
      start += part.length
    }
    return undefined
  }

  return new ReadableStream(
    {
      async pull(controller) {
        while (!isCancelled) {
          if (sound.error) return controller.error(new Error(sound.error.message))
          const piece = at <= last ? take() : undefined
          if (piece) return controller.enqueue(piece)
          if (at > last || sound.done) return controller.close()
          await new Promise<void>((resolve) => {
            waiting = resolve
            sound.wakers.add(resolve)
          })
        }
      },
      cancel() {
        isCancelled = true
        sound.wakers.delete(waiting)
        waiting()
      },
    },
    { highWaterMark: 0 },
  )
}
