import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ActivityReport, ReleaseNotes } from '../../shared/records/app'
import { replaceFile } from '../files'
import type { Activity } from '../helper/bundle-guard'
import { messageOf } from '../message-of'
import { quietMoment, type ReadyUpdate, type Update, type Verdict } from './policy'

/** Where the person was when the application restarted itself. */
export interface Resume {
  page: string
  sub: string | null
  windowVisible: boolean
  fromVersion: string
  toVersion: string
  at: number
  /** The process that the next copy follows. */
  pid: number
}

interface UpdatesFile {
  whatsNew?: ReleaseNotes & { seen?: boolean }
  resume?: Resume
}

export interface UpdateHostDeps {
  dataDir: string
  appVersion: string
  updater: { readonly current: Update; install(): boolean }
  dictating(): boolean
  recordingMeeting(): boolean
  readingAloud(): boolean
  /** For how long nobody has touched keyboard or mouse. */
  systemIdleSec(): number
  windowVisible(): boolean
  /** When the last dictation stopped: that, too, is use of the application. */
  otherActivityAt(): number
  /** The person went to another page. */
  moved(): void
  log(line: string): void
  now?(): number
}

const QUIET_POLL_MS = 30_000
const RESUME_FRESH_MS = 600_000
const FILE = 'updates.json'

export const isFresh = (resume: Resume | undefined, now: number): resume is Resume =>
  resume !== undefined && now - resume.at <= RESUME_FRESH_MS

export function readUpdatesFile(dataDir: string): UpdatesFile {
  try {
    return JSON.parse(readFileSync(join(dataDir, FILE), 'utf8')) ?? {}
  } catch {
    return {}
  }
}

/** Finds the moment for an update's restart, and remembers where the person was. */
export class UpdateHost {
  /** Test runs: stands for the computer's own figures. */
  private simulated: { appIdleSec?: number; systemIdleSec?: number; locked?: boolean } = {}
  private lastActivityAt: number
  private place: { page: string; sub: string | null } = { page: 'home', sub: null }
  private listenPlaying = false
  private noteUnsaved = false
  private locked = false
  private poll: NodeJS.Timeout | undefined
  private lastWhy = ''
  /** After an install that came to nothing, only the person starts another. */
  private onlyByHand = false

  constructor(private readonly deps: UpdateHostDeps) {
    this.lastActivityAt = this.now()
  }

  /** What the app window says of the person's doings. */
  report(activity: ActivityReport): void {
    const { page, sub, listenPlaying, noteUnsaved, input } = activity
    if (typeof page === 'string' && page) {
      this.place = { page, sub: typeof sub === 'string' ? sub : null }
      this.deps.moved()
    }
    if (typeof listenPlaying === 'boolean') this.listenPlaying = listenPlaying
    if (typeof noteUnsaved === 'boolean') this.noteUnsaved = noteUnsaved
    if (input || listenPlaying || noteUnsaved) this.lastActivityAt = this.now()
  }

  /** Where the person is. */
  get page(): string {
    return this.place.page
  }

  setLocked(locked: boolean): void {
    this.locked = locked
    if (locked) this.tick()
  }

  onState({ state }: Update): void {
    if (state === 'ready') this.poll ??= setInterval(() => this.tick(), QUIET_POLL_MS).unref()
    else this.stop()
  }

  /** The notes are kept at once: the update may install when the person quits. */
  onReady(ready: ReadyUpdate): void {
    this.change((file) => {
      file.whatsNew = notesOf(ready)
    })
  }

  /** The application stays, and nobody follows it. */
  installFailed(): void {
    this.onlyByHand = true
    this.change((file) => {
      delete file.resume
    })
  }

  /** What failed may work now. */
  installable(): void {
    this.onlyByHand = false
  }

  /** Restarts when the moment is quiet; answers whether it does. */
  tick(): boolean {
    const verdict = this.onlyByHand ? null : this.verdict()
    if (!verdict) return false
    const { quiet, why } = verdict
    if (quiet) this.deps.log(`updates: installing at a quiet moment (${why})`)
    else if (why !== this.lastWhy) this.deps.log(`updates: waiting to install (${why})`)
    this.lastWhy = why
    return quiet && this.restart()
  }

