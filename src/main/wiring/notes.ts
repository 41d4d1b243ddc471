import { rm } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { clipboard } from 'electron'
import { t } from '../../shared/i18n'
import type { BarView } from '../../shared/records/bar'
import type { LocalNote } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import type { LocalCalendar } from '../channels/service-pages'
import { systemClock } from '../dictation/deps'
import { log } from '../log'
import { HttpNotesApi, type NotesApi } from '../notes/api'
import { ComputerCalendar } from '../notes/detection/computer-calendar'
import { type ExportDeps, type ExportFormat, exportNote } from '../notes/export'
import { printPage } from '../notes/export-pdf'
import { autosendNote, type SendDeps, sendNote } from '../notes/export-send'
import { MeetingController, type StartContext } from '../notes/meeting'
import type { MeetingPanel } from '../notes/panel'
import { newQuickNote, QuickNotes } from '../notes/quick-notes'
import { NoteSharing } from '../notes/sharing'
import { NotesStore } from '../notes/store'
import { NoteUploads } from '../notes/uploads'
import { ServiceClient } from '../service/client'
import { type NotesCore, wrapNotesCoreForSync } from '../session/notes-core'
import { chooseNoteFile } from './dialogs'
import { type MeetingOffers, wireMeetingOffers } from './meeting-offers'
import { wireMeetingPanel } from './meeting-panel'
import type { Parts } from './parts'

/** What records, keeps and sends notes. */
export interface NotesEngine {
  store: NotesStore
  api: NotesApi
  uploads: NoteUploads
  meeting: MeetingController
  sharing: NoteSharing
  quickNotes: QuickNotes
  panel: MeetingPanel
}

/** Meeting notes as the shell and the channels use them. */
export interface Notes {
  readonly engine: NotesEngine
  readonly offers: MeetingOffers
  /** Whose notes are open. */
  readonly personId: string | null
  /** The id of the note that is being recorded. */
  readonly current: string | null
  readonly localCalendar: LocalCalendar
  /** Opens a person's notes; null closes them. */
  open(personId: string | null): void
  /** Takes over notes of an older format; answers how many. */
  migrate(): Promise<number>
  /** Every note of a workspace, the unfinished ones too. */
  all(workspaceId: string): Promise<LocalNote[]>
  /** The latest of them, without their transcripts. */
  latest(workspaceId: string): Promise<LocalNote[]>
  /** Makes and keeps an empty quick note; null while nobody's notes are open. */
  newQuickNote(): LocalNote | null
  /** Writes up what an earlier run recorded. */
  resume(): void
  /** The person leaves: a recording stops, and stays on this computer for them. */
  suspend(): Promise<void>
  /** Tells the windows, sync and the other computers of a changed note; empty for several. */
  changed(id: string): void
  /** A note came into a folder, which may have it posted somewhere. */
  filed(id: string): void
  send(id: string, to: 'slack' | 'linear' | 'link'): Promise<Result<{ message: string }>>
  /** Without a format, the person chooses it with the file. */
  export(id: string, format?: 'pdf' | 'docx' | 'md'): Promise<Result<{ path: string }>>
  /** What the meeting prompt knows of the call whose notes begin with this title or event. */
  promptedStart(title: string, eventId: string | null): StartContext
  /** Opens a link that stands in a note; calls open in their own application. */
  openLink(url: string): Promise<void>
  /** Whether the app window stands beside calls, from now on. */
  dockPanel(on: boolean): Promise<void>
  /** Looks again for calls that are going on. */
  refresh(): void
  /** Reads the calendars again. */
  refreshCalendar(): void
  /** Each view of the bar, for a dictation that goes into a quick note. */
  followQuickDictation(view: BarView): void
  /** The recording pill shows while the app window isn't in front. */
  updateNubVisibility(): void
  /** Sends the pill its state again. */
  pushNubState(): void
  /** Takes back the meeting prompt. */
  hidePromptWindow(): void
  /** A recording stops, and is written up after waking. */
  onSystemSleep(): void
  onSystemWake(): void
  /** The person is back, from sleep or from the lock screen: meetings may have passed meanwhile. */
  onSystemResume(): void
  dispose(): void
}

/** A call that ended in its first minute doesn't end the recording. */
const MIN_AUTO_STOP_MS = 60_000
const ONLINE_MS = 2500
const LATEST = { query: '', kind: null, folderId: null, unfiled: false, cursor: null, limit: 50 }

