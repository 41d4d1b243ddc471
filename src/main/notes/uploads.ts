import { readdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { AccountFailure } from '@ravvel/contract/errors'
import type {
  EnhancedLine,
  EnhanceTemplateId,
  Meeting,
  MeetingAttendee,
  TranscriptLine,
  Writeup,
} from '@ravvel/contract/notes'
import { t } from '../../shared/i18n'
import { enhancedLinesFromWriteup } from '../../shared/notes/writeup'
import type { EnhanceEvent, LocalNote, NoteChunk } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import type { Clock } from '../clock'
import { remove } from '../files'
import { messageOf } from '../message-of'
import {
  type EnhanceResult,
  isEnhanceFallbackError,
  isLimitRefusal,
  missingChunks,
  type NotesApi,
  notesSentence,
  requestSentence,
} from './api'
import { hasChunkFiles, unreportedChunks } from './chunk-files'
import { chunkCount, startOf, withChunk } from './machine'
import type { NotesStore } from './store'

export interface UploadDeps {
  api: NotesApi
  store: NotesStore
  /** Where a note's recording lies until it is written up. */
  dirOf(id: string): string
  personId(): string | null
  /** The workspace itself, or the person's own one when they no longer belong to it. */
  placeFor(workspaceId: string): string
  /** The person's dictionary, which helps recognition. */
  words(): Promise<string[]>
  /** Who gets the notes by mail. */
  guests(note: LocalNote): Promise<MeetingAttendee[]>
  changed(id: string): void
  enhanceEvent(event: EnhanceEvent): void
  /** Somebody said something in this note. */
  heardWords(id: string): void
  clock: Clock
  log(line: string): void
}

const LAST_CHUNK_MS = 5000
const GUESTS_MS = 4000
/** How often the service may miss the same chunks before the person has to decide. */
const MOST_CONFLICTS = 6
const TRANSIENT_TRIES = 3
/** The service won't take this piece of sound: after a few tries, the rest of the meeting goes on without it. */
const UNUSABLE = [400, 413, 415, 422]
const UNUSABLE_TRIES = 3

/** The note moves as soon as the account tells the same. */
const LEFT = ['not_member', 'workspace_deleted']

const retryWaitMs = (tries: number): number => Math.min(2000 * 2 ** Math.max(0, tries - 1), 60_000)

/** Sends the recordings, piece by piece and in order, and has each note written up once all of it has arrived. */
export class NoteUploads {
  private readonly running = new Map<string, Promise<void>>()
  /** Something was added while they were being sent. */
  private readonly again = new Set<string>()
  private readonly registering = new Map<string, Promise<boolean>>()
  private readonly timers = new Map<string, () => void>()
  private readonly writing = new Map<string, AbortController>()
  /** What was told last of each note's write-up. */
  private readonly told = new Map<string, EnhanceEvent>()
  /** Failed registrations, and refusals because of missing chunks. */
  private readonly failures = new Map<string, number>()
  /** Refused for a limit: nothing more is sent until the person tries again. */
  private readonly limited = new Set<string>()
  /** The helper is still finishing their last chunk. */
  private readonly closing = new Set<string>()
  /** When it had, by a clock that nobody can set. */
  private readonly closedAt = new Map<string, number>()
  /** Completes when the folders of finished recordings are gone: one may be taken up again at once. */
  removed: Promise<unknown> = Promise.resolve()
  private isOver = false

  constructor(private readonly deps: UploadDeps) {}

  /** Sends what there is to send of a note. Completes when nothing is left to do, or a failure makes it wait. */
  pump(id: string): Promise<void> {
    const running = this.running.get(id)
    if (running) {
      this.again.add(id)
      return running
    }
    this.cancelTimer(id)
    const run = Promise.resolve().then(() => this.run(id))
    this.running.set(id, run)
    return run
  }

  /** There is one more chunk; after a failure it waits with the others. */
  added(id: string): void {
    if (!this.timers.has(id)) void this.pump(id)
  }

  /** While true, more of the recording is to come: the note isn't written up. */
  setClosing(id: string, isClosing: boolean): void {
    if (isClosing) this.closing.add(id)
    else if (this.closing.delete(id)) this.closedAt.set(id, this.deps.clock.elapsed())
  }

  /** The service knows the note; everyone who asks meanwhile waits for the same registration. */
  ensureCreated(id: string): Promise<boolean> {
    const registering = this.registering.get(id) ?? this.create(id).finally(() => this.registering.delete(id))
    this.registering.set(id, registering)
    return registering
  }

  /** Whether a finished note lacks a part of its recording, which is still here. */
  hasLeftOut({ id, status }: LocalNote): boolean {
    return status === 'done' && !this.writing.has(id) && hasChunkFiles(this.deps.dirOf(id))
  }

  /** Sound that was left out goes with its note, wherever that was deleted. */
  async removeDeleted(): Promise<void> {
    const ids = await readdir(dirname(this.deps.dirOf('any'))).catch(() => [])
    for (const id of this.deps.store.deleted(ids)) this.removeRecording(id)
  }

  /** The person tries again. */
  retry(id: string): Result {
    this.forget(id)
    const note = this.deps.store.record(id, (it) =>
      it.status === 'failed' || this.hasLeftOut(it) ? { ...it, status: 'writing', problem: null } : it,
    )
    if (!note) return { ok: false, message: t('notes.error.gone') }
    this.deps.changed(id)
    void this.pump(id)
    return { ok: true }
  }

  /** The person asks for a write-up, or for another shape of it. What fails leaves a written note as it was. */
  async enhance(id: string, wanted?: EnhanceTemplateId): Promise<Result<{ id: string }>> {
    const note = this.deps.store.get(id)
    if (!note) return { ok: false, message: t('notes.error.gone') }
    const { status, template = 'auto' } = note
    if (status === 'recording' || status === 'paused') {
      return { ok: false, message: t('notes.meeting.error.stopBeforeEnhance') }
    }
    if (status !== 'done') return this.enhanceFirst(id, wanted ?? template)
    if (!note.created && !(await this.ensureCreated(id))) return { ok: false, message: this.problemOf(id) }
    const problem = await this.writeUp(note, wanted ?? template, false)
    return problem ? { ok: false, message: problem } : { ok: true, id }
  }

  /** How a write-up comes along, or why the last one failed; null when there is nothing of that to tell. */
  writeUpOf(id: string): EnhanceEvent | null {
    const event = this.told.get(id)
    return event && (event.error !== null || this.writing.has(id)) ? event : null
  }

  /** Ends a write-up; its answer changes nothing any more. */
  abort(id: string): void {
    this.writing.get(id)?.abort()
    this.writing.delete(id)
  }

  forget(id: string): void {
    this.cancelTimer(id)
    this.failures.delete(id)
    this.limited.delete(id)
  }

  cancelTimers(): void {
    for (const id of [...this.timers.keys()]) this.cancelTimer(id)
  }

  dispose(): void {
    this.isOver = true
    this.cancelTimers()
    for (const id of [...this.writing.keys()]) this.abort(id)
  }

  /** The first write-up isn't there yet: it takes the new shape. */
  private async enhanceFirst(id: string, template: EnhanceTemplateId): Promise<Result<{ id: string }>> {
    const { store, changed } = this.deps
    this.forget(id)
    store.record(id, (note) => ({ ...note, template, status: 'writing', problem: null }))
    this.abort(id)
    changed(id)
    await this.pump(id)
    return store.get(id)?.status === 'done' ? { ok: true, id } : { ok: false, message: this.problemOf(id) }
  }

  private async run(id: string): Promise<void> {
    try {
      do while (await this.step(id)) {}
      while (this.again.delete(id) && !this.timers.has(id))
    } catch (error) {
      this.deps.log(`sending note ${id}: ${messageOf(error)}`)
    } finally {
      this.running.delete(id)
    }
  }

  /** Does the next thing for a note; answers whether there is more to do at once. */
  private async step(id: string): Promise<boolean> {
    const note = this.deps.store.get(id)
    // Never under another person.
    if (this.isOver || !note || note.ownerId !== this.deps.personId()) return false
    if (this.limited.has(id)) {
      if (note.status === 'writing') this.change(id, { status: 'failed' })
      return false
    }
    const workspaceId = this.deps.placeFor(note.workspaceId)
    if (workspaceId !== note.workspaceId && note.status !== 'done') {
      this.deps.store.moveUnfinished(id, workspaceId)
      this.deps.changed(id)
      return true
    }
    // Meanwhile somebody else may have signed in: it is all asked again.
    if (!note.created) return this.ensureCreated(id)
    const chunk = note.chunks.find(({ uploaded }) => !uploaded)
    if (chunk) return this.upload(note, chunk)
    if (note.status !== 'writing' || this.closing.has(id)) return false
    const arrived = (note.chunks.at(-1)?.index ?? -1) + 1
    const closedMs = this.deps.clock.elapsed() - (this.closedAt.get(id) ?? Number.NEGATIVE_INFINITY)
    if (arrived < (note.expectedChunks ?? 0) && closedMs < LAST_CHUNK_MS) {
      this.later(id, 1)
      return false
    }
    if (await this.takeIn(note)) return true
    return this.finish(id)
  }

  private async create(id: string): Promise<boolean> {
    const { api, store, personId, words, log } = this.deps
    const note = store.get(id)
    if (!note) return false
    if (note.created) return true
    try {
      const vocabulary = await words().catch(() => [])
      // It would be another person's for good.
      if (personId() !== note.ownerId) return false
      await api.create(id, note.workspaceId, note.startedAt, vocabulary, note.title)
    } catch (error) {
      log(`note ${id} is not registered: ${messageOf(error)}`)
      const problem = notesSentence(error)
      if (isLimitRefusal(error)) this.limit(id, problem)
      else {
        this.change(id, { problem })
        this.later(id, this.countFailure(id))
      }
      return false
    }
    this.failures.delete(id)
    this.change(id, { created: true, problem: null })
    return true
  }

  private async upload(note: LocalNote, chunk: NoteChunk): Promise<boolean> {
    const { api, store, changed, heardWords, log } = this.deps
    const { id, workspaceId } = note
    const { index, startMs, path } = chunk
    const withChange = (change: Partial<NoteChunk>) => (it: LocalNote) =>
      it.chunks.map((other) => (other.index === index ? { ...other, ...change } : other))
    const asSent = withChange({ uploaded: true, leftOut: false })
    try {
      const { lines = [] } = await api.upload(id, workspaceId, index, startMs, path)
      const saved = store.record(id, (it) => ({
        ...it,
        chunks: asSent(it),
        problem: null,
        transcript: withLines(it.transcript, lines, index),
      }))
      if (!saved) return false
      if (lines.some(({ text }) => text.trim())) heardWords(id)
      await remove(path).catch(() => {})
      changed(id)
      return true
    } catch (error) {
      const isGone = (error as NodeJS.ErrnoException).code === 'ENOENT'
      const status = error instanceof AccountFailure ? error.status : null
      const isUnusable = status !== null && UNUSABLE.includes(status) && chunk.tries + 1 >= UNUSABLE_TRIES
      if (isGone) return store.record(id, (it) => ({ ...it, chunks: asSent(it) })) !== null
      if (isUnusable) {
        log(`chunk ${index} of note ${id} can’t be used: ${messageOf(error)}`)
        const asLeftOut = withChange({ uploaded: true, leftOut: true })
        return store.record(id, (it) => ({ ...it, chunks: asLeftOut(it) })) !== null
      }
      const tries = chunk.tries + 1
      log(`chunk ${index} of note ${id} failed (try ${tries}): ${messageOf(error)}`)
      const problem = notesSentence(error)
      store.record(id, (it) => ({
        ...it,
        chunks: withChange({ tries })(it),
        // A service that has lost the note gets it anew.
        created: it.created && status !== 404,
        problem: tries > 1 ? problem : it.problem,
      }))
      if (isLimitRefusal(error)) this.limit(id, problem)
      else this.later(id, tries)
      changed(id)
      return false
    }
  }

  /** Adds what the helper never reported; answers whether there was any. */
  async takeIn({ id }: Pick<LocalNote, 'id'>): Promise<boolean> {
    const { store, dirOf } = this.deps
    const found = await unreportedChunks(dirOf(id), store.get(id)?.chunks ?? [])
    if (found.length === 0) return false
    const saved = store.record(id, (note) => {
      const chunks = found.reduce(
        (all, chunk) => withChunk(all, chunk, startOf(note, chunk.index)) ?? all,
        note.chunks,
      )
      const last = chunks.at(-1)!
      return { ...note, chunks, recordedMs: Math.max(note.recordedMs, last.startMs + last.seconds * 1000) }
    })
    return saved !== null
  }

  /** All has arrived. Answers whether it is to be tried again at once. */
  private async finish(id: string): Promise<boolean> {
    const note = this.deps.store.get(id)
    if (note?.status !== 'writing') return false
    // Where the disk was full until the application ended, only the service knows how much was recorded.
    if (note.expectedChunks === 0 && note.chunks.length === 0) {
      this.change(id, { status: 'done', problem: null })
      this.removeRecording(id)
      return false
    }
    await this.writeUp(note, note.template ?? 'auto', true)
    // Another shape may have been asked for meanwhile.
    return this.deps.store.get(id)?.status === 'writing' && !this.timers.has(id)
  }

  /** Answers why it failed, or null. `isFirst`: it finishes the recording. */
  private async writeUp(
    note: LocalNote,
    template: EnhanceTemplateId,
    isFirst: boolean,
  ): Promise<string | null> {
    const { store, changed, enhanceEvent, log } = this.deps
    const { id } = note
    this.abort(id)
    const abort = new AbortController()
    this.writing.set(id, abort)
    const lines: EnhancedLine[] = []
    const tell = (news: Partial<EnhanceEvent>) => {
      const event = { id, phase: null, lines: [...lines], done: false, error: null, template, ...news }
      this.told.set(id, event)
      enhanceEvent(event)
    }
    /** The answer is for the note as it was: the person may have gone on recording. */
    const isOutdated = () => abort.signal.aborted || store.get(id)?.status !== note.status
    tell({ phase: 'analyzing' })
    try {
      const result = await this.askForWriteUp(note, template, isFirst, abort.signal, {
        onStatus: (phase) => tell({ phase }),
        onLine(line) {
          lines.push(line)
          tell({ phase: 'enhancing' })
        },
      })
      if (isOutdated()) return null
      const final = result.enhancedLines.length > 0 ? result.enhancedLines : lines
      const done = store.record(id, (it) => writtenUp(it, { ...result, enhancedLines: final }, template))
      this.failures.delete(id)
      tell({ lines: done?.enhancedLines ?? [], done: true })
      changed(id)
      if (isFirst && !note.chunks.some(({ leftOut }) => leftOut)) this.removeRecording(id)
      return null
    } catch (error) {
      if (isOutdated()) return null
      const problem = isFirst ? notesSentence(error) : requestSentence(error)
      log(`writing up note ${id}: ${messageOf(error)}`)
      const missing = missingChunks(error)
      if (missing && isFirst) tell({ done: true })
      else tell({ lines: note.enhancedLines ?? [], done: true, error: problem })
      if (isFirst) this.failedFirst(id, error, problem, missing)
      return problem
    } finally {
      if (this.writing.get(id) === abort) this.writing.delete(id)
    }
  }

  private async askForWriteUp(
    note: LocalNote,
    template: EnhanceTemplateId,
    isFirst: boolean,
    signal: AbortSignal,
    callbacks: Parameters<NotesApi['enhance']>[3],
  ): Promise<EnhanceResult> {
    const { api, log } = this.deps
    const { id, workspaceId, title, typed: typedNotes } = note
    const isOneCall = (note.callApps?.length ?? 0) < 2
    // Before anything is planned: the service knows the guests of connected calendars.
    if (isFirst && !isOneCall)
      await api.cancelAttendeeSend(id, workspaceId).catch((error) => {
        if (!isEnhanceFallbackError(error)) throw error
      })
    const guests = isFirst && isOneCall ? await this.guestsOf(note) : []
    if (hasWords(note)) {
      const attendees = attendeesOf(note)
      const body = {
        typedNotes,
        template,
        title,
        ...(attendees.length > 0 && { attendees }),
        ...(guests.length > 0 && { guests }),
      }
      try {
        return await api.enhance(id, workspaceId, body, callbacks, signal)
      } catch (error) {
        if (signal.aborted || !isEnhanceFallbackError(error)) throw error
        log(`note ${id} is written up in one piece: ${messageOf(error)}`)
      }
    }
    const meeting = await api.finish(id, workspaceId, {
      chunkCount: chunkCount(note),
      typedNotes,
      title,
      endedAt: note.endedAt ?? this.deps.clock.now(),
      ...(guests.length > 0 && { attendees: guests }),
    })
    return { meeting, enhancedLines: enhancedLinesFromWriteup(meeting?.writeup ?? null) }
  }

  private failedFirst(id: string, error: unknown, problem: string, missing: number[] | null): void {
    const { store, changed } = this.deps
    const { status = 0, reason = '' } = error instanceof AccountFailure ? error : {}
    const isLimit = isLimitRefusal(error)
    const isPassing = status === 0 || status === 429 || status >= 500 || LEFT.includes(reason)
    if (missing && this.countFailure(id) <= MOST_CONFLICTS) {
      store.record(id, (note) => ({
        ...note,
        chunks: note.chunks.map((chunk) =>
          missing.includes(chunk.index) ? { ...chunk, uploaded: false } : chunk,
        ),
      }))
      this.later(id, this.failures.get(id)!)
    } else if (!missing && status === 404 && this.countFailure(id) <= MOST_CONFLICTS) {
      // A service that has lost the note, or heard of its deletion elsewhere, gets it anew.
      this.change(id, { problem, created: false })
      this.later(id, TRANSIENT_TRIES)
    } else if (!isLimit && !missing && isPassing) {
      this.change(id, { problem })
      this.later(id, TRANSIENT_TRIES)
    } else {
      if (isLimit) this.limited.add(id)
      this.change(id, { status: 'failed', problem })
    }
    changed(id)
  }

  private async guestsOf(note: LocalNote): Promise<MeetingAttendee[]> {
    if (note.kind === 'voice') return []
    const { clock, guests } = this.deps
    const late = new Promise<MeetingAttendee[]>((resolve) => {
      clock.after(GUESTS_MS, () => resolve([]))
    })
    return Promise.race([guests(note).catch(() => []), late])
  }

  private limit(id: string, problem: string): void {
    this.failures.delete(id)
    this.limited.add(id)
    const isWaiting = this.deps.store.get(id)?.status === 'writing'
    this.change(id, { problem, ...(isWaiting && { status: 'failed' }) })
  }

  private change(id: string, change: Partial<LocalNote>): void {
    this.deps.store.record(id, (note) => ({ ...note, ...change }))
    this.deps.changed(id)
  }

  private later(id: string, tries: number): void {
    if (this.isOver || this.timers.has(id)) return
    const cancel = this.deps.clock.after(retryWaitMs(tries), () => {
      this.timers.delete(id)
      void this.pump(id)
    })
    this.timers.set(id, cancel)
  }

  private cancelTimer(id: string): void {
    this.timers.get(id)?.()
    this.timers.delete(id)
  }

  private countFailure(id: string): number {
    const failures = (this.failures.get(id) ?? 0) + 1
    this.failures.set(id, failures)
    return failures
  }

  private problemOf(id: string): string {
    return this.deps.store.get(id)?.problem ?? t('notes.meeting.error.cannotReachYet')
  }

  removeRecording(id: string): void {
    const gone = remove(this.deps.dirOf(id)).catch(() => {})
    this.removed = Promise.all([this.removed, gone])
  }
}

const hasWords = ({ transcript }: LocalNote): boolean => transcript.some(({ text }) => text.trim())

/** A chunk that had arrived before may come back without its lines, which are here then. */
function withLines(transcript: TranscriptLine[], lines: TranscriptLine[], chunk: number): TranscriptLine[] {
  if (lines.length === 0) return transcript
  const others = transcript.filter((line) => line.chunk !== chunk)
  return [...others, ...lines].sort((a, b) => a.startMs - b.startMs)
}

/** What the service had lost, with the chunks that it came from, is still here. */
function allHeard(known: TranscriptLine[], { transcript, chunks = [] }: Meeting): TranscriptLine[] {
  if (chunks.length === 0) return transcript
  const lost = known.filter(({ chunk }) => !chunks.includes(chunk))
  return lost.length === 0 ? transcript : [...lost, ...transcript].sort((a, b) => a.startMs - b.startMs)
}

/** "Ana Silva <ana@example.com>". */
const attendeesOf = ({ calendarEvent }: LocalNote): string[] =>
  (calendarEvent?.attendees ?? [])
    .map(({ name, email }) => (email ? `${name} <${email}>` : name).trim().slice(0, 120))
    .filter(Boolean)
    .slice(0, 100)

/** What is done stays done, wherever the new write-up lists it. */
function stillTicked({ writeup, ticked }: LocalNote, next: Writeup | null): number[] {
  const done = new Set(ticked.map((index) => writeup?.actionItems[index]?.text))
  return (next?.actionItems ?? []).flatMap(({ text }, index) => (done.has(text) ? index : []))
}

function writtenUp(note: LocalNote, result: EnhanceResult, template: EnhanceTemplateId): LocalNote {
  const { meeting, enhancedLines, shareUrl, shareToken, shareVisibility } = result
  const writeup = meeting?.writeup ?? note.writeup
  return {
    ...note,
    status: 'done',
    problem: null,
    title: note.title || meeting?.writeup?.title || meeting?.title || '',
    enhancedLines: enhancedLines.length > 0 ? enhancedLines : note.enhancedLines,
    template,
    writeup,
    ticked: stillTicked(note, writeup),
    transcript: meeting?.transcript?.length ? allHeard(note.transcript, meeting) : note.transcript,
    speakers: meeting?.speakers?.length ? meeting.speakers : note.speakers,
    recordedMs: Math.max(note.recordedMs, meeting?.recordedMs ?? 0),
    expectedChunks: chunkCount(note),
    chunks: [],
    ...(shareUrl !== undefined && { shareUrl }),
    ...(shareToken !== undefined && { shareToken }),
    ...(shareVisibility && {
      shareVisibility,
      visibility: shareVisibility === 'private' ? 'private' : 'shared',
    }),
  }
}
