/*
 * Runs the helper on a Linux desktop with X11: the parts are built as the module loads, `main`
 * says `ready` and answers commands, and `leave` shuts down. The display is opened at first need,
 * and the desktop, typist and inserter are built on one another through `once`, so the commands
 * share one of each. Recording, the microphone test and meetings are built without the desktop.
 * The chosen microphone is module state that the recorders read through a function.
 */
import type {
  HelperCommands,
  HelperFields,
  HelperPermission,
  HelperPermissions,
} from '@ravvel/contract/helper'
import { Cues } from './audio/cues'
import { listDevices } from './audio/devices'
import { MeetingRecorder } from './audio/meeting'
import { MicTest } from './audio/mic-test'
import { Recorder } from './audio/recorder'
import { watchSoundServer } from './audio/sound-server'
import { activateApp, appWindowFrame, openWindows, quitApp, runningApps } from './desktop/apps'
import { Corrections } from './desktop/corrections'
import { Desktop } from './desktop/desktop'
import { readFocus } from './desktop/focus'
import { Inserter } from './desktop/insertion'
import { CallWatch } from './desktop/meeting-apps'
import { readSelection } from './desktop/selection'
import { Keyboard } from './keys/keyboard'
import { Typist } from './keys/typist'
import { answerCommands, type Commands, Refusal, requiredText, say } from './lines'

const VERSION = '1.0.0'
const PROTOCOL = 1
/** The application kills a helper that takes 2 seconds to leave. */
const LEAVE_MS = 1000

/**
 * Null until `selectDevice` sets it; the recorders read it through a closure, so they see the
 * current value and not the one from loading time.
 */
let chosenDevice: string | null = null

const cues = new Cues()
const recorder = new Recorder({
  say,
  chosenDevice: () => chosenDevice,
  startCue: () => cues.play('start'),
})
const micTest = new MicTest(say)
const meetings = new MeetingRecorder({ say, chosenDevice: () => chosenDevice })

/**
 * `once` and `leave` are function declarations further down, hoisted and therefore usable while
 * the module is still loading. Losing the display connection ends the whole helper, since the
 * opened desktop is kept and would not be opened again.
 */
const desktop = once(async () => {
  const opened = await Desktop.open()
  opened.display.onClose(leave)
  return opened
})
/**
 * Handed on as a function, so that building the keyboard below does not need an open display.
 */
const display = async () => (await desktop()).display
const keyboard = new Keyboard(display, say)
/**
 * `selection` and the inserter use this same typist, which is why it has its own `once` and is not
 * made inside the inserter.
 */
const typist = once(async () => new Typist(await display(), keyboard))
const inserter = once(async () => new Inserter(await desktop(), await typist(), keyboard))
const corrections = new Corrections(desktop, say)
const calls = new CallWatch(async () => openWindows(await display()), say)

const commands: Commands = {
  ping: () => {},

  permissions,
  // Nothing is asked of the person: the answer is the present state. For `systemAudio` one more
  // field is added; for any other permission the `&&` yields false, and spreading false adds
  // nothing.
  requestPermission: async ({ permission }) => ({
    ...(await permissions()),
    event: 'permissions',
    // The sound server lets every application of the person's hear what the computer plays.
    ...(permission === 'systemAudio' && { systemAudio: 'granted' }),
  }),

  setHotkey: ({ key }) => keyboard.setHotkey(key),
  setMouseButton: ({ button }) => keyboard.setMouseButton(button),
  setShortcutRecording: ({ on }) => keyboard.setRecording(on),
  keepEscape: ({ on }) => keyboard.keepEscape(on),
  setShortcuts: ({ shortcuts }) => keyboard.setShortcuts(shortcuts),
  // A failed start throws out of the await, so `active` is answered only once the keyboard has
  // started.
  startHotkey: async () => {
    await keyboard.start()
    return { state: 'active' }
  },
  keyboardType: () => {
    throw new Refusal('unsupported', 'the shape of a keyboard is known on a Mac only')
  },
  keyboardLayout: async () => {
    // Null letters mean there is no AltGr; an empty set still answers `altGr: true`.
    const letters = (await keyboard.layout()).altGrLetters
    return { altGr: letters !== null, altGrLetters: letters ?? {} }
  },

  startRecording: (fields) => recorder.start(fields),
  stopRecording: ({ tailMs }) => recorder.stop(tailMs ?? 0),
  cancelRecording: () => recorder.cancel(),

  listDevices: async () => ({ devices: await listDevices() }),
  // Only stores the choice. It takes effect when a recorder next calls `chosenDevice`.
  selectDevice: ({ uid }) => {
    chosenDevice = uid
  },
  startMicTest: ({ probeId, uid }) => micTest.start(probeId, uid),
  stopMicTest: ({ probeId }) => micTest.stop(probeId),
  setSoundEffects: ({ enabled }) => cues.setEnabled(enabled),
  playCue: ({ kind }) => cues.play(kind),

  focus: async ({ maxChars }) => readFocus(await desktop(), maxChars ?? 0),
  selection: async (wanted) => readSelection(await desktop(), await typist(), wanted),
  insert,
  pressReturn: async () => (await inserter()).pressReturn(),
  watchPostPaste: (watch) => corrections.watch(watch),

  activateApp: async ({ pid }) => activateApp(await display(), pid),
  appWindowFrame: async ({ bundleId }) => ({
    frame: await appWindowFrame(await display(), bundleId),
  }),
  runningApps: async ({ bundleIds }) => ({ running: await runningApps(bundleIds) }),
  quitApp: async ({ bundleId }) => ({ quit: await quitApp(bundleId) }),

  startMeeting: (fields) => meetings.start(fields),
  pauseMeeting: () => meetings.pause(),
  resumeMeeting: () => meetings.resume(),
  stopMeeting: () => meetings.stop(),
  meetingParticipants: () => {
    throw new Refusal('unsupported', 'call windows name their people on a Mac only')
  },

  calendarEvents: () => ({ status: 'unavailable', events: [] }),
  requestCalendarPermission: () => {
    throw new Refusal('unsupported', 'Linux desktops have no calendar that applications share')
  },

  readAlongCapture: () => ({ mode: 'none', text: '', reason: 'unsupported' }),
  readAlongWords: () => {},
  readAlongShow: () => {},
  readAlongEnd: () => {},
}

