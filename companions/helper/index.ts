import { listDevices } from './audio/devices'
import { Recorder } from './audio/recorder'
import { Corrections } from './desktop/corrections'
import { Desktop } from './desktop/desktop'
import { readFocus, readSelection } from './desktop/focus'
import { Inserter } from './desktop/insertion'
import { Keyboard } from './keys/keyboard'
import type { Shortcut } from './keys/keys'
import { Typist } from './keys/typist'
import { answerCommands, type Command, number, requiredText, say, text } from './lines'

const VERSION = '1.0.0'
const PROTOCOL = 1
/** The application kills a helper that takes 2 seconds to leave. */
const LEAVE_MS = 1000

let chosenDevice: string | null = null

const recorder = new Recorder({ say, chosenDevice: () => chosenDevice, startCue: () => {} })

const once = <T>(make: () => Promise<T>): (() => Promise<T>) => {
  let made: Promise<T> | null = null
  return () => {
    made ??= make().catch((error) => {
      made = null
      throw error
    })
    return made
  }
}

const desktop = once(async () => {
  const opened = await Desktop.open()
  opened.display.onClose(leave)
  return opened
})
const keyboard = new Keyboard(async () => (await desktop()).display, say)
const inserter = once(async () => {
  const opened = await desktop()
  return new Inserter(opened, new Typist(opened.display, keyboard))
})
const corrections = new Corrections(desktop, say)

const permissions = async () => {
  const state = await desktop().then(
    () => 'granted',
    () => 'restricted',
  )
  return { accessibility: state, inputMonitoring: state, postEvents: state, microphone: 'granted' }
}

const commands: Record<string, Command> = {
  ping: () => undefined,
  permissions,
  requestPermission: async () => ({ ...(await permissions()), event: 'permissions' }),

  setHotkey: ({ key }) => void keyboard.setHotkey(String(key)),
  setMouseButton: ({ button }) => void keyboard.setMouseButton(String(button)),
  setShortcutRecording: ({ on }) => void keyboard.setRecording(on === true),
  setShortcuts: ({ shortcuts }) => void keyboard.setShortcuts(shortcuts as Shortcut[]),
  startHotkey: async () => {
    await keyboard.start()
    return { state: 'active' }
  },

  startRecording: (fields) => recorder.start(fields),
  stopRecording: ({ tailMs }) => recorder.stop(number(tailMs) ?? 0),
  cancelRecording: () => recorder.cancel(),
  listDevices: async () => ({ devices: await listDevices() }),
  selectDevice: ({ uid }) => {
    chosenDevice = text(uid) ?? null
  },

  focus: async ({ maxChars }) => readFocus(await desktop(), number(maxChars) ?? 0),
  selection: async ({ maxChars, fallbackToField }) =>
    readSelection(await desktop(), number(maxChars) ?? Number.MAX_SAFE_INTEGER, fallbackToField === true),
  insert: async (fields) => {
    const insert = await inserter()
    const content = requiredText(fields, 'text')
    if (fields.route === 'copy') return insert.copy(content)
    const insertion = {
      text: content,
      selectAll: fields.selectAll === true,
      submit: fields.submit === true,
      post: fields.post !== false,
    }
    return fields.route === 'type' ? insert.type(insertion) : insert.paste(insertion)
  },
  watchPostPaste: async (fields) => {
    await corrections.watch({
      id: fields.id,
      pasted: requiredText(fields, 'pasted'),
      windowMs: number(fields.windowMs) ?? 90_000,
      pollMs: number(fields.pollMs) ?? 500,
      idleMs: number(fields.idleMs) ?? 4000,
    })
    return undefined
  },
}

async function leave(): Promise<void> {
  recorder.close()
  setTimeout(() => process.exit(), LEAVE_MS)
  await desktop().then(
    (opened) => opened.close(),
    () => {},
  )
  process.exit()
}

async function main(): Promise<void> {
  process.stdout.on('error', leave)
  process.on('SIGTERM', leave)
  // The person's recording must survive a fault elsewhere; the application logs what comes here.
  process.on('uncaughtException', (error) => console.error(error))
  say('ready', { version: VERSION, protocol: PROTOCOL, permissions: await permissions() })
  await answerCommands(commands)
  await leave()
}

void main()
