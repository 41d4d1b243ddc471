import type { Style } from '@ravvel/contract/dictation'
import type { HelperEvents } from '@ravvel/contract/helper'
import type { BarView } from '../../shared/records/bar'
import type { Settings } from '../../shared/records/settings'
import type { Clock } from '../clock'
import type { HelperLink } from '../helper/manager'
import type { DictationService, DictationText, TargetApp } from '../service/dictation'
import type { DictationSessionClient, SessionDeps } from '../service/dictation-session'
import type { SessionApi } from '../service/dictation-session-api'
import type { EditService } from '../service/edit'
import type { DictationStreamFactory } from '../service/stream'
import type { HistoryInput } from '../store/core'
import type { DictationState, FailReason, Feature } from './machine'
import type { DictationReport } from './timing'

/** Everything that the dictation needs from the rest of the application. */
export interface DictationDeps {
  helper: HelperLink
  /** Asked at every use, so that a sign-in or a new setting counts from the next dictation on. */
  service(): DictationService
  /** Null: no live stream, as for someone who isn't signed in. */
  stream(): DictationStreamFactory | null
  /** Null: recordings are not sent in segments. */
  sessions(): SessionApi | null
  newSession(deps: SessionDeps, dictationId: string, sessionId: string): DictationSessionClient
  /** The sessions that were left unfinished, by the names of the files in the folder. */
  pendingSessions(deps: SessionDeps, names: string[]): DictationSessionClient[]
  edit(): EditService | null
  /** What has been sent to the speech service since the start. */
  traffic(): Traffic

  signedIn(): boolean
  /** The id of who is signed in. */
  person(): string | null
  settings(): DictationSettings
  store: {
    add(dictation: HistoryInput): Promise<{ id: string }>
    words(): Promise<string[]>
  }
  library(app: TargetApp | null): Promise<Library>
  /** Why a setup practice has to be said again, or null. */
  practiceProblem(kind: string, text: DictationText): string | null
  /** Adds a text that came late to the note that it was spoken into. */
  addToNote(noteId: string, text: string): void
  uploadRawAudio(recording: { dictationId: string; audioPath: string; startedAt: number }): unknown

  recordingsDir: string
  hotkeyLabel(): string
  /** Whether the keyboard's right Alt types letters, as ć in Poland. */
  altGrTypes(): boolean
  /** The computer's preferred language. */
  deviceLocale(): string
  selfPid: number
  /** Our own window has the keyboard, and no field in it does: whatever is pasted there is gone. */
  isNowhere(): Promise<boolean>
  /** False while this copy of the application must not press keys. */
  canSendKeys(): boolean
  /** Whether an update replaced the application on disk, which costs it its permissions. */
  bundleChanged(): boolean

  onView(view: BarView, state: DictationState): void
  onShortcut(name: 'listen' | 'ask'): void
  onSaved(historyId: string, feature?: Feature): void
  onReport?(report: DictationReport): void
  onOutcome?(outcome: Outcome): void
  onPostPasteEdited?(edit: HelperEvents['postPasteEdited']): void
  onOpenSettings(): void
  onOpenSignIn(): void
  log(line: string): void

  clock?: Clock
  newId?(): string
  tuning?: Tuning
}

/** Values that only test runs change. */
export interface Tuning {
  /** The helper plays this file in place of the microphone, `sourcePace` times as fast. */
  sourceFile?: string
  sourcePace?: number
  /** Every text goes to the clipboard. */
  insertRoute?: 'copy'
  maxSeconds?: number
  tailMs?: number
  segmentFormat?: 'm4a' | 'wav'
  segmentMaxSeconds?: number
  /** When a dictation's session opens: with the press, or with the first segment. */
  sessionAt?: 'press' | 'cut'
  /** How long after the stop a silent session gets company. */
  fallbackAfterMs?: number
  soloHoldRevealMs?: number
  sharedModifierStartDelayMs?: number
}

export type DictationSettings = Pick<
  Settings,
  'hotkey' | 'shortcuts' | 'language' | 'translateInto' | 'soundEffects'
>

/** The person's words, the style for the application, and the last pass over a text. */
export interface Library {
  words: string[]
  style: Style | null
  /** `ownStyle`: the service has applied the person's style already. */
  finish(text: string, ownStyle: boolean): string
  /** Whether a finished text ends with one that the person has saved: just as they wrote it. */
  endsSaved(text: string): boolean
}

export interface Traffic {
  requests: number
  bytes: number
}

export interface Outcome {
  phase: 'attempted' | 'succeeded' | 'failed'
  surface: 'app' | 'bar'
  reason?: FailReason
}

/** A dictation whose text goes to its starter instead of into another application. */
export interface DictationPractice {
  kind: string
  app: TargetApp
  /** Takes the text as it was said into a note, now or later; the name is what History calls it. */
  capture?: { name: string; noteId: string }
  onText(text: DictationText): void
  onFailed(sentence: string, heard: string): void
}
