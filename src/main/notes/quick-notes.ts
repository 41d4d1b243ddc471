import { t } from '../../shared/i18n'
import { appendParagraph, defaultQuickNoteTitle, quickNoteTitle } from '../../shared/notes/titles'
import type { BarView } from '../../shared/records/bar'
import type { LocalNote, NewQuickNote, QuickDictation } from '../../shared/records/notes'
import type { Refusal, Result } from '../../shared/records/result'
import type { Clock } from '../clock'
import type { DictationPractice } from '../dictation/deps'
import { TYPED_LENGTH } from './api'
import { type Author, emptyNote } from './new-note'
import type { NotesStore } from './store'

/** A note of typed or dictated text, which is finished from the start. */
export function newQuickNote(
  author: Author,
  { typed = '', title = '', folderId = null }: NewQuickNote,
): LocalNote {
  const note = emptyNote(author, 'voice')
  return {
    ...note,
    title: title || quickNoteTitle(typed),
    typed,
    status: 'done',
    endedAt: note.startedAt,
    folderId,
    visibility: 'private',
  }
}

/** The note with another text. Its name follows the first words, unless a person or a write-up gave it one. */
export function withText(note: LocalNote, typed: string): LocalNote {
  const { kind, status, writeup, transcript, title } = note
  const isQuick = kind === 'voice' && status === 'done' && !writeup && transcript.length === 0
  const made = ['', 'Quick note', defaultQuickNoteTitle(), quickNoteTitle(note.typed)]
  return { ...note, typed, ...(isQuick && made.includes(title) && { title: quickNoteTitle(typed) }) }
}

/**
 * The sentence that refuses a text; null when it fits. Imported notes may be longer: those can still be changed, as
 * long as they don't grow.
 */
export const tooLong = (text: string, before = ''): string | null =>
  text.length > Math.max(TYPED_LENGTH, before.length)
    ? t('main.store.maxTextChars', { count: TYPED_LENGTH })
    : null

export interface QuickNotesDeps {
  store: NotesStore
  me(): string | null
  changed(id: string): void
  /** Why nobody can dictate just now. */
  obstacle(): string | null
  /** The bar's phase. */
  barPhase(): BarView['phase']
  dictation: {
    setPractice(practice: DictationPractice | null): void
    act(action: 'dictate' | 'finish'): void
  }
  tell(state: QuickDictation): void
  clock: Pick<Clock, 'after'>
}

/** A dictation on its way into a note. */
interface Armed {
  noteId: string
  hasStarted: boolean
  message: string | null
  giveUp(): void
}

const START_MS = 5000
const QUIET_TOASTS = ['inserted', 'cancelled', 'idle']

/** Adds to quick notes, also by voice: "Speak to add" takes one dictation into the note. */
export class QuickNotes {
  private armed: Armed | null = null
  /** What the pages were told last; null once its end has been seen. */
  state: QuickDictation | null = null

  constructor(private readonly deps: QuickNotesDeps) {}

  /** Makes and keeps a note. */
  add(author: Author, given: NewQuickNote): LocalNote {
    const { store, changed } = this.deps
    const note = store.put(newQuickNote(author, given))
    changed(note.id)
    return note
  }

  /** Adds a paragraph. Answers the note as it is then; null when it is gone. A text that doesn't fit is refused. */
  append(id: string, text: string): LocalNote | null {
    const { store, me, changed } = this.deps
    const note = store.get(id)
    if (!note || !text.trim() || (me() && note.ownerId !== me())) return note
    const typed = appendParagraph(note.typed, text)
    const refusal = tooLong(typed)
    if (refusal) throw new Error(refusal)
    const saved = store.put(withText(note, typed))
    changed(id)
    return saved
  }

  speak(id: string): Result<{ id: string }> {
    const { store, obstacle, barPhase, dictation, clock } = this.deps
    const refuse = (message: string): Refusal => ({ ok: false, message })
    if (!store.get(id)) return refuse(t('main.notes.gone'))
    const problem = obstacle()
    if (problem) return refuse(problem)
    if (this.armed) return { ok: true, id: this.armed.noteId }
    if (!['ready', 'reading'].includes(barPhase())) return refuse(t('main.notes.finishDictationFirst'))

    const armed: Armed = { noteId: id, hasStarted: false, message: null, giveUp: () => {} }
    this.armed = armed
    const name = t('main.notes.quickNoteCaptureName')
    dictation.setPractice({
      kind: 'list',
      app: { name, bundleId: 'dev.ravvel.quicknote' },
      capture: { name, noteId: id },
      onText: ({ formatted }) => {
        try {
          this.append(id, formatted)
        } catch (error) {
          armed.message = (error as Error).message
        }
      },
      onFailed: (sentence) => {
        armed.message = sentence
      },
    })
    armed.giveUp = clock.after(START_MS, () => {
      if (this.armed === armed && !armed.hasStarted)
        this.end(armed.message ?? t('main.notes.dictationDidNotStart'))
    })
    this.tell({ noteId: id, phase: 'listening', message: null })
    dictation.act('dictate')
    return { ok: true, id }
  }

  /** Whoever leaves the note ends it, too. */
  stopSpeaking(): Result {
    const { armed } = this
    if (!armed) this.state = null
    else if (!armed.hasStarted && this.deps.barPhase() === 'ready') this.end(armed.message)
    else {
      this.deps.dictation.act('finish')
      this.tell({ noteId: armed.noteId, phase: 'polishing', message: null })
    }
    return { ok: true }
  }

  /** Each view of the bar tells how the dictation goes. */
  follow({ phase, toast }: BarView): void {
    const { armed } = this
    if (!armed) return
    if (toast && !QUIET_TOASTS.includes(toast.kind)) armed.message = toast.text
    if (phase === 'ready') {
      if (armed.hasStarted) this.end(armed.message)
      return
    }
    if (phase === 'reading') return
    armed.hasStarted = true
    if (phase === 'polishing' || phase === 'inserting') {
      this.tell({ noteId: armed.noteId, phase: 'polishing', message: null })
    }
  }

  private tell(state: QuickDictation): void {
    this.state = state
    this.deps.tell(state)
  }

  private end(message: string | null): void {
    const { armed } = this
    if (!armed) return
    this.armed = null
    armed.giveUp()
    this.deps.dictation.setPractice(null)
    this.tell({ noteId: armed.noteId, phase: 'idle', message })
  }
}
