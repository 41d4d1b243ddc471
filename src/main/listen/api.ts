/*
 * Maps calls from the application onto HTTP requests to the service's Listen endpoints and turns
 * the answers into typed values. Requests that expect JSON mostly pass through the private `json`,
 * which refuses unfit chunk ids, while those that hand on a raw `Response` use `open`; both add a
 * time limit and, for some paths, the engines header. A large file takes three ordered steps:
 * begin an upload, send its parts side by side, then complete it with the sorted list of parts. A
 * download arrives as one body that is cut into timings and sound.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import {
  type AddListenItem,
  FILE_NAME_HEADER,
  LISTEN_ENGINES_HEADER,
  type ListenChunk,
  type ListenChunks,
  ListenChunkTimings,
  type ListenDraft,
  type ListenVoices,
} from '@ravvel/contract/listen'
import type {
  AddListenMark,
  ListenAskAnswer,
  ListenAskRequest,
  ListenBook,
  ListenBookSearch,
  ListenBookSection,
  ListenFileDraft,
  ListenMark,
  ListenMarks,
  ListenUpload,
} from '@ravvel/contract/listen-books'
import { ListenDownloadStop } from '@ravvel/contract/listen-downloads'
import { listIn, parseChunkMeta } from '../../shared/listen/chunk-meta'
import { isChunkId, isVoiceId } from '../../shared/listen/ids'
import type { ReadingChunk } from '../../shared/records/bar'
import type { ListenCover } from '../../shared/records/listen'
import { recordIn, servicePath } from '../account/call'
import { type Credentials, personOnly } from '../service/auth'
import { type ServiceCall, ServiceClient, type ServicePlace } from '../service/client'

/** Text that the service began to speak; the sound of its first chunk is still arriving in `response`. */
export interface SpokenText {
  /**
   * Read from the headers of `response`, so they are known before its body has arrived.
   */
  chunks: ReadingChunk[]
  /** The voice that speaks, which may be another than was asked for. */
  voice: string
  /**
   * Handed over with its body unread.
   */
  response: Response
}

/**
 * Both fields come out of one body, which `splitListenDownload` cuts in two.
 */
export interface DownloadedChunk {
  audio: Uint8Array
  /**
   * Null when the bytes before the sound are no valid timings, also when there are none.
   */
  timings: ListenChunkTimings | null
}

/**
 * The default that `withEngines` fills in; a call that names its own `timeoutMs` keeps that one.
 */
const TIME_LIMIT_MS = 60_000
/**
 * Covers a whole file sent at once, or a single try of a single part.
 */
const FILE_LIMIT_MS = 300_000
/**
 * Only for the call that completes an upload in parts.
 */
const READING_LIMIT_MS = 600_000
const ICON_LIMIT_MS = 10_000

/** A larger file goes up in parts. */
const MOST_AT_ONCE = 50 * 1024 * 1024
/**
 * The number of workers in `sendParts`, so at most this many parts are held open together.
 */
const PARTS_AT_ONCE = 3
/**
 * Counts the first try too, so a part is repeated at most twice.
 */
const PART_TRIES = 3

/** The ways of making sound that this application handles. */
const ENGINES = 'cloud, device, device-books, cloud-languages'
/**
 * Matches the beginning of a path, so `/v1/listen/items/pdf` and a book's cover count as well,
 * while `/v1/listen/speak` and `/v1/listen/audio` don't.
 */
const CARRIES_ENGINES = /^\/v1\/listen\/(items|chunks|files|books|voices|uploads)/

const BYTES = 'application/octet-stream'

/** The Listen half of the service. Its calls fail with an `AccountFailure`. */
export class HttpListenApi {
  private readonly client: ServiceClient
  /**
   * Built without credentials, for requests that must not tell who the person is.
   */
  private readonly unsigned: ServiceClient

  constructor(
    service: ServicePlace & { auth: Credentials },
    /** Hears of each chunk whose sound is asked of the service. */
    private readonly onAudio?: (chunkId: string) => void,
  ) {
    this.client = new ServiceClient(service, personOnly(service.auth))
    this.unsigned = new ServiceClient(service, null)
  }

