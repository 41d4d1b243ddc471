/*
 * Carries everything that notes ask of the service, and turns its answers and refusals into
 * checked values or sentences for the person. Most methods go through `call` to `send`, which adds
 * the workspace header and the timeout; `enhance` and `exportDocx` reach the client directly and
 * set both themselves. A write-up arrives as an event stream or as one JSON answer, and `resultOf`
 * reads the outcome of either. The functions after the class work on the failures: whether another
 * way is worth a try, which chunks are missing, and what to tell the person.
 */
import { readFile } from 'node:fs/promises'
import { WORKSPACE_HEADER } from '@ravvel/contract/account'
import { AccountFailure } from '@ravvel/contract/errors'
import {
  type AskAcrossAnswer,
  type AskAcrossQuestion,
  type AskAnswer,
  type AttendeeSendState,
  type AutosendResult,
  CHUNK_START_HEADER,
  type ChunkResult,
  type ConnectionProvider,
  type ConnectionsList,
  type DidMeetingEndResponse,
  type EnhancedLine,
  EnhancedLineKind,
  type EnhanceMeetingRequest,
  type FinishMeeting,
  type FolderSend,
  type FollowUpEmailResponse,
  type Meeting,
  NOTE_TITLE_MAX_CHARS,
  type NoteShareState,
  type SendNoteRequest,
  type SendNoteResult,
  type SendTargets,
  type SetFolderSend,
  ShareVisibility,
  type UpdateNoteShareRequest,
} from '@ravvel/contract/notes'
import { isRecord } from '@ravvel/contract/record'
import { parseAttendeeSend } from '../../shared/attendee-send'
import { type MessageKey, t } from '../../shared/i18n'
import { servicePath } from '../account/call'
import { formatResetAt, sentenceFor } from '../account/sentences'
import { personOnly } from '../service/auth'
import { type Method, readJson, type ServiceAccess, type ServiceCall, ServiceClient } from '../service/client'
import { readEvents } from '../service/event-stream'

/**
 * Applies to a call that names no time of its own; a write-up gets twice as long.
 */
const TIMEOUT_MS = 90_000
const ENHANCE_TIMEOUT_MS = 180_000

// What the service takes at most; what is kept here may be longer.
const MOST_WORDS = 500
export const TYPED_LENGTH = 50_000
const TAIL_LENGTH = 4000

/** How a write-up comes along. */
export interface EnhanceCallbacks {
  /**
   * Comes only from a stream; a JSON answer brings its lines through `onLine` and no phase.
   */
  onStatus?(phase: 'analyzing' | 'enhancing'): void
  onLine?(line: EnhancedLine): void
}

export interface EnhanceResult {
  enhancedLines: EnhancedLine[]
  /** The rest is absent when the service didn't tell. */
  meeting?: Meeting
  /**
   * Null is what the service said, while an absent member means that it said nothing usable.
   */
  shareUrl?: string | null
  shareToken?: string | null
  shareVisibility?: ShareVisibility
}

/**
 * Mapping over the public keys drops the private members. With them, only an instance of the class
 * would fit the type; without them, a plain object with the same methods does.
 */
export type NotesApi = Pick<HttpNotesApi, keyof HttpNotesApi>

/** The service's calls for notes. Each is made in a workspace, and fails with an `AccountFailure`. */
export class HttpNotesApi {
  private readonly client: ServiceClient

  constructor(
    service: ServiceAccess,
    /** The language that the person chose to speak; null when they chose none. */
    private readonly language: () => string | null = () => null,
  ) {
    this.client = new ServiceClient(service, personOnly(service.auth))
  }

  create(id: string, workspaceId: string, startedAt: number, words: string[], title?: string) {
    // Asked anew for each note, so a changed choice counts from the next one on. Null leaves the
    // member out of the body.
    const language = this.language()
    // Spreading null or `false` adds nothing, so members without a value are absent rather than
    // empty. Of 700 words the first 500 go out.
    const json = {
      id,
      startedAt,
      ...(language && { language }),
      ...titleMember(title),
      ...(words.length > 0 && { words: words.slice(0, MOST_WORDS) }),
    }
    return this.call<Meeting>(workspaceId, 'POST', '/v1/notes', json)
  }

