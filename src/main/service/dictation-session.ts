import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { CreateDictationSession, DictationSessionResult } from '@ravvel/contract/segments'
import { remove, replaceFile } from '../files'
import { messageOf } from '../message-of'
import type { FinishEvent, RidingSegment, SessionApi } from './dictation-session-api'
import { ServiceFailed } from './failure'
import { isM4a } from './upload'
import { wait } from './wait'

/** Waits between attempts to open a session, and to send a segment. */
const BACKOFF = [500, 1000, 2000, 4000, 8000]
/** How often a finish is asked again while the service still misses segments. */
const FINISH_RETRIES = 4
/** Segments that one dictation sends at the same time. */
const UPLOADS = 4

export interface SessionDeps {
  /** Asked at every call, so that a new sign-in or setting counts at once. */
  api: () => SessionApi
  /** Where recordings and journals are kept. */
  dir: string
  log: (line: string) => void
  meta: () => Promise<Omit<CreateDictationSession, 'sessionId'>>
  /** Who is signed in: a dictation is never finished under another account. */
  personId?: string
  onLimited?: (reason: string) => void
  backoff?: number[]
}

/** One piece of the recording, as the helper reports it. */
export interface ClosedSegment {
  index: number
  path: string
  seconds: number
  /** The recording's last one. */
  final?: boolean
}

/** What is known of a session, kept on disk so that the next start can finish it. */
export interface SessionJournal {
  id: string
  sessionId: string
  /** Whose dictation it is; absent when nobody was known to be signed in. */
  personId?: string
  /** Null until the session was first opened. */
  meta: CreateDictationSession | null
  segments: RidingSegment[]
  /** What the service has confirmed. */
  received: number[]
  /** How many segments there are; null until the person stopped. */
  total: number | null
  /** Why the service takes no more audio. */
  limited: string | null
}

/**
 * Sessions that the service may still hold open for this process. It allows one to a device, so one left behind
 * would keep every later dictation from opening its own.
 */
const live = new Set<string>()

/** Answers that the same segment would get again. */
const FINAL_REFUSALS = [400, 413, 415, 422]

/** One dictation's segments on their way to the service, while the person still speaks. */
export class DictationSessionClient {
  isOpen = false
  openFailures = 0

  private readonly journal: SessionJournal
  private opening: Promise<boolean> | null = null
  private broken: string | null = null
  private readonly uploading = new Set<number>()
  private riding: RidingSegment | undefined
  /** Aborted when the session is done with, whatever its end: nothing is sent or written from then on. */
  private readonly over = new AbortController()

  constructor(
    private readonly deps: SessionDeps,
    readonly id: string,
    sessionId: string,
    journal?: SessionJournal,
  ) {
    const { personId } = deps
    this.journal = journal ?? {
      id,
      sessionId,
      ...(personId && { personId }),
      meta: null,
      segments: [],
      received: [],
      total: null,
      limited: null,
    }
    if (!journal) this.write()
  }

  /** A session that a quit or a crash cut off; null when its journal can't be read. */
  static load(deps: SessionDeps, file: string): DictationSessionClient | null {
    try {
      const journal: SessionJournal = JSON.parse(readFileSync(file, 'utf8'))
      if (!journal.id || !journal.sessionId || !Array.isArray(journal.segments)) return null
      journal.segments = journal.segments.filter(({ path }) => existsSync(path))
      return new DictationSessionClient(deps, journal.id, journal.sessionId, journal)
    } catch {
      return null
    }
  }

  /** Why the session can't be used any more. */
  get failure(): string | null {
    return this.broken
  }

  get limited(): string | null {
    return this.journal.limited
  }

  get received(): number[] {
    return [...this.journal.received]
  }

  get segmentCount(): number {
    return this.journal.segments.length
  }

  get personId(): string | undefined {
    return this.journal.personId
  }

  /** How many segments the service has confirmed from the first on, without a gap. */
  get confirmedPrefix(): number {
    let count = 0
    while (this.journal.received.includes(count)) count += 1
    return count
  }

  /** Whether the service holds the session. Every caller shares one attempt to open it. */
  open(): Promise<boolean> {
    this.opening ??= this.openSession()
    return this.opening
  }

  add({ index, path, seconds, final }: ClosedSegment): void {
    if (this.isOver || this.journal.segments.some((segment) => segment.index === index)) return
    const segment = { index, path, durationMs: Math.round(seconds * 1000) }
    this.journal.segments.push(segment)
    this.write()
    // The last one travels inside the finish request.
    if (final) this.riding = segment
    this.open().then(
      (isOpen) => isOpen && this.uploadMissing(),
      () => {},
    )
  }