  addLink(link: string, voice?: string): Promise<ListenDraft> {
    const given = link.trim()
    const url = /^https?:\/\//i.test(given) ? given : `https://${given}`
    return this.add({ source: 'link', url, voice })
  }

  /** A long text comes back as a book. */
  addText(text: string, title?: string, voice?: string): Promise<ListenDraft | ListenFileDraft> {
    return this.add({ source: 'text', text, title, voice })
  }

  addNote(noteId: string, voice?: string): Promise<ListenDraft> {
    return this.add({ source: 'note', noteId, voice })
  }

  /**
   * The name travels in a header, which can't hold every character, so it is percent-encoded:
   * `é.pdf` is sent as `%C3%A9.pdf`.
   */
  addPdf(bytes: Uint8Array, name: string, voice?: string): Promise<ListenDraft> {
    return this.json({
      method: 'POST',
      path: `/v1/listen/items/pdf${queryOf({ voice })}`,
      headers: { 'content-type': 'application/pdf', [FILE_NAME_HEADER]: encodeURIComponent(name) },
      body: () => asBody(bytes),
    })
  }

  addFile(bytes: Uint8Array, name: string, voice?: string): Promise<ListenFileDraft> {
    // Exactly 52,428,800 bytes still go up in one request; one byte more takes the way in parts.
    if (bytes.length > MOST_AT_ONCE) return this.addLargeFile(bytes, name, voice)
    return this.json({
      method: 'POST',
      path: `/v1/listen/files${queryOf({ voice })}`,
      headers: { 'content-type': BYTES, [FILE_NAME_HEADER]: encodeURIComponent(name) },
      body: () => asBody(bytes),
      timeoutMs: FILE_LIMIT_MS,
    })
  }

  async addLargeFile(bytes: Uint8Array, name: string, voice?: string): Promise<ListenFileDraft> {
    const upload = await this.json<ListenUpload>({
      method: 'POST',
      path: '/v1/listen/uploads',
      json: { name, size: bytes.length },
    })
    // The upload has two ids: `id` belongs in the path, `uploadId` in the query or the body of the
    // later calls.
    const root = servicePath`/v1/listen/uploads/${upload.id}`
    const { uploadId } = upload
    // `sendParts` fails only after its other workers have ended, so the deletion can't overtake a
    // part. Nobody waits for it and its own failure is dropped, so that the caller gets the error
    // that stopped the upload.
    const parts = await this.sendParts(root, upload, bytes).catch((error) => {
      this.client.json({ method: 'DELETE', path: root + queryOf({ uploadId }) }).catch(() => {})
      throw error
    })
    return this.json({
      method: 'POST',
      path: `${root}/complete${queryOf({ voice })}`,
      json: { uploadId, name, parts },
      timeoutMs: READING_LIMIT_MS,
    })
  }

  ask(request: ListenAskRequest): Promise<ListenAskAnswer> {
    return this.json({ method: 'POST', path: '/v1/listen/ask', json: request })
  }

  /** The address that the person forwards newsletters to. */
  inbox(): Promise<{ address?: unknown }> {
    return this.json({ path: '/v1/listen/inbox' })
  }

  chunks(text: string): Promise<ListenChunks> {
    return this.json({ method: 'POST', path: '/v1/listen/chunks', json: { text } })
  }

  book(id: string): Promise<ListenBook> {
    return this.json({ path: servicePath`/v1/listen/books/${id}` })
  }

  /** Its offsets count from the book's start. */
  section(bookId: string, index: number, voice?: string): Promise<ListenBookSection> {
    const path = servicePath`/v1/listen/books/${bookId}/sections/${String(index)}`
    return this.json({ path: path + queryOf({ voice }) })
  }

  cover(bookId: string): Promise<ListenCover | null> {
    return this.picture(servicePath`/v1/listen/books/${bookId}/cover`, 'image/jpeg')
  }

