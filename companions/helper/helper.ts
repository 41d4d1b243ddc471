/*
 * Builds the recorder, keyboard, inserter and other parts over one `System`, then answers the
 * application's commands through a table that turns them into calls on those parts. Events travel
 * the other way through `say`, which many of the parts receive when they are built. The recorder
 * and the meeting recorder share the chosen microphone through a function that reads it, so a
 * later choice reaches them too. `ready` is said before the first command is answered, and the end
 * of the commands leads into the same shutdown as a signal or a broken output pipe.
 */
import type { HelperCommands, HelperFields } from '@ravvel/contract/helper'
import { activateApp, appWindowFrame } from './apps/app-windows'
import { CallWatch } from './apps/calls'
import { Cues } from './audio/cues'
import { MeetingRecorder } from './audio/meeting'
import { MicTest } from './audio/mic-test'
import { Recorder } from './audio/recorder'
import { Keyboard } from './keys/keyboard'
import { answerCommands, type Commands, Refusal, requiredText, say } from './lines'
import { once } from './once'
import type { System } from './system'
import { Corrections } from './text/corrections'
import { readFocus } from './text/focus'
import { Inserter } from './text/insertion'
import { readSelection } from './text/selection'

const VERSION = '1.0.0'
const PROTOCOL = 1
/** The application kills a helper that takes 2 seconds to leave. */
const LEAVE_MS = 1000

