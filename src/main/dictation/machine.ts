import { micFailure } from '../helper/microphone'
import type { DictationText } from '../service/dictation'
import type { FailureKind } from '../service/failure'

/** Edit by voice, or typing what was said in another language; the names are those of their shortcuts. */
export type Feature = 'edit' | 'translate'

/**
 * `pending`: the key is down, and may still become a tap, a hold or another shortcut. `hold`: the dictation ends
 * with the release. `handsFree`: it goes on until the next press.
 */
type Mode = 'pending' | 'hold' | 'handsFree'

export interface DictationRecording {
  /** The WAV file. */
  path: string
  durationMs: number
}

/** What a dictation takes along until its text has landed. */
interface Carried {
  feature?: Feature
  /** The text that an edit changes. */
  selection?: string
  /** The length at which the recording ended without being asked to, as at its limit or with the microphone. */
  limitSecs?: number
  /** When a press ended a hands-free dictation; 0 for a press that carried no time. */
  stopPressedAt?: number
  /** A quick second tap: Return is pressed after the text. While the key is `down`, it may still become a hold. */
  autoSubmit?: true | 'down'
}

export type DictationState =
  | { kind: 'idle' }
  | ({ kind: 'listening'; id: string; mode: Mode; audioReady: boolean; origin?: 'shortcut' } & Carried)
  /** The recording is null while the helper is still stopping. */
  | ({ kind: 'sending'; id: string; recording: DictationRecording | null } & Carried)
  | ({
      kind: 'inserting'
      id: string
      recording: DictationRecording
      text: DictationText
      /** History has it already, from an insertion that failed. */
      saved?: true
    } & Carried)
  | {
      kind: 'done'
      id: string
      feature?: Feature
      summary?: string
      limitSecs?: number
      untranslated?: true
      endedBy?: string
      copied?: true
    }
  | {
      kind: 'cancelled'
      id: string
      recording: DictationRecording | null
      feature?: Feature
      selection?: string
      limitSecs?: number
      /** Why Undo can't bring it back. */
      lost?: FailReason
    }
  | {
      kind: 'failed'
      id: string
      reason: FailReason
      recording: DictationRecording | null
      text: DictationText | null
      feature?: Feature
      selection?: string
      limitSecs?: number
      /** The service's own sentence. */
      message?: string
    }

type DictationKind = DictationState['kind']
type In<Kind extends DictationKind> = Extract<DictationState, { kind: Kind }>

export type FailReason =
  | 'noMic'
  | 'micOff'
  | 'micAsk'
  | 'diskFull'
  | 'updating'
  | 'accessOff'
  | 'offline'
  | 'auth'
  | 'signIn'
  | 'signedOut'
  | 'workspace'
  | 'gone'
  | 'unavailable'
  | 'busy'
  | 'service'
  | 'nothingHeard'
  | 'secure'
  | 'insert'
  | 'noSelection'
  | 'notEditable'
  | 'tooLong'
  | 'unchanged'

/** What reading the selection for an edit gave. */
export type SelectionRead = { ok: true; text: string; editable: boolean } | { ok: false; code: string }

export type BarAction = 'dictate' | 'finish' | 'cancel' | 'undo' | FailureAction

type FailureAction = 'retry' | 'settings' | 'signin' | 'allowMic'

/** The button that the bar shows with a failure, and the only one that does something then. */
export const FAILURE_ACTIONS: Partial<Record<FailReason, FailureAction>> = {
  noMic: 'settings',
  micOff: 'settings',
  micAsk: 'allowMic',
  accessOff: 'settings',
  offline: 'retry',
  auth: 'signin',
  signIn: 'signin',
  signedOut: 'signin',
  workspace: 'settings',
  gone: 'settings',
  unavailable: 'retry',
  busy: 'retry',
  service: 'retry',
  insert: 'retry',
}

export type DictationEvent =
  /** `id` names the dictation that the press may begin; so in `shortcut`, `bar` and `signedOut`. */
  | { type: 'press'; id: string; at?: number }
  /** `at`: when the key went down. */
  | { type: 'tap'; at?: number }
  | { type: 'holdStart' | 'holdEnd' | 'otherKey' | 'escape' | 'drop' }
  /** `isKept`: the person didn't sign out, so what they said is sent when they are back. */
  | { type: 'sessionEnded'; isKept?: boolean }
  /** The quick second press was none that asks for Return. */
  | { type: 'noReturn' }
  | { type: 'shortcut'; name: Feature; down: boolean; id: string; heldMs?: number }
  | { type: 'bar'; action: BarAction; id?: string }
  | { type: 'signedOut'; id: string }
  | Report