/** Hearing keys and sending them is one thing on X11: whoever may open the display may do both. */
async function permissions(): Promise<HelperPermissions> {
  // Opening the desktop is itself the test. A failure becomes `restricted` here instead of an
  // error, and because `once` forgets failures, a later call tries again and may answer `granted`.
  const state = await desktop().then<HelperPermission, HelperPermission>(
    () => 'granted',
    () => 'restricted',
  )
  // One outcome stands for three permissions, while the microphone counts as granted even without
  // a display.
  return { accessibility: state, inputMonitoring: state, postEvents: state, microphone: 'granted' }
}

async function insert(fields: HelperFields<'insert'>): Promise<HelperCommands['insert']['answer']> {
  const content = requiredText(fields, 'text')
  // Whatever kept the desktop or inserter from being made reaches the application as this one
  // refusal. The text is checked before that, so a request without it does not open the display.
  const into = await inserter().catch(() => {
    throw new Refusal('permissionDenied', 'there is no desktop to insert into')
  })
  if (fields.route === 'copy') return into.copy(content)
  // With only a text given, `selectAll` and `submit` are false and `post` is true, as only an
  // explicit false turns it off.
  const insertion = {
    text: content,
    selectAll: fields.selectAll === true,
    submit: fields.submit === true,
    post: fields.post !== false,
  }
  return fields.route === 'type' ? into.type(insertion) : into.paste(insertion)
}

async function main(): Promise<void> {
  process.stdout.on('error', leave)
  process.on('SIGTERM', leave)
  // The person's recording must survive a fault elsewhere; the application logs what comes here.
  process.on('uncaughtException', (error) => console.error(error))
  // Asking for the permissions opens the desktop for the first time. Without a display `ready`
  // still goes out, with three permissions `restricted`.
  say('ready', { version: VERSION, protocol: PROTOCOL, permissions: await permissions() })
  // A change in `source-output` may mean that a call began or ended; any other change is taken as
  // a reason to check the speaker.
  watchSoundServer((what) => {
    if (what === 'source-output') void calls.look()
    else void meetings.followSpeaker()
  })
  void calls.look()
  await answerCommands(commands)
  await leave()
}

/** Finishes what is being recorded and ends the process. */
async function leave(): Promise<void> {
  // Both recorders are told to close before the first await, so neither waits for the display.
  recorder.close()
  meetings.close()
  // Bounds the rest of the shutdown: if opening or closing the desktop hangs, the process still
  // exits after a second.
  setTimeout(() => process.exit(), LEAVE_MS)
  const opened = await desktop().catch(() => null)
  await opened?.close()
  process.exit()
}

/** Makes something at its first use, and again when that failed. */
function once<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | null = null
  return () => {
    // The promise is stored, not its result, so callers that arrive while the first attempt is
    // running share it.
    made ??= make().catch((error) => {
      // Cleared before rethrowing: those who waited get the error, and the next caller starts a
      // new attempt.
      made = null
      throw error
    })
    return made
  }
}

void main()
