/*
 * Carries out what a person does with a note through the service, and keeps the local note in
 * step. Each method looks the note up in the store, calls the service, and turns a failure into a
 * refusal with a sentence to show. Some failures, told apart by isEnhanceFallbackError, get a
 * local answer or another route instead. Share answers pass through keepShare, which writes them
 * to the note and tells of a change. Deletion goes the other way round: the local note goes first,
 * and the service hears of it in the background.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import type {
  AskAcrossAnswer,
  AskAnswer,
  FollowUpEmailResponse,
  NoteShareState,
  UpdateNoteShareRequest,
} from '@ravvel/contract/notes'
import { type MessageKey, t } from '../../shared/i18n'
import { titleOf } from '../../shared/notes/titles'
import { effectiveShareVisibility, shareUrlOf, writeupText } from '../../shared/notes/writeup'
import type { LocalNote } from '../../shared/records/notes'
import type { Refusal, Result } from '../../shared/records/result'
import { messageOf } from '../message-of'
import { isEnhanceFallbackError, type NotesApi, requestSentence, TYPED_LENGTH } from './api'
import type { MeetingController } from './meeting'
import type { NotesStore } from './store'
import type { NoteUploads } from './uploads'

export interface SharingDeps {
  api: NotesApi
  store: NotesStore
  uploads: NoteUploads
  meeting: Pick<MeetingController, 'current' | 'stop' | 'dismissAutoStopped'>
  who(): { personId: string; workspaceId: string } | null
  changed(id: string): void
  /** What Listen keeps to read it aloud. */
  removeListenCopies(id: string): Promise<void>
  log(line: string): void
}

/**
 * followUpEmail() takes the answer apart by this very layout, so the wording and the pattern there
 * must change together.
 */
const FOLLOW_UP =
  'Write a concise follow-up email summarizing this meeting and next steps. Put "Subject: <subject>" on the first line followed by a blank line and the email body.'

const refuse = (key: MessageKey): Refusal => ({ ok: false, message: t(key) })

/** What the service does with a note that is there: its link, questions about it, a follow-up mail, its deletion. */
export class NoteSharing {
  constructor(private readonly deps: SharingDeps) {}

  async getShare(id: string): Promise<Result<{ share: NoteShareState }>> {
    const { api, store } = this.deps
    const note = store.get(id)
    if (!note) return refuse('notes.error.gone')
    try {
      const share = await api.getShare(id, note.workspaceId)
      // A link that is closed says nothing of the colleagues who have the note in their own lists.
      return this.keepShare(id, share, store.get(id)?.visibility)
    } catch (error) {
      // On a fallback error the link is described from the note's own fields, and nothing is
      // stored. Other errors are logged and refused.
      if (!isEnhanceFallbackError(error)) return this.refused('getShare', id, error)
      return { ok: true, share: localShare(note) }
    }
  }

  async updateShare(id: string, patch: UpdateNoteShareRequest): Promise<Result<{ share: NoteShareState }>> {
    const { api, store } = this.deps
    const note = store.get(id)
    if (!note) return refuse('notes.error.gone')
    // Looking at a link is open to whoever has the note, but changing it is for the owner.
    if (!this.isOwn(note)) return refuse('notes.share.error.ownerOnlyChange')
    try {
      // No third argument: a link closed on purpose makes the note private again, unlike one
      // merely found closed in getShare().
      return this.keepShare(id, await api.updateShare(id, note.workspaceId, patch))
    } catch (error) {
      if (!isEnhanceFallbackError(error)) return this.refused('updateShare', id, error)
      // Nobody may believe that a link is closed which still opens.
      if (patch.visibility === 'private' && shareUrlOf(note)) return refuse('notes.share.error.update')
      // The patch is laid over the state known here and kept. With chat allowed before and a patch
      // that only turns it off, the other four values stay as they were.
      return this.keepShare(id, { ...localShare(note), ...patch })
    }
  }

