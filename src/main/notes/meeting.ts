import { mkdir } from 'node:fs/promises'
import type { HelperEvents } from '@ravvel/contract/helper'
import { t } from '../../shared/i18n'
import type { NoteCalendarEvent } from '../../shared/records/calendar'
import type { AutoStoppedInfo, MeetingLiveState, StartNoteAnswer } from '../../shared/records/meeting'
import type { LocalNote, NoteChunk, NoteKind } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import type { Clock } from '../clock'
import { remove } from '../files'
import { HelperError, type HelperLink } from '../helper/manager'
import { messageOf } from '../message-of'
import type { NotesApi } from './api'
import { CallWindow, mergeNames } from './call-window'
import {
  begin,
  capturePrefix,
  chunkCount,
  chunkIndex,
  countdownSecs,
  endOf,
  inactivityWarning,
  isUnderLid,
  nextIndex,
  PATIENCE,
  type Patience,
  type Recording,
  type RecordingEvent,
  recordedMs,
  reduce,
  SEGMENT_SECONDS,
  type StopReason,
  startOf,
  withChunk,
} from './machine'
import { emptyNote } from './new-note'
import { startRefusal } from './start-refusal'
import type { NotesStore } from './store'
import type { NoteUploads } from './uploads'

export interface MeetingDeps {
  helper: HelperLink
  api: Pick<NotesApi, 'didEnd'>
  store: NotesStore
  uploads: NoteUploads
  dirOf(id: string): string
  who(): { personId: string; workspaceId: string } | null
  /** Whether an update replaced the application on disk, which costs it its permissions. */
  bundleChanged(): boolean
  changed(id: string): void
  /** Told only of changes. */
  live(state: MeetingLiveState | null): void
  autoStopped(info: AutoStoppedInfo | null): void
  /** The recording is about to stop by itself. */
  onAutoStop(id: string, reason: StopReason): void
  /** Whether the service answers. */
  checkOnline(): Promise<boolean>
  patience?: Patience
  /** A call that ended earlier than this doesn't end its recording. */
  minAutoStopMs: number
  test?: { micFile?: string; systemFile?: string; segmentSeconds?: number; quietSeconds?: number }
  platform: string
  clock: Clock
  log(line: string): void
}

export interface StartContext {
  meetingId?: string | null
  calendarEventId?: string | null
  folderId?: string | null
}

const HELPER_MS = 15_000
const LIVE_EVERY_MS = 100
const CALL_NAMES_EVERY_MS = 45_000
const RESUME_WINDOW_MS = 30 * 60_000
const NEAR_EVENT_END_MS = 5 * 60_000
const TAIL_WORDS = 100
const WAKE_PROBE_MS = 15_000
/** A helper that doesn't answer is ended by then, and its last file complete. */
const HELPER_GONE_MS = 3000
const HELPER_BACK_MS = 5000

const OK = { ok: true } as const

/** The one recorder of meetings and voice notes: it runs what `machine.ts` decides, and keeps the note in step. */
export class MeetingController {
  private recording: Recording | null = null
  private starting: Promise<StartNoteAnswer> | null = null
  private resuming: Promise<Result> | null = null
  /** The last stop, until the helper has answered it. */
  private stopping: Promise<Result<{ id?: string }>> | null = null
  private lidClosed = false
  /** The call beside it. */
  readonly call: CallWindow
  private namesReadAt = 0
  private shown: MeetingLiveState | null = null
  private stopTicking = () => {}
  private stopped: AutoStoppedInfo | null = null
  private forgetStopped = () => {}
  private readonly offs: Array<() => void>
  private readonly patience: Patience