  /** The person stopped after `total` segments: answers the text of them all. */
  async finish(total: number, onEvent: (event: FinishEvent) => void): Promise<DictationSessionResult> {
    this.journal.total = total
    this.write()
    if (!(await this.open())) throw new ServiceFailed('offline', this.broken ?? 'no session')
    this.riding = this.lastToSend(total)
    if (this.riding && !this.fits(this.riding)) this.broken = this.mismatch('the last segment', this.riding)
    this.uploadMissing()

    for (let attempt = 0, wasCutOff = false; ; attempt += 1) {
      if (this.broken) throw new ServiceFailed('service', this.broken)
      const count = this.limited === null ? total : this.confirmedPrefix
      try {
        const { sessionId } = this.journal
        const result = await this.api.finish(sessionId, Math.max(1, count), onEvent, undefined, this.riding)
        void this.done()
        return result
      } catch (error) {
        this.riding = undefined
        const { status, reason } = error as Partial<ServiceFailed>
        if (this.isOver) throw error
        if (status === undefined && !wasCutOff) {
          wasCutOff = true
          this.deps.log(`session ${this.id}: the answer was cut off; asking again`)
        } else if (reason === 'segments_missing' && attempt < FINISH_RETRIES) {
          this.deps.log(`session ${this.id}: segments still being recognised; finishing again`)
        } else {
          throw error
        }
      }
      await this.lookUp()
      this.uploadMissing()
      await this.untilConfirmed(count)
    }
  }

  /** Answers the text of what the service has confirmed, with the number of segments it covers. */
  async finishConfirmed(
    onEvent: (event: FinishEvent) => void,
  ): Promise<{ result: DictationSessionResult; segments: number } | null> {
    await this.lookUp()
    const segments = this.confirmedPrefix
    if (segments === 0) return null
    const result = await this.api.finish(this.journal.sessionId, segments, onEvent)
    void this.done()
    return { result, segments }
  }

  /** Another route takes over: the service forgets the session, and the segments' files stay. */
  async release(): Promise<void> {
    this.over.abort()
    await remove(this.journalPath)
    await this.closeOnService()
  }

  /** The text is safe: nothing of the session stays on disk. */
  async done(): Promise<void> {
    live.delete(this.journal.sessionId)
    await this.forget()
  }

  /** The person cancelled: the service forgets the session, and nothing of it stays on disk. */
  async cancel(): Promise<void> {
    // The files go first: after a quit, what is left of them would be finished.
    await Promise.all([this.forget(), this.closeOnService()])
  }

  private async forget(): Promise<void> {
    this.over.abort()
    const files = [this.journalPath, ...this.journal.segments.map(({ path }) => path)]
    await Promise.all(files.map(remove))
  }

  private get api(): SessionApi {
    return this.deps.api()
  }

  private get isOver(): boolean {
    return this.over.signal.aborted
  }

  private get journalPath(): string {
    return join(this.deps.dir, `${this.id}.session.json`)
  }

  private write(): void {
    if (!this.isOver) replaceFile(this.journalPath, JSON.stringify(this.journal), { flush: false })
  }

  private async openSession(): Promise<boolean> {
    if (!this.journal.meta) {
      this.journal.meta = { ...(await this.deps.meta()), sessionId: this.journal.sessionId }
      this.write()
    }
    for (let attempt = 0; !this.isOver; attempt += 1) {
      const { meta } = this.journal
      try {
        await this.api.start(meta)
        this.isOpen = true
        live.add(meta.sessionId)
        return true
      } catch (error) {
        this.openFailures += 1
        const { status, reason } = error as Partial<ServiceFailed>
        const isTaken = reason === 'session_open'
        if (isTaken && (await this.closeEarlierSessions())) continue
        const isFinal = status !== undefined && status < 500 && status !== 429 && !isTaken
        if (isFinal || attempt >= this.backoff.length) {
          this.breakOff(`the session did not open: ${messageOf(error)}`)
          return false
        }
        await this.backOff(attempt)
      }
    }
    return false
  }

  private async closeEarlierSessions(): Promise<boolean> {
    const earlier = [...live].filter((sessionId) => sessionId !== this.journal.sessionId)
    for (const sessionId of earlier) {
      this.deps.log('closing an earlier session still open on the service')
      await this.api.cancel(sessionId)
      live.delete(sessionId)
    }
    return earlier.length > 0
  }

  private async closeOnService(): Promise<void> {
    const isOpen = await this.opening?.catch(() => false)
    if (isOpen) await this.api.cancel(this.journal.sessionId)
  }

