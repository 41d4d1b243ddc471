/*
 * Turns the state of a dictation, together with its live values, into what the bar draws.
 * `viewFor` picks the phase and blanks the live values outside of listening; `toastFor` chooses
 * the message and the button that goes with it. Nothing is kept between calls, so the same input
 * gives the same view in the same language and on the same platform.
 */
import { MAX_SESSION_MS } from '@ravvel/contract/segments'
import { type MessageKey, t } from '../../shared/i18n'
import { thisPlatform } from '../../shared/platform'
import type { BarToast, BarToastAction, BarToastKind, BarView } from '../../shared/records/bar'
import {
  type BarAction,
  type DictationState,
  EDIT_MAX_CHARS,
  FAILURE_ACTIONS,
  type FailReason,
  noticeOf,
} from './machine'

/** The longest dictation: what a session takes. */
export const MAX_RECORDING_SECONDS = MAX_SESSION_MS / 1000

/** What changes on the bar while a dictation goes on. */
export interface LiveValues {
  secs: number
  levels: number[]
  quiet: boolean
  hotkey: string
  /** Null until the last minute before the recording's limit. */
  secondsLeft: number | null
}

/**
 * Time left takes the place of the toast while listening. It is compared with null, so 0 seconds
 * still show.
 */
export function viewFor(state: DictationState, live: LiveValues): BarView {
  const phase = phaseOf(state)
  const listening = phase === 'listening'
  // Other states carry no mode to the bar, even if a feature was used.
  const mode = state.kind === 'listening' || state.kind === 'sending' ? state.feature : undefined
  return {
    phase,
    ...(mode && { mode }),
    secs: listening ? live.secs : 0,
    levels: listening ? live.levels : [],
    quiet: listening && live.quiet,
    hotkey: live.hotkey,
    toast: listening && live.secondsLeft !== null ? timeLeft(live.secondsLeft) : toastFor(state),
  }
}

function phaseOf(state: DictationState): BarView['phase'] {
  switch (state.kind) {
    case 'listening':
      return state.audioReady ? 'listening' : 'preparing'
    case 'sending':
      return 'polishing'
    case 'inserting':
      return 'inserting'
    // Done, failed, cancelled and idle look alike here; what sets them apart is the toast.
    default:
      return 'ready'
  }
}

export function toastFor(state: DictationState, platform = thisPlatform()): BarToast | null {
  if (state.kind === 'cancelled') {
    return { kind: 'cancelled', text: t('bar.toast.cancelled'), action: actionFor('undo') }
  }
  if (state.kind === 'failed') {
    const action = FAILURE_ACTIONS[state.reason]
    // A message that comes with the failure wins over the text for its reason.
    const text = state.message ?? t(`bar.toast.${state.reason}`, { count: EDIT_MAX_CHARS })
    return {
      kind: FAILURE_KINDS[state.reason] ?? 'failed',
      text,
      ...(action && { action: actionFor(action) }),
    }
  }
  if (state.kind !== 'done') return null
  // `noticeOf` settles which notice shows when several apply, such as a copy made at the limit.
  switch (noticeOf(state)) {
    case 'copied':
      return { kind: 'inserted', text: t('bar.toast.copied', { keys: pasteKeysFor(platform) }) }
    case 'stoppedAt': {
      // When the session's own limit ended it, the full length shows instead of the measured one:
      // 1795 seconds read 30:00, not 29:55.
      const secs = state.endedBy === 'session_limit' ? MAX_RECORDING_SECONDS : (state.limitSecs ?? 0)
      return { kind: 'inserted', text: t('bar.toast.stoppedAt', { time: fmtSecs(secs) }) }
    }
    case 'untranslated':
      return { kind: 'inserted', text: t('bar.toast.untranslated') }
    default:
      return null
  }
}

const timeLeft = (seconds: number): BarToast => ({
  kind: 'idle',
  text: t('bar.toast.timeLeft', { time: fmtSecs(Math.max(0, seconds)) }),
})

/** 61 gives 1:01. */
function fmtSecs(secs: number): string {
  // Minutes don't roll over into hours: 3600 gives 60:00.
  return `${Math.floor(secs / 60)}:${String(secs % 60).padStart(2, '0')}`
}

const pasteKeysFor = (platform: string): string => (platform === 'darwin' ? '⌘V' : 'Ctrl+V')

/**
 * These are the actions a toast can offer. A new `BarAction` lands here unless excluded, and
 * `ACTION_LABELS` then doesn't compile until it has a label.
 */
type ToastAction = Exclude<BarAction, 'dictate' | 'finish' | 'cancel'>

const actionFor = (does: ToastAction): BarToastAction => ({ label: t(ACTION_LABELS[does]), does })

const ACTION_LABELS: Record<ToastAction, MessageKey> = {
  undo: 'bar.toast.action.undo',
  retry: 'bar.toast.action.retry',
  settings: 'bar.toast.action.settings',
  signin: 'bar.toast.action.signIn',
  allowMic: 'bar.toast.action.allow',
}

/**
 * Reasons without an entry show as plain 'failed'.
 */
const FAILURE_KINDS: Partial<Record<FailReason, BarToastKind>> = {
  noMic: 'noMic',
  micOff: 'noMic',
  micAsk: 'noMic',
  updating: 'inserted',
  nothingHeard: 'nothingHeard',
  secure: 'secure',
  noSelection: 'noSelection',
  notEditable: 'noSelection',
  tooLong: 'noSelection',
  unchanged: 'noSelection',
}