  /** Sends a piece of the recording; a file that is gone fails with its own error. */
  async upload(id: string, workspaceId: string, index: number, startMs: number, path: string) {
    // Read before the request is made, so a missing file costs no call. Its error is no
    // `AccountFailure`, and the checks at the end of this module answer false or null for it.
    const sound = await readFile(path)
    return this.send<ChunkResult>(workspaceId, {
      method: 'PUT',
      path: servicePath`/v1/notes/${id}/chunks/${String(index)}`,
      headers: { 'content-type': 'audio/wav', [CHUNK_START_HEADER]: String(Math.round(startMs)) },
      // Hands out the bytes already in memory, so asking for the body again doesn't touch the
      // file.
      body: () => sound,
    })
  }

  finish(id: string, workspaceId: string, body: FinishMeeting) {
    return this.call<Meeting>(workspaceId, 'POST', servicePath`/v1/notes/${id}/finish`, fitting(body))
  }

  /** The write-up, line by line where the service streams it. */
  enhance(
    id: string,
    workspaceId: string,
    body: EnhanceMeetingRequest,
    callbacks: EnhanceCallbacks = {},
    signal?: AbortSignal,
  ): Promise<EnhanceResult> {
    // Doesn't go through `send`, because the response has to be read according to its type. The
    // workspace header and the longer timeout are therefore set here.
    const call: ServiceCall = {
      method: 'POST',
      path: servicePath`/v1/notes/${id}/enhance`,
      headers: { [WORKSPACE_HEADER]: workspaceId, accept: 'text/event-stream, application/json' },
      json: fitting(body),
      timeoutMs: ENHANCE_TIMEOUT_MS,
      signal,
    }
    return this.client.read(call, async (response) => {
      // The answer's own type decides how it is read, since the request accepts both.
      const type = response.headers.get('content-type') ?? ''
      if (type.includes('text/event-stream')) return consumeEnhanceSse(response, callbacks)
      const answer = type.includes('application/json') ? await readJson(response) : null
      // An answer that is neither a stream nor JSON with an array of lines becomes a failure that
      // `isEnhanceFallbackError` recognizes. An empty array passes and gives a result without
      // lines.
      if (!isRecord(answer) || !Array.isArray(answer.enhancedLines)) {
        throw new AccountFailure(501, 'non_sse', 'Streaming enhancement not supported by server')
      }
      // The token is left out of a JSON result, while a streamed one keeps it. The lines are then
      // told one by one, so a caller that listens to `onLine` gets them either way.
      const { shareToken: _, ...result } = resultOf(answer)
      for (const line of result.enhancedLines) callbacks.onLine?.(line)
      return result
    })
  }

  followUpEmail(id: string, workspaceId: string) {
    return this.call<FollowUpEmailResponse>(
      workspaceId,
      'POST',
      servicePath`/v1/notes/${id}/follow-up-email`,
      {},
    )
  }

  getShare(id: string, workspaceId: string) {
    return this.call<NoteShareState>(workspaceId, 'GET', servicePath`/v1/notes/${id}/share`)
  }

  updateShare(id: string, workspaceId: string, patch: UpdateNoteShareRequest) {
    return this.call<NoteShareState>(workspaceId, 'PUT', servicePath`/v1/notes/${id}/share`, patch)
  }

  /** A new link; the old one stops working. */
  rotateShare(id: string, workspaceId: string) {
    return this.call<NoteShareState>(workspaceId, 'POST', servicePath`/v1/notes/${id}/share/rotate`, {})
  }

  ask(id: string, workspaceId: string, question: string, typedNotes?: string) {
    // Empty typed notes are left out, and longer ones are cut by `fitting`; the question goes as
    // it is.
    const json = fitting({ question, ...(typedNotes && { typedNotes }) })
    return this.call<AskAnswer>(workspaceId, 'POST', servicePath`/v1/notes/${id}/ask`, json)
  }

  askAll(workspaceId: string, question: string, more: Omit<AskAcrossQuestion, 'question'> = {}) {
    return this.call<AskAcrossAnswer>(workspaceId, 'POST', '/v1/notes/ask', { question, ...more })
  }