  /** The small cover of a list. */
  thumb(bookId: string): Promise<ListenCover | null> {
    return this.picture(servicePath`/v1/listen/books/${bookId}/thumb`, 'image/png')
  }

  search(bookId: string, query: string): Promise<ListenBookSearch> {
    return this.json({ path: servicePath`/v1/listen/books/${bookId}/search` + queryOf({ q: query }) })
  }

  async removeBook(bookId: string, itemId: string): Promise<void> {
    const path = servicePath`/v1/listen/books/${bookId}` + queryOf({ item: itemId })
    // Goes straight to the client, so neither the default time limit nor the check of chunk ids in
    // `json` applies.
    await this.client.json({ method: 'DELETE', path })
  }

  async marks(itemId: string): Promise<ListenMark[]> {
    const { marks } = await this.json<ListenMarks>({ path: `/v1/listen/marks${queryOf({ item: itemId })}` })
    return marks
  }

  addMark(mark: AddListenMark): Promise<ListenMark> {
    return this.json({ method: 'POST', path: '/v1/listen/marks', json: mark })
  }

  async removeMark(id: string): Promise<void> {
    await this.client.json({ method: 'DELETE', path: servicePath`/v1/listen/marks/${id}` })
  }

  async voices(): Promise<ListenVoices> {
    return fitVoices(await this.json<ListenVoices>({ path: '/v1/listen/voices' }))
  }

  /** Answers as soon as the service speaks. */
  async speakStream(text: string, wantedVoice?: string): Promise<SpokenText> {
    const json = { text, voice: wantedVoice }
    const response = await this.open({ method: 'POST', path: '/v1/listen/speak', json })
    const header = (name: string) => response.headers.get(name)
    // The list may hold values of other types, which are dropped before the ids are paired with
    // their details.
    const ids = listIn(header('x-listen-chunks')).filter((id) => typeof id === 'string')
    const chunks = parseChunkMeta(header('x-listen-chunk-meta'), ids, text.length)
    // Only the first chunk is reported, as its sound is what this response carries; later ones are
    // reported when `audioStream` asks for them.
    if (chunks[0]) this.onAudio?.(chunks[0].id)
    // An empty header counts as a missing one, and without a wanted voice the result is an empty
    // string.
    return { chunks, voice: header('x-listen-voice') || wantedVoice || '', response }
  }

  /** A chunk's MP3 as it is being spoken; the service prepares the `next` ones. */
  audioStream(chunkId: string, voice: string, next: readonly string[] = []): Promise<Response> {
    // Called before the request is made, so a chunk is reported even if the request then fails.
    this.onAudio?.(chunkId)
    // Two next chunks `a` and `b` give `?voice=claire&next=a%2Cb`; an empty list joins to an empty
    // string, which `queryOf` leaves out.
    const query = queryOf({ voice, next: next.join(',') })
    return this.open({ path: servicePath`/v1/listen/audio/${chunkId}` + query })
  }

  /** A chunk to keep, with its word timings. What no other try would change fails with a `ListenDownloadStop`. */
  async downloadChunk(chunkId: string, voice: string): Promise<DownloadedChunk> {
    const path = servicePath`/v1/listen/download/${chunkId}` + queryOf({ voice })
    const read = async (response: Response) => {
      const body = new Uint8Array(await response.arrayBuffer())
      return splitListenDownload(body, response.headers.get('x-listen-timings-length'))
    }
    // This bypasses `withEngines`, so the time limit is given by hand. An error that
    // `downloadStop` doesn't recognise is thrown unchanged, which leaves it to the caller to try
    // again.
    return this.client.read({ path, timeoutMs: TIME_LIMIT_MS }, read).catch((error) => {
      throw downloadStop(error) ?? error
    })
  }