  constructor(private readonly deps: MeetingDeps) {
    const { helper, platform } = deps
    this.call = new CallWindow(helper)
    this.patience = deps.patience ?? PATIENCE
    this.offs = [
      helper.on('meetingSegment', (chunk) => this.onSegment(chunk)),
      helper.on('meetingLevel', ({ mic, system }) =>
        this.dispatch({ type: 'level', mic: mic.peak, system: system.peak, platform }),
      ),
      helper.on('meetingQuiet', ({ seconds = 20, systemSilent = false }) =>
        this.dispatch({ type: 'quiet', seconds, systemSilent, platform }),
      ),
      helper.on('meetingSound', () =>
        this.dispatch({ type: 'quiet', seconds: null, systemSilent: false, platform }),
      ),
      helper.on('meetingLane', (lane) => this.dispatch({ ...lane, type: 'lane', platform })),
      helper.on('meetingStopped', ({ reason = '', message = '' }) => this.onStoppedByHelper(reason, message)),
      helper.on('exit', () => this.dispatch({ type: 'helperGone' })),
      helper.on('ready', () => this.dispatch({ type: 'helperReady' })),
      helper.on('meetingApps', ({ apps, clamshellClosed }) => {
        if (typeof clamshellClosed === 'boolean') this.setClamshellClosed(clamshellClosed)
        if (this.call.follow(apps)) void this.readCallNames()
        this.rememberCalls()
      }),
    ]
  }

  /** The id of the note that is being recorded. */
  get current(): string | null {
    return this.recording?.id ?? null
  }

  get currentKind(): NoteKind | null {
    return this.recording?.kind ?? null
  }

  get currentMeetingId(): string | null {
    return this.recording?.meetingId ?? null
  }

  get currentCalendarEventId(): string | null {
    return this.recording?.calendarEventId ?? null
  }

  /** A recording that stopped by itself and can still be taken up again. */
  get currentAutoStopped(): AutoStoppedInfo | null {
    if (this.stopped && this.deps.clock.now() >= this.stopped.expiresAt) this.setAutoStopped(null)
    return this.stopped
  }

  get liveState(): MeetingLiveState | null {
    return this.shown
  }

  /** Two starts at once are one. */
  start(
    kind: NoteKind,
    title?: string,
    calendarEvent?: NoteCalendarEvent | null,
    context: StartContext = {},
  ): Promise<StartNoteAnswer> {
    return this.once(() => this.startNote(kind, title, calendarEvent, context))
  }

  async pause(): Promise<Result> {
    await this.helperReady()
    const { recording } = this
    if (!recording || recording.pausedAt !== null) return OK
    try {
      if (recording.helper === 'records') await this.deps.helper.call('pauseMeeting')
    } catch (error) {
      this.deps.log(`pauseMeeting: ${messageOf(error)}`)
      // One that is only slow will pause all the same.
      const isLate = error instanceof HelperError && error.code === 'timeout'
      if (!isLate) return { ok: false, message: t('notes.meeting.error.pauseFailed') }
    }
    if (this.isCurrent(recording)) {
      this.dispatch({ type: 'paused' })
      this.setStatus('paused')
    }
    return OK
  }

  /** Two presses at once are one. */
  resumeRecording(): Promise<Result> {
    this.resuming ??= this.resumeCapture().finally(() => {
      this.resuming = null
    })
    return this.resuming
  }

  private async resumeCapture(): Promise<Result> {
    // One that restarts is back in a moment, and knows of no recording then.
    await this.helperReady()
    const { recording } = this
    if (!recording || recording.pausedAt === null) return OK
    try {
      if (recording.helper === 'lost') await this.captureAgain(recording)
      if (recording.helper === 'records') await this.deps.helper.call('resumeMeeting')
    } catch (error) {
      this.deps.log(`resumeMeeting: ${messageOf(error)}`)
      void this.takeBack(recording.helper === 'lost' ? 'stopMeeting' : 'pauseMeeting')
      return { ok: false, message: t('notes.meeting.error.resumeMeetingFailed') }
    }
    if (this.isCurrent(recording)) {
      this.dispatch({ type: 'resumed' })
      this.setStatus('recording')
      this.rememberCalls()
    }
    return OK
  }