  /** Judges by the last words whether a call is over. */
  didEnd(id: string, workspaceId: string, tailWords?: string) {
    // Cuts from the front, because the end of the talk is what tells: of 10,000 characters the
    // last 4000 go out. Without words the body is an empty object.
    const json = tailWords ? { tailWords: tailWords.slice(-TAIL_LENGTH) } : {}
    return this.call<DidMeetingEndResponse>(workspaceId, 'POST', servicePath`/v1/notes/${id}/did-end`, json)
  }

  nameSpeaker(id: string, workspaceId: string, voice: string, name: string | null) {
    return this.call<Meeting>(workspaceId, 'PUT', servicePath`/v1/notes/${id}/speakers/${voice}`, { name })
  }

  async remove(id: string, workspaceId: string): Promise<void> {
    await this.call(workspaceId, 'DELETE', servicePath`/v1/notes/${id}`)
  }

  /** The note as the service has it. */
  get(id: string, workspaceId: string) {
    // Nothing here checks the answer, and the type says so: a caller must look for each member
    // before using it.
    return this.call<Partial<Meeting> | undefined>(workspaceId, 'GET', servicePath`/v1/notes/${id}`)
  }

  connections(workspaceId: string) {
    return this.call<ConnectionsList>(workspaceId, 'GET', '/v1/connections')
  }

  connectStart(workspaceId: string, provider: ConnectionProvider) {
    return this.call<{ url: string }>(workspaceId, 'POST', `/v1/connections/${provider}/start`, {})
  }

  async disconnect(workspaceId: string, provider: ConnectionProvider): Promise<void> {
    await this.call(workspaceId, 'DELETE', `/v1/connections/${provider}`)
  }

  sendTargets(workspaceId: string, provider: ConnectionProvider, query = '') {
    // An empty query stays an empty string, so the path ends at `targets`. Otherwise it is
    // escaped: `a&b` becomes `?q=a%26b` and can't start a second parameter.
    const search = query && `?q=${encodeURIComponent(query)}`
    return this.call<SendTargets>(workspaceId, 'GET', `/v1/connections/${provider}/targets${search}`)
  }

  sendNote(id: string, workspaceId: string, request: SendNoteRequest) {
    return this.call<SendNoteResult>(workspaceId, 'POST', servicePath`/v1/notes/${id}/send`, request)
  }

  folderSend(workspaceId: string, folderId: string) {
    return this.call<FolderSend>(workspaceId, 'GET', servicePath`/v1/folders/${folderId}/send`)
  }

  async setFolderSend(workspaceId: string, folderId: string, to: SetFolderSend): Promise<void> {
    await this.call(workspaceId, 'PUT', servicePath`/v1/folders/${folderId}/send`, to)
  }

  async clearFolderSend(workspaceId: string, folderId: string): Promise<void> {
    await this.call(workspaceId, 'DELETE', servicePath`/v1/folders/${folderId}/send`)
  }

  /** Posts a note to its folder's place, once. */
  autosend(id: string, workspaceId: string) {
    return this.call<AutosendResult>(workspaceId, 'POST', servicePath`/v1/notes/${id}/autosend`, {})
  }

  attendeeSend(id: string, workspaceId: string) {
    return this.sending(workspaceId, 'GET', servicePath`/v1/notes/${id}/attendee-send`)
  }

  /** The notes never go out. */
  cancelAttendeeSend(id: string, workspaceId: string) {
    return this.sending(workspaceId, 'POST', servicePath`/v1/notes/${id}/attendee-send/cancel`)
  }

  /** Every recipient's link stops working. */
  attendeeLinksOff(id: string, workspaceId: string) {
    return this.sending(workspaceId, 'POST', servicePath`/v1/notes/${id}/attendee-send/links-off`)
  }

  /** The bytes of a Word document. */
  exportDocx(workspaceId: string, title: string, markdown: string): Promise<Uint8Array> {
    return this.client.bytes({
      method: 'POST',
      path: '/v1/export/note.docx',
      headers: { [WORKSPACE_HEADER]: workspaceId },
      json: { title, markdown },
      timeoutMs: TIMEOUT_MS,
    })
  }

  /**
   * Shared by the three attendee calls, so that each answer passes `parseAttendeeSend` before
   * anyone sees it. A POST carries an empty object, a GET no body.
   */
  private async sending(
    workspaceId: string,
    method: Method,
    path: string,
  ): Promise<AttendeeSendState | null> {
    return parseAttendeeSend(await this.call(workspaceId, method, path, method === 'POST' ? {} : undefined))
  }