/** News of one dictation; it falls away when another one is on screen. */
type Report =
  | { type: 'audioReady' | 'timeout'; id: string }
  /** `isKept`: what was said is sent later, if it has failed now. */
  | { type: 'abandonPractice'; id: string; isKept?: true }
  | { type: 'selection'; id: string; selection: SelectionRead }
  | { type: 'recordingStopped'; id: string; reason: string; recording: DictationRecording }
  | { type: 'recordingFailed'; id: string; code: string; status?: string }
  | { type: 'serviceOk'; id: string; text: DictationText }
  | { type: 'serviceFailed'; id: string; failure: FailureKind }
  | { type: 'inserted'; id: string; copied?: true }
  | { type: 'insertFailed'; id: string; code: string }

export type DictationEffect =
  | { type: 'startRecording' | 'readSelection' | 'stopRecording' | 'discardRecording'; id: string }
  | { type: 'send'; id: string; recording: DictationRecording; feature?: Feature; selection?: string }
  /** `anywhere`: the person asked for it again, so it goes where the cursor is now. */
  | { type: 'insert'; id: string; text: string; submit?: true; anywhere?: true }
  | { type: 'save'; id: string; recording: DictationRecording; text: DictationText }
  | { type: 'deleteAudio'; path: string }
  | { type: 'timer'; id: string; ms: number }
  | { type: 'openSettings' | 'openSignIn' }

export interface DictationStep {
  state: DictationState
  effects: DictationEffect[]
}

export const IDLE: DictationState = { kind: 'idle' }
const TOAST_MS = { done: 4000, quiet: 300, cancelled: 5000, failed: 10_000, short: 3000 }
export const EDIT_MAX_CHARS = 20_000

const SHORTEST_MS = 300
const AUTO_SUBMIT_MS = 450
const SHORTCUT_HOLD_MS = 450

export const idOf = (state: DictationState): string | null => (state.kind === 'idle' ? null : state.id)

/** The key is down and no more: it may still become a character or a shortcut. */
export const isOnlyPress = (state: DictationState): boolean =>
  state.kind === 'listening' && state.mode === 'pending' && !state.feature

/** Every rule about a dictation: what an event makes of it, and what there is to do. */
export function reduce(state: DictationState, event: DictationEvent): DictationStep {
  if (event.type === 'sessionEnded') return signOut(state, event.isKept)
  if (isReport(event) && event.id !== idOf(state)) return stay(state)
  if (event.type === 'abandonPractice') {
    const isOver = state.kind === 'done' || (state.kind === 'failed' && event.isKept)
    return isOver ? to(IDLE) : to(IDLE, { type: 'discardRecording', id: event.id })
  }
  switch (state.kind) {
    case 'listening':
      return whileListening(state, event)
    case 'sending':
      return whileSending(state, event)
    case 'inserting':
      return whileInserting(state, event)
    default:
      return atRest(state, event)
  }
}

function isReport(event: DictationEvent): event is Report {
  return 'id' in event && !['press', 'bar', 'shortcut', 'signedOut'].includes(event.type)
}

function signOut(state: DictationState, isKept = false): DictationStep {
  if (state.kind !== 'listening' && state.kind !== 'sending' && state.kind !== 'inserting') {
    return to(IDLE, ...leaving(state))
  }
  const { id, feature } = state
  const over = (...effects: DictationEffect[]) => fail(id, 'signedOut', { effects })
  // The text may stand in its field already.
  if (state.kind === 'inserting' && feature !== 'edit') return over(...saveOf(state))
  if (!isKept || feature === 'edit') return over({ type: 'discardRecording', id })
  return state.kind === 'listening' ? over({ type: 'stopRecording', id }) : over()
}

function atRest(state: In<'idle' | 'done' | 'cancelled' | 'failed'>, event: DictationEvent): DictationStep {
  const before = leaving(state)
  if (event.type === 'signedOut') return fail(event.id, 'signedOut', { effects: before })
  if (event.type === 'press') return begin(event.id, 'pending', before)
  if (event.type === 'bar' && event.action === 'dictate' && event.id) {
    return begin(event.id, 'handsFree', before)
  }
  if (event.type === 'shortcut' && event.down) return begin(event.id, 'pending', before, event.name)

  if (state.kind === 'cancelled') return whileCancelled(state, event)
  if (state.kind === 'failed') return whileFailed(state, event)
  return state.kind === 'done' && event.type === 'timeout' ? to(IDLE) : stay(state)
}