  /** A new link; the old one stops working. */
  async rotateShare(id: string): Promise<Result<{ share: NoteShareState }>> {
    const { api, store } = this.deps
    const note = store.get(id)
    if (!note) return refuse('notes.error.gone')
    if (!this.isOwn(note)) return refuse('notes.share.error.ownerOnlyReset')
    try {
      return this.keepShare(id, await api.rotateShare(id, note.workspaceId))
    } catch (error) {
      // There is no local way to make a new link, so a fallback error is refused here too, with a
      // sentence of its own.
      if (isEnhanceFallbackError(error)) return refuse('notes.share.error.resetUnavailable')
      return this.refused('rotateShare', id, error)
    }
  }

  async ask(id: string, question: string): Promise<Result<{ answer: AskAnswer }>> {
    const { api, store, uploads } = this.deps
    const note = store.get(id)
    if (!note) return refuse('notes.error.gone')
    const isLive = note.status === 'recording' || note.status === 'paused'
    if (!isLive && note.status !== 'done') return refuse('notes.ask.error.notReady')
    // A live note may not exist at the service yet and has to be created before a question can
    // refer to it. If that fails, the note is read again, because the problem to show may have
    // been written to it meanwhile.
    if (isLive && !note.created && !(await uploads.ensureCreated(id))) {
      return { ok: false, message: store.get(id)?.problem ?? t('notes.meeting.error.cannotReachYet') }
    }
    const { workspaceId, startedAt, title } = note
    const ask = async (context: string | undefined) => ({
      ok: true as const,
      answer: await api.ask(id, workspaceId, question, context),
    })
    try {
      // The first try leaves the transcript out in both cases. A live note sends its typed text as
      // it is, a finished one its trimmed text or its write-up.
      return await ask(isLive ? note.typed : noteContextForAsk(note))
    } catch (error) {
      // Only a 404 for the person's own note leads to a second try; a colleague's note isn't
      // created anew from here.
      const isLost = error instanceof AccountFailure && error.status === 404
      if (!isLost || !this.isOwn(note)) return this.refused('ask', id, error)
    }
    // The service has lost the note: it gets it anew, with all that was said.
    await api.create(id, workspaceId, startedAt, [], title).catch(() => {})
    return ask(noteContextForAsk(note, true)).catch((error) => this.refused('ask', id, error))
  }

  async askAll(question: string, folderId?: string): Promise<Result<{ answer: AskAcrossAnswer }>> {
    const { api, who } = this.deps
    const person = who()
    if (!person) return refuse('notes.ask.error.signInRequired')
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions()
    // An empty time zone or folder is left out altogether and not sent as an empty value.
    const more = { ...(timeZone && { timeZone }), ...(folderId && { folderId }) }
    try {
      return { ok: true, answer: await api.askAll(person.workspaceId, question, more) }
    } catch (error) {
      return this.refused('askAll', folderId ?? 'every note', error)
    }
  }

  /** Drafts a mail; a service that has no drafts of its own is asked for one like any other question. */
  async followUpEmail(id: string): Promise<Result<{ draft: FollowUpEmailResponse }>> {
    const { api, store } = this.deps
    const note = store.get(id)
    if (!note) return refuse('notes.error.gone')
    try {
      return { ok: true, draft: await api.followUpEmail(id, note.workspaceId) }
    } catch (error) {
      if (!isEnhanceFallbackError(error)) return this.refused('followUpEmail', id, error)
    }
    // This goes through ask(), so its rules hold here as well: a note that is neither live nor
    // done is refused.
    const asked = await this.ask(id, FOLLOW_UP)
    if (!asked.ok) return asked
    const text = asked.answer.answer.trim()
    // "Subject: Friday", a blank line and "Hello Ana" give the subject "Friday" and the body
    // "Hello Ana". Without the blank line nothing matches, `subject` is undefined, and the whole
    // text goes into the fallback.
    const [, subject, body] = /^Subject:([^\n]+)\n\s*\n([\s\S]*)$/.exec(text) ?? []
    const fallback = { subject: t('notes.followUp.fallbackSubject', { title: titleOf(note) }), body: text }
    return { ok: true, draft: subject ? { subject: subject.trim(), body: body!.trim() } : fallback }
  }