  private call<T>(workspaceId: string, method: Method, path: string, json?: object): Promise<T> {
    return this.send<T>(workspaceId, { method, path, json })
  }

  /**
   * The order of the spreads matters. A timeout in `call` replaces the default, and the merged
   * headers come last; otherwise the call's own headers, such as those of `upload`, would push out
   * the workspace.
   */
  private send<T>(workspaceId: string, call: ServiceCall): Promise<T> {
    const headers = { [WORKSPACE_HEADER]: workspaceId, ...call.headers }
    return this.client.json<T>({ timeoutMs: TIMEOUT_MS, ...call, headers })
  }
}

/**
 * Trims before cutting, so leading blanks don't use up the length. A title of blanks gives no
 * member at all, and the service is never sent an empty one.
 */
function titleMember(title = ''): { title?: string } {
  const shown = title.trim().slice(0, NOTE_TITLE_MAX_CHARS)
  return shown ? { title: shown } : {}
}

/**
 * Shortens what the service limits and passes the other members through. Typed notes of 60,000
 * characters become 50,000; unlike a blank title, empty typed notes that were given stay in the
 * body. The caller's object isn't changed.
 */
function fitting<T extends { title?: string; typedNotes?: string }>(body: T): T {
  const { title, typedNotes, ...rest } = body
  return {
    ...rest,
    ...titleMember(title),
    ...(typedNotes !== undefined && { typedNotes: typedNotes.slice(0, TYPED_LENGTH) }),
  } as T
}

/**
 * Lenient, so that one odd line doesn't cost the write-up: an unknown kind becomes a bullet, and
 * any origin but `typed` counts as the transcript. Only a line without text is refused.
 */
function parseEnhancedLine(value: unknown): EnhancedLine | null {
  if (!isRecord(value) || typeof value.text !== 'string' || !value.text) return null
  const kind = EnhancedLineKind.safeParse(value.kind).data ?? 'bullet'
  return { kind, text: value.text, from: value.from === 'typed' ? 'typed' : 'transcript' }
}

/**
 * Gives undefined for an unknown value instead of throwing, so `resultOf` can simply leave the
 * member out.
 */
export const parseVisibility = (value: unknown): ShareVisibility | undefined =>
  ShareVisibility.safeParse(value).data

const textOrNull = (value: unknown): value is string | null => typeof value === 'string' || value === null

/**
 * Keeps each member only when it has the expected form; unusable lines drop out of the list one by
 * one. The meeting is only checked for being a record, so its members are as the service sent
 * them.
 */
function resultOf(data: Record<string, unknown>): EnhanceResult {
  const { meeting, enhancedLines, shareUrl, shareToken } = data
  const shareVisibility = parseVisibility(data.shareVisibility)
  return {
    enhancedLines: (Array.isArray(enhancedLines) ? enhancedLines : []).flatMap(
      (line) => parseEnhancedLine(line) ?? [],
    ),
    ...(isRecord(meeting) && { meeting: meeting as unknown as Meeting }),
    ...(textOrNull(shareUrl) && { shareUrl }),
    ...(textOrNull(shareToken) && { shareToken }),
    ...(shareVisibility && { shareVisibility }),
  }
}

/**
 * Broken JSON and JSON that is no record both give null, which makes the stream's reader pass over
 * the event.
 */
function parsed(data: string): Record<string, unknown> | null {
  try {
    const value = JSON.parse(data)
    return isRecord(value) ? value : null
  } catch {
    return null
  }
}

/** Reads a write-up to its end. Without a last word from the service, the lines that came are the result. */
async function consumeEnhanceSse(
  answer: Response,
  { onStatus, onLine }: EnhanceCallbacks,
): Promise<EnhanceResult> {
  // Kept beside the callbacks, because the stream may end without `done`, or with a `done` that
  // has no lines.
  const streamed: EnhancedLine[] = []
  let result: EnhanceResult | null = null
  await readEvents(answer, (event, text) => {
    const data = parsed(text)
    if (!data) return
    // Any phase other than `analyzing` is told as `enhancing`.
    if (event === 'status') onStatus?.(data.phase === 'analyzing' ? 'analyzing' : 'enhancing')
    if (event === 'error') throw streamFailure(data)
    if (event === 'line') {
      const line = parseEnhancedLine(data)
      if (!line) return
      streamed.push(line)
      onLine?.(line)
    }
    if (event === 'done') {
      // Lines in the last event win over the streamed ones, and aren't told to `onLine` again.
      // After three streamed lines and a `done` without any, the result has those three.
      const final = resultOf(data)
      result = {
        ...final,
        enhancedLines: final.enhancedLines.length > 0 ? final.enhancedLines : [...streamed],
      }
    }
  })
  if (result) return result
  if (streamed.length > 0) return { enhancedLines: streamed }
  // The code, not the status 502, makes `isEnhanceFallbackError` accept this failure.
  throw new AccountFailure(502, 'non_sse', 'Enhancement stream ended without content')
}

