import { join } from 'node:path'
import type { HelperAnswer, HelperEvents } from '@ravvel/contract/helper'
import type { StreamEncoding } from '@ravvel/contract/stream'
import type { Clock } from '../clock'
import { messageOf } from '../message-of'
import type { TargetApp } from '../service/dictation'
import type { DictationSessionClient } from '../service/dictation-session'
import type { DictationStreamClient } from '../service/stream'
import type { DictationDeps, DictationPractice, Library, Traffic, Tuning } from './deps'
import {
  type DictationEvent,
  type DictationState,
  EDIT_MAX_CHARS,
  type Feature,
  type SelectionRead,
} from './machine'
import type { DictationTiming, Via } from './timing'

/** What the controller's parts share: the dictation on screen, and the way to tell it news. */
export interface Desk {
  readonly deps: DictationDeps
  readonly clock: Clock
  readonly tuning: Tuning
  readonly state: DictationState
  /** What would be on screen without it. */
  readonly behind: DictationState
  /** How one dictation stands, be it on screen or an earlier one; idle once it is over. */
  stateOf(id: string): DictationState
  readonly practice: DictationPractice | null
  dispatch(event: DictationEvent): void
  context(id: string): DictationContext | undefined
}

/** What is known of one dictation while it is on screen. */
export interface DictationContext {
  readonly id: string
  /** The WAV file. */
  readonly path: string
  readonly startedAt: number
  /** Who speaks; by its end they may be signed out. */
  readonly personId?: string
  readonly traffic: Traffic
  practice?: DictationPractice
  feature?: Feature

  /** Calls off a start that waits to see whether the press becomes a shortcut. */
  cancelStart?: () => void

  /** Where the cursor was at the press; null until the helper has told. */
  app: FocusedApp | null
  element?: number
  /** A password field: nothing of it may be kept by the service. */
  secure?: true
  /** How much text the person had selected there. */
  replaces?: number

  selection?: Promise<SelectionRead>
  editWholeField?: boolean

  stream?: DictationStreamClient
  /** A live stream was opened, whatever became of it. */
  streamed?: true
  encoding: Deferred<StreamEncoding>
  /** The pieces that the helper has closed, where they go out as a session. */
  segments: Segment[]
  uploadBytes: number
  session?: DictationSessionClient
  /** The first look at the focus. */
  focus?: Promise<unknown>
  /** The service has been told how to treat this dictation. */
  announced?: true
  /** What went out live was taken back, so only the recording counts. */
  withdrawn?: true

  speechMs?: number
  library?: Promise<Library | null>
  /** The work on its text; a new one begins with every `send`. */
  attempt?: AbortController
  via?: Via
  /** How it goes since its recording stopped. */
  times?: DictationTiming
  /** The text that went to the clipboard, in place of a field. */
  copied?: string
  /** The service's own id of the dictation. */
  serviceId?: string
  /** History has it, or is about to. */
  saved?: true
  /** A note beside the recording lets a later run finish it. */
  noted?: true
}

type Segment = Omit<HelperEvents['segment'], 'bytes'>

export function newContext(
  { deps, clock }: Desk,
  id: string,
  practice: DictationPractice | null,
): DictationContext {
  return {
    id,
    path: join(deps.recordingsDir, `${id}.wav`),
    startedAt: clock.now(),
    personId: deps.person() ?? undefined,
    traffic: { ...deps.traffic() },
    app: practice?.app ?? null,
    practice: practice ?? undefined,
    encoding: deferred(),
    segments: [],
    uploadBytes: 0,
  }
}

/** Adds to the timing of a dictation. */
export function note(context: DictationContext, news: Partial<DictationTiming>): void {
  context.via = news.via ?? context.via
  if (context.times) Object.assign(context.times, news)
}

/** The application as the service takes it, once it is known. */
export function targetOf({ app }: DictationContext): TargetApp | null {
  return app?.name ? { name: app.name, bundleId: app.bundleId } : null
}

/** The Library, read once for each dictation. */
export function libraryOf(deps: DictationDeps, context: DictationContext): Promise<Library | null> {
  context.library ??= deps.library(targetOf(context)).catch((error) => {
    deps.log(`reading the Library failed: ${messageOf(error)}`)
    return null
  })
  return context.library
}

/** The words to spell right: the Library's, or the dictionary's when the Library can't be read. */
export async function wordsOf(deps: DictationDeps, context: DictationContext): Promise<string[]> {
  const library = await libraryOf(deps, context)
  return library?.words ?? deps.store.words().catch(() => [])
}

/** What the device is set to. The contract takes a tag of 2 to 35 characters. */
export function localeOf({ deviceLocale }: DictationDeps): string | undefined {
  const tag = deviceLocale()
  return tag.length >= 2 ? tag.slice(0, 35) : undefined
}

interface Deferred<T> {
  promise: Promise<T>
  /** The first value counts. */
  resolve(value: T): void
}

function deferred<T>(): Deferred<T> {
  let resolve!: (value: T) => void
  const promise = new Promise<T>((settle) => {
    resolve = settle
  })
  return { promise, resolve }
}

/** The code that the helper gave for a failed command. */
export const codeOf = (error: unknown, otherwise = 'error'): string => {
  const code = (error as { code?: unknown } | null)?.code
  return typeof code === 'string' ? code : otherwise
}

type FocusedApp = TargetApp & { pid?: number }

/** Which field has the focus, and in which application. */
export interface Focus {
  app: FocusedApp | null
  /** Set for a text field: the same number for the same field. */
  element?: number
  secure: boolean
  text?: { before?: string; after?: string; selected?: string }
  windowTitle?: string
  url?: string
}

/** Reads the focus with up to `maxChars` characters around the cursor. */
export async function readFocus({ helper }: DictationDeps, maxChars: 0 | 200): Promise<Focus> {
  const answer = await helper.call('focus', { maxChars }, 2000)
  const { app, element, text, windowTitle, url } = answer
  const isField = answer.textField === true && typeof element === 'number'
  return {
    app: app ?? null,
    element: isField ? element : undefined,
    secure: answer.secure === true,
    text,
    windowTitle,
    url,
  }
}

/** Reads the selected text, with one character more than an edit takes: a longer one is seen instead of cut. */
export const readSelected = (
  { helper }: DictationDeps,
  fallbackToField: boolean,
): Promise<HelperAnswer<'selection'>> =>
  helper.call('selection', { maxChars: EDIT_MAX_CHARS + 1, fallbackToField }, 3000)