  /** Deletes a note here before anything can come between; its deletion reaches the service by sync, too. */
  async remove(id: string): Promise<Result> {
    const { api, store, uploads, meeting, changed, removeListenCopies, log } = this.deps
    const note = store.get(id)
    // A note that is already gone counts as deleted, so a second call does no harm.
    if (!note) return { ok: true }
    // Either false or the promise of a stop still under way. It isn't awaited yet, since the note
    // has to leave the store before the first pause.
    const stopped = meeting.current === id && meeting.stop({ deferEnhance: true })
    uploads.abort(id)
    uploads.forget(id)
    meeting.dismissAutoStopped(id)
    store.remove(id)
    changed(id)
    if (isAtService(note)) {
      // Not awaited, so a slow or absent service doesn't delay the deletion here. Uploads are
      // pumped before the service is told to remove the note. The workspace comes from the note
      // read at the start, as the store no longer has it.
      void uploads
        .pump(id)
        .then(() => api.remove(id, note.workspaceId))
        .catch((error) => log(`note ${id} is deleted here, and by sync: ${messageOf(error)}`))
    }
    await removeListenCopies(id).catch((error) =>
      log(`what Listen has of note ${id} stays: ${messageOf(error)}`),
    )
    // The helper still writes its last piece.
    await stopped
    uploads.removeRecording(id)
    return { ok: true }
  }

  private isOwn({ ownerId }: LocalNote): boolean {
    const me = this.deps.who()?.personId
    // With nobody signed in, a note passes as one's own.
    return !me || me === ownerId
  }

  /** Only a real change is told: whoever hears of one asks again. */
  private keepShare(
    id: string,
    share: NoteShareState,
    whenClosed: LocalNote['visibility'] = 'private',
  ): Result<{ share: NoteShareState }> {
    const { store, changed } = this.deps
    // Read again, because the note may have changed or gone while the service was answering. If it
    // has gone, the share is still returned but nothing is stored.
    const note = store.get(id)
    const fields = {
      shareVisibility: share.visibility,
      shareToken: share.token,
      shareUrl: share.url,
      shareAllowChat: share.allowChat,
      shareShowTranscript: share.showTranscript,
      visibility: share.visibility === 'private' ? whenClosed : ('shared' as const),
    }
    const isKnown =
      note && Object.entries(fields).every(([name, value]) => note[name as keyof LocalNote] === value)
    if (note && !isKnown) {
      store.record(id, (it) => ({ ...it, ...fields }))
      changed(id)
    }
    return { ok: true, share }
  }

  private refused(what: string, id: string, error: unknown): Refusal {
    this.deps.log(`${what} of ${id}: ${messageOf(error)}`)
    return { ok: false, message: requestSentence(error) }
  }
}

/** A note that was only typed is nothing but a row. */
const isAtService = ({ created, recordedMs, shareToken }: LocalNote): boolean =>
  created && (recordedMs > 0 || !!shareToken)

/**
 * For a note that was never shared this gives an empty token and address, with chat allowed and
 * the transcript hidden.
 */
const localShare = (note: LocalNote): NoteShareState => ({
  visibility: effectiveShareVisibility(note),
  token: note.shareToken ?? '',
  url: shareUrlOf(note) ?? '',
  allowChat: note.shareAllowChat ?? true,
  showTranscript: note.shareShowTranscript ?? false,
})

/** What the service should know of a note to answer about it. */
function noteContextForAsk(note: LocalNote, withTranscript = false): string | undefined {
  const written = note.status === 'done' ? writeupText(note) : ''
  // Typed text wins over the write-up. A write-up that amounts to the title alone adds nothing and
  // is dropped.
  const text = note.typed.trim() || (written === titleOf(note) ? '' : written)
  const lines = note.transcript.map(({ speaker, text: said }) => `${speaker}: ${said.trim()}`)
  const parts = [text, ...(withTranscript && lines.length > 0 ? [['Transcript:', ...lines].join('\n')] : [])]
  // What is too long loses its end, so the transcript, which comes last, is cut before the text. A
  // note with nothing in it gives undefined, not an empty string.
  return parts.filter(Boolean).join('\n\n').trim().slice(0, TYPED_LENGTH) || undefined
}
