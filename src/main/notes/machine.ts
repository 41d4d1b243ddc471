import type { HelperEvents } from '@ravvel/contract/helper'
import { NOTES_MAX_CHUNKS } from '@ravvel/contract/notes'
import type { MessageKey } from '../../shared/i18n'
import type { InactivityWarning } from '../../shared/records/meeting'
import type { LocalNote, NoteChunk, NoteKind } from '../../shared/records/notes'

/** The one recording of the moment. Moments are those of a clock that nobody can set. */
export interface Recording {
  id: string
  kind: NoteKind
  /** The call's own id, as its address has it. */
  meetingId: string | null
  calendarEventId: string | null
  /** What earlier captures recorded: each restart of the helper, and each resumption, begins a new one. */
  beforeMs: number
  captures: number
  /** Of the running capture's chunks, counted over the whole note. */
  firstIndex: number
  /** Of the running capture. */
  beganAt: number
  pausedAt: number | null
  pausedMs: number
  /** `lost`: going on takes a new capture, as the helper restarted during a pause or couldn't begin one. */
  helper: 'records' | 'restarting' | 'lost'
  /** Since when nothing is recorded, for want of a microphone perhaps, and when to try again. */
  lost: { at: number; retryAt: number } | null
  levels: readonly number[]
  micBuiltIn: boolean | null
  micHeardAt: number
  quiet: number | null
  /** Why a side isn't recorded. */
  lanes: { mic: MessageKey | null; system: MessageKey | null }
  /** When words were last heard, or the person last gave a sign. */
  activeAt: number
  /** Counts the times that a call was seen: an answer about its end that is older doesn't count. */
  callsSeen: number
  /** The call seems to be over: a countdown begins at that moment. */
  grace: { until: number; reason: StopReason } | null
  countdown: { until: number; reason: StopReason } | null
}

export type StopReason =
  | 'inactivity'
  | 'mic-app-ended'
  | 'mic-app-and-near-event-end'
  | 'mic-app-and-llm'
  /** The service takes no longer recordings. */
  | 'longest'

export type RecordingEvent =
  | { type: 'paused' | 'resumed' | 'words' | 'stillHere' | 'callSeen' | 'keepGoing' }
  | { type: 'helperGone' | 'helperReady' | 'captureFailed' }
  /** The helper records anew; `beforeMs` is what there is of the note. */
  | ({ type: 'captured' } & Pick<Recording, 'beforeMs' | 'firstIndex'>)
  | { type: 'callOver'; reason: StopReason; isSure: boolean }
  | { type: 'chunk'; index: number; isSystemSilent: boolean; platform: string }
  | { type: 'level'; mic: number; system: number; platform: string }
  | { type: 'quiet'; seconds: number | null; systemSilent: boolean; platform: string }
  | ({ type: 'lane'; platform: string } & HelperEvents['meetingLane'])
  /** Ten times a second. `behind`: chunks wait unsent, so nobody knows whether words were said. */
  | { type: 'tick'; behind: boolean }

export interface RecordingStep {
  recording: Recording
  /** Record anew, as the helper lost the capture. */
  capture?: true
  stop?: StopReason
}

/** How long things take until they happen by themselves, in milliseconds. 0 turns the first two off. */
export interface Patience {
  inactivityStop: number
  callGrace: number
  inactivityWarning: number
  countdown: number
}

const MINUTE = 60_000
export const PATIENCE: Patience = {
  inactivityStop: 12 * MINUTE,
  inactivityWarning: 10 * MINUTE,
  callGrace: 20_000,
  countdown: 10_000,
}

/** About -50 dB below full scale. */
const MIC_HEARD_PEAK = 0.0032
const MOST_LEVELS = 24
const LID_SILENCE_MS = 5000
const RETRY_MS = 3000
const BOTH_RECORD: Recording['lanes'] = { mic: null, system: null }

export type NewRecording = Pick<Recording, 'id' | 'kind' | 'meetingId' | 'calendarEventId'> &
  Partial<Pick<Recording, 'beforeMs' | 'captures' | 'firstIndex'>>

export const begin = (note: NewRecording, at: number): Recording => ({
  beforeMs: 0,
  captures: 0,
  firstIndex: 0,
  ...note,
  beganAt: at,
  pausedAt: null,
  pausedMs: 0,
  helper: 'records',
  lost: null,
  levels: [],
  micBuiltIn: null,
  micHeardAt: at,
  quiet: null,
  lanes: BOTH_RECORD,
  activeAt: at,
  callsSeen: 0,
  grace: null,
  countdown: null,
})

/** Recorded so far, without the pauses. */
export const recordedMs = ({ beforeMs, beganAt, pausedAt, pausedMs, lost }: Recording, at: number): number =>
  Math.max(0, beforeMs + Math.min(pausedAt ?? at, lost?.at ?? at) - beganAt - pausedMs)

