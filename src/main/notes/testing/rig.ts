import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { CoreModule } from '@ravvel/contract/core-module'
import { AccountFailure, offlineFailure } from '@ravvel/contract/errors'
import type { Meeting, TranscriptLine } from '@ravvel/contract/notes'
import type { AutoStoppedInfo, MeetingLiveState } from '../../../shared/records/meeting'
import type { EnhanceEvent, LocalNote } from '../../../shared/records/notes'
import { FakeClock, FakeHelper } from '../../dictation/testing/rig'
import type { HelperLink } from '../../helper/manager'
import type { EnhanceCallbacks, NotesApi } from '../api'
import { MeetingController, type MeetingDeps } from '../meeting'
import type { NotesCore } from '../notes-core'
import { NotesStore } from '../store'
import { NoteUploads } from '../uploads'

const CHUNK_SECONDS = 12
/** The person's own workspace, where they go on once they have left another. */
export const HOME = 'home'

/** Notes without a microphone: every chunk that the test records says "word 0", "word 1" and so on. */
export class NotesRig {
  readonly dataDir = mkdtempSync(join(tmpdir(), 'ravvel-notes-'))
  readonly clock = new FakeClock()
  readonly service = new FakeNotesService()
  readonly log: string[] = []
  readonly live: Array<MeetingLiveState | null> = []
  readonly told: EnhanceEvent[] = []
  readonly banners: Array<AutoStoppedInfo | null> = []
  /** The database of the person who is signed in. */
  core: NotesCore
  hasCore = true
  /** Whether the account has told yet which workspaces the person has left. */
  isAccountRead = true
  person: { personId: string; workspaceId: string } | null
  store!: NotesStore
  uploads!: NoteUploads
  meeting!: MeetingController
  helper!: FakeHelper

  /** What the helper records. */
  capture: Capture | null = null
  /** How many words were spoken so far. */
  said = 0
  /** The person's dictionary. */
  words = async (): Promise<string[]> => []

  constructor(
    private readonly database: CoreModule['Store'],
    private readonly timing: Partial<Pick<MeetingDeps, 'patience' | 'minAutoStopMs'>> = {},
  ) {
    this.core = this.newPerson()
    this.person = personOf(this.core)
    this.start()
  }

  /** Somebody else on this computer, with a database of their own. */
  newPerson(): NotesCore {
    const handle = this.database.open(join(mkdtempSync(join(this.dataDir, 'person-')), 'person.db'))
    const scope = handle.localScope()
    return { ...handle, scope, personId: scope.ownerId }
  }

  /** Starts the application, also again after it was killed: then nothing of the earlier run is left in memory. */
  start(): void {
    this.meeting?.dispose()
    this.store?.open(null)
    this.capture = null
    this.service.caller = () => this.person?.personId ?? null
    this.service.isDeleted = (id) => this.core.deletedNotes!([id]).length > 0
    const { clock, service, dataDir } = this
    const log = (line: string) => this.log.push(line)
    const dirOf = (id: string) => join(dataDir, 'meetings', id)
    const helper = new FakeHelper()
    this.helper = helper
    this.helper.answers = {
      startMeeting: ({ dir, prefix }) => {
        this.capture = { dir: String(dir), prefix: String(prefix), chunks: 0, seconds: 0 }
        return {}
      },
      stopMeeting: () => {
        const { chunks = 0, seconds: recordedSeconds = 0 } = this.capture ?? {}
        this.capture = null
        return { chunks, recordedSeconds }
      },
    }
    this.store = new NotesStore(dataDir, () => (this.hasCore ? this.core : null))
    this.store.log = log
    this.store.open(this.person?.personId ?? null)
    this.uploads = new NoteUploads({
      api: service as unknown as NotesApi,
      store: this.store,
      dirOf,
      personId: () => this.person?.personId ?? null,
      placeFor: (id) => (this.isAccountRead && service.left.has(id) ? HOME : id),
      words: () => this.words(),
      guests: async () => [],
      changed() {},
      enhanceEvent: (event) => this.told.push(event),
      heardWords: (id) => this.meeting.recordTranscriptActivity(id),
      clock,
      log,
    })
    this.meeting = new MeetingController({
      helper: this.helper as unknown as HelperLink,
      api: service as unknown as NotesApi,
      store: this.store,
      uploads: this.uploads,
      dirOf,
      who: () => this.person,
      bundleChanged: () => false,
      changed() {},
      live: (state) => {
        if (helper === this.helper) this.live.push(state)
      },
      autoStopped: (info) => this.banners.push(info),
      onAutoStop() {},
      checkOnline: async () => !service.down,
      minAutoStopMs: 60_000,
      ...this.timing,
      platform: 'linux',
      clock,
      log,
    })
  }

  async record(chunks = 1, kind: 'meeting' | 'voice' = 'meeting'): Promise<string> {
    const answer = await this.meeting.start(kind, 'Plans')
    if (!answer.ok) throw new Error(answer.message)
    for (let count = 0; count < chunks; count++) await this.speak()
    return answer.id
  }

  /** One more chunk; `isReported` false: the helper ended before it could tell. */
  async speak({ isReported = true, seconds = CHUNK_SECONDS } = {}): Promise<void> {
    const { capture } = this
    if (!capture) throw new Error('nothing is being recorded')
    this.clock.pass(seconds * 1000)
    const chunk = this.write(capture, seconds)
    if (isReported) this.helper.emit('meetingSegment', chunk)
    await pause(1)
  }