  /** Null when the chunk has none, and never will. */
  async timings(chunkId: string, voice: string): Promise<ListenChunkTimings | null> {
    const path = servicePath`/v1/listen/timings/${chunkId}` + queryOf({ voice })
    try {
      // An answer of the wrong shape counts as no timings instead of failing.
      return ListenChunkTimings.safeParse(await this.json({ path })).data ?? null
    } catch (error) {
      // Just these statuses mean that there are none; any other failure is passed on, so that a
      // passing fault isn't taken for a lasting answer.
      if (error instanceof AccountFailure && NO_TIMINGS.includes(error.status)) return null
      throw error
    }
  }

  voicePreview(id: string, range?: string | null): Promise<Response> {
    // A missing or empty range sends no such header, which asks for the whole preview.
    const headers: Record<string, string> = range ? { range } : {}
    return this.open({ path: servicePath`/v1/listen/voices/${id}/preview`, headers })
  }

  /** The icon of a website; the service doesn't learn who asks. */
  favicon(host: string): Promise<Response> {
    const path = `/v1/listen/favicon${queryOf({ host })}`
    return this.unsigned.open({ path, timeoutMs: ICON_LIMIT_MS })
  }

  private add(item: AddListenItem): Promise<ListenDraft> {
    return this.json({ method: 'POST', path: '/v1/listen/items', json: item })
  }

  /** Parts finish in any order. When one doesn't get through, none of the others is under way any more. */
  private async sendParts(root: string, { uploadId, partBytes, parts }: ListenUpload, bytes: Uint8Array) {
    const sent: UploadedPart[] = []
    // Shared by all workers: it ends requests under way and keeps the loops from starting another
    // part.
    const stop = new AbortController()
    let last = 0
    const worker = async () => {
      while (last < parts && !stop.signal.aborted) {
        // Parts count from 1. No `await` stands between the check of `last` and its increase, so
        // two workers can't take the same number.
        const number = ++last
        // A view, not a copy. With 250 bytes and `partBytes` 100, part 3 asks for 200 to 300 and
        // gets the 50 bytes that are left.
        const part = bytes.subarray((number - 1) * partBytes, number * partBytes)
        const path = `${root}/parts/${number}${queryOf({ uploadId })}`
        sent.push(await this.sendPart(path, part, stop.signal))
      }
    }
    const work = Array.from({ length: PARTS_AT_ONCE }, worker)
    // `Promise.all` fails at the first error while other workers still run. They are aborted and
    // then awaited, and only after that does the first error go up.
    await Promise.all(work).catch(async (error) => {
      stop.abort()
      await Promise.allSettled(work)
      throw error
    })
    // Workers add parts in the order they finish, so the list is put back in the order of the
    // file.
    return sent.sort((one, other) => one.partNumber - other.partNumber)
  }

  private async sendPart(path: string, bytes: Uint8Array, signal: AbortSignal): Promise<UploadedPart> {
    // Needs no condition, since each round returns, throws or goes on to the next try at once.
    for (let tries = 1; ; tries++) {
      try {
        // The `await` matters: without it a failed request would leave the method past the `catch`
        // and never be repeated.
        return await this.json({
          method: 'PUT',
          path,
          headers: { 'content-type': BYTES },
          body: () => asBody(bytes),
          timeoutMs: FILE_LIMIT_MS,
          signal,
        })
      } catch (error) {
        // An aborted part isn't tried again, even when it has tries left.
        if (tries === PART_TRIES || signal.aborted) throw error
      }
    }
  }

  /**
   * Every failure becomes null, so a book without a picture and a service out of reach look the
   * same to the caller.
   */
  private async picture(path: string, usualType: string): Promise<ListenCover | null> {
    const read = async (response: Response) => {
      // `image/png; charset=x` yields `image/png`; a missing or empty header yields `usualType`.
      const [type] = (response.headers.get('content-type') ?? '').split(';')
      return { bytes: new Uint8Array(await response.arrayBuffer()), type: type?.trim() || usualType }
    }
    return this.client.read(withEngines({ path }), read).catch(() => null)
  }