  /** `deferEnhance`: the write-up waits until the computer is awake again. */
  stop({ deferEnhance = false } = {}): Promise<Result<{ id?: string }>> {
    if (this.recording) this.end(this.recording, { deferEnhance })
    return this.stopping ?? Promise.resolve(OK)
  }

  /** The person is still there, though nobody has spoken for long. */
  confirmStillHere(): void {
    this.dispatch({ type: 'stillHere' })
  }

  cancelAutoStop(): void {
    this.dispatch({ type: 'keepGoing' })
  }

  /** Words came back from the service. */
  recordTranscriptActivity(id: string): void {
    if (this.current === id) this.dispatch({ type: 'words' })
  }

  dismissAutoStopped(id?: string): void {
    if (!id || this.stopped?.id === id) this.setAutoStopped(null)
  }

  /** Goes on with a recording that stopped by itself, in the same note. */
  resumeAfterAutoStop(id: string): Promise<Result<{ id: string }>> {
    return this.once(() => this.resumeNote(id))
  }

  /** A call application is in use. */
  handleActiveAppsActive(): void {
    this.dispatch({ type: 'callSeen' })
  }

  /** The call seems to be over: its recording stops, at once or after a while, unless the person objects. */
  async handleActiveAppsDropped(): Promise<CallDrop> {
    const { store, api, clock, minAutoStopMs, log } = this.deps
    const { recording } = this
    const note = recording && store.get(recording.id)
    if (!note || recording.kind !== 'meeting' || recording.countdown) return 'none'
    const ms = Math.max(recordedMs(recording, clock.elapsed()), note.recordedMs)
    if (ms < minAutoStopMs) return 'too_short'
    const { endsAt } = note.calendarEvent ?? {}
    if (endsAt && Math.abs(endsAt - clock.now()) <= NEAR_EVENT_END_MS) {
      this.dispatch({ type: 'callOver', reason: 'mic-app-and-near-event-end', isSure: true })
      return 'near_end'
    }
    const answer = await api.didEnd(note.id, note.workspaceId, lastWords(note)).catch((error) => {
      log(`did-end check failed: ${messageOf(error)}`)
      return null
    })
    // The person may have joined again, or stopped.
    if (!this.isCurrent(recording) || this.recording!.callsSeen !== recording.callsSeen) return 'none'
    const isOver = answer?.ended === true || answer?.verdict === 'SAID_BYE'
    this.dispatch({ type: 'callOver', reason: isOver ? 'mic-app-and-llm' : 'mic-app-ended', isSure: isOver })
    if (!answer) return 'none'
    return isOver ? 'did_end_bye' : 'did_end_stay'
  }

  setClamshellClosed(isClosed: boolean): void {
    this.lidClosed = isClosed
    this.sendLive()
  }

  onSystemSleep(): void {
    if (this.recording) this.deps.log(`note ${this.recording.id} stops for the computer’s sleep`)
    void this.stop({ deferEnhance: true })
    this.deps.uploads.cancelTimers()
  }

  /** Goes on with every note that waits, once the network is back. */
  async onSystemWake(): Promise<void> {
    const { checkOnline, clock } = this.deps
    await this.stopping
    const until = clock.elapsed() + WAKE_PROBE_MS
    for (let wait = 300; !(await checkOnline().catch(() => false)); wait = Math.min(wait * 2, 2000)) {
      if (clock.elapsed() + wait > until) break
      await new Promise<void>((resolve) => void clock.after(wait, resolve))
    }
    this.sendWaiting()
  }

  /** The person leaves: what was recorded stays on this computer for them. */
  async suspend(): Promise<void> {
    this.setAutoStopped(null)
    const stopped = this.stop()
    this.deps.uploads.cancelTimers()
    await stopped
  }

