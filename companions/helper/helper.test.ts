import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import dbus from 'dbus-native'
import { build } from 'esbuild'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { readSpeech, writeWav } from './audio/wav'
import { HelperProcess, missingPrograms, until, VirtualDesktop } from './testing'

const missing = missingPrograms(['zenity', 'xterm', 'xclip', 'chromium', 'setxkbmap'])
if (missing.length > 0) console.warn(`The helper is not tested: ${missing.join(', ')} not installed`)

const RIGHT_ALT = '108'
const CAPS_LOCK = '66'

describe.skipIf(missing.length > 0)('the helper on a real desktop', () => {
  let desktop: VirtualDesktop
  let helper: HelperProcess

  const start = async () => {
    helper = new HelperProcess(desktop.spawn('sh', [join(desktop.folder, 'ravvel-helper')]))
    await helper.next('ready')
    await helper.call('startHotkey')
  }

  /** Opens a box with a text field that prints what was written into it. */
  const openBox = async (title: string, ...options: string[]) => {
    const box = desktop.spawn('zenity', [options[0] ?? '--entry', `--title=${title}`])
    onTestFinished(() => void box.kill())
    const written = new Promise<string>((resolve) => {
      let text = ''
      box.stdout!.setEncoding('utf8').on('data', (part) => {
        text += part
      })
      box.on('exit', () => resolve(text.trimEnd()))
    })
    await desktop.windowInFront(title)
    await until('the field to have the focus', async () => {
      if (!(await helper.call('focus')).textField) throw new Error('it has not')
    })
    return { written, close: () => box.kill(), signal: (name: NodeJS.Signals) => box.kill(name) }
  }

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    await build({
      entryPoints: [join(import.meta.dirname, 'linux/index.ts')],
      outfile: join(desktop.folder, 'index.cjs'),
      bundle: true,
      platform: 'node',
      format: 'cjs',
      logLevel: 'error',
    })
    copyFileSync(join(import.meta.dirname, 'linux/launcher.sh'), join(desktop.folder, 'ravvel-helper'))
    await start()
  })

  afterAll(() => desktop?.close())

  beforeEach(() => {
    helper.events.length = 0
  })

  it('hears the key, records the voice and writes the text where the person is', async () => {
    await helper.call('setHotkey', { key: 'rightAlt' })
    expect(await helper.call('startHotkey')).toMatchObject({ state: 'active' })
    const box = await openBox('Letter')

    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    expect(await helper.next('key')).toMatchObject({ name: 'rightAlt', down: true })
    expect(await helper.next('gesture')).toMatchObject({ kind: 'pressStart' })
    const path = join(desktop.folder, 'dictation.wav')
    const dir = join(desktop.folder, 'dictation-seg')
    const recording = {
      path,
      maxSeconds: 60,
      streamFrames: true,
      segments: { dir, prefix: 'seg', format: 'wav' },
    }
    expect(await helper.call('startRecording', recording)).toMatchObject({ streamEncoding: 'pcm16' })
    await desktop.speak('hello there')
    expect(await helper.next('gesture')).toMatchObject({ kind: 'holdStart' })
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    expect(await helper.next('key')).toMatchObject({ name: 'rightAlt', down: false })
    expect(await helper.next('gesture')).toMatchObject({ kind: 'release' })
    expect(await helper.next('gesture')).toMatchObject({ kind: 'holdEnd' })

    const stopped = await helper.call('stopRecording', { tailMs: 100 })
    expect(stopped).toMatchObject({ path, reason: 'stopped' })
    expect(stopped.speechMs).toBeGreaterThan(200)
    const recorded = readSpeech(path).length
    const frames = helper.events.filter(({ event }) => event === 'audioFrame')
    expect(frames.reduce((sum, frame) => sum + Number(frame.samples), 0)).toBe(recorded)
    const segment = await helper.next('segment')
    expect(segment).toMatchObject({ index: 0, final: true, startMs: 0 })
    expect(readSpeech(String(segment.path)).length).toBe(recorded)

    const inserted = await helper.call('insert', { text: 'Hello there – 你好 €', submit: true })
    expect(inserted).toMatchObject({ read: true, verified: true, lengthBefore: 0, lengthAfter: 18 })
    expect(await box.written).toBe('Hello there – 你好 €')
  })

  it('keeps what is dictated apart from the words around it, and away from open menus', async () => {
    const box = await openBox('Sentences')
    for (const text of ['Thank you.', 'See you soon.']) await helper.call('insert', { text })
    await desktop.run('xdotool', 'key', 'Home')
    await helper.call('insert', { text: 'Hi Ada.', route: 'type' })
    const shown = () => desktop.run('xdotool', 'search', '--onlyvisible', '--class', 'zenity')
    const withoutMenu = await shown()
    await desktop.run('xdotool', 'key', 'Menu')
    await until('the menu', async () => expect(await shown()).not.toBe(withoutMenu))
    const intoMenu = { text: 'Select all, delete.', route: 'type' }
    expect(await helper.call('insert', intoMenu)).toMatchObject({ route: 'copy', read: false })
    await desktop.run('xdotool', 'key', 'Escape', 'Return')
    expect(await box.written).toBe('Hi Ada. Thank you. See you soon.')
  })

  it('keeps Escape from the dialog that the person dictates into', async () => {
    const box = await openBox('Kept')
    await helper.call('insert', { text: 'still here' })
    await helper.call('keepEscape', { on: true })
    await desktop.run('xdotool', 'keydown', 'Escape')
    await helper.next('escape')
    await helper.call('keepEscape', { on: false })
    // Held a little longer, the key repeats itself.
    await new Promise((resolve) => setTimeout(resolve, 900))
    await desktop.run('xdotool', 'keyup', 'Escape')
    await desktop.run('xdotool', 'key', 'Return')
    expect(await box.written).toBe('still here')

    const other = await openBox('Closed')
    await desktop.run('xdotool', 'key', 'Escape')
    expect(await other.written).toBe('')
  })

  it('brings the window back that the desktop lowers at Alt and Escape', async () => {
    const others = [await openBox('Behind'), await openBox('Written into')]
    await helper.call('keepEscape', { on: true })
    await desktop.run('xdotool', 'key', `${RIGHT_ALT}+Escape`)
    await helper.next('escape')
    await new Promise((resolve) => setTimeout(resolve, 500))
    await desktop.windowInFront('Written into')
    await helper.call('keepEscape', { on: false })
    for (const box of others) box.close()
  })

  it('types the characters of a layout that came later, also where a shortcut was', async () => {
    const shortcuts = [{ name: 'edit', keyCode: 69, modifiers: ['rightAlt'] }]
    await helper.call('setShortcuts', { shortcuts })
    const box = await openBox('Price')
    // The key is up again before the helper, busy with something else, has seen it go down.
    helper.process.kill('SIGSTOP')
    await desktop.run('xdotool', 'key', `${RIGHT_ALT}+26`)
    helper.process.kill('SIGCONT')
    expect(await helper.next('shortcut')).toMatchObject({ name: 'edit', down: true })
    expect(await helper.next('shortcut')).toMatchObject({ name: 'edit', down: false })
    await desktop.run('setxkbmap', 'de')
    await helper.next('layoutChanged')
    await desktop.run('xdotool', 'key', `${RIGHT_ALT}+26`, 'Return')
    expect(await box.written).toBe('€')
    expect(helper.events.filter(({ event }) => event === 'shortcut')).toEqual([])
    await desktop.run('setxkbmap', 'us')
    await helper.next('layoutChanged')
    await helper.call('setShortcuts', { shortcuts: [] })
  })

  it('gives the person their own copy back after a paste', async () => {
    const copying = desktop.spawn('xclip', ['-selection', 'clipboard', '-quiet'])
    copying.stdin!.end('my own copy')
    const clipboard = () => desktop.run('xclip', '-o', '-selection', 'clipboard')
    await until('the copy', async () => expect(await clipboard()).toBe('my own copy'))
    const box = await openBox('Note')
    // The application that it was copied from is busy for a moment.
    copying.kill('SIGSTOP')
    setTimeout(() => copying.kill('SIGCONT'), 600)
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('the copy to come back', async () => expect(await clipboard()).toBe('my own copy'))

    // Pictures are larger than the X server takes at once.
    const picture = join(desktop.folder, 'picture.png')
    writeFileSync(picture, Buffer.alloc(1_000_000, 'picture'))
    desktop.spawn('xclip', ['-selection', 'clipboard', '-t', 'image/png', '-quiet', picture])
    const copied = async () => {
      await desktop.run('sh', '-c', `xclip -o -selection clipboard -t image/png | cmp - ${picture}`)
    }
    await until('the copied picture', copied)
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('the picture to come back', copied)
    box.close()
  })

  it('waits for an application that hangs, because the text lands once it goes on', async () => {
    const box = await openBox('Busy')
    box.signal('SIGSTOP')
    setTimeout(() => box.signal('SIGCONT'), 5000)
    expect(await helper.call('insert', { text: 'once', submit: true })).toMatchObject({ read: true })
    expect(await box.written).toBe('once')
  })

  it('types what it is told to type, whatever the keyboard has keys for', async () => {
    const box = await openBox('Typed')
    await desktop.run('xdotool', 'key', CAPS_LOCK)
    const typed = await helper.call('insert', { text: 'Größe: 5 € (Ω)', route: 'type', submit: true })
    expect(typed).toMatchObject({ route: 'type', steps: 14, lengthAfter: 14 })
    expect(await box.written).toBe('Größe: 5 € (Ω)')
    await desktop.run('xdotool', 'key', CAPS_LOCK)
  })

  it('pastes into a terminal with the keys that terminals know', async () => {
    const typed = join(desktop.folder, 'typed')
    const terminal = desktop.spawn('xterm', ['-title', 'Terminal', '-e', `cat > ${typed}`])
    await desktop.windowInFront('Terminal')
    await until('the terminal', () => expect(existsSync(typed)).toBe(true))
    expect(await helper.call('insert', { text: 'echo one' })).toMatchObject({ read: true })
    await helper.call('insert', { text: 'two', submit: true })
    await helper.call('insert', { text: 'ls -la', submit: true })
    await until('the commands', () => expect(readFileSync(typed, 'utf8')).toBe('echo one two\nls -la\n'))
    terminal.kill()
  })

  it('reads the selection, the text around it, and later corrections', async () => {
    const box = await openBox('Draft')
    await helper.call('insert', { text: 'See you on Thursday' })
    const watch = { id: 'dictation', pasted: 'See you on Thursday', windowMs: 9000, pollMs: 20, idleMs: 100 }
    await helper.call('watchPostPaste', watch)
    await desktop.run('xdotool', 'key', '22')
    expect(await helper.next('postPasteEdited')).toMatchObject({
      id: 'dictation',
      before: '',
      after: '',
      current: 'See you on Thursda',
    })
    expect(await helper.call('selection', { maxChars: 7, fallbackToField: true })).toMatchObject({
      text: 'See you',
      editable: true,
      wholeField: true,
    })
    expect(await helper.call('focus', { maxChars: 4 })).toMatchObject({
      app: { bundleId: 'zenity' },
      windowTitle: 'Draft',
      text: { before: 'rsda', after: '', selected: '' },
    })
    box.close()
  })

  it('copies the selection out of applications that describe nothing', async () => {
    const options = ['--entry', '--title=Silent', '--entry-text=two words']
    const box = desktop.spawn('zenity', options, { NO_AT_BRIDGE: '1' })
    await desktop.windowInFront('Silent')
    const selection = () => helper.call('selection')
    const all = { text: 'two words', editable: true, wholeField: false }
    await until('the selection', async () => expect(await selection()).toMatchObject(all))
    await desktop.run('xdotool', 'key', '115')
    await until('no selection', async () =>
      expect(await selection()).toMatchObject({ code: 'noFocusedElement' }),
    )
    box.kill()
  })

  it('has browsers describe their pages', async () => {
    const page = join(desktop.folder, 'page.html')
    writeFileSync(
      page,
      `<title>Mail</title><h1>New mail</h1><input type="password">
      <div contenteditable autofocus><p>Dear <a href="x">Ada</a>,</p><p>see you</p></div><p>Send</p>`,
    )
    const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const quiet = ['--no-first-run', '--disable-background-networking', '--disable-component-update']
    const browser = desktop.spawn('chromium', [...root, ...quiet, `--app=file://${page}`])
    await desktop.windowInFront('Mail')
    onTestFinished(() => void browser.kill())
    const endOf = (before: string) => ({ textField: true, text: { before, after: '', selected: '' } })
    const focus = () => helper.call('focus', { maxChars: 200 })
    await until('the field', async () => expect(await focus()).toMatchObject({ textField: true }))
    await desktop.run('xdotool', 'key', 'ctrl+End')
    await until('the cursor', async () => expect(await focus()).toMatchObject(endOf('Dear Ada,\nsee you')))
    expect(await helper.call('insert', { text: ' at nine' })).toMatchObject({ read: true })
    await until('the text', async () =>
      expect(await focus()).toMatchObject(endOf('Dear Ada,\nsee you at nine')),
    )

    await desktop.run('xdotool', 'key', 'shift+Tab')
    await until('the password field', async () => expect(await focus()).toMatchObject({ secure: true }))
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ code: 'secureField' })

    // A page reads what is pasted even when it has nowhere to put it.
    await desktop.run('xdotool', 'mousemove', '500', '600', 'click', '1')
    await until('no field', async () => expect(await focus()).toMatchObject({ textField: false }))
    expect(await helper.call('insert', { text: 'nowhere' })).toMatchObject({ read: false })
    await desktop.run('xdotool', 'key', 'ctrl+a')
    const text = expect.stringMatching(/^New mail\s+Dear Ada,\s+see you at nine/)
    expect(await helper.call('selection')).toMatchObject({ text, editable: false })
  })

  it('keeps away from passwords', async () => {
    const box = await openBox('Password', '--password')
    expect(await helper.call('focus', { maxChars: 200 })).toMatchObject({ secure: true })
    expect(await helper.call('focus', { maxChars: 200 })).not.toHaveProperty('text')
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({
      event: 'error',
      code: 'secureField',
    })
    expect(await helper.call('selection')).toMatchObject({ event: 'error', code: 'secureField' })
    box.close()
  })

  it('leaves the text on the clipboard when the window is gone', async () => {
    await until('an empty desktop', async () => expect(await helper.call('focus')).not.toHaveProperty('app'))
    expect(await helper.call('insert', { text: 'not lost' })).toMatchObject({ route: 'copy', read: false })
    expect(await desktop.run('xclip', '-o', '-selection', 'clipboard')).toBe('not lost')
  })

  it('keeps what was said when the microphone is unplugged, and says when there is none', async () => {
    const path = join(desktop.folder, 'unplugged.wav')
    const recording = { path, maxSeconds: 60, startCue: false }
    await helper.call('startRecording', recording)
    await desktop.speak('hello')
    await desktop.unplugMicrophone()
    const stopped = await helper.next('recordingStopped')
    expect(stopped).toMatchObject({ path, reason: 'deviceLost' })
    expect(stopped.speechMs).toBeGreaterThan(0)
    expect(await helper.call('stopRecording')).toMatchObject({ code: 'notRecording' })
    expect(await helper.call('startRecording', recording)).toMatchObject({ code: 'noDevice' })
    await desktop.plugInMicrophone()
    expect(await helper.call('startRecording', recording)).toMatchObject({
      event: 'startRecording',
    })
    await helper.call('cancelRecording')
    expect(existsSync(path)).toBe(false)
  })

  it('records a meeting with the person left and the others right', async () => {
    const dir = join(desktop.folder, 'meeting')
    await helper.call('startMeeting', { dir, prefix: 'm', segmentSeconds: 1, quietSeconds: 20, system: true })
    await desktop.speak('good morning everybody, nice to see you')
    await desktop.run('paplay', '--device=speaker', join(desktop.folder, 'words.wav'))
    const stopped = await helper.call('stopMeeting')
    const chunks = helper.events.filter(({ event }) => event === 'meetingSegment')
    expect(stopped.chunks).toBe(chunks.length)
    expect(chunks.map(({ startMs }) => startMs)).toEqual(chunks.map((_, index) => index * 1000))
    const total = chunks.reduce((sum, { seconds }) => sum + Number(seconds), 0)
    expect(total).toBeCloseTo(Number(stopped.recordedSeconds), 3)
    const heard = chunks.map(({ path }) => lanesOf(String(path))).filter((lanes) => lanes !== 'silence')
    expect([heard[0], heard.at(-1)]).toEqual(['left', 'right'])
  })

  it('loses no sound while the computer is busy', async () => {
    const tone = join(desktop.folder, 'tone.wav')
    const sine = Int16Array.from({ length: 5 * SAMPLE_RATE }, (_, at) => 9000 * Math.sin(at / 3))
    writeWav(tone, sine)
    const dir = join(desktop.folder, 'busy')
    const path = join(desktop.folder, 'busy.wav')
    await helper.call('startMeeting', { dir, segmentSeconds: 60 })
    await helper.call('startRecording', { path, maxSeconds: 60, startCue: false, streamFrames: true })
    const played = desktop.run('paplay', '--device=mouth', tone)
    for (const ms of [1500, 1000]) {
      await pause(500)
      helper.process.kill('SIGSTOP')
      await pause(ms)
      helper.process.kill('SIGCONT')
    }
    await played
    await helper.call('stopRecording', { tailMs: 300 })
    await helper.call('stopMeeting')
    const frames = helper.events.filter(({ event }) => event === 'audioFrame')
    const streamed = Buffer.concat(frames.map(({ pcm16 }) => Buffer.from(String(pcm16), 'base64')))
    const heard = [
      readSpeech(path),
      new Int16Array(new Uint8Array(streamed).buffer),
      readSpeech(join(dir, 'm0.wav')),
    ]
    for (const samples of heard) {
      const loud = samples.filter((_, at) => samples.subarray(at, at + 12).some((it) => Math.abs(it) > 2000))
      expect(loud.length / SAMPLE_RATE).toBeCloseTo(5, 1)
    }
  })

  it('goes on with a meeting that was paused for a moment', async () => {
    await helper.call('startMeeting', { dir: join(desktop.folder, 'paused') })
    await Promise.all([helper.call('pauseMeeting'), helper.call('resumeMeeting')])
    helper.events.length = 0
    await helper.next('meetingLevel')
    await helper.call('stopMeeting')
  })

  it('notices a call by its use of the microphone, and a browser’s by its window', async () => {
    /** A copy of a program under another name. */
    const disguise = async (program: string, name: string) => {
      const path = join(mkdtempSync(join(desktop.folder, 'as-')), name)
      copyFileSync(await desktop.run('which', program), path)
      return path
    }
    const listen = async (name: string) => {
      const call = desktop.spawn(await disguise('pacat', name), ['--record', '--device=mic'])
      call.stdout!.resume()
      return call
    }
    const zoom = await listen('zoom')
    const apps = [{ bundleId: 'zoom', platform: 'zoom', presence: 'in_call' }]
    expect(await helper.next('meetingApps')).toMatchObject({ apps })
    zoom.kill()
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [] })

    const title = 'Meet - abc-defg-hij'
    const look = ['-class', 'Google-chrome', '-T', title, '-e', 'sleep', '60']
    const browser = desktop.spawn(await disguise('xterm', 'chrome'), look)
    onTestFinished(() => void browser.kill())
    await desktop.windowInFront(title)
    const tab = await listen('chrome')
    const page = { bundleId: 'google-chrome', platform: 'google_meet', meetingId: 'abc-defg-hij' }
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [page] })
    tab.kill()
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [] })
  })

  it('answers every command', async () => {
    expect(await helper.call('ping')).toMatchObject({ event: 'ping' })
    expect(await helper.call('dance')).toMatchObject({ event: 'error', code: 'unknownCommand' })
    expect(await helper.call('toString')).toMatchObject({ event: 'error', code: 'unknownCommand' })
    expect(await helper.call('insert')).toMatchObject({ event: 'error', code: 'badCommand' })
    helper.process.stdin!.write('{"id":"nameless"}\n')
    expect(await helper.next('error')).toMatchObject({ id: 'nameless', code: 'badCommand' })
  })

  it('runs on the application’s own runtime, since people have no Node', async () => {
    const resources = join(desktop.folder, 'Ravvel on trial/resources')
    mkdirSync(resources, { recursive: true })
    for (const file of ['ravvel-helper', 'index.cjs'])
      copyFileSync(join(desktop.folder, file), join(resources, file))
    const runtime = `#!/bin/sh\n[ "$ELECTRON_RUN_AS_NODE" = 1 ] && exec ${process.execPath} --title=runtime "$@"`
    writeFileSync(join(resources, '../ravvel'), runtime, { mode: 0o755 })
    const packaged = new HelperProcess(desktop.spawn('sh', [join(resources, 'ravvel-helper')]))
    await packaged.next('ready')
    expect(readFileSync(`/proc/${packaged.process.pid}/comm`, 'utf8')).toBe('runtime\n')
    await packaged.end()
  })

  it('learns of fields from a desktop that can tell of them only later, as at login', async () => {
    const late = await VirtualDesktop.start()
    onTestFinished(() => late.close())
    const bus = dbus.createClient({ busAddress: late.env.DBUS_SESSION_BUS_ADDRESS! })
    // Whoever has the name and knows no answer is like a bus that isn't ready.
    await bus.requestName('org.a11y.Bus', 0)
    const early = new HelperProcess(late.spawn('sh', [join(desktop.folder, 'ravvel-helper')]))
    await early.next('ready')
    bus.connection.end()
    late.spawn('zenity', ['--entry', '--title=Late'])
    await late.windowInFront('Late')
    await until('the field', async () => expect(await early.call('focus')).toMatchObject({ textField: true }))
  })

  it('goes on as before after a command that it refuses', async () => {
    const shortcuts = [{ name: 'edit', keyCode: 69, modifiers: ['fn'] }]
    expect(await helper.call('setShortcuts', { shortcuts })).toMatchObject({ code: 'badCommand' })
    await desktop.run('xdotool', 'key', RIGHT_ALT)
    expect(await helper.next('gesture')).toMatchObject({ kind: 'pressStart' })

    const openMicrophones = () => desktop.run('pactl', 'list', 'short', 'source-outputs')
    const before = await openMicrophones()
    const path = join(desktop.folder, 'ravvel-helper/no-folder.wav')
    expect(await helper.call('startRecording', { path })).toMatchObject({ event: 'error' })
    const full = join(desktop.folder, 'full.wav')
    symlinkSync('/dev/full', full)
    expect(await helper.call('startRecording', { path: full })).toMatchObject({ code: 'diskFull' })
    expect(await openMicrophones()).toBe(before)
  })

  it('leaves a playable recording behind, and nothing else, when it is killed or told to end', async () => {
    for (const end of [() => helper.process.kill('SIGKILL'), () => helper.end()]) {
      const path = join(desktop.folder, 'cut-off.wav')
      await helper.call('startRecording', { path, maxSeconds: 60 })
      await desktop.speak('hello')
      await end()
      await until('its programs to end', async () => {
        const running = await desktop.run('pactl', 'list', 'short', 'clients')
        expect(running).not.toMatch(/parec|pacat|Ravvel/)
      })
      expect(readSpeech(path).some((sample) => Math.abs(sample) > 3000)).toBe(true)
      await start()
    }
  })
})

/** In which of its two channels a recording has a voice. */
function lanesOf(path: string): string {
  const samples = readFileSync(path).subarray(44)
  const isLoud = (lane: number) => {
    for (let at = lane * 2; at < samples.length; at += 4)
      if (Math.abs(samples.readInt16LE(at)) > 1000) return true
    return false
  }
  const loud = ['left', 'right'].filter((_, lane) => isLoud(lane))
  return loud.join(' and ') || 'silence'
}
