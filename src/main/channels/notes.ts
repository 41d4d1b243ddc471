/*
 * Answers what pages ask about notes by calling the store, the service client and the parts that
 * record, upload and share. Pages can send anything, so values pass through `String`, `cut`,
 * `kindOf` or a parser before use. `own` finds a note and checks whose it is, `edit` writes a
 * change and then tells lists through `notes.changed`, `withFolders` does the same for folders,
 * and `inWorkspace` sends requests for the active workspace. The last three turn errors into
 * refusals, so a page gets a sentence instead of a rejected call.
 */
import { mergeTexts } from '@ravvel/contract/merging'
import {
  type AttendeeSendState,
  ConnectionProvider,
  EnhanceTemplateId,
  type FolderSend,
  NOTE_TITLE_MAX_CHARS,
  type UpdateNoteShareRequest,
} from '@ravvel/contract/notes'
import { type MessageKey, t } from '../../shared/i18n'
import { suggestFolder } from '../../shared/notes/folders'
import { cleanCalendarEvent } from '../../shared/notes/note-event'
import { foundRow, listRows, rowOf } from '../../shared/notes/rows'
import { cleanSpeakerName, prosePreview, titleOf } from '../../shared/notes/titles'
import { enhancedMarkdown, shareFooter } from '../../shared/notes/writeup'
import type { NoteCalendarEvent } from '../../shared/records/calendar'
import { EXPORT_FORMATS, type LocalNote, type NoteFolder, type NoteKind } from '../../shared/records/notes'
import type { Refusal, Result } from '../../shared/records/result'
import type { AccountManager } from '../account/manager'
import type { HelperManager } from '../helper/manager'
import type { Outside } from '../launch/outside'
import { messageOf } from '../message-of'
import { parseVisibility, requestSentence } from '../notes/api'
import type { Notes } from '../notes/notes'
import { tooLong, withText } from '../notes/quick-notes'
import type { SettingsFile } from '../settings'
import type { MicrophoneTestHost } from '../setup/microphone-test'
import type { Answers } from './answer'

export interface NotesChannelDeps {
  notes: Notes
  /**
   * A function, because the person and the workspace can change after the channels are made; each
   * request asks again.
   */
  account(): AccountManager
  microphoneTest: Pick<MicrophoneTestHost, 'active'>
  /** Why this copy of the application has to wait for another one; null when it needn't. */
  editionNotice(): string | null
  settings: Pick<SettingsFile, 'get' | 'remember'>
  sync: { syncNow(timeoutMs?: number): Promise<unknown> }
  helper: Pick<HelperManager, 'call'>
  outside: Outside
  copyNote(markdown: string): Promise<void>
  /**
   * This and `appStore` matter only to `notesAllowAudio`.
   */
  platform: string
  appStore: boolean
  log(line: string): void
}

const PAGE = 50
/**
 * 's1' and 's12' fit, 's123' doesn't.
 */
const VOICE = /^s\d{1,2}$/
const AUDIO_MS = 60_000
const SCREEN_PANE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture'
const AUDIO_PANE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_AudioCapture'
/**
 * Tells the id of a folder from a name somebody typed, by its shape alone.
 */
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

const refuse = (message: string): Refusal => ({ ok: false, message })
/**
 * A function, so that the sentence is in the language in use when it is needed.
 */
const GONE = (): Refusal => refuse(t('main.notes.gone'))