  /** Null while no update is ready. */
  verdict(): Verdict | null {
    const update = this.deps.updater.current
    if (update.state !== 'ready') return null
    const now = this.now()
    const { lastActivityAt, ...activity } = this.activity()
    const { appIdleSec, systemIdleSec, locked } = this.simulated
    return quietMoment({
      ...activity,
      now,
      lastAppActivityAt: appIdleSec === undefined ? lastActivityAt : now - appIdleSec * 1000,
      systemIdleSec: systemIdleSec ?? this.deps.systemIdleSec(),
      screenLocked: locked ?? this.locked,
      critical: update.critical === true,
      readySince: update.readyAt ?? now,
    })
  }

  activity(): Activity {
    const { dictating, recordingMeeting, readingAloud, otherActivityAt } = this.deps
    return {
      dictating: dictating(),
      recordingMeeting: recordingMeeting(),
      listenPlaying: this.listenPlaying || readingAloud(),
      noteUnsaved: this.noteUnsaved,
      lastActivityAt: Math.max(this.lastActivityAt, otherActivityAt()),
    }
  }

  /** Remembers the place for the copy that opens next. */
  saveResume(toVersion: string): void {
    this.change((file) => {
      file.resume = this.resumeTo(toVersion)
    })
  }

  /** Installs the update that is ready; answers whether that begins. */
  restart(): boolean {
    const update = this.deps.updater.current
    if (update.state !== 'ready') return false
    this.change((file) => {
      file.resume = this.resumeTo(update.version)
      if (file.whatsNew?.version !== update.version) file.whatsNew = notesOf(update)
    })
    return this.deps.updater.install()
  }

  /** Asked once at the start: where to go on, when this copy follows a restart of a moment ago. */
  takeResume(): Resume | null {
    const { resume } = readUpdatesFile(this.deps.dataDir)
    if (!resume) return null
    this.change((file) => {
      delete file.resume
    })
    if (resume.toVersion !== this.deps.appVersion || !isFresh(resume, this.now())) return null
    this.place = { page: resume.page, sub: resume.sub }
    return resume
  }

  /** The running version's notes until the person has seen them. */
  whatsNew(): ReleaseNotes | null {
    const notes = this.ownNotes()
    return notes && !notes.seen ? { version: notes.version, notes: notes.notes } : null
  }

  markWhatsNewSeen(): void {
    this.change((file) => {
      if (file.whatsNew?.version === this.deps.appVersion) file.whatsNew.seen = true
    })
  }

  currentNotes(): ReleaseNotes | null {
    const notes = this.ownNotes()
    return notes && notes.notes.length > 0 ? { version: notes.version, notes: notes.notes } : null
  }

  simulate(simulated: UpdateHost['simulated']): void {
    this.simulated = simulated
  }

  stop(): void {
    clearInterval(this.poll)
    this.poll = undefined
  }

  private now(): number {
    return (this.deps.now ?? Date.now)()
  }

  private ownNotes(): UpdatesFile['whatsNew'] {
    const { whatsNew } = readUpdatesFile(this.deps.dataDir)
    return whatsNew?.version === this.deps.appVersion ? whatsNew : undefined
  }

  private resumeTo(toVersion: string): Resume {
    const { appVersion, windowVisible } = this.deps
    return {
      ...this.place,
      windowVisible: windowVisible(),
      fromVersion: appVersion,
      toVersion,
      at: this.now(),
      pid: process.pid,
    }
  }

  /** Reads the file afresh, so that what a change doesn't touch survives it. */
  private change(edit: (file: UpdatesFile) => void): void {
    const file = readUpdatesFile(this.deps.dataDir)
    edit(file)
    try {
      replaceFile(join(this.deps.dataDir, FILE), JSON.stringify(file, null, 2))
    } catch (error) {
      this.deps.log(`updates: could not save ${FILE}: ${messageOf(error)}`)
    }
  }
}

const notesOf = ({ version, notes = [] }: ReadyUpdate): ReleaseNotes => ({ version, notes })
