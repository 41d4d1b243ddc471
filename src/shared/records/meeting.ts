import type { CalendarAttendee } from '@ravvel/contract/calendar'
import type { TranscriptLine } from '@ravvel/contract/notes'
import type { NoteCalendarEvent } from './calendar'
import type { Refusal } from './result'

/** What a new meeting note starts with. */
export interface MeetingContext {
  title: string
  calendarEvent: NoteCalendarEvent | null
}

/** The other side of a call can't be recorded before the person allows it. */
export interface SystemAudioNeed {
  permission: 'systemAudio'
  state: 'notDetermined' | 'denied' | 'unknown'
}

/** `id`: the new note, or the one that is being recorded already. */
export type StartNoteAnswer = { ok: true; id: string } | (Refusal & { needs?: SystemAudioNeed })

/** The recording of the moment, ten times a second. */
export interface MeetingLiveState {
  /** The note's id. */
  id: string
  /** Recorded so far, without the pauses. */
  secs: number
  /** The last 24 at most, from 0 to 1, the newest last. */
  levels: number[]
  /** Seconds without sound; null while something is heard. */
  quiet: number | null
  paused: boolean
  /** Why one side isn't recorded: a sentence to show as it is. */
  lane: string | null
  /** How many pieces of the recording are still to be sent. */
  waiting: number
  /** The laptop's lid is closed over the microphone in use, which hears nothing. Absent otherwise. */
  clamshellClosed?: true
  /** Seconds until the recording stops by itself, as the call has ended. Absent without a countdown. */
  autoStopCountdownSecs?: number
  /** Nobody has spoken for long. Absent while there is nothing to warn of. */
  inactivityWarning?: InactivityWarning
}

export interface InactivityWarning {
  /** Until the recording stops by itself. */
  remainingSecs: number
  /** The moment of that, in Unix milliseconds. */
  autoStopAt: number
}

/** A recording stopped by itself, and can be taken up again for a while. */
export interface AutoStoppedInfo {
  /** The note's id. */
  id: string
  /** `longest`: the service takes no longer ones, so this one can't be taken up again. */
  reason: 'inactivity' | 'longest' | 'interrupted'
  /** A sentence to show as it is. */
  message: string
  at: number
  /** From then on it can't be taken up again. */
  expiresAt: number
}

/** Where the person stands in a call, as far as its window tells. */
type CallPresence = 'in_call' | 'lobby' | 'ended' | 'unknown'

/**
 * The one meeting that notes are offered for: an event of the calendar, a call in an application, or both at once.
 * What only the calendar or only the call can tell is absent without it, and null when it doesn't say.
 */
export interface DetectedMeeting {
  /** Stays the same while the offer does. Begins with "cal:", "app:", or "preview:" for the sample in Settings. */
  key: string
  title: string
  /** The application's name; for an event without a call, the word "Calendar" in the person's language. */
  appName: string
  /** "zoom", "google_meet", "msteams", "slack", "webex" and others; "calendar" or "meeting" when unknown. */
  platform: string
  source: 'calendar' | 'app' | 'both'
  detectedAt: number
  /** The calendar. */
  calendarEventId?: string | null
  startsAt?: number
  endsAt?: number
  calendarColor?: string | null
  htmlLink?: string | null
  /** May hold HTML. */
  description?: string | null
  location?: string | null
  /** The names of the people invited. */
  attendees?: string[]
  attendeeDetails?: CalendarAttendee[]
  /** The call. */
  presence?: CallPresence
  /** The application: a bundle id, an executable's name on Windows, a window class on Linux. */
  bundleId?: string
  /** Either. */
  meetingUrl: string | null
  meetingId: string | null
  /** A call that no event announced. */
  isImpromptu: boolean
  /** When pages stop showing the offer; a sample stays. */
  autoDismissAt?: number
  /** A sample: it opens no call and records nothing. */
  isPreview?: true
}

/** What the person chose on the meeting prompt. Without a key, "dismiss" means whatever is shown. */
export type PromptAction =
  | { kind: 'dismiss'; key?: string }
  | { kind: 'silence-app'; key: string; bundleId: string }
  | { kind: 'open-settings' }
  | { kind: 'join-only' | 'join-and-open' | 'open-only'; meeting: DetectedMeeting }

/** What the recording pill shows. */
export interface NubState extends Pick<MeetingLiveState, 'id' | 'secs' | 'levels' | 'paused' | 'quiet'> {
  /** The note's title, or its kind's default. */
  title: string
  clamshellClosed?: true
  autoStopCountdownSecs: number | null
  inactivityWarning: InactivityWarning | null
  /** The last 60 lines. */
  transcript: TranscriptLine[]
  /** The one other person invited; null when there are several, or nobody is known. */
  remoteSpeaker: string | null
}

/** "open" and "stop" also bring the note forward. */
export type NubAction = 'open' | 'stop' | 'pause' | 'resume' | 'cancelAutoStop' | 'stillHere'