  /** What the service answers is taken as it comes, but never an answer that was cut off. */
  private async json<T>(call: ServiceCall): Promise<T> {
    const answer = await this.client.json<T & { chunks?: ListenChunk[] }>(withEngines(call))
    // Hands the answer back unchanged, so no field is held against a schema here.
    const parse = () => answer
    // An answer without `chunks` passes, as the list is then empty. A single unfit id makes the
    // whole answer fail.
    const { chunks = [] } = recordIn({ parse }, answer)
    // They become the names of files.
    if (!chunks.every(({ id }) => isChunkId(id)))
      throw new AccountFailure(502, 'provider_error', 'The service named a chunk as it never does')
    return answer
  }

  private open(call: ServiceCall): Promise<Response> {
    return this.client.open(withEngines(call))
  }
}

function withEngines(call: ServiceCall): ServiceCall {
  // False for a path that doesn't match, and spreading false adds no header.
  const engines = CARRIES_ENGINES.test(call.path) && { [LISTEN_ENGINES_HEADER]: ENGINES }
  // The call is spread after the default and its headers after the engines, so what a call sets
  // itself wins.
  return { timeoutMs: TIME_LIMIT_MS, ...call, headers: { ...engines, ...call.headers } }
}

/**
 * Changes the type alone; the bytes are neither copied nor checked.
 */
const asBody = (bytes: Uint8Array) => bytes as Uint8Array<ArrayBuffer>

/**
 * `timings` reads this only when it is called, by which time the module has loaded, so it may
 * stand below the class.
 */
const NO_TIMINGS = [404, 405, 501]

/**
 * The answer to one sent part, which goes back to the service in the completing call.
 */
interface UploadedPart {
  partNumber: number
  etag: string
}

/** The query of an address, without what is missing or empty. */
function queryOf(values: Record<string, string | undefined>): string {
  // Drops undefined and empty strings but keeps `0`, which is a string with content. Names go in
  // unencoded, so they have to be plain words.
  const given = Object.entries(values).filter(([, value]) => value)
  return given.length
    ? `?${given.map(([name, value]) => `${name}=${encodeURIComponent(value!)}`).join('&')}`
    : ''
}

function downloadStop(error: unknown): ListenDownloadStop | null {
  if (!(error instanceof AccountFailure)) return null
  const { reason, status, message } = error
  // The reason is looked at before the status, so a reached limit is reported as such whatever
  // status came with it.
  if (reason === 'listen_limit') return new ListenDownloadStop('limit', message)
  if (status === 401) return new ListenDownloadStop('signed_out', message)
  // Null tells `downloadChunk` to throw the error it already has.
  return status === 404 ? new ListenDownloadStop('gone', message) : null
}

/** A downloaded chunk begins with its word timings as JSON, `timingsLength` bytes of it. */
export function splitListenDownload(body: Uint8Array, timingsLength: string | null): DownloadedChunk {
  // A missing, negative or unreadable length becomes 0, which leaves the whole body as sound. A
  // length past the end is capped: of 1000 bytes, `120` leaves 880 of sound and `5000` leaves
  // none.
  const length = Math.min(body.length, Math.max(0, Math.floor(Number(timingsLength)) || 0))
  // Both are views of `body`, so keeping the sound keeps the memory of the timings too.
  return { audio: body.subarray(length), timings: timingsIn(body.subarray(0, length)) }
}

/**
 * No bytes, broken JSON and a wrong shape all end in null, so that bad timings don't cost the
 * person the sound.
 */
function timingsIn(bytes: Uint8Array): ListenChunkTimings | null {
  try {
    return ListenChunkTimings.parse(JSON.parse(new TextDecoder().decode(bytes)))
  } catch {
    return null
  }
}

/** Only those whose ids are fit for the names of files. */
export function fitVoices({ voices, defaults }: ListenVoices): ListenVoices {
  // A default with an unfit id is left out, so its key may be absent from the result in spite of
  // the type.
  const fit = Object.entries(defaults).filter(([, id]) => isVoiceId(id))
  return {
    voices: voices.filter(({ id }) => isVoiceId(id)),
    defaults: Object.fromEntries(fit) as ListenVoices['defaults'],
  }
}
