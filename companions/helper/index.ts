import { listDevices } from './audio/devices'
import { Recorder } from './audio/recorder'
import { Clipboard } from './desktop/clipboard'
import { Display } from './desktop/display'
import { Inserter } from './desktop/insertion'
import { activeWindow } from './desktop/windows'
import { Keyboard } from './keys/keyboard'
import type { Shortcut } from './keys/keys'
import { Typist } from './keys/typist'
import { answerCommands, type Command, number, requiredText, say, text } from './lines'

const VERSION = '1.0.0'
const PROTOCOL = 1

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

const display = once(async () => {
  const opened = await Display.open()
  opened.onClose(() => leave())
  return opened
})
const keyboard = new Keyboard(display, say)
const inserter = once(async () => {
  const opened = await display()
  return new Inserter(opened, new Clipboard(opened), new Typist(opened, keyboard))
})

const permissions = async () => {
  const desktop = await display().then(
    () => 'granted',
    () => 'restricted',
  )
  return { accessibility: desktop, inputMonitoring: desktop, postEvents: desktop, microphone: 'granted' }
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

  focus: async () => ({ app: (await activeWindow(await display()))?.app }),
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
}

function leave(): never {
  recorder.close()
  process.exit()
}

async function main(): Promise<void> {
  process.stdout.on('error', leave)
  process.on('SIGTERM', leave)
  // The person's recording must survive a fault elsewhere; the application logs what comes here.
  process.on('uncaughtException', (error) => console.error(error))
  say('ready', { version: VERSION, protocol: PROTOCOL, permissions: await permissions() })
  await answerCommands(commands)
  leave()
}

void main()