/** What an event makes of the recording, and what is to be done about it. */
export function reduce(
  recording: Recording,
  event: RecordingEvent,
  at: number,
  patience = PATIENCE,
): RecordingStep {
  const to = (change: Partial<Recording>): RecordingStep => ({ recording: { ...recording, ...change } })
  const active = { activeAt: at }
  const { lanes } = recording
  switch (event.type) {
    case 'paused':
      return to({ pausedAt: recording.pausedAt ?? at })
    case 'resumed': {
      const { pausedAt, pausedMs } = recording
      return to({ pausedAt: null, pausedMs: pausedMs + (pausedAt === null ? 0 : at - pausedAt), ...active })
    }
    case 'words':
      return to(active)
    case 'stillHere':
      return recording.pausedAt === null ? to(active) : to({})
    case 'callSeen':
      return to({ callsSeen: recording.callsSeen + 1, grace: null, countdown: null })
    case 'keepGoing':
      return to({ grace: null, countdown: null })
    case 'callOver': {
      const { reason, isSure } = event
      if (recording.countdown) return to({})
      if (isSure) return to({ grace: null, countdown: { until: at + patience.countdown, reason } })
      const isWaiting = recording.grace !== null || patience.callGrace <= 0
      return to(isWaiting ? {} : { grace: { until: at + patience.callGrace, reason } })
    }
    case 'helperGone':
      // It is mostly back in a moment. What has just been asked of it fails, and tells.
      return to(recording.helper === 'restarting' ? {} : lostSince(recording, at))
    case 'helperReady':
      if (recording.helper === 'restarting') return to({})
      if (recording.pausedAt !== null) return to({ helper: 'lost' })
      return { ...to({ helper: 'restarting' }), capture: true }
    case 'captured':
      return to({
        beforeMs: event.beforeMs,
        firstIndex: event.firstIndex,
        captures: recording.captures + 1,
        beganAt: at,
        // They may have paused while it began.
        pausedAt: recording.pausedAt === null ? null : at,
        pausedMs: 0,
        helper: 'records',
        lost: null,
        lanes: BOTH_RECORD,
        ...active,
      })
    case 'captureFailed':
      return to({
        ...lostSince(recording, at),
        ...(recording.pausedAt === null && { lanes: { ...lanes, mic: 'notes.meeting.lane.interrupted' } }),
      })
    case 'chunk': {
      const { index, isSystemSilent, platform } = event
      const isFirst = index === recording.firstIndex && recording.kind === 'meeting'
      const next = to(
        isFirst && isSystemSilent ? { lanes: { ...lanes, system: systemSilent(platform) } } : {},
      )
      // The chunk after this one is being written already, and is the last that the service takes.
      return index + 2 >= NOTES_MAX_CHUNKS ? { ...next, stop: 'longest' } : next
    }
    case 'level': {
      const { mic, system, platform } = event
      const level = Math.min(1, Math.max(mic, system) * 2.2)
      const levels = [...recording.levels, level].slice(-MOST_LEVELS)
      // They had only said nothing yet.
      const isHeard = system > 0 && lanes.system === systemSilent(platform)
      return to({
        levels,
        ...(mic > MIC_HEARD_PEAK && { micHeardAt: at }),
        ...(isHeard && { lanes: { ...lanes, system: null } }),
      })
    }
    case 'quiet': {
      const { seconds, systemSilent: isSilent, platform } = event
      const isUnheard = seconds !== null && isSilent && recording.kind === 'meeting' && !lanes.system
      return to({
        quiet: seconds,
        ...(isUnheard && { lanes: { ...lanes, system: systemSilent(platform) } }),
      })
    }
    case 'lane': {
      const { lane, builtIn } = event
      return to({
        lanes: { ...lanes, [lane]: laneProblem(event, lanes[lane]) },
        ...(lane === 'mic' && typeof builtIn === 'boolean' && { micBuiltIn: builtIn }),
      })
    }
    case 'tick':
      return tick(recording, event.behind, at, patience)
  }
}

const lostSince = ({ lost }: Recording, at: number) => ({
  helper: 'lost' as const,
  lost: { at: lost?.at ?? at, retryAt: at + RETRY_MS },
})

function tick(recording: Recording, behind: boolean, at: number, patience: Patience): RecordingStep {
  const { countdown, grace, pausedAt, activeAt } = recording
  if (countdown && at >= countdown.until) return { recording, stop: countdown.reason }
  const isGraceOver = grace !== null && at >= grace.until
  if (pausedAt !== null) return { recording: isGraceOver ? { ...recording, grace: null } : recording }
  if (recording.helper === 'lost' && at >= (recording.lost?.retryAt ?? 0)) {
    return { recording: { ...recording, helper: 'restarting' }, capture: true }
  }
  if (isGraceOver) {
    const { reason } = grace
    return { recording: { ...recording, grace: null, countdown: { until: at + patience.countdown, reason } } }
  }
  if (behind) return { recording: { ...recording, activeAt: at } }
  const isForgotten = patience.inactivityStop > 0 && at - activeAt >= patience.inactivityStop
  return isForgotten ? { recording, stop: 'inactivity' } : { recording }
}

const systemSilent = (platform: string): MessageKey =>
  `notes.meeting.lane.systemAudioSilent.${platform === 'win32' ? 'win' : platform === 'linux' ? 'linux' : 'mac'}`