  /** Goes on with what an earlier run, or an earlier visit of the person, has left. */
  resume(): void {
    const { store, clock } = this.deps
    for (const { id, status } of store.pending) {
      if (id === this.current || (status !== 'recording' && status !== 'paused')) continue
      store.record(id, (note) => ({ ...note, status: 'writing', endedAt: note.endedAt ?? clock.now() }))
    }
    this.sendWaiting()
    void this.deps.uploads.removeDeleted()
  }

  dispose(): void {
    for (const off of this.offs) off()
    this.stopTicking()
    this.forgetStopped()
    this.deps.uploads.dispose()
  }

  private once(start: () => Promise<StartNoteAnswer>): Promise<StartNoteAnswer> {
    if (this.recording) return Promise.resolve({ ok: true, id: this.recording.id })
    this.starting ??= start().finally(() => {
      this.starting = null
    })
    return this.starting
  }

  private sendWaiting(): void {
    for (const { id, status } of this.deps.store.pending) {
      if (status === 'writing' || id === this.current) void this.deps.uploads.pump(id)
    }
  }

  private async startNote(
    kind: NoteKind,
    title: string | undefined,
    calendarEvent: NoteCalendarEvent | null | undefined,
    context: StartContext,
  ): Promise<StartNoteAnswer> {
    const { store, who, dirOf, clock, platform, bundleChanged, log } = this.deps
    const person = who()
    if (!person) return { ok: false, message: t('notes.error.signInRequired') }
    await this.stopping
    await this.helperReady()
    const note: LocalNote = {
      ...emptyNote(person, kind, clock.now()),
      title: title?.trim() ?? '',
      folderId: context.folderId ?? null,
      ...(calendarEvent && { calendarEvent }),
    }
    const { id } = note
    try {
      await this.capture(note, capturePrefix('m', 0, 0))
      store.put(note)
    } catch (error) {
      log(`startMeeting: ${messageOf(error)}`)
      void this.takeBack('stopMeeting').then(() => remove(dirOf(id)).catch(() => {}))
      return startRefusal(error, platform, bundleChanged)
    }
    this.setAutoStopped(null)
    this.begin({
      id,
      kind,
      meetingId: context.meetingId?.trim().toLowerCase() || null,
      calendarEventId: context.calendarEventId ?? calendarEvent?.id ?? null,
    })
    return { ok: true, id }
  }

  private async resumeNote(id: string): Promise<Result<{ id: string }>> {
    const { store, uploads, who } = this.deps
    if (!who()) return { ok: false, message: t('notes.error.signInRequired') }
    if (!store.get(id)) return { ok: false, message: t('notes.error.gone') }
    const stopped = this.currentAutoStopped
    if (stopped?.id !== id || stopped.reason === 'longest') {
      return { ok: false, message: t('notes.meeting.error.resumeExpired') }
    }
    await this.stopping
    await this.helperReady()
    // A write-up would take the folder along that is recorded into.
    uploads.setClosing(id, true)
    uploads.abort(id)
    const answer = await this.captureResumed(id)
    uploads.setClosing(id, false)
    if (!answer.ok) void uploads.pump(id)
    return answer
  }

  private async captureResumed(id: string): Promise<Result<{ id: string }>> {
    const { store, uploads } = this.deps
    await uploads.removed
    const note = store.get(id)
    if (!note) return { ok: false, message: t('notes.error.gone') }
    const firstIndex = nextIndex(note)
    try {
      await this.capture(note, capturePrefix('r', firstIndex, 0))
      // Nothing is recorded that a full disk won't keep.
      store.save()
    } catch (error) {
      this.deps.log(`startMeeting: ${messageOf(error)}`)
      void this.takeBack('stopMeeting')
      return { ok: false, message: t('notes.meeting.error.resumeFailed') }
    }
    this.setAutoStopped(null)
    store.record(id, (it) => ({
      ...it,
      status: 'recording',
      endedAt: null,
      // None would say that nothing was recorded, and more is to come.
      expectedChunks: firstIndex || undefined,
      problem: null,
    }))
    const calendarEventId = note.calendarEvent?.id ?? null
    const { kind, recordedMs: beforeMs } = note
    this.begin({ id, kind, meetingId: null, calendarEventId, beforeMs, firstIndex, captures: 1 })
    return { ok: true, id }
  }

