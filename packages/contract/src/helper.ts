import type { CalendarEvent } from './calendar'
import type { MeetingAttendee } from './notes'
import type { StreamEncoding } from './stream'

/**
 * What the application and its native helper say to each other, one JSON object a line. A command is `{id, cmd}` with
 * its fields beside them; its answer carries the same `id`, and is an `error` with a `code` when the helper refuses.
 * Whatever else the helper says is an event. Times are milliseconds unless their name says otherwise.
 */
export interface HelperCommands {
  /** Answered by every helper that is alive. */
  ping: Ask

  permissions: Ask<None, HelperPermissions>
  /** Has the system ask the person. */
  requestPermission: Ask<
    { permission: keyof HelperPermissions | 'systemAudio' },
    HelperPermissions & { systemAudio?: HelperPermission }
  >

  setHotkey: Ask<{ key: string }>
  setMouseButton: Ask<{ button: MouseButton }>
  /** Replaces all shortcuts that are watched. */
  setShortcuts: Ask<{ shortcuts: HelperShortcut[] }>
  /** While on, Escape is told as ever, but reaches no other application. */
  keepEscape: Ask<{ on: boolean }>
  /** While on, keys are told one by one as `key`, and mean nothing else. */
  setShortcutRecording: Ask<{ on: boolean }>
  /** Begins to listen for the keys; `listenOnly` can't keep them from other applications. */
  startHotkey: Ask<None, { state: 'active' | 'listenOnly' | 'failed' }>
  /** A Mac's keyboard. */
  keyboardType: Ask<None, { layout: KeyboardLayout }>
  /**
   * What AltGr types, by capital letter; `altGr` is null when the layout can't be read. `changesScript`: right Alt also
   * changes the script, as on Korean keyboards.
   */
  keyboardLayout: Ask<
    None,
    { altGr: boolean | null; altGrLetters?: Record<string, string>; changesScript?: boolean }
  >

  /** Answered with the first sound, which may take a headset a second or two. */
  startRecording: Ask<
    {
      /** The WAV file to write: 16 kHz, mono, 16 bit. */
      path: string
      maxSeconds?: number
      /** False when somebody else plays the sound that says "speak now". */
      startCue?: boolean
      /** Tells every stretch of sound as `audioFrame`, in this encoding or, where there is none, as plain samples. */
      streamFrames?: boolean
      streamEncoding?: StreamEncoding
      segments?: { dir: string; prefix?: string; format?: SegmentFormat; maxSeconds?: number }
      /** Test runs: a recording in place of the microphone, and how much faster than spoken. */
      sourceFile?: string
      pace?: number
    },
    { streamEncoding: StreamEncoding }
  >
  /** `tailMs`: how much longer to listen. */
  stopRecording: Ask<{ tailMs?: number }, HelperRecording>
  cancelRecording: Ask

  listDevices: Ask<None, { devices: Array<{ uid: string; name: string; default: boolean }> }>
  /** The microphone of all recordings from now on; null leaves the choice to the system. */
  selectDevice: Ask<{ uid: string | null }>
  /** Opens a microphone without recording it. */
  startMicTest: Ask<{ probeId: string; uid: string | null }>
  stopMicTest: Ask<{ probeId: string }>
  setSoundEffects: Ask<{ enabled: boolean }>
  playCue: Ask<{ kind: 'start' | 'stop' }>

  /** Where the person is. With `maxChars`, also what stands around the cursor, but never in a password field. */
  focus: Ask<
    { maxChars?: number },
    {
      app?: HelperApp
      /** The same number for the same field, for as long as this helper runs. */
      element?: number
      textField?: boolean
      secure?: boolean
      text?: { before?: string; after?: string; selected?: string }
      windowTitle?: string
      url?: string
    }
  >
  /** Takes the whole field when nothing is selected in it and `fallbackToField` is set. */
  selection: Ask<
    { maxChars?: number; fallbackToField?: boolean },
    { text: string; editable: boolean; wholeField?: boolean }
  >
  /** Pastes a text, unless the route says otherwise: "copy" leaves it on the clipboard, "type" sends it as keys. */
  insert: Ask<
    {
      text: string
      route?: 'copy' | 'type'
      /** Replaces all that the field holds. */
      selectAll?: boolean
      /** Return follows. */
      submit?: boolean
      /** False when somebody else presses the paste keys. */
      post?: boolean
    },
    {
      /** Whether the application has taken the text from the clipboard. */
      read: boolean
      /** What was done in the end. */
      route?: 'paste' | 'copy' | 'type'
      /** How many keys it took. */
      steps?: number
      /** The field's length around the insertion, and whether the text was seen in it, where that can be known. */
      lengthBefore?: number
      lengthAfter?: number
      verified?: boolean
      app?: HelperApp
    }
  >
  pressReturn: Ask
  /** Tells once, as `postPasteEdited`, what the person makes of a text that was just inserted. `id` is the caller's. */
  watchPostPaste: Ask<{ id: string; pasted: string; windowMs: number; pollMs: number; idleMs: number }>