function whileListening(state: In<'listening'>, event: DictationEvent): DictationStep {
  const { id, mode, origin, feature } = state
  const finish = (more?: Carried) =>
    to({ kind: 'sending', id, recording: null, ...carried(state), ...more }, { type: 'stopRecording', id })

  switch (event.type) {
    case 'audioReady':
      return to({ ...state, audioReady: true })
    case 'holdStart':
      return !origin && mode === 'pending' ? to({ ...state, mode: 'hold' }) : stay(state)
    case 'tap':
      if (origin || mode === 'hold') return stay(state)
      // Hands-free, the press alone could still be on its way to a character or a shortcut.
      if (mode === 'handsFree') return finish({ stopPressedAt: event.at ?? 0 })
      return to({ ...state, mode: 'handsFree' })
    case 'holdEnd':
      // Hands-free, too: whoever holds the key may speak until they let go.
      return !origin && mode !== 'pending' ? finish() : stay(state)
    case 'shortcut':
      if (event.down) {
        if (!origin && !feature && mode !== 'handsFree') return takeOver(state, event.name)
        return origin && mode === 'handsFree' && feature === event.name ? finish() : stay(state)
      }
      if (!origin || feature !== event.name || mode === 'handsFree') return stay(state)
      return mode === 'hold' || (event.heldMs ?? 0) >= SHORTCUT_HOLD_MS
        ? finish()
        : to({ ...state, mode: 'handsFree' })
    case 'drop':
    case 'otherKey':
      return mode === 'handsFree' ? stay(state) : to(IDLE, { type: 'discardRecording', id })
    case 'selection': {
      if (feature !== 'edit') return stay(state)
      const problem = selectionProblem(event.selection)
      if (problem) return fail(id, problem, { feature, effects: [{ type: 'discardRecording', id }] })
      return to({ ...state, selection: textOf(event.selection) })
    }
    case 'escape':
      return cancel(state, { type: 'stopRecording', id })
    case 'bar':
      if (event.action === 'finish') return finish()
      return event.action === 'cancel' ? cancel(state, { type: 'stopRecording', id }) : stay(state)
    case 'recordingFailed':
      return fail(id, micFailure(event.code, event.status))
    case 'recordingStopped':
      return recorded(state, event)
    default:
      return stay(state)
  }
}

function whileSending(state: In<'sending'>, event: DictationEvent): DictationStep {
  const { id, recording, feature, selection, limitSecs } = state
  const dropAudio: DictationEffect[] = recording ? [{ type: 'deleteAudio', path: recording.path }] : []

  switch (event.type) {
    case 'press':
    case 'tap':
    case 'noReturn':
      return secondPress(state, event)
    case 'recordingStopped':
      return recording ? stay(state) : recorded(state, event)
    case 'recordingFailed':
      return fail(id, event.code === 'appUpdated' ? 'updating' : 'noMic')
    case 'selection': {
      if (feature !== 'edit' || selection !== undefined) return stay(state)
      const problem = selectionProblem(event.selection)
      if (!problem) return to({ ...state, selection: textOf(event.selection) })
      return fail(id, problem, {
        feature,
        effects: recording ? dropAudio : [{ type: 'discardRecording', id }],
      })
    }
    case 'serviceOk': {
      if (!recording) return stay(state)
      const { text } = event
      if (text.unchanged !== undefined) {
        return fail(id, 'unchanged', { feature, message: text.unchanged, effects: dropAudio })
      }
      const { selection: _, ...rest } = carried(state)
      return to(
        { kind: 'inserting', id, recording, text, ...rest },
        { type: 'insert', id, text: text.formatted, submit: state.autoSubmit === true || undefined },
      )
    }
    case 'serviceFailed': {
      const reason = failureReason(event.failure)
      if (reason === 'nothingHeard') return fail(id, reason, { feature, effects: dropAudio })
      return fail(id, reason, { recording, feature, selection, limitSecs })
    }
    case 'escape':
      return cancel(state)
    case 'bar':
      return event.action === 'cancel' ? cancel(state) : stay(state)
    default:
      return stay(state)
  }
}

function whileInserting(state: In<'inserting'>, event: DictationEvent): DictationStep {
  const { id, recording, text, feature, limitSecs } = state
  const save = saveOf(state)

  switch (event.type) {
    case 'press':
    case 'tap':
    case 'noReturn':
      return secondPress(state, event)
    case 'inserted': {
      const done: In<'done'> = {
        kind: 'done',
        id,
        feature,
        summary: text.summary,
        limitSecs,
        untranslated: feature === 'translate' && text.translatedTo === null ? true : undefined,
        endedBy: text.endedBy,
        copied: event.copied,
      }
      return show(done, ...save)
    }
    case 'insertFailed':
      return fail(id, INSERT_FAILURES[event.code] ?? 'insert', {
        recording,
        text,
        feature,
        limitSecs,
        effects: save,
      })
    default:
      return stay(state)
  }
}

