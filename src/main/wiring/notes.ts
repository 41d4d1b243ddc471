/*
 * Builds the objects behind the notes and ties them together: storing, uploading, recording
 * meetings, quick dictation, sharing, export and sending. Several of them get the same store and
 * the same `changed`, through which news of a note reaches the windows, sync, the meeting offers
 * and the panel. They need each other in circles, so callbacks name constants that are declared
 * further down; such a callback throws if it runs before its constant has a value.
 */
import { extname, join } from 'node:path'
import { clipboard } from 'electron'
import { t } from '../../shared/i18n'
import type { ExportFormat } from '../../shared/records/notes'
import { systemClock } from '../clock'
import { MemberNames } from '../library/view'
import { log } from '../log'
import { HttpNotesApi } from '../notes/api'
import { ComputerCalendar } from '../notes/detection/computer-calendar'
import { type ExportDeps, exportNote } from '../notes/export'
import { printPage } from '../notes/export-pdf'
import { autosendNote, type SendDeps, sendNote } from '../notes/export-send'
import { MeetingController } from '../notes/meeting'
import type { Notes } from '../notes/notes'
import { type NotesCore, wrapNotesCoreForSync } from '../notes/notes-core'
import { QuickNotes } from '../notes/quick-notes'
import { noteReader } from '../notes/reader'
import { NoteSharing } from '../notes/sharing'
import { NotesStore } from '../notes/store'
import { NoteUploads } from '../notes/uploads'
import { ServiceClient } from '../service/client'
import { accountView } from './account'
import { chooseNoteFile } from './dialogs'
import { wireMeetingOffers } from './meeting-offers'
import { wireMeetingPanel } from './meeting-panel'
import type { Parts } from './parts'

/** A call that ended in its first minute doesn't end the recording; whoever tests that has less time. */
const MIN_AUTO_STOP_MS = (Number(process.env.RAVVEL_MEETING_LEAST_SECONDS) || 60) * 1000
const ONLINE_MS = 2500

export function wireNotes(parts: Parts): Notes {
  // Only parts that are built before the notes may be taken out here. The bar, dictation, updates
  // and Listen come later, and reading one of them now would throw, so the callbacks below look
  // them up in `parts` when they run.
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
  const api = new HttpNotesApi(service, () => parts.settings.get().language)
  const calendar = new ComputerCalendar(helper.manager, process.platform)

  // The nub gets a new state only when the note is the one being recorded, but it is updated for
  // any note. The panel's sync is not waited for, since it may first have to look for the call's
  // window.
  function changed(id: string): void {
    windows.broadcast('notesChanged', id)
    parts.sync.poke()
    offers.detector.refresh()
    if (id === meeting.current) offers.nub.pushState()
    offers.nub.update()
    void beside.sync()
  }

  const filed = (id: string) => void autosendNote(sending, id)

  const uploads = new NoteUploads({
    api,
    store,
    dirOf,
    personId: me,
    placeFor: (workspaceId) => parts.account.placeFor(workspaceId),
    words: () => hub.words(),
    guests: (note) =>
      calendar.guestsOf(note, (since) => {
        // Just after a start, the account may not know of any.
        const others = accountView(parts).workspaces.map(({ id }) => id)
        // The note's own workspace is put in by hand, so the search has one even while the
        // account's list is empty; the set drops the duplicate once the list names it too.
        return store.hasTalked(new Set([note.workspaceId, ...others]), note, since)
      }),
    changed,
    enhanceEvent(event) {
      windows.broadcast('notesEnhanceEvent', event)
      // A note is sent on by itself only after an event that is done and carries no error; the
      // windows have heard of the others as well.
      if (event.done && !event.error) filed(event.id)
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
    removeListenCopies: (id) => parts.listen.library.removeNote(id),
    log,
  })

  const quickNotes = new QuickNotes({
    store,
    me,
    changed,
    // The first obstacle that applies wins: somebody signed out is told to sign in even while the
    // microphone test runs. Null means that none of the three applies.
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

  const read = noteReader({
    store,
    me,
    names: new MemberNames((workspaceId) => parts.account.members(workspaceId)),
    renamed: (id) => windows.broadcast('notesChanged', id),
  })

  const exporting: ExportDeps = {
    note: read,
    api,
    chooseFile: launch.testing ? namedFile : chooseNoteFile,
    print: (html, id) => printPage(html, launch.dataDir, id),
    log,
  }

  // `autosendNote` and `sendNote` work with this same object, and its `unposted` map is also
  // handed out in the result. Putting another map in its place later would part the two.
  const sending: SendDeps = {
    note: read,
    api,
    sharing,
    serviceUrl: service.serviceUrl,
    syncNow: () => parts.sync.syncNow(),
    copy: (text) => clipboard.writeText(text),
    open: outside.open,
    autosent: (sent) => windows.broadcast('notesAutosent', sent),
    unposted: new Map(),
    log,
  }

  // Stands after the others because it takes the meeting, store, panel and calendar at once, while
  // they reach `offers` from callbacks only.
  const offers = wireMeetingOffers(parts, { meeting, store, panel, calendar })

  return {
    store,
    api,
    uploads,
    meeting,
    sharing,
    quickNotes,
    panel,
    calendar,
    offers,
    read,
    changed,
    unposted: sending.unposted,
    filed,
    send: (id, to) => sendNote(sending, id, to),
    export: (id, format) => exportNote(exporting, id, format),
    dockPanel: beside.dock,
    dispose() {
      offers.detector.dispose()
      meeting.dispose()
    },
  }
}

/** The note calls of the open file, for the workspace of the moment. */
function notesCore({ store, refreshes }: Parts): () => NotesCore | null {
  // Repeated calls reuse the wrapped core while the file handle, the workspace and the person stay
  // the same. Only one is kept: going from workspace A to B and back to A wraps three times.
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

/**
 * What the service answers doesn't matter: a read that succeeds gives true, and one that is
 * rejected, for whatever reason, gives false.
 */
const isOnline = ({ service }: Parts): Promise<boolean> =>
  new ServiceClient(service, null)
    .read({ path: '/v1/languages', timeoutMs: ONLINE_MS }, async () => true)
    .catch(() => false)

/** Test runs name the file beforehand. */
async function namedFile(name: string, format?: ExportFormat): Promise<string | null> {
  const path = process.env.RAVVEL_EXPORT_PATH
  if (!path) return chooseNoteFile(name, format)
  // The format's ending replaces the one in the path: '/tmp/note.md' has 12 characters and an
  // ending of 3, so 'pdf' keeps the first 9 and gives '/tmp/note.pdf'. A path without an ending
  // just gets one, and without a format the path stays as it is.
  return format ? `${path.slice(0, path.length - extname(path).length)}.${format}` : path
}

/** Test runs: recordings in place of the microphone and of the computer's sound. */
const testSound = (env: NodeJS.ProcessEnv) => ({
  micFile: env.RAVVEL_MEETING_MIC_FILE,
  systemFile: env.RAVVEL_MEETING_SYSTEM_FILE,
  segmentSeconds: Number(env.RAVVEL_MEETING_SEGMENT_SECONDS) || undefined,
  quietSeconds: Number(env.RAVVEL_MEETING_QUIET_SECONDS) || undefined,
})