  activateApp: Ask<{ pid: number }>
  /** Where an application's largest window stands on the screen. */
  appWindowFrame: Ask<
    { bundleId: string },
    { frame: { x: number; y: number; width: number; height: number } }
  >
  runningApps: Ask<{ bundleIds: string[] }, { running: string[] }>
  quitApp: Ask<{ bundleId: string }, { quit: boolean }>
  /**
   * Keeps the application's floating windows above all others but menus and a locked screen: where X draws them, no
   * window manager does. `transparent`: whether that desktop can show them so.
   */
  keepInFront: Ask<{ windows: number[] }, { transparent: boolean }>

  /** Records into files of `segmentSeconds` each, the microphone left and the computer's sound right. */
  startMeeting: Ask<{
    dir: string
    /** Begins the name of every file. */
    prefix?: string
    segmentSeconds?: number
    /** Silence is told as `meetingQuiet` once it lasts this long. */
    quietSeconds?: number
    mic?: boolean
    /** False for a voice note. */
    system?: boolean
    /** Test runs: recordings in place of the microphone and of the computer's sound. */
    micSourceFile?: string
    systemSourceFile?: string
  }>
  pauseMeeting: Ask
  resumeMeeting: Ask
  /** `chunks` counts the files since `startMeeting`; the last one may still be told after the answer. */
  stopMeeting: Ask<None, { chunks: number; recordedSeconds: number }>
  /** Who is in a call, as its window shows it. */
  meetingParticipants: Ask<{ bundleId: string; platform: string }, { names: string[] }>

  /** The computer's own calendar, read only where the person has allowed it already. */
  calendarEvents: Ask<None, { status: CalendarAccess; events: LocalCalendarEvent[] }>
  requestCalendarPermission: Ask<None, { status: CalendarAccess }>

  /** Takes the selection with its place on the screen, to mark its words while they are read aloud. */
  readAlongCapture: Ask<
    { pid?: number },
    { mode: 'range' | 'marker' | 'none'; text: string; reason?: string }
  >
  /** Which words will be marked, as more of them become known. */
  readAlongWords: Ask<{ words: TextRange[] }>
  /** Marks a word, and its sentence when that is another one than before. */
  readAlongShow: Ask<{ word: TextRange; prefetch: TextRange[]; sentence?: TextRange[] }>
  readAlongEnd: Ask
}

/** What the helper tells of its own accord. */
export interface HelperEvents {
  /** It has started and takes commands. */
  ready: { version: string; protocol: number; permissions: HelperPermissions }
  permissions: HelperPermissions

  /** What the person does with the dictation key. */
  gesture: { kind: Gesture }
  shortcut: { name: string; down: boolean }
  escape: None
  /** The dictation key, by its setting's name; while shortcuts are being recorded, every single key instead. */
  key: { name: string; down: boolean }
  /** `keyboardLayout` has a new answer. */
  layoutChanged: None

  /** The first sound of a recording. `fallback`: another microphone than the chosen one is heard. */
  recordingReady: {
    firstSampleMs: number
    droppedZeroMs?: number
    isBluetooth?: boolean
    fallback?: boolean
  }
  /** Ten times a second, in dB below full scale. */
  level: { db: number; speech?: boolean }
  /** Base64, as `data` or, for plain samples, as `pcm16`. */
  audioFrame: { encoding: StreamEncoding; data?: string; pcm16?: string; samples?: number }
  segment: {
    index: number
    path: string
    /** The recording's last one. */
    final: boolean
    seconds: number
    format: SegmentFormat
    /** Where it begins in the recording. */
    startMs?: number
    bytes?: number
  }
  /** A recording ended without being told to, as at its limit. */
  recordingStopped: HelperRecording

  micTestLevel: { probeId: string; db: number }
  /** A test ended by itself. */
  micTestEnded: { probeId: string; reason: 'timeout' | 'deviceLost' }

  postPasteEdited: {
    /** The one that the watch was asked for with. */
    id: string
    /** What the field held around the inserted text, and what it holds in all now. */
    before: string
    pasted: string
    after: string
    current: string
  }

  /** A meeting's next file is complete. */
  meetingSegment: {
    path: string
    index: number
    startMs: number
    seconds: number
    /** The computer gave no sound at all. */
    systemDigitalSilence?: boolean
  }
  /** How loud each of them was at most, from 0 to 1. */
  meetingLevel: { mic: { peak: number }; system: { peak: number } }
  /** Every second of a long silence. `systemSilent`: the computer's sound was never heard. */
  meetingQuiet: { seconds: number; systemSilent?: boolean }
  /** The silence is over. */
  meetingSound: None
  meetingLane: {
    lane: 'mic' | 'system'
    state: 'started' | 'restarted' | 'failed' | 'waitingForPermission'
    /** Whether the microphone is the computer's own, which hears nothing under a closed lid. */
    builtIn?: boolean
  }
  /** A meeting's recording ended without being told to. */
  meetingStopped: { reason?: string; message?: string }
  /** Who is in a call, whenever that changes, and whether the lid is closed, on a computer that has one. */
  meetingApps: { clamshellClosed?: boolean; apps: HelperCall[] }