/** Everything that the pages ask of notes; whatever they send is checked here. */
export function notesAnswers(deps: NotesChannelDeps) {
  const { notes, account, settings, outside, copyNote, log } = deps
  const { store, api, meeting, uploads, sharing, quickNotes, panel, offers } = notes

  const me = () => account().person()?.personId ?? null
  // Signed out means no workspace, whatever the account manager still holds as the active one.
  const workspace = () => (me() === null ? null : account().activeWorkspaceId())
  // With nobody signed in there is no one to compare with, and the notes in the store count as the
  // person's own.
  const isOwn = ({ ownerId }: LocalNote) => me() === null || ownerId === me()

  /** Runs for a note that is the person's own; otherwise it refuses with the sentence. */
  function own<T>(id: unknown, refusal: MessageKey, run: (note: LocalNote) => T): T | Refusal {
    // A missing note is told as gone before its owner matters. What `run` returns is passed on as
    // it is, a promise included, and what it throws isn't caught here, so work that can throw
    // needs `attempt` inside.
    const note = store.get(String(id))
    if (!note) return GONE()
    return isOwn(note) ? run(note) : refuse(t(refusal))
  }

  /** Changes a note, and tells everyone. */
  function edit(id: string, change: (note: LocalNote) => Partial<LocalNote>): Result {
    return attempt(() => {
      // `change` gets the note as the store has it at the moment of writing, not the copy a
      // handler read before a request. If the note has gone meanwhile, nobody is told of a change.
      if (!store.update(id, (note) => ({ ...note, ...change(note) }))) return GONE()
      notes.changed(id)
      return { ok: true as const }
    })
  }

  function attempt<T>(work: () => T): T | Refusal {
    // Catches only what is thrown at once; a promise that rejects later passes through, so
    // asynchronous work needs its own `catch`.
    try {
      return work()
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  /** Asks the service something for the workspace; what it refuses becomes a sentence. */
  async function inWorkspace<T extends object>(
    ask: (workspaceId: string) => Promise<T>,
    signedOut: MessageKey = 'main.auth.signInFirst',
  ): Promise<({ ok: true } & T) | Refusal> {
    // Read once before the request, so one call stays with one workspace even if the person
    // switches while it runs.
    const workspaceId = workspace()
    if (!workspaceId) return refuse(t(signedOut))
    try {
      return { ok: true, ...(await ask(workspaceId)) }
    } catch (error) {
      return refuse(requestSentence(error))
    }
  }

  const withProvider = async <T extends object>(
    given: unknown,
    ask: (workspaceId: string, provider: ConnectionProvider) => Promise<T>,
    refusal: MessageKey = 'main.auth.signInFirst',
  ) => {
    // An unknown provider parses to undefined, and then no request is made.
    const provider = ConnectionProvider.safeParse(given).data
    return provider ? inWorkspace((workspaceId) => ask(workspaceId, provider), refusal) : refuse(t(refusal))
  }

  /** Changes a folder, or makes one. */
  function withFolders<T extends object>(change: (workspaceId: string) => T): ({ ok: true } & T) | Refusal {
    const workspaceId = workspace()
    if (!workspaceId || !store.available) return refuse(t('main.notes.signInToKeepNotes'))
    // A `change` may refuse by throwing: `attempt` makes the message a refusal, and
    // `notes.changed` isn't reached.
    return attempt(() => {
      const changed = change(workspaceId)
      notes.changed('')
      return { ok: true as const, ...changed }
    })
  }

  /** Mail to guests is only the owner's business; what the service doesn't tell is left out. */
  async function guestMail(
    call: 'attendeeSend' | 'cancelAttendeeSend' | 'attendeeLinksOff',
    given: unknown,
  ): Promise<AttendeeSendState | null> {
    const note = store.get(String(given))
    // Null covers several cases alike: no such note, no meeting, a colleague's note and, below, a
    // failed request. The page then simply shows nothing about mail.
    if (note?.kind !== 'meeting' || !isOwn(note)) return null
    // The three calls take the same arguments, so the name of the method is all that differs.
    return api[call](note.id, note.workspaceId).catch((error) => {
      log(`${call} of note ${note.id}: ${messageOf(error)}`)
      return null
    })
  }

  // Gives the id back only if the workspace has that folder, so an outdated id from a page is
  // never stored on a note.
  const knownFolder = (workspaceId: string, id: unknown): string | null =>
    store.folders(workspaceId).find((folder) => folder.id === id)?.id ?? null

  /** A name that no folder has makes one; the id of a folder that is gone means none. */
  function folderFor(workspaceId: string, given: string): NoteFolder | null {
    // Ids are compared first. 'Sales' matches none and goes to `addFolder`, while an id whose
    // folder is gone gives null, so no folder is ever named after an id.
    const known = store.folders(workspaceId).find(({ id }) => id === given)
    return known ?? (UUID.test(given) ? null : store.addFolder(workspaceId, given))
  }

  return {
    async notesList(_asker, given) {
      const workspaceId = workspace()
      if (!store.available) return { signedIn: false, rows: [], folders: [] }
      const query = String(given ?? '')
      // Blank space is no query. Signed out there is no workspace to list, so all notes in the
      // store are shown.
      const all = workspaceId ? await store.list(workspaceId, { isWhole: query.trim() !== '' }) : store.all()
      const folders = store.folders(workspaceId ?? undefined)
      return { signedIn: true, rows: listRows(all, folders, query, me()), folders }
    },
    async notesPage(_asker, request) {
      if (!store.available) return { signedIn: false, rows: [], folders: [], nextCursor: null }
      const workspaceId = workspace()
      // `request` may be null; each field then falls to its default and the first page of
      // everything is returned.
      const cursor = textOrNull(request?.cursor)
      const folderId = textOrNull(request?.folderId)
      const query = String(request?.query ?? '').slice(0, 500)
      const unfiled = request?.unfiled === true
      const kind = kindOf(request?.kind)
      const wish = { cursor, folderId, query, unfiled, kind, limit: PAGE }
      const page = await store.page(workspaceId, wish)
      const folders = store.folders(workspaceId ?? undefined)
      const row = query.trim()
        ? (note: LocalNote) => foundRow(note, folders, query, me())
        : (note: LocalNote) => rowOf(note, folders, me())
      // Counts come with the first page only. A request with a cursor continues a list whose
      // counts the page already has, so they are null there.
      return {
        signedIn: true,
        rows: page.notes.map(row),
        folders,
        nextCursor: page.nextCursor,
        counts: cursor ? null : store.counts(workspaceId, folders),
        scopeCounts: cursor ? null : store.scopeCounts(workspaceId, unfiled ? '' : folderId),
      }
    },
    notesGet(_asker, id) {
      const note = notes.read(String(id))
      // A note without an end is judged by its last change. With `notesSeenAt` at 100, a finished
      // note that ended at 200 is new and moves the mark to now; one that ended at 50 leaves the
      // settings untouched.
      const isNew = note?.status === 'done' && (note.endedAt ?? note.updatedAt) > settings.get().notesSeenAt
      if (isNew) settings.remember({ notesSeenAt: Date.now() })
      // The sentence is put on a copy for the page and isn't written to the store.
      return note && uploads.hasLeftOut(note) ? { ...note, problem: t('notes.writing.partLeftOut') } : note
    },
    notesCurrent: () => meeting.current,
    notesLive: () => meeting.liveState,

    async notesStart(_asker, kind, title, calendarEvent, folderId) {
      // Checked before anything is prepared: a running microphone test, and another copy of the
      // application that has to finish first, each keep a recording from starting.
      if (deps.microphoneTest.active) return refuse(t('main.notes.stopMicTestBeforeNote'))
      const notice = deps.editionNotice()
      if (notice) return refuse(notice)
      const event = cleanCalendarEvent(calendarEvent)
      const shown = String(title ?? '').slice(0, NOTE_TITLE_MAX_CHARS)
      const workspaceId = workspace()
      // `folderId` comes after the spread, so the folder the page named wins over one from
      // `promptedStart`. An unknown kind counts as a meeting.
      return meeting.start(kindOf(kind) ?? 'meeting', shown, event, {
        ...offers.promptedStart(shown, event?.id ?? null),
        folderId: workspaceId ? knownFolder(workspaceId, folderId) : null,
      })
    },
    notesType: (_asker, id, given, from) =>
      own(id, 'main.notes.onlyAuthorEdit', (note) =>
        attempt(() => {
          const text = String(given)
          // The stored text is given too, because a note that is already over the limit must stay
          // editable: 50,003 characters may become 50,001, but 4 may not.
          const refusal = tooLong(text, note.typed)
          if (refusal) return refuse(refusal)
          // Whatever came of others since is kept, also where both together are longer than one person may write.
          const typed = mergeTexts(String(from ?? note.typed), text, note.typed)
          const saved = store.update(note.id, (it) => withText(it, typed), { typing: true })
          // Typing saves often, so lists are told only when a finished note shows another title or
          // another beginning.
          if (saved && looksNew(note, saved)) notes.changed(note.id)
          // The merged text goes back, since it can differ from what the page sent.
          return { ok: true as const, typed }
        }),
      ),
    notesPause: () => meeting.pause(),
    notesResume: () => meeting.resumeRecording(),
    notesStop: () => meeting.stop(),
    notesCancelAutoStop: () => meeting.cancelAutoStop(),
    notesConfirmStillHere: () => meeting.confirmStillHere(),
    notesAutoStopped: () => meeting.currentAutoStopped,
    // A missing id is passed on as it is; `String` would turn it into the word 'undefined'.
    notesDismissAutoStopped: (_asker, id) => meeting.dismissAutoStopped(id && String(id)),
    // Being `async`, it answers with a promise also when `own` refuses straight away.
    notesResumeAutoStopped: async (_asker, id) =>
      own(id, 'main.notes.onlyAuthorEdit', (note) => meeting.resumeAfterAutoStop(note.id)),
    // A template that isn't known becomes undefined, and `uploads.enhance` is called without one.
    notesEnhance: async (_asker, id, template) =>
      own(id, 'main.notes.onlyAuthorEdit', (note) =>
        uploads.enhance(note.id, EnhanceTemplateId.safeParse(template).data),
      ),
    notesEnhanceEvent: (_asker, id) => uploads.writeUpOf(String(id)),
    notesRetry: (_asker, id) => own(id, 'main.notes.onlyAuthorEdit', (note) => uploads.retry(note.id)),

    notesRename: (_asker, id, title) =>
      own(id, 'main.notes.onlyAuthorRename', (note) => {
        const shown = String(title).trim().slice(0, NOTE_TITLE_MAX_CHARS)
        // A title of nothing but spaces keeps the one the note has.
        return edit(note.id, (it) => ({ title: shown || it.title }))
      }),
    // A name that has nothing left after cleaning becomes undefined, which takes the earlier name
    // away.
    notesNameThem: (_asker, id, name) =>
      own(id, 'main.notes.onlyAuthorNameSpeakers', (note) =>
        edit(note.id, () => ({ themName: cleanSpeakerName(name) ?? undefined })),
      ),
    notesNameVoice: async (_asker, id, voice, name) =>
      own(id, 'main.notes.onlyAuthorNameSpeakers', async (note) => {
        // Checked before the request, so a label that can't be a voice never reaches the service.
        if (!VOICE.test(String(voice))) return refuse(t('main.notes.voiceNotInNote'))
        try {
          const answer = await api.nameSpeaker(note.id, note.workspaceId, voice, cleanSpeakerName(name))
          // What the answer leaves out stays as stored. An empty transcript counts as left out
          // too, or naming a voice could wipe the text; the other fields fall back only on null or
          // undefined.
          return edit(note.id, (it) => ({
            transcript: answer?.transcript?.length ? answer.transcript : it.transcript,
            speakers: answer?.speakers ?? it.speakers,
            // Tasks belong to the new name, too.
            writeup: answer?.writeup ?? it.writeup,
            enhancedLines: answer?.enhancedLines ?? it.enhancedLines,
          }))
        } catch (error) {
          log(`naming a voice of note ${note.id}: ${messageOf(error)}`)
          // The sentence about saving steps in when the error gives none.
          return refuse(requestSentence(error) || t('notes.nameThem.error.save'))
        }
      }),
    notesAddAttendee: (_asker, id, attendee) =>
      own(id, 'main.notes.onlyAuthorEdit', (note) => {
        const name = cut(attendee?.name, 120)
        const email = cut(attendee?.email, 160)
        const org = cut(attendee?.org, 80)
        if (!name) return refuse(t('main.notes.enterNameOrEmail'))
        // An empty email or organisation gets no key, so the event holds no blank fields.
        const added = { name, ...(email && { email }), ...(org && { org }) }
        return edit(note.id, (it) => ({ calendarEvent: withAttendee(it, added) }))
      }),
    notesTick: (_asker, id, given, on) =>
      own(id, 'main.notes.onlyAuthorEdit', (note) => {
        const index = Number(given)
        // '__proto__' becomes NaN and is refused here, as are -1 and 1.5, so `ticked` holds whole
        // numbers from 0 up.
        if (!Number.isInteger(index) || index < 0) return GONE()
        return edit(note.id, ({ ticked }) => {
          // The task is taken out first and then added if it is on. Ticking 1 twice therefore
          // leaves [1], and unticking a task that wasn't ticked changes nothing.
          const others = ticked.filter((it) => it !== index)
          return { ticked: on === true ? [...others, index] : others }
        })
      }),
    notesMove: (_asker, id, folder) =>
      own(id, 'main.notes.onlyAuthorOrganize', (note) =>
        attempt(() => {
          const name = String(folder ?? '').trim()
          const folderId = name ? (folderFor(note.workspaceId, name)?.id ?? null) : null
          const moved = edit(note.id, () => ({ folderId }))
          // Told only after the move is stored, and only for a move into a folder; taking a note
          // out isn't filing.
          if (moved.ok && folderId) notes.filed(note.id)
          return moved
        }),
      ),
    notesRemove: async (_asker, id) => {
      const note = store.get(String(id))
      // A note that isn't in the store passes this check and still goes to `sharing.remove`, which
      // gives the answer for it.
      if (note && !isOwn(note)) return refuse(t('main.notes.onlyAuthorDelete'))
      return sharing.remove(String(id))
    },
    async notesSuggestFolder(_asker, id) {
      const note = store.get(String(id))
      // A note that has a folder needs no suggestion.
      if (!note || note.folderId) return null
      const isWanted = ({ folderId }: { folderId: string | null }) => folderId !== null
      // Only notes that somebody has filed can show what belongs where, so the others aren't asked
      // for.
      const filed = await store.list(note.workspaceId, { isWanted })
      return suggestFolder(note, filed, store.folders(note.workspaceId))
    },

    notesFolderCreate: (_asker, given) => {
      const name = String(given ?? '').trim()
      return withFolders((workspaceId) => {
        // Thrown and not returned, because `withFolders` would spread a returned refusal into a
        // success and tell lists of a change.
        if (!name) throw new Error(t('main.notes.folderNameRequired'))
        // Case doesn't count: 'sales' is refused where 'Sales' exists.
        const isThere = store.folders(workspaceId).some((it) => it.name.toLowerCase() === name.toLowerCase())
        if (isThere) throw new Error(t('main.notes.folderAlreadyExists', { name }))
        return { folder: store.addFolder(workspaceId, name) }
      })
    },
    notesFolderRename: (_asker, id, name) =>
      withFolders((workspaceId) => ({ folder: store.renameFolder(workspaceId, String(id), String(name)) })),
    notesFolderDelete: (_asker, id) =>
      withFolders((workspaceId) => {
        store.deleteFolder(workspaceId, String(id))
        return {}
      }),

    notesCreateQuick(_asker, given) {
      const personId = me()
      const workspaceId = workspace()
      // The answer is a note or null, with no form for a refusal. A text that is too long
      // therefore throws, and the call is rejected.
      if (!personId || !workspaceId || !store.available) return null
      const typed = String(given?.typed ?? '')
      const refusal = tooLong(typed)
      if (refusal) throw new Error(refusal)
      const title = cut(given?.title, NOTE_TITLE_MAX_CHARS)
      // A folder that is gone doesn't stop the note from being made; it is just left unfiled.
      const folderId = knownFolder(workspaceId, given?.folderId)
      return quickNotes.add({ personId, workspaceId }, { typed, title, folderId })
    },
    notesAppendQuick: (_asker, id, text) => quickNotes.append(String(id), String(text)),
    notesQuickDictateStart: (_asker, id) => quickNotes.speak(String(id)),
    notesQuickDictateStop: () => quickNotes.stopSpeaking(),
    notesQuickDictation: () => quickNotes.state,

    notesShare: (_asker, id, shared) => {
      const note = store.get(String(id))
      if (!note) return GONE()
      // Stricter than `isOwn`: signed out, `me()` is null and doesn't match the note's owner, so
      // sharing is refused where editing would be allowed.
      if (note.ownerId !== me()) return refuse(t('main.notes.onlyAuthorShare'))
      if (note.status !== 'done') return refuse(t('main.notes.shareAfterWriteup'))
      return edit(note.id, () => ({ visibility: shared === true ? 'shared' : 'private' }))
    },
    notesGetShare: (_asker, id) => sharing.getShare(String(id)),
    notesUpdateShare: (_asker, id, patch) => sharing.updateShare(String(id), cleanSharePatch(patch)),
    notesRotateShare: (_asker, id) => sharing.rotateShare(String(id)),
    async notesCopyEnhanced(_asker, id) {
      const note = notes.read(String(id))
      if (!note) return GONE()
      await copyNote(enhancedMarkdown(note))
      // The sentence mentions a link only if the note has a footer for one.
      const copied = shareFooter(note) ? 'main.notes.enhancedCopiedWithLink' : 'main.notes.enhancedCopied'
      return { ok: true, message: t(copied) }
    },
    notesCopyText: (_asker, markdown) => copyNote(String(markdown)),
    notesFollowUpEmail: (_asker, id) => sharing.followUpEmail(String(id)),
    notesAsk: (_asker, id, question) => sharing.ask(String(id), String(question)),
    notesAskAll: (_asker, question, folderId) =>
      sharing.askAll(String(question), folderId ? String(folderId) : undefined),
    notesAttendeeSend: (_asker, id) => guestMail('attendeeSend', id),
    notesAttendeeSendCancel: (_asker, id) => guestMail('cancelAttendeeSend', id),
    notesAttendeeLinksOff: (_asker, id) => guestMail('attendeeLinksOff', id),

    notesConnections: () =>
      inWorkspace(
        async (workspaceId) => ({ list: await api.connections(workspaceId) }),
        'main.notes.signInToConnectApps',
      ),
    notesConnect: (_asker, provider) =>
      withProvider(
        provider,
        async (workspaceId, name) => {
          // The address is opened from here, and the page learns only that it worked.
          await outside.openFromService((await api.connectStart(workspaceId, name)).url)
          return {}
        },
        'main.notes.signInToConnectApps',
      ),
    notesDisconnect: (_asker, provider) =>
      withProvider(provider, async (workspaceId, name) => {
        await api.disconnect(workspaceId, name)
        return {}
      }),
    notesSendTargets: (_asker, provider, query) =>
      withProvider(provider, async (workspaceId, name) => ({
        targets: (await api.sendTargets(workspaceId, name, String(query ?? ''))).targets,
      })),
    notesSendTo: async (_asker, id, provider, target) => {
      const note = store.get(String(id))
      const name = ConnectionProvider.safeParse(provider).data
      // The target comes from the page and may be missing, so it is checked before its fields are
      // read.
      if (!note || !name || !target?.id) return GONE()
      const request = { provider: name, targetId: String(target.id), targetName: String(target.name ?? '') }
      return inWorkspace(async () => {
        // Sent with the workspace the note belongs to, which need not be the active one;
        // `inWorkspace` is here for its check and its refusals.
        const result = await api.sendNote(note.id, note.workspaceId, request)
        // Only after the service took the note: a failed attempt leaves the entry in `unposted`,
        // where `notesAutosent` still finds it.
        notes.unposted.delete(note.id)
        notes.changed(note.id)
        return { result }
      })
    },
    // Entries whose note has been removed or taken out of its folder since are left out.
    notesAutosent: () => [...notes.unposted.values()].filter(({ id }) => store.get(id)?.folderId),
    notesFolderSend: (_asker, folderId) =>
      inWorkspace<FolderSend>(
        async (workspaceId) => ({ send: (await api.folderSend(workspaceId, String(folderId))).send }),
        'main.notes.signInToConnectApps',
      ),
    notesSetFolderSend: (_asker, folderId, to) =>
      inWorkspace(async (workspaceId) => {
        // The service must know the folder first.
        await deps.sync.syncNow().catch(() => {})
        const provider = ConnectionProvider.safeParse(to?.provider).data
        const id = String(folderId)
        // Without a known provider and an id there is no target, which is how a page switches
        // sending off for the folder.
        if (provider && to?.id) {
          // A target without a name is shown by its id.
          const target = { provider, targetId: String(to.id), targetName: String(to.name || to.id) }
          await api.setFolderSend(workspaceId, id, target)
        } else await api.clearFolderSend(workspaceId, id)
        return {}
      }, 'main.notes.signInToConnectApps'),
    // Anything other than 'linear' or 'link' counts as 'slack'.
    notesSend: (_asker, id, to) => notes.send(String(id), to === 'linear' || to === 'link' ? to : 'slack'),
    async notesExport(_asker, id, format) {
      // A format that isn't in the list becomes undefined, so `notes.export` never gets a page's
      // raw value.
      const known = EXPORT_FORMATS.find((it) => it === format)
      try {
        return await notes.export(String(id), known)
      } catch (error) {
        log(`exporting note ${id}: ${messageOf(error)}`)
        return refuse(t('main.export.writeFailed'))
      }
    },

    notesMeetingPanel: () => panel.docked,
    notesMeetingPanelDock: (_asker, on) => notes.dockPanel(on === true),
    async notesOpenExternal(_asker, url) {
      const address = String(url ?? '').trim()
      if (!address) return
      const isMail = /^mailto:/i.test(address)
      // Mail addresses go to `outside.open` and all others to `offers.openLink`. The function is
      // taken off its object here, so neither may rely on `this`.
      const open = isMail ? outside.open : offers.openLink
      await open(address).catch((error) => log(`a link of a note: ${messageOf(error)}`))
    },
    async notesAllowAudio(_asker, state) {
      // Only macOS has this permission to ask for, so elsewhere the page can go on at once.
      if (deps.platform !== 'darwin') return 'granted'
      const pane = deps.appStore ? SCREEN_PANE : AUDIO_PANE
      // macOS asks a person only while nothing is decided. After that just the system settings can
      // change it, so the pane is opened and the state returned as it came.
      if (state !== 'notDetermined') {
        await outside.open(pane)
        return state
      }
      const wanted = { permission: 'systemAudio' } as const
      // A helper that fails or takes too long gives null, which ends as 'unknown' and not as a
      // refusal by the person.
      const answer = await deps.helper.call('requestPermission', wanted, AUDIO_MS).catch(() => null)
      // Here the pane follows also when the request itself failed, since `answer` is then null and
      // not 'granted'.
      if (deps.appStore && answer?.systemAudio !== 'granted') await outside.open(pane)
      return answer?.systemAudio ?? 'unknown'
    },
  } satisfies Answers
}

/** Whether lists show another name or another beginning. */
const looksNew = (before: LocalNote, now: LocalNote): boolean =>
  now.status === 'done' &&
  (before.title !== now.title || prosePreview(before.typed) !== prosePreview(now.typed))

/**
 * Unlike `cut` it converts nothing: a number gives null, and so does an empty string.
 */
const textOrNull = (value: unknown): string | null => (typeof value === 'string' && value ? value : null)
/**
 * For text that is kept: null gives an empty string, and spaces at the ends are gone before the
 * length is counted.
 */
const cut = (value: unknown, length: number): string =>
  String(value ?? '')
    .trim()
    .slice(0, length)
/**
 * Null lets each caller decide: a list then filters by no kind, while a start takes 'meeting'.
 */
const kindOf = (value: unknown): NoteKind | null => (value === 'meeting' || value === 'voice' ? value : null)

function cleanSharePatch(patch: UpdateNoteShareRequest): UpdateNoteShareRequest {
  // Only these three fields get through, each only if it is valid. The switches are tested by type
  // and not by truth, so that false, which turns something off, is kept.
  const visibility = parseVisibility(patch?.visibility)
  const { allowChat, showTranscript } = patch ?? {}
  return {
    ...(visibility && { visibility }),
    ...(typeof allowChat === 'boolean' && { allowChat }),
    ...(typeof showTranscript === 'boolean' && { showTranscript }),
  }
}

/** The note's event with one more person, unless they are there already. */
function withAttendee(
  note: LocalNote,
  added: { name: string; email?: string; org?: string },
): NoteCalendarEvent {
  // A note without an event gets one made of its title and start, so that there is a place for the
  // people.
  const event = note.calendarEvent ?? { title: titleOf(note), startsAt: note.startedAt }
  const attendees = event.attendees ?? []
  // Two missing emails are not the same: without the check on `a`, any two people without an email
  // would count as one.
  const same = (a?: string, b?: string) => !!a && a.toLowerCase() === b?.toLowerCase()
  // Either match is enough, so 'ana' isn't added beside 'Ana', even with another email.
  const isThere = attendees.some(({ name, email }) => same(email, added.email) || same(name, added.name))
  // Builds a new event and a new list, and leaves the stored note's own objects as they are.
  return { ...event, attendees: isThere ? attendees : [...attendees, added] }
}