  /** Sends what the service hasn't confirmed, a few segments at a time; each that ends makes room for the next. */
  private uploadMissing(): void {
    for (const segment of this.journal.segments) {
      if (this.isOver || this.broken || this.limited !== null || this.uploading.size >= UPLOADS) return
      const { index } = segment
      if (index === this.riding?.index || this.uploading.has(index) || this.isConfirmed(index)) continue
      if (!this.fits(segment)) {
        this.breakOff(this.mismatch(`segment ${index}`, segment))
        return
      }
      this.uploading.add(index)
      void this.upload(segment).finally(() => {
        this.uploading.delete(index)
        this.uploadMissing()
      })
    }
  }

  /** Sends one segment until the service has it, or will never take it. */
  private async upload({ index, path, durationMs }: RidingSegment): Promise<void> {
    for (let attempt = 0; !this.isOver && this.limited === null; attempt += 1) {
      const { sessionId } = this.journal
      try {
        await this.api.putSegment(sessionId, index, path, this.over.signal, durationMs)
        if (sessionId !== this.journal.sessionId) continue
        this.confirm(index)
        return
      } catch (error) {
        if (this.isOver) return
        const { status, reason, code } = error as Partial<ServiceFailed> & { code?: string }
        if (status === 402) {
          this.limit(reason ?? 'session_limit')
        } else if (status === 404 || status === 410) {
          if (!(await this.recreate(sessionId))) return
        } else if (FINAL_REFUSALS.includes(status ?? 0) || code === 'ENOENT') {
          this.breakOff(`segment ${index} was refused: ${messageOf(error)}`)
          return
        } else {
          await this.backOff(attempt)
        }
      }
    }
  }

  /** The service lost the session: opens a new one, once for all the uploads that notice. */
  private recreate(lost: string): Promise<boolean> {
    if (this.journal.sessionId === lost) {
      live.delete(lost)
      this.journal.sessionId = randomUUID()
      if (this.journal.meta) this.journal.meta.sessionId = this.journal.sessionId
      this.journal.received = []
      this.write()
      this.isOpen = false
      this.opening = null
    }
    return this.open()
  }

  private confirm(index: number): void {
    if (!this.isConfirmed(index)) this.journal.received.push(index)
    this.write()
  }

  private limit(reason: string): void {
    if (this.limited !== null) return
    this.journal.limited = reason
    this.write()
    this.deps.onLimited?.(reason)
  }

  private breakOff(why: string): void {
    this.broken ??= why
    this.deps.log(why)
  }

  /** The last segment, when it can still travel with the finish. */
  private lastToSend(total: number): RidingSegment | undefined {
    const last = this.journal.segments.find(({ index }) => index === total - 1)
    const isOnItsWay = !last || this.isConfirmed(last.index) || this.uploading.has(last.index)
    return isOnItsWay || this.limited !== null ? undefined : last
  }

  private isConfirmed(index: number): boolean {
    return this.journal.received.includes(index)
  }

  private fits(segment: RidingSegment): boolean {
    return formatOf(segment) === this.journal.meta?.audio.format
  }

  private mismatch(what: string, segment: RidingSegment): string {
    return `${what} is ${formatOf(segment)}, the session ${this.journal.meta?.audio.format}`
  }

  /** Takes the service's word for what has arrived. */
  private async lookUp(): Promise<void> {
    const session = await this.api.get(this.journal.sessionId).catch(() => null)
    if (!session) return
    this.journal.received = session.received
    this.write()
  }

  private async untilConfirmed(count: number): Promise<void> {
    for (let polls = 0; polls < 50 && this.journal.received.length < count; polls += 1) await wait(100)
    await wait(500)
  }

  private get backoff(): number[] {
    return this.deps.backoff ?? BACKOFF
  }

  private backOff(attempt: number): Promise<void> {
    return wait(this.backoff[attempt] ?? this.backoff.at(-1) ?? 0, this.over.signal)
  }
}

/** The sessions that earlier runs left unfinished, of the person who is signed in now. */
export function pendingSessions(deps: SessionDeps, names: string[]): DictationSessionClient[] {
  const files = names.filter((name) => name.endsWith('.session.json'))
  return files.flatMap((name) => {
    const file = join(deps.dir, name)
    const session = DictationSessionClient.load(deps, file)
    if (session?.segmentCount === 0) rmSync(file, { force: true })
    const isOurs = session?.personId === undefined || session.personId === deps.personId
    return session && session.segmentCount > 0 && isOurs ? [session] : []
  })
}

const formatOf = ({ path }: RidingSegment): 'm4a' | 'wav' => (isM4a(path) ? 'm4a' : 'wav')