  /** Has the helper record into files that begin with `prefix`. It fails if the note's person has left by then. */
  private async capture({ id, kind, ownerId }: LocalNote, prefix: string): Promise<void> {
    const { helper, dirOf, who, test = {} } = this.deps
    const isMeeting = kind === 'meeting'
    const fields = {
      dir: dirOf(id),
      prefix,
      segmentSeconds: test.segmentSeconds ?? SEGMENT_SECONDS,
      quietSeconds: test.quietSeconds ?? 20,
      mic: true,
      system: isMeeting,
      ...(test.micFile && { micSourceFile: test.micFile }),
      ...(test.systemFile && isMeeting && { systemSourceFile: test.systemFile }),
    }
    await mkdir(fields.dir, { recursive: true })
    await helper.call('startMeeting', fields, HELPER_MS)
    if (who()?.personId !== ownerId) throw new Error('the person has signed out')
  }

  /** Undoes what a helper that only answers too late will have done by then: the page says that it failed. */
  private async takeBack(command: 'pauseMeeting' | 'stopMeeting'): Promise<void> {
    await this.deps.helper.call(command, {}, HELPER_MS).catch(() => {})
  }

  /** The helper has lost the capture: what it left is taken in, and a new one goes on behind it. */
  private async captureAgain(recording: Recording): Promise<void> {
    const { store, uploads, log } = this.deps
    const { id } = recording
    await uploads.takeIn(recording)
    const note = store.get(id)
    if (!note) return
    const firstIndex = nextIndex(note)
    await this.capture(note, capturePrefix('h', firstIndex, recording.captures + 1))
    if (!this.isCurrent(recording)) return this.takeBack('stopMeeting')
    log(`note ${id} is recorded again from chunk ${firstIndex} on`)
    this.dispatch({ type: 'captured', firstIndex, beforeMs: note.recordedMs })
    void uploads.pump(id)
  }

  private begin(recording: Parameters<typeof begin>[0]): void {
    const { clock, changed, uploads } = this.deps
    this.recording = begin(recording, clock.elapsed())
    this.namesReadAt = clock.elapsed()
    const tick = () => {
      this.tick()
      if (this.recording) this.stopTicking = clock.after(LIVE_EVERY_MS, tick)
    }
    this.stopTicking = clock.after(LIVE_EVERY_MS, tick)
    this.rememberCalls()
    this.sendLive()
    changed(recording.id)
    void uploads.pump(recording.id)
  }

  private tick(): void {
    const { clock } = this.deps
    this.dispatch({ type: 'tick', behind: this.isBehind() })
    if (clock.elapsed() - this.namesReadAt >= CALL_NAMES_EVERY_MS) void this.readCallNames()
  }

  private dispatch(event: RecordingEvent): void {
    if (!this.recording) return
    const at = this.deps.clock.elapsed()
    const { recording, capture, stop } = reduce(this.recording, event, at, this.patience)
    this.recording = recording
    if (capture) void this.recover(recording)
    if (stop) this.stopByItself(recording, stop)
    // Levels come as often as the ticks do.
    else if (event.type !== 'level') this.sendLive()
  }

  private async recover(recording: Recording): Promise<void> {
    const { helper, log } = this.deps
    try {
      await this.captureAgain(recording)
      if (this.recording && this.recording.pausedAt !== null) await helper.call('pauseMeeting')
    } catch (error) {
      log(`the recording did not go on: ${messageOf(error)}`)
      await this.takeBack('stopMeeting')
      if (this.isCurrent(recording)) this.dispatch({ type: 'captureFailed' })
    }
  }