/**
 * Takes the details from a nested `error` record, or from the event itself when there is none. The
 * status is always 500, so a limit met during a stream shows only in `reason`.
 */
function streamFailure(data: Record<string, unknown>): AccountFailure {
  const { code, message, reason } = isRecord(data.error) ? data.error : data
  const text = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise)
  const named = typeof reason === 'string' ? reason : undefined
  return new AccountFailure(500, text(code, 'internal'), text(message, 'Enhancement failed'), named)
}

/** This service can't do what was asked, and another way is worth a try. */
export const isEnhanceFallbackError = (error: unknown): boolean =>
  error instanceof AccountFailure &&
  ([404, 405, 501].includes(error.status) || ['non_sse', 'unsupported'].includes(error.code))

/** The service refuses until the person's time is up or their limit is raised. */
export const isLimitRefusal = (error: unknown): boolean =>
  error instanceof AccountFailure &&
  (['storage_limit', 'meeting_limit'].includes(error.reason ?? '') || error.status === 402)

/** The chunks that the service never got, as a refusal to write up names them; null for any other failure. */
export function missingChunks(error: unknown): number[] | null {
  // An empty list differs from null: chunks are missing, but the refusal didn't name them.
  if (!(error instanceof AccountFailure) || error.status !== 409) return null
  const { reason, message } = error
  if (reason !== 'missing_chunks' && !/not received/i.test(message)) return null
  // Takes the digits, commas and blanks after a colon: `not received: 3, 7` gives 3 and 7. Without
  // such a list, splitting the empty text leaves one empty piece, which the filter for digits
  // removes.
  const list = /:\s*([\d,\s]+)/.exec(message)?.[1] ?? ''
  return list
    .split(',')
    .map((piece) => piece.trim())
    .filter((piece) => /^\d+$/.test(piece))
    .map(Number)
}

type Device = 'mac' | 'win' | 'other'

/**
 * Platforms not listed here, macOS among them, get the `mac` sentences through the fallback in
 * `notesSentence`.
 */
const DEVICES: Partial<Record<string, Device>> = { win32: 'win', linux: 'other' }

/**
 * The cast hides a missing text from the compiler: a new name needs its message for all three
 * devices, such as `notes.error.offline.win`.
 */
const key = (name: string, device: Device) => `notes.error.${name}.${device}` as MessageKey

const isOffline = (error: unknown) => error instanceof AccountFailure && error.code === 'offline'

/** Why something that was asked of the service didn't happen; nothing of it is kept to be sent later. */
export const requestSentence = (error: unknown): string =>
  isOffline(error) ? t('notes.ask.error.unreachable') : notesSentence(error)

/** What went wrong with a recording, in one sentence that says where it is. */
export function notesSentence(error: unknown, platform: string = process.platform): string {
  if (!(error instanceof AccountFailure)) return sentenceFor(error)
  const device = DEVICES[platform] ?? 'mac'
  const { code, reason, retryAfter } = error
  // Being offline is told by the code and comes first, before any reason is looked at. Refusals
  // without a sentence here fall through to the account's general ones.
  if (code === 'offline') return t(key('offline', device))
  if (reason === 'sign_in_required') return t('notes.error.signInRequired')
  if (reason === 'meeting_limit') return t(key('meetingLimit', device))
  if (reason !== 'storage_limit') return sentenceFor(error)
  // Without a usable time the sentence that names none is chosen.
  const until = formatResetAt(retryAfter)
  return until ? t(key('storageLimitUntil', device), { until }) : t(key('storageLimit', device))
}