function laneProblem(
  { lane, state, platform }: Extract<RecordingEvent, { type: 'lane' }>,
  before: MessageKey | null,
): MessageKey | null {
  switch (state) {
    case 'started':
    case 'restarted':
      return null
    case 'failed':
      return `notes.meeting.lane.${lane === 'mic' ? 'micStopped' : 'systemStopped'}`
    case 'waitingForPermission':
      return `notes.meeting.lane.permissionPrompt.${platform === 'darwin' ? 'mac' : 'other'}`
    default:
      return before
  }
}

/** The laptop's lid is closed over the microphone in use, and it hears nothing. */
export function isUnderLid({ micBuiltIn, pausedAt, micHeardAt }: Recording, at: number): boolean {
  return micBuiltIn === true && pausedAt === null && at - micHeardAt >= LID_SILENCE_MS
}

/** Seconds until the recording stops by itself. */
export const countdownSecs = ({ countdown }: Recording, at: number): number | undefined =>
  countdown ? Math.max(0, Math.ceil((countdown.until - at) / 1000)) : undefined

/** `now` is the time of day, for the moment at which the recording will stop. */
export function inactivityWarning(
  { activeAt, pausedAt }: Recording,
  at: number,
  now: number,
  { inactivityWarning: warnAfter, inactivityStop }: Patience,
): InactivityWarning | undefined {
  const isOff = inactivityStop <= 0 || warnAfter <= 0 || warnAfter >= inactivityStop
  if (isOff || pausedAt !== null || at - activeAt < warnAfter) return undefined
  const left = Math.max(0, inactivityStop - (at - activeAt))
  // To the second, so that the moment stays the same while the seconds run.
  return { remainingSecs: Math.ceil(left / 1000), autoStopAt: Math.round((now + left) / 1000) * 1000 }
}

/** How long the helper's files are, but for the last one before a pause. */
export const SEGMENT_SECONDS = 12

// Chunks: the name of a file tells which one of the whole note it is, also when nobody reported it.

/** Begins the names of a capture's files. `m` begins a note, `r` takes it up again, `h` follows a lost helper. */
export function capturePrefix(why: 'm' | 'r' | 'h', firstIndex: number, capture: number): string {
  if (why === 'm') return 'm'
  return why === 'r' ? `r${firstIndex}-` : `h${firstIndex}g${capture}-`
}

const CHUNK_NAME = /^(?:m|r(\d+)-|h(\d+)g\d+-)\D*(\d+)\D*$/

/** Null for a file that is no chunk. `number`: the one that the helper gave it within its capture. */
export function chunkIndex(path: string, number?: number): number | null {
  const name = path.replace(/^.*[\\/]/, '').replace(/\.wav$/i, '')
  const [, resumed, restarted, ownNumber] = CHUNK_NAME.exec(name) ?? []
  return ownNumber === undefined ? null : Number(resumed ?? restarted ?? 0) + (number ?? Number(ownNumber))
}

/**
 * The chunks with another one in its place; null when it is known already. Chunks follow each other without a gap, so
 * each begins where the one before it ends.
 */
export function withChunk(
  chunks: readonly NoteChunk[],
  chunk: Pick<NoteChunk, 'index' | 'path' | 'seconds'>,
  otherwiseAt: number,
): NoteChunk[] | null {
  const { index, path, seconds } = chunk
  if (chunks.some((it) => it.index === index && it.path === path)) return null
  const before = chunks.find((it) => it.index === index - 1)
  const startMs = before ? endOf(before) : otherwiseAt
  const others = chunks.filter((it) => it.index !== index)
  return [...others, { index, path, startMs, seconds, uploaded: false, tries: 0 }].sort(
    (a, b) => a.index - b.index,
  )
}

/**
 * Where a chunk begins that has none before it: at the end, behind those that nobody knows of here any more, or among
 * the words around it when it comes late.
 */
export function startOf(
  note: Pick<LocalNote, 'chunks' | 'expectedChunks' | 'transcript' | 'recordedMs'>,
  index: number,
): number {
  const { transcript, recordedMs } = note
  const unknown = Math.max(0, index - chunkCount(note))
  if (!transcript.some(({ chunk }) => chunk > index)) return recordedMs + unknown * SEGMENT_SECONDS * 1000
  return Math.max(0, ...transcript.filter(({ chunk }) => chunk < index).map(({ endMs }) => endMs))
}

export const endOf = ({ startMs, seconds }: NoteChunk): number => Math.round(startMs + seconds * 1000)

/** How many chunks the note has, counted over all captures: those of an earlier write-up aren't listed any more. */
export const chunkCount = ({
  chunks,
  expectedChunks = 0,
}: Pick<LocalNote, 'chunks' | 'expectedChunks'>): number =>
  chunks.length > 0 ? chunks.at(-1)!.index + 1 : expectedChunks

/** Of the next chunk, also while the last one is still to be told. */
export const nextIndex = (note: Pick<LocalNote, 'chunks' | 'expectedChunks'>): number =>
  Math.max(chunkCount(note), note.expectedChunks ?? 0)