  private async helperReady(): Promise<void> {
    let callOff = () => {}
    const patience = new Promise<void>((resolve) => {
      callOff = this.deps.clock.after(HELPER_BACK_MS, resolve)
    })
    await Promise.race([this.deps.helper.whenReady(), patience])
    callOff()
  }

  private stopByItself({ id }: Recording, reason: StopReason): void {
    this.deps.log(`note ${id} stops by itself: ${reason}`)
    if (reason === 'inactivity')
      this.offerResume(id, reason, inactivitySentence(this.patience.inactivityStop))
    if (reason === 'longest') this.offerResume(id, reason, t('notes.meeting.stopped.longest'))
    this.deps.onAutoStop(id, reason)
    void this.stop()
  }

  private onStoppedByHelper(reason: string, message: string): void {
    const { recording } = this
    if (!recording) return
    this.deps.log(`the helper stopped recording: ${reason} ${message}`)
    this.offerResume(recording.id, 'interrupted', t('notes.meeting.stopped.interrupted'))
    this.end(recording, { isStopped: true })
  }

  /** The note is marked at once, while its person's notes are certainly open; the helper answers when it can. */
  private end(recording: Recording, { deferEnhance = false, isStopped = false }): void {
    const { store, clock, live, changed, uploads } = this.deps
    const { id } = recording
    void this.readCallNames()
    this.recording = null
    this.stopTicking()
    this.shown = null
    live(null)
    uploads.setClosing(id, true)
    store.record(id, (note) => ({ ...note, status: 'writing', endedAt: clock.now() }))
    changed(id)
    const stopping = this.closeCapture(recording, isStopped).then(() => {
      uploads.setClosing(id, false)
      if (!deferEnhance) void uploads.pump(id)
      if (this.stopping === stopping) this.stopping = null
      return { ok: true as const, id }
    })
    this.stopping = stopping
  }

  private async closeCapture({ id, beforeMs, firstIndex }: Recording, isStopped: boolean): Promise<void> {
    const { helper, store, clock, log } = this.deps
    if (isStopped) return
    try {
      const { chunks, recordedSeconds } = await helper.call('stopMeeting', {}, HELPER_MS)
      store.record(id, (note) => ({
        ...note,
        expectedChunks: Math.max(chunkCount(note), firstIndex + chunks),
        recordedMs: Math.round(beforeMs + recordedSeconds * 1000),
      }))
    } catch (error) {
      log(`stopMeeting: ${messageOf(error)}`)
      await new Promise<void>((resolve) => void clock.after(HELPER_GONE_MS, resolve))
    }
  }

  private onSegment(event: HelperEvents['meetingSegment']): void {
    const { store, uploads, changed, platform } = this.deps
    const { path, seconds = 0, systemDigitalSilence = false } = event
    const id = path.split(/[\\/]/).at(-2) ?? ''
    const index = chunkIndex(path, event.index)
    const status = store.get(id)?.status
    if (index === null || !status || status === 'done') return
    store.record(id, (note) => {
      const chunks = withChunk(note.chunks, { index, path, seconds }, startOf(note, index))
      const chunk = chunks?.find((it) => it.index === index)
      return chunk ? { ...note, chunks: chunks!, recordedMs: Math.max(note.recordedMs, endOf(chunk)) } : note
    })
    if (id === this.current) {
      this.dispatch({ type: 'chunk', index, isSystemSilent: systemDigitalSilence, platform })
    }
    changed(id)
    uploads.added(id)
  }

  /** Whoever is in the one call has no business with the words of the other. */
  private rememberCalls(): void {
    const { recording } = this
    if (recording?.kind !== 'meeting' || recording.pausedAt !== null) return
    this.deps.store.record(recording.id, (note) => {
      const { callApps = [] } = note
      const apps = [...new Set([...callApps, ...this.call.apps])]
      return apps.length > callApps.length ? { ...note, callApps: apps } : note
    })
  }