  /** The helper completes a file, and answers what it will report. */
  write(capture: Capture, seconds: number) {
    const path = join(capture.dir, `${capture.prefix}${capture.chunks}.wav`)
    mkdirSync(capture.dir, { recursive: true })
    writeFileSync(path, stereoWav(seconds, this.said++))
    const chunk = { path, index: capture.chunks, startMs: capture.seconds * 1000, seconds }
    capture.chunks++
    capture.seconds += seconds
    return chunk
  }

  /** Lets the time pass until the note is in this state. */
  async until(id: string, status: LocalNote['status'] = 'done'): Promise<LocalNote> {
    for (let turn = 0; turn < 400; turn++) {
      const note = this.store.get(id)
      if (note?.status === status) return note
      this.clock.pass(500)
      await pause(1)
    }
    throw new Error(`the note is ${this.store.get(id)?.status}:\n${this.log.slice(-8).join('\n')}`)
  }

  /** What the note says in the end, in order. */
  async saidIn(id: string): Promise<string> {
    return (await this.until(id)).transcript.map(({ text }) => text).join(' ')
  }

  hasRecording = (id: string): boolean => existsSync(join(this.dataDir, 'meetings', id))

  close(): void {
    this.meeting.dispose()
    rmSync(this.dataDir, { recursive: true, force: true })
  }
}

export const personOf = ({ personId, scope }: NotesCore) => ({ personId, workspaceId: scope.workspaceId })

interface Capture {
  dir: string
  prefix: string
  chunks: number
  seconds: number
}

/** Silence whose first sample is a number. */
function stereoWav(seconds: number, word: number): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF')
  header.write('WAVE', 8)
  header.writeUInt32LE(16_000, 28)
  const sound = Buffer.alloc(seconds * 16_000)
  sound.writeUInt32LE(word)
  return Buffer.concat([header, sound])
}

interface Kept {
  ownerId: string | null
  chunks: Map<number, TranscriptLine>
}

/** Keeps what it is sent as the real service does: a chunk that arrives twice is heard once. */
class FakeNotesService {
  down = false
  /** Who signs the calls: a note belongs to the person who registered it. */
  caller = (): string | null => null
  /** Knows no note whose row is deleted: sync is quick. */
  isDeleted = (_id: string): boolean => false
  /** Refuses the next calls of a name. */
  refuse: Partial<Record<string, AccountFailure>> = {}
  verdict = { ended: false, verdict: 'DID_NOT_SAY_BYE' }
  readonly calls: string[] = []
  /** The workspaces that the person no longer belongs to. */
  readonly left = new Set<string>()
  readonly notes = new Map<string, Kept>()
  /** What the next write-up finds to do. */
  toDo: string[] | null = null
  /** Resolves the write-up when the test says so. */
  beforeWriteUp = async (): Promise<void> => {}

  async create(id: string, workspaceId: string): Promise<void> {
    this.check('create', workspaceId)
    if (this.isDeleted(id)) throw refused(404)
    if (!this.notes.has(id)) this.notes.set(id, { ownerId: this.caller(), chunks: new Map() })
  }

  async upload(id: string, workspaceId: string, index: number, startMs: number, path: string) {
    const { readFileSync } = await import('node:fs')
    const word = readFileSync(path).readUInt32LE(44)
    this.check(`upload ${basename(path)}`, workspaceId)
    const { chunks } = this.note(id)
    const line: TranscriptLine = {
      speaker: 'You',
      startMs,
      endMs: startMs + 1,
      text: `word ${word}`,
      chunk: index,
    }
    const isNew = !chunks.has(index)
    if (isNew) chunks.set(index, line)
    return { lines: isNew ? [line] : [] }
  }

  async enhance(
    id: string,
    workspaceId: string,
    { template }: { template: string },
    { onLine }: EnhanceCallbacks = {},
    signal?: AbortSignal,
  ) {
    this.check('enhance', workspaceId)
    const line = { kind: 'bullet', text: `in the shape ${template}`, from: 'transcript' } as const
    onLine?.(line)
    await this.beforeWriteUp()
    signal?.throwIfAborted()
    const { transcript, chunks } = this.heard(id)
    const actionItems = this.toDo?.map((text) => ({ text, owner: null, from: 'transcript' }))
    const meeting = { transcript, chunks, writeup: actionItems && { actionItems } }
    return { enhancedLines: [line], meeting: meeting as unknown as Meeting }
  }

  async finish(id: string, workspaceId: string) {
    this.check('finish', workspaceId)
    return this.heard(id) as Meeting
  }

  async cancelAttendeeSend(_id: string, workspaceId: string) {
    this.check('cancelAttendeeSend', workspaceId)
  }

  async didEnd(_id: string, workspaceId: string) {
    this.check('didEnd', workspaceId)
    return this.verdict
  }

  private heard(id: string): Pick<Meeting, 'transcript' | 'chunks'> {
    const transcript = [...this.note(id).chunks.values()].sort((a, b) => a.startMs - b.startMs)
    return { transcript, chunks: [...this.note(id).chunks.keys()] }
  }

  private note(id: string): Kept {
    const note = this.notes.get(id)
    if (note?.ownerId !== this.caller() || this.isDeleted(id)) throw refused(404)
    return note
  }

  private check(call: string, workspaceId: string): void {
    this.calls.push(call)
    if (this.down) throw offlineFailure('no network')
    if (this.left.has(workspaceId)) throw refused(403, 'not_member')
    const refusal = this.refuse[call] ?? this.refuse[call.split(' ')[0]!]
    if (refusal) throw refusal
  }
}

export const refused = (status: number, reason?: string, message = 'refused') =>
  new AccountFailure(status, 'refused', message, reason)