/** History gets each text once, and no edits. */
const saveOf = ({ id, recording, text, feature, saved }: In<'inserting'>): DictationEffect[] =>
  feature === 'edit' || saved ? [] : [{ type: 'save', id, recording, text }]

const INSERT_FAILURES: Record<string, FailReason> = {
  secureField: 'secure',
  appUpdated: 'updating',
  permissionDenied: 'accessOff',
}

function whileCancelled(state: In<'cancelled'>, event: DictationEvent): DictationStep {
  const { id, recording, feature, selection, limitSecs, lost } = state
  const drop: DictationEffect = recording
    ? { type: 'deleteAudio', path: recording.path }
    : { type: 'discardRecording', id }

  switch (event.type) {
    case 'recordingStopped':
      return recording ? stay(state) : to({ ...state, recording: event.recording })
    case 'recordingFailed':
      return recording ? stay(state) : to({ ...state, lost: 'noMic' })
    case 'selection': {
      if (feature !== 'edit' || selection !== undefined) return stay(state)
      const problem = selectionProblem(event.selection)
      return to(problem ? { ...state, lost: problem } : { ...state, selection: textOf(event.selection) })
    }
    case 'bar':
      if (event.action !== 'undo') return stay(state)
      if (lost) return fail(id, lost, { feature, effects: [drop] })
      if (recording) return sendOrDrop(id, recording, { feature, selection, limitSecs })
      // The recording is still on its way, and is sent when it comes.
      return to({ kind: 'sending', id, recording, feature, selection })
    case 'timeout':
      return to(IDLE, drop)
    default:
      return stay(state)
  }
}

function whileFailed(state: In<'failed'>, event: DictationEvent): DictationStep {
  if (event.type === 'timeout') return to(IDLE)
  const { id, reason, recording, text, feature, selection, limitSecs } = state
  const action = FAILURE_ACTIONS[reason]
  if (event.type !== 'bar' || event.action !== action) return stay(state)

  switch (action) {
    case 'settings':
      return to(state, { type: 'openSettings' })
    case 'signin':
      return to(state, { type: 'openSignIn' })
    case 'allowMic':
      return to(IDLE)
    case 'retry':
      if (!recording) return stay(state)
      if (!text) return sendOrDrop(id, recording, { feature, selection, limitSecs })
      return to(
        { kind: 'inserting', id, recording, text, feature, limitSecs, saved: true },
        { type: 'insert', id, text: text.formatted, anywhere: true },
      )
  }
}

const stay = (state: DictationState): DictationStep => ({ state, effects: [] })
const to = (state: DictationState, ...effects: DictationEffect[]): DictationStep => ({ state, effects })

function begin(id: string, mode: Mode, before: DictationEffect[], feature?: Feature): DictationStep {
  const state: DictationState = { kind: 'listening', id, mode, audioReady: false }
  const start: DictationEffect[] = [...before, { type: 'startRecording', id }]
  if (!feature) return to(state, ...start)
  if (feature === 'edit') start.push({ type: 'readSelection', id })
  return to({ ...state, feature, origin: 'shortcut' }, ...start)
}

/** The dictation key was pressed on the way to a feature's shortcut. */
function takeOver(state: In<'listening'>, feature: Feature): DictationStep {
  const { id } = state
  const effects: DictationEffect[] = feature === 'edit' ? [{ type: 'readSelection', id }] : []
  return to({ ...state, mode: 'pending', feature, origin: 'shortcut' }, ...effects)
}

/** What the next dictation owes the one on screen. */
function leaving(state: DictationState): DictationEffect[] {
  return state.kind === 'cancelled' && state.recording
    ? [{ type: 'deleteAudio', path: state.recording.path }]
    : []
}

function carried(state: Carried): Carried {
  const { feature, selection, limitSecs, stopPressedAt, autoSubmit } = state
  return { feature, selection, limitSecs, stopPressedAt, autoSubmit }
}

function cancel(state: In<'listening' | 'sending'>, ...effects: DictationEffect[]): DictationStep {
  const { id, feature, selection, limitSecs } = state
  const recording = state.kind === 'sending' ? state.recording : null
  return show({ kind: 'cancelled', id, recording, feature, selection, limitSecs }, ...effects)
}