  /** The names in the call's window help the person to name the voices; nothing else is made of them. */
  async readCallNames(): Promise<void> {
    const { store, clock } = this.deps
    const { recording } = this
    this.namesReadAt = clock.elapsed()
    if (recording?.kind !== 'meeting' || recording.pausedAt !== null) return
    const names = await this.call.names()
    if (names.length === 0) return
    store.record(recording.id, (note) => ({ ...note, callNames: mergeNames(note.callNames ?? [], names) }))
  }

  private waiting(): NoteChunk[] {
    const chunks = (this.current && this.deps.store.get(this.current)?.chunks) || []
    return chunks.filter(({ uploaded }) => !uploaded)
  }

  /** The service hasn't heard the latest words. */
  private isBehind(): boolean {
    const waiting = this.waiting()
    return waiting.length > 1 || waiting.some(({ tries }) => tries > 0)
  }

  sendLive(): void {
    const { recording } = this
    if (!recording) return
    const { clock, live } = this.deps
    const at = clock.elapsed()
    const { id, levels, quiet, pausedAt, lanes } = recording
    const lane = lanes.mic ?? lanes.system
    const countdown = countdownSecs(recording, at)
    const warning = inactivityWarning(recording, at, clock.now(), this.patience)
    const state: MeetingLiveState = {
      id,
      secs: Math.floor(recordedMs(recording, at) / 1000),
      levels: levels as number[],
      quiet,
      paused: pausedAt !== null,
      lane: lane && t(lane),
      waiting: this.waiting().length,
      ...(this.lidClosed && isUnderLid(recording, at) && { clamshellClosed: true }),
      ...(countdown !== undefined && { autoStopCountdownSecs: countdown }),
      ...(warning && { inactivityWarning: warning }),
    }
    if (this.shown && isSame(this.shown, state)) return
    this.shown = state
    live(state)
  }

  private setStatus(status: 'recording' | 'paused'): void {
    const id = this.current!
    this.deps.store.record(id, (note) => ({ ...note, status }))
    this.deps.changed(id)
  }

  private offerResume(id: string, reason: AutoStoppedInfo['reason'], message: string): void {
    const at = this.deps.clock.now()
    this.setAutoStopped({ id, reason, message, at, expiresAt: at + RESUME_WINDOW_MS })
  }

  private setAutoStopped(info: AutoStoppedInfo | null): void {
    this.forgetStopped()
    if (!info && !this.stopped) return
    this.stopped = info
    if (info) this.forgetStopped = this.deps.clock.after(RESUME_WINDOW_MS, () => this.setAutoStopped(null))
    this.deps.autoStopped(info)
  }

  private isCurrent({ id }: Recording): boolean {
    return this.recording?.id === id
  }
}

/** What was made of a call's end. */
export type CallDrop = 'none' | 'too_short' | 'near_end' | 'did_end_bye' | 'did_end_stay'

const lastWords = ({ transcript }: LocalNote): string =>
  transcript
    .slice(-TAIL_WORDS)
    .map(({ speaker, text }) => `${speaker}: ${text.trim()}`)
    .join(' ')
    .split(/\s+/)
    .slice(-TAIL_WORDS)
    .join(' ')

function inactivitySentence(ms: number): string {
  if (ms >= 60_000) return t('notes.meeting.inactivity.stoppedMinutes', { count: Math.round(ms / 60_000) })
  return t('notes.meeting.inactivity.stoppedSeconds', { count: Math.max(1, Math.round(ms / 1000)) })
}

/** Ten times a second, most states are like the one before, and nobody need hear of them. */
function isSame(a: MeetingLiveState, b: MeetingLiveState): boolean {
  const { levels, inactivityWarning: warning, ...rest } = a
  return (
    Object.keys(a).length === Object.keys(b).length &&
    Object.entries(rest).every(([key, value]) => b[key as keyof MeetingLiveState] === value) &&
    warning?.remainingSecs === b.inactivityWarning?.remainingSecs &&
    levels.length === b.levels.length &&
    levels.every((level, index) => level === b.levels[index])
  )
}