  /** The person chose a word of the text that is being read, by its place in it. */
  readAlongSeek: { offset: number }
  /** The helper has taken the marks away. */
  readAlongState: { reason: string }
}

/** Why a command is refused. */
export type HelperRefusal =
  | 'badCommand'
  | 'unknownCommand'
  /** Not on this system, or not on this version of it. */
  | 'unsupported'
  | 'unsupportedOS'
  | 'unknownKey'
  | 'unknownCue'
  /** Carries the microphone's `status`. */
  | 'permissionDenied'
  | 'permissionNeeded'
  | 'permissionRestricted'
  | 'systemAudioNotDetermined'
  | 'systemAudioDenied'
  | 'systemAudioUnknown'
  | 'noDisplay'
  | 'noSoundServer'
  | 'noDevice'
  /** There is a microphone, but no sound comes. */
  | 'noInput'
  | 'alreadyRecording'
  | 'diskFull'
  | 'notRecording'
  /** Stopped before it had begun. */
  | 'stopped'
  | 'notRunning'
  | 'secureField'
  | 'noFocusedElement'

export type HelperCommand = keyof HelperCommands
export type HelperEvent = keyof HelperEvents
export type HelperFields<Name extends HelperCommand> = HelperCommands[Name]['fields']
/** An answer's `event` is the command's name, but "permissions" for everything that is about them. */
export type HelperAnswer<Name extends HelperCommand> = HelperCommands[Name]['answer'] & { event: string }

/** What follows a command's name in a call: its fields, unless it can do without, and how long to wait. */
export type HelperArguments<Name extends HelperCommand> =
  None extends HelperFields<Name>
    ? [fields?: HelperFields<Name>, timeoutMs?: number]
    : [fields: HelperFields<Name>, timeoutMs?: number]

interface Ask<Fields extends object = None, Answer = unknown> {
  fields: Fields
  answer: Answer
}
type None = Record<string, never>

/** The button that starts a dictation. */
export const MOUSE_BUTTONS = ['off', 'middle', 'back', 'forward'] as const
export type MouseButton = (typeof MOUSE_BUTTONS)[number]

export const KEYBOARD_LAYOUTS = ['ansi', 'iso', 'jis'] as const
export type KeyboardLayout = (typeof KEYBOARD_LAYOUTS)[number]

/** Shortcuts name their keys by the key codes of Windows, on Linux too. */
export const PUNCTUATION_KEY_CODES: Record<string, number> = {
  ';': 186,
  '=': 187,
  ',': 188,
  '-': 189,
  '.': 190,
  '/': 191,
  '`': 192,
  '[': 219,
  '\\': 220,
  ']': 221,
  "'": 222,
}

export type HelperPermission = 'granted' | 'denied' | 'notDetermined' | 'restricted'

export interface HelperPermissions {
  accessibility: HelperPermission
  inputMonitoring: HelperPermission
  postEvents: HelperPermission
  microphone: HelperPermission
}

export interface HelperShortcut {
  name: string
  /** Missing for modifiers alone. */
  keyCode?: number
  modifiers: string[]
}

/**
 * `pressStart`, or `doubleTap` right after a tap: the key is down. `release`: it is up again; then comes what the
 * press was.
 */
export type Gesture = 'pressStart' | 'holdStart' | 'holdEnd' | 'tap' | 'doubleTap' | 'cancel' | 'release'

type SegmentFormat = 'm4a' | 'wav'

export interface HelperRecording {
  path: string
  seconds: number
  /** 0: nobody spoke. */
  speechMs?: number
  /** "stopped": it was told to. Whatever else ended it is told to the person. */
  reason: 'stopped' | 'maxSeconds' | 'deviceLost' | 'diskFull' | 'writeFailed'
}

export interface HelperApp {
  name: string
  /** The executable's name on Linux, which knows no better identifier that every application has. */
  bundleId: string
  pid: number
}

/** An application in a call. */
export interface HelperCall {
  /** On Linux the class of its window, which tells browsers apart that share an executable. */
  bundleId: string
  name: string
  platform: string
  title: string | null
  meetingId: string | null
  meetingUrl: string | null
  presence: 'in_call' | 'lobby' | 'ended' | 'unknown'
  pid: number
}

type CalendarAccess = 'authorized' | 'denied' | 'notDetermined' | 'unavailable'

export interface LocalCalendarEvent extends CalendarEvent {
  cancelled?: boolean
  guests?: MeetingAttendee[]
}

/** From the first character to the one after the last, in the captured text. */
export type TextRange = [start: number, end: number]