export function wireNotes(parts: Parts): Notes {
  const { launch, service, helper, store: hub, windows, outside } = parts

  const who = () => {
    const personId = parts.account.person()?.personId
    const workspaceId = parts.account.activeWorkspaceId()
    return personId && workspaceId ? { personId, workspaceId } : null
  }
  const me = () => parts.account.person()?.personId ?? null
  const dirOf = (id: string) => join(launch.dataDir, 'meetings', id)

  const store = new NotesStore(launch.dataDir, notesCore(parts))
  store.log = log
  const api = new HttpNotesApi(service)
  const localCalendar = new ComputerCalendar(helper.manager, process.platform)

  function changed(id: string): void {
    windows.broadcast('notesChanged', id)
    parts.sync.poke()
    notes.refresh()
    if (id === meeting.current) notes.pushNubState()
    notes.updateNubVisibility()
    void beside.sync()
  }

  const uploads = new NoteUploads({
    api,
    store,
    dirOf,
    personId: me,
    words: () => hub.words(),
    guests: (note) => localCalendar.guestsOf(note),
    changed,
    enhanceEvent(event) {
      windows.broadcast('notesEnhanceEvent', event)
      if (event.done && !event.error) notes.filed(event.id)
    },
    heardWords: (id) => meeting.recordTranscriptActivity(id),
    clock: systemClock,
    log,
  })

  const meeting = new MeetingController({
    helper: helper.manager,
    api,
    store,
    uploads,
    dirOf,
    who,
    bundleChanged: () => parts.updates.bundle.check('meeting permission failure'),
    changed,
    live(state) {
      windows.broadcast('notesLive', state)
      offers.nub.follow(state)
    },
    autoStopped: (info) => windows.broadcast('notesAutoStopped', info),
    onAutoStop: (id) => windows.openApp('notes', 'focus', id),
    checkOnline: () => isOnline(parts),
    minAutoStopMs: MIN_AUTO_STOP_MS,
    test: launch.testing ? testSound(process.env) : undefined,
    platform: process.platform,
    clock: systemClock,
    log,
  })

  const sharing = new NoteSharing({
    api,
    store,
    uploads,
    meeting,
    who,
    changed,
    removeRecording: (id) => rm(dirOf(id), { recursive: true, force: true }),
    log,
  })

  const quickNotes = new QuickNotes({
    store,
    me,
    changed,
    obstacle() {
      if (!me()) return t('main.notes.signInToDictate')
      if (parts.microphoneTest.active) return t('main.notes.stopMicTestFirst')
      return parts.setupSteps.practicing ? t('main.notes.finishSetupFirst') : null
    },
    barPhase: () => parts.bar.compose().phase,
    dictation: {
      setPractice: (practice) => parts.dictation.setPractice(practice),
      act: (action) => parts.dictation.act(action),
    },
    tell: (state) => windows.broadcast('notesQuickDictation', state),
    clock: systemClock,
  })

  const { panel, ...beside } = wireMeetingPanel(parts, meeting)

  const exporting: ExportDeps = {
    note: (id) => store.get(id),
    api,
    chooseFile: launch.testing ? namedFile : chooseNoteFile,
    print: (html, id) => printPage(html, launch.dataDir, id),
    log,
  }

  const sending: SendDeps = {
    note: (id) => store.get(id),
    api,
    sharing,
    serviceUrl: service.serviceUrl,
    syncNow: () => parts.sync.syncNow(),
    copy: (text) => clipboard.writeText(text),
    open: outside.open,
    autosent: (sent) => windows.broadcast('notesAutosent', sent),
    log,
  }

  const engine = { store, api, uploads, meeting, sharing, quickNotes, panel }
  const offers = wireMeetingOffers(parts, engine, localCalendar)
  const { detector, prompt, nub } = offers

  const notes: Notes = {
    engine,
    offers,
    get personId() {
      return store.personId
    },
    get current() {
      return meeting.current
    },
    localCalendar,
    open: (personId) => store.open(personId),
    migrate: async () => store.migrate(),
    all: (workspaceId) => store.list(workspaceId, { isWhole: true }),
    latest: async (workspaceId) => (await store.page(workspaceId, LATEST)).notes,
    newQuickNote() {
      const person = who()
      if (!person || !store.available) return null
      const note = store.put(newQuickNote(person, {}))
      changed(note.id)
      return note
    },
    resume: () => meeting.resume(),
    suspend: () => meeting.suspend(),
    changed,
    filed: (id) => void autosendNote(sending, id),
    send: (id, to) => sendNote(sending, id, to),
    export: (id, format) => exportNote(exporting, id, format),
    promptedStart: offers.promptedStart,
    openLink: (url) => (/^mailto:/i.test(url) ? outside.open(url) : offers.openLink(url)),
    dockPanel: beside.dock,
    refresh: () => detector.refresh(),
    refreshCalendar: () => void detector.refreshCalendar(),
    followQuickDictation: (view) => quickNotes.follow(view),
    updateNubVisibility: () => nub.update(),
    pushNubState: () => nub.pushState(),
    hidePromptWindow: () => prompt.hide(),
    onSystemSleep: () => meeting.onSystemSleep(),
    onSystemWake: () => void meeting.onSystemWake(),
    onSystemResume: () => detector.onSystemResume(),
    dispose() {
      detector.dispose()
      meeting.dispose()
    },
  }
  return notes
}

/** The note calls of the open file, for the workspace of the moment. */
function notesCore({ store, refreshes }: Parts): () => NotesCore | null {
  let last: { handle: object; workspaceId: string; core: NotesCore } | null = null
  return () => {
    const opened = store.listen()
    const { personId } = store
    if (!opened || personId === null) return null
    const { handle } = opened
    const scope = opened.scope()
    const { workspaceId } = scope
    if (last?.handle !== handle || last.workspaceId !== workspaceId || last.core.personId !== personId) {
      const core = wrapNotesCoreForSync({ ...handle, personId, scope }, refreshes.wrote)
      last = { handle, workspaceId, core }
    }
    return last.core
  }
}

const isOnline = ({ service }: Parts): Promise<boolean> =>
  new ServiceClient(service, null)
    .read({ path: '/v1/languages', timeoutMs: ONLINE_MS }, async () => true)
    .catch(() => false)

/** Test runs name the file beforehand. */
async function namedFile(name: string, format?: ExportFormat): Promise<string | null> {
  const path = process.env.RAVVEL_EXPORT_PATH
  if (!path) return chooseNoteFile(name, format)
  return format ? `${path.slice(0, path.length - extname(path).length)}.${format}` : path
}

/** Test runs: recordings in place of the microphone and of the computer's sound. */
const testSound = (env: NodeJS.ProcessEnv) => ({
  micFile: env.RAVVEL_MEETING_MIC_FILE,
  systemFile: env.RAVVEL_MEETING_SYSTEM_FILE,
  segmentSeconds: Number(env.RAVVEL_MEETING_SEGMENT_SECONDS) || undefined,
  quietSeconds: Number(env.RAVVEL_MEETING_QUIET_SECONDS) || undefined,
})