/** The recording has ended, be it by the person's doing or by itself, which they have to know. */
function recorded(state: In<'listening' | 'sending'>, end: RecordingStopped): DictationStep {
  const { recording, reason } = end
  if (reason === 'stopped') return sendOrDrop(state.id, recording, carried(state))
  if (recording.durationMs < SHORTEST_MS) {
    const effects: DictationEffect[] = [{ type: 'deleteAudio', path: recording.path }]
    return fail(state.id, micFailure(reason), { feature: state.feature, effects })
  }
  const limitSecs = Math.round(recording.durationMs / 1000)
  return sendOrDrop(state.id, recording, { ...carried(state), limitSecs })
}

type RecordingStopped = Extract<DictationEvent, { type: 'recordingStopped' }>

/** A recording too short to hold a word goes without a sound. */
function sendOrDrop(id: string, recording: DictationRecording, take: Carried): DictationStep {
  if (recording.durationMs < SHORTEST_MS) return to(IDLE, { type: 'deleteAudio', path: recording.path })
  const { feature, selection } = take
  return to({ kind: 'sending', id, recording, ...take }, { type: 'send', id, recording, feature, selection })
}

/** Quickly after the press that ended a hands-free dictation, a tap asks for Return after its text. */
function secondPress(
  state: In<'sending' | 'inserting'>,
  event: Extract<DictationEvent, { type: 'press' | 'tap' | 'noReturn' }>,
): DictationStep {
  const { autoSubmit, stopPressedAt } = state
  if (event.type === 'noReturn') return to({ ...state, stopPressedAt: undefined, autoSubmit: undefined })
  if (event.type === 'tap') return autoSubmit ? to({ ...state, autoSubmit: true }) : stay(state)
  const isQuick = !autoSubmit && withinAutoSubmitWindow(stopPressedAt, event.at)
  return isQuick ? to({ ...state, autoSubmit: 'down' }) : stay(state)
}

function withinAutoSubmitWindow(stopPressedAt: number | undefined, at: number | undefined): boolean {
  if (stopPressedAt === undefined) return false
  return at === undefined || (at >= stopPressedAt && at - stopPressedAt <= AUTO_SUBMIT_MS)
}

interface Failure {
  recording?: DictationRecording | null
  text?: DictationText
  feature?: Feature
  selection?: string
  limitSecs?: number
  message?: string
  effects?: DictationEffect[]
}

function fail(id: string, reason: FailReason, failure: Failure = {}): DictationStep {
  const { recording = null, text = null, effects = [], ...rest } = failure
  return show({ kind: 'failed', id, reason, recording, text, ...rest }, ...effects)
}

const show = (state: In<'done' | 'cancelled' | 'failed'>, ...effects: DictationEffect[]): DictationStep =>
  to(state, ...effects, { type: 'timer', id: state.id, ms: showTimeOf(state) })

/** How long the bar shows what became of a dictation; 0 while it isn't over. */
export function showTimeOf(state: DictationState): number {
  switch (state.kind) {
    case 'done':
      return noticeOf(state) ? TOAST_MS.done : TOAST_MS.quiet
    case 'cancelled':
      return TOAST_MS.cancelled
    case 'failed':
      return ['nothingHeard', 'secure'].includes(state.reason) ? 2 * TOAST_MS.short : TOAST_MS.failed
    default:
      return 0
  }
}

/** Why an edit can't change what was selected, if it can't. */
function selectionProblem(selection: SelectionRead): FailReason | null {
  if (!selection.ok) return selection.code === 'secureField' ? 'secure' : 'noSelection'
  if (selection.text.trim() === '') return 'noSelection'
  if (!selection.editable) return 'notEditable'
  return selection.text.length > EDIT_MAX_CHARS ? 'tooLong' : null
}

const textOf = (selection: SelectionRead) => (selection.ok ? selection.text : undefined)

const FAILURE_REASONS: Partial<Record<FailureKind, FailReason>> = {
  offline: 'offline',
  timeout: 'offline',
  unauthorized: 'auth',
  anonymous_limit: 'signIn',
  workspace: 'workspace',
  gone: 'gone',
  unavailable: 'unavailable',
  no_speech: 'nothingHeard',
  rate_limited: 'busy',
}

const failureReason = (failure: FailureKind): FailReason => FAILURE_REASONS[failure] ?? 'service'

/** What a finished dictation has to tell; a plain success says nothing. */
export function noticeOf(done: In<'done'>): 'copied' | 'stoppedAt' | 'untranslated' | null {
  if (done.copied) return 'copied'
  if (done.endedBy === 'session_limit' || done.limitSecs !== undefined) return 'stoppedAt'
  return done.untranslated ? 'untranslated' : null
}