/** Serves the application on one system until it closes the pipe. */
export async function runHelper(system: System): Promise<void> {
  const { desktop, sound, permissions } = system
  // Null until `selectDevice` names a microphone. The parts get a closure over this variable, not
  // its value at the time they are built.
  let chosenDevice: string | null = null

  const cues = new Cues(sound)
  const recorder = new Recorder({
    sound,
    say,
    chosenDevice: () => chosenDevice,
    startCue: () => cues.play('start'),
    endCue: () => cues.playEnd(),
  })
  const micTest = new MicTest(sound, say)
  const meetings = new MeetingRecorder({ sound, say, chosenDevice: () => chosenDevice })
  const keyboard = new Keyboard(system.keys, desktop, say)
  // Built on demand because it has to await the desktop, which may be out of reach; `insert` turns
  // that failure into a refusal while other commands go on working.
  const inserter = once(async () => new Inserter(await desktop(), keyboard))
  const corrections = new Corrections(desktop, say)
  const calls = new CallWatch(system, say)

  const insert = async (fields: HelperFields<'insert'>): Promise<HelperCommands['insert']['answer']> => {
    const content = requiredText(fields, 'text')
    const into = await inserter().catch(() => {
      throw new Refusal('permissionDenied', 'there is no desktop to insert into')
    })
    // A copy leaves here with the bare text, so `selectAll`, `submit` and `post` have no effect on
    // it.
    if (fields.route === 'copy') return into.copy(content)
    // The defaults differ: `selectAll` and `submit` need an explicit true, while `post` holds
    // unless it is explicitly false. Fields with only a text give false, false and true.
    const insertion = {
      text: content,
      selectAll: fields.selectAll === true,
      submit: fields.submit === true,
      post: fields.post !== false,
    }
    // Paste is the fallback for a missing route as well as for any route other than copy and type.
    return fields.route === 'type' ? into.type(insertion) : into.paste(insertion)
  }

  const commands: Commands = {
    ping: () => {},

    permissions: () => permissions.now(),
    requestPermission: async ({ permission }) => ({
      ...(await permissions.request(permission)),
      event: 'permissions',
    }),

    setHotkey: ({ key }) => keyboard.setHotkey(key),
    setMouseButton: ({ button }) => keyboard.setMouseButton(button),
    setShortcutRecording: ({ on }) => keyboard.setRecording(on),
    keepEscape: ({ on }) => keyboard.keepEscape(on),
    setShortcuts: ({ shortcuts }) => keyboard.setShortcuts(shortcuts),
    startHotkey: async () => ({ state: await keyboard.start() }),
    keyboardType: () => {
      throw new Refusal('unsupported', 'the shape of a keyboard is known on a Mac only')
    },
    keyboardLayout: async () => {
      // Null letters mean there is no AltGr; an empty set of letters still answers `altGr: true`.
      const { altGrLetters, changesScript } = await system.keys.layout()
      return { altGr: altGrLetters !== null, altGrLetters: altGrLetters ?? {}, changesScript }
    },

    startRecording: (fields) => recorder.start(fields),
    stopRecording: ({ tailMs }) => recorder.stop(tailMs ?? 0),
    cancelRecording: () => recorder.cancel(),

    listDevices: async () => ({ devices: await sound.microphones() }),
    selectDevice: ({ uid }) => {
      // Choosing the same microphone again must not disturb a running meeting. The new choice is
      // stored before `followChoice` runs, because the meeting recorder reads it through the
      // closure.
      if (uid === chosenDevice) return
      chosenDevice = uid
      void meetings.followChoice()
    },
    startMicTest: ({ probeId, uid }) => micTest.start(probeId, uid),
    stopMicTest: ({ probeId }) => micTest.stop(probeId),
    setSoundEffects: ({ enabled }) => cues.setEnabled(enabled),
    playCue: ({ kind }) => cues.play(kind),

    focus: async ({ maxChars }) => readFocus(await desktop(), maxChars ?? 0),
    selection: async (wanted) => readSelection(await desktop(), wanted),
    insert,
    pressReturn: async () => (await inserter()).pressReturn(),
    watchPostPaste: (watch) => corrections.watch(watch),

    activateApp: async ({ pid }) => activateApp(await desktop(), pid),
    appWindowFrame: async ({ bundleId }) => ({ frame: await appWindowFrame(await desktop(), bundleId) }),
    runningApps: async ({ bundleIds }) => ({ running: await system.apps.running(bundleIds) }),
    quitApp: async ({ bundleId }) => ({ quit: await system.apps.quit(bundleId) }),
    // `keepInFront` is optional on a desktop. Where it is absent or yields nothing the answer is
    // true, while a false from it is kept, since `??` replaces only null and undefined.
    keepInFront: async ({ windows }) => ({
      transparent: (await (await desktop()).keepInFront?.(windows)) ?? true,
    }),

    startMeeting: (fields) => meetings.start(fields),
    pauseMeeting: () => meetings.pause(),
    resumeMeeting: () => meetings.resume(),
    stopMeeting: () => meetings.stop(),
    meetingParticipants: () => {
      throw new Refusal('unsupported', 'call windows name their people on a Mac only')
    },

    calendarEvents: () => ({ status: 'unavailable', events: [] }),
    requestCalendarPermission: () => {
      throw new Refusal('unsupported', 'applications share a calendar on a Mac only')
    },

    // Read-along is declined with an ordinary answer of mode `none`, not with a refusal, and the
    // three commands after it are accepted without effect.
    readAlongCapture: () => ({ mode: 'none', text: '', reason: 'unsupported' }),
    readAlongWords: () => {},
    readAlongShow: () => {},
    readAlongEnd: () => {},
  }

  /** Finishes what is being recorded and ends the process. */
  const leave = async () => {
    recorder.close()
    // Set before the first await, so a step below that hangs cannot hold the process for longer
    // than a second.
    setTimeout(system.end, LEAVE_MS)
    await meetings.close()
    // A failure here is swallowed so that the system is still closed afterwards.
    await inserter()
      .then((it) => it.leave())
      .catch(() => {})
    await system.close()
    system.end()
  }

  process.stdout.on('error', leave)
  process.on('SIGTERM', leave)
  // The person's recording must survive a fault elsewhere; the application logs what comes here.
  process.on('uncaughtException', (error) => console.error(error))
  system.onEnd(leave)
  // The listeners below are registered after `ready` has been said, so what they report follows
  // it.
  say('ready', { version: VERSION, protocol: PROTOCOL, permissions: await permissions.now() })
  permissions.onChange((now) => say('permissions', now))
  sound.onUsersChange(() => void calls.look())
  sound.onDefaultsChange(() => void meetings.followSpeaker())
  // A call may already be running when the helper starts, and no change of users would announce
  // it.
  void calls.look()
  await answerCommands(commands)
  await leave()
}
