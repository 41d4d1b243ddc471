/*
 * Drives the built helper on a Sway desktop of its own, with simulated keyboards and mice and real
 * programs in front. Tests call the helper, play keys, and compare either the events it has told
 * or the text that a program ends up with. One desktop and one helper serve the whole suite, so
 * the permission granted in the first test, the hotkey and the keyboard layout carry over, and the
 * order of the tests matters. The recording tests at the end share them too.
 */
import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { CASES, SHORTCUTS } from './keys/cases'
import { hasFlatpak, openFlatpak } from './linux/testing-flatpak'
import type { WaylandClipboard } from './linux/wayland/clipboard'
import { SwayDesktop } from './linux/wayland/testing'
import { ME } from './linux/wayland/testing-devices'
import { records, recordsWhereDevicesChange } from './recording'
import { HelperProcess, missingPrograms, until } from './testing'

const missing = missingPrograms(['sway', 'Xwayland', 'zenity', 'foot', 'chromium', 'wireplumber'])
if (missing.length > 0) console.warn(`Wayland is not tested: ${missing.join(', ')} not installed`)

/**
 * The tests spawn this program and don't build it, so it has to be there beforehand.
 */
const HELPER = join(import.meta.dirname, '../../out/helper/ravvel-helper')
/**
 * Scripts refer to keys by these names. play looks them up without a check, so a name that is
 * missing here would reach the device as undefined.
 */
const KEYS: Record<string, number> = {
  rightAlt: 100,
  leftAlt: 56,
  leftCtrl: 29,
  leftSuper: 125,
  rightSuper: 126,
  leftShift: 42,
  Escape: 1,
  Return: 28,
  Q: 16,
  W: 17,
  E: 18,
  T: 20,
  A: 30,
  mouse: 275,
}
const BACKSPACE = 14
/** Shorter pauses are left out: a busy machine makes them longer. */
const LONG_MS = 400
/** Longer than an application gets to ask for a text that it was told to paste. */
const SENTENCE_MS = 3500

describe.skipIf(missing.length > 0)('the helper on a Wayland desktop', () => {
  let sway: SwayDesktop
  let clipboard: WaylandClipboard
  let helper: HelperProcess

  // Answers once the helper itself reports a text field, because a window can be in front before
  // its field has the focus. `written` settles when the box exits, with what it printed, so a test
  // has to submit or close the box before awaiting it.
  const openBox = async (title: string, kind = '--entry') => {
    const box = sway.desktop.spawn('zenity', [kind, `--title=${title}`])
    onTestFinished(() => void box.kill())
    let text = ''
    box.stdout!.on('data', (part) => {
      text += part
    })
    const written = new Promise((resolve) => box.on('exit', resolve)).then(() => text.trimEnd())
    await sway.windowInFront(title)
    await until('the field', async () =>
      expect(await helper.call('focus')).toMatchObject({ textField: true }),
    )
    return { written }
  }

  /** What the helper has said of keys. */
  const heard = () =>
    helper.events.flatMap(({ event, kind, name, down }) => {
      if (event === 'shortcut') return `${name} ${down ? 'down' : 'up'}`
      return event === 'gesture' ? String(kind) : event === 'escape' ? event : []
    })

  /** Plays a script of the cases with real keys. */
  const play = async (script: string) => {
    // Moves are gathered and sent in one go until a long pause. '+rightAlt 400 -rightAlt' sends
    // the press, waits for pressStart, pauses for 400 ms, and sends the release after the loop. A
    // pause of 100 matches neither branch, so the moves around it stay together. The whole script
    // goes to one device.
    const device = script.includes('mouse') ? 'event1' : 'event0'
    let moves: Array<[number, boolean]> = []
    for (const word of script.split(' ')) {
      const isDown = word.startsWith('+')
      if (!Number(word)) moves.push([KEYS[word.slice(1)]!, isDown])
      else if (Number(word) >= LONG_MS) {
        // A long pause needs a move before it: after a press the helper must have told pressStart,
        // after a release the tap.
        const last = moves.at(-1)![1] ? 'pressStart' : 'tap'
        await sway.move(moves, device)
        moves = []
        // The pause starts when the helper has heard the keys, not when they were sent, so a slow
        // machine doesn't shorten it. An older pressStart in the list would satisfy this at once,
        // which is why tests forget first.
        await until(`the ${last}`, () => expect(heard()).toContain(last))
        await pause(LONG_MS)
      }
    }
    await sway.move(moves, device)
  }
  /** What was pressed before has no meaning any more for what follows. */
  const forget = async () => {
    await helper.call('setShortcutRecording', { on: false })
    // Cleared after the call is answered, so that what the helper told until then goes too.
    helper.events.length = 0
  }
  // Compares the complete list, so an event too many fails as surely as a missing one.
  const hears = (expected: string) => until(expected, () => expect(heard().join(', ')).toBe(expected))

  beforeAll(async () => {
    sway = await SwayDesktop.start('us')
    clipboard = (await sway.clipboard())!
    helper = new HelperProcess(sway.desktop.spawn(HELPER, []))
  })

  // If the desktop didn't start, there is nothing to close, and the first error stays the one that
  // is seen.
  afterAll(() => sway?.close())

  beforeEach(() => {
    helper.events.length = 0
  })

  it('asks for the keys of native windows, and then hears them', async () => {
    expect(await helper.next('ready')).toMatchObject({ permissions: { inputMonitoring: 'notDetermined' } })
    expect(await helper.call('startHotkey')).toMatchObject({ state: 'listenOnly' })
    const request = () => helper.call('requestPermission', { permission: 'inputMonitoring' })
    // Nobody is there to ask the person, and then they don't want to.
    sway.devices.answer(127)
    expect(await request()).toMatchObject({ code: 'failed' })
    sway.devices.answer(126)
    // A refusal leaves the permission undecided, so the next request can still be granted.
    expect(await request()).toMatchObject({ inputMonitoring: 'notDetermined' })
    sway.devices.answer(null)
    expect(await request()).toMatchObject({ inputMonitoring: 'granted' })
    await play('+rightAlt -rightAlt')
    await hears('pressStart, release, tap')
  })

  it('hears what a keyboard and a mouse do that come later', async () => {
    await forget()
    await helper.call('setMouseButton', { button: 'back' })
    await helper.call('setShortcuts', { shortcuts: SHORTCUTS })
    // Both devices are plugged in after the button and the shortcuts were set, so the settings
    // have to reach devices that weren't there yet.
    sway.devices.plugIn('event1', 'mouse')
    sway.devices.plugIn('event2', 'keyboard')
    await sway.press(KEYS.mouse!, 'event1')
    await hears('pressStart, release, tap')
    await forget()
    await sway.press(KEYS.rightAlt!, 'event2')
    await hears('pressStart, release, tap')
  })

  it.each(CASES)('hears %s', async (_, script, expected, hotkey = 'rightAlt') => {
    await forget()
    await helper.call('setHotkey', { key: hotkey })
    await play(script)
    if (expected) await hears(expected)
    // What comes after everything else shows that nothing more was heard.
    await play('+leftAlt +leftCtrl +leftSuper -leftSuper -leftCtrl -leftAlt')
    // Where a case expects nothing, the filter drops the empty text and leaves just 'listen down,
    // listen up'.
    await hears([expected, 'listen down, listen up'].filter(Boolean).join(', '))
  })

  it('leaves alone what another person presses while they sit at the computer', async () => {
    await helper.call('setHotkey', { key: 'rightAlt' })
    await forget()
    await play('+leftCtrl +leftSuper +T')
    await hears('translate down')
    // The seat changes while the translate shortcut is held. Its end is still told, once, but the
    // right Alt that follows brings no gesture, and a text is copied instead of written.
    sway.devices.seat(ME + 1)
    await play('-T -leftSuper -leftCtrl +rightAlt -rightAlt')
    await hears('translate down, translate up')
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ route: 'copy' })
    sway.devices.seat(ME)
    await play('+rightAlt -rightAlt')
    await hears('translate down, translate up, pressStart, release, tap')
  })

  it('writes into a native window, and reads there what the person does', async () => {
    // A copy that can be recognised, to see below that inserting puts it back.
    await clipboard.offer(clipboard.contentsOf('my own copy'))
    const { written } = await openBox('Letter')
    const text = 'See you on Thursday'
    expect(await helper.call('insert', { text })).toMatchObject({
      read: true,
      verified: true,
      lengthBefore: 0,
      lengthAfter: 19,
      app: { bundleId: 'zenity' },
    })
    await until('the own copy', async () => expect(await clipboard.readText()).toBe('my own copy'))

    // Backspace takes the last letter of the inserted text, so the watcher must tell 'See you on
    // Thursda'.
    await helper.call('watchPostPaste', { id: '1', pasted: text, windowMs: 9000, pollMs: 20, idleMs: 100 })
    await sway.press(BACKSPACE)
    expect(await helper.next('postPasteEdited')).toMatchObject({ current: 'See you on Thursda' })
    // With maxChars 4 the text before the cursor is cut to its end: 'See you on Thursda' becomes
    // 'rsda'.
    expect(await helper.call('focus', { maxChars: 4 })).toMatchObject({
      windowTitle: 'Letter',
      text: { before: 'rsda', after: '', selected: '' },
    })
    await play('+leftCtrl +A -A -leftCtrl')
    const selected = { text: 'See you on Thursda', editable: true }
    await until('the selection', async () => expect(await helper.call('selection')).toMatchObject(selected))
    // Everything is selected, so the box prints this text alone. Submitting closes it and settles
    // `written`.
    expect(await helper.call('insert', { text: 'Bye – 你好', submit: true })).toMatchObject({ read: true })
    expect(await written).toBe('Bye – 你好')
  })

  it('holds texts back while the person holds a key for the next one', async () => {
    await clipboard.offer(clipboard.contentsOf('my own copy'))
    const { written } = await openBox('Answer')
    // Some programs read whatever is copied, at any time.
    const manager = setInterval(() => void clipboard.readText(), 30)
    onTestFinished(() => clearInterval(manager))
    await play('+rightAlt')
    // Both calls are made while right Alt is down and stay open. After SENTENCE_MS the clipboard
    // must still hold the person's copy. The release lets both land in the order of their calls,
    // with a space between them.
    const inserted = ['Thank you.', 'See you soon.'].map((text) => helper.call('insert', { text }))
    await pause(SENTENCE_MS)
    expect(await clipboard.readText()).toBe('my own copy')
    await play('-rightAlt')
    const landed = { read: true, verified: true }
    expect(await Promise.all(inserted)).toMatchObject([landed, landed])

    await play('+rightAlt')
    const late = helper.call('insert', { text: 'Too late.' })
    // The window in front changes while the text waits. It must not land in the new one, so it
    // ends up on the clipboard, and both boxes are submitted to show that neither got it.
    const other = await openBox('Another')
    await play('-rightAlt')
    expect(await late).toMatchObject({ route: 'copy', read: false })
    await until('the copy', async () => expect(await clipboard.readText()).toBe('Too late.'))
    await sway.press(KEYS.Return!)
    expect(await other.written).toBe('')
    await sway.windowInFront('Answer')
    await sway.press(KEYS.Return!)
    expect(await written).toBe('Thank you. See you soon.')
  })

  it('keeps away from passwords', async () => {
    // Not awaited, because what counts here is that the field is told as secure, which is waited
    // for next.
    void openBox('Password', '--password')
    await until('the password', async () =>
      expect(await helper.call('focus')).toMatchObject({ secure: true }),
    )
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ code: 'secureField' })
  })

  it('writes into a terminal, which tells nothing about itself', async () => {
    const typed = join(sway.desktop.folder, 'typed')
    // The shell creates the file as it starts cat, so its existence shows that the terminal is
    // ready for input.
    const terminal = sway.desktop.spawn('foot', ['--title=Terminal', 'sh', '-c', `cat > ${typed}`])
    onTestFinished(() => void terminal.kill())
    await sway.windowInFront('Terminal')
    await until('the terminal', () => expect(existsSync(typed)).toBe(true))
    expect(await helper.call('insert', { text: 'echo one' })).toMatchObject({ read: true })
    await helper.call('insert', { text: 'two', submit: true })
    // The terminal describes no text, yet 'two' follows 'echo one' after a space, so the helper
    // has to remember what it wrote there. The line reaches cat when it is submitted.
    await until('the command', () => expect(readFileSync(typed, 'utf8')).toBe('echo one two\n'))
  })

  it.skipIf(!hasFlatpak)('knows an application from a Flatpak, and notices its call', async () => {
    const start = await openFlatpak(sway.desktop, 'org.mozilla.firefox')
    const title = 'Meet - abc-defg-hij'
    const page = start('zenity', ['--entry', `--title=${title}`])
    onTestFinished(() => void page.kill())
    await sway.windowInFront(title)
    const app = { bundleId: 'org.mozilla.firefox' }
    await until('the page', async () =>
      expect(await helper.call('focus')).toMatchObject({ app, textField: true }),
    )
    const browser = join(sway.desktop.folder, 'firefox')
    // Takes the program that records sound and gives it the browser's name. Started inside the
    // same Flatpak as the window, it makes the helper see a browser in a call.
    copyFileSync(await sway.desktop.run('which', 'pacat'), browser)
    const call = start(browser, ['--record'])
    // Nobody reads the recorded sound. Unless it is drained, the pipe fills up and the recorder
    // stalls.
    call.stdout!.resume()
    const found = { platform: 'google_meet', meetingId: 'abc-defg-hij' }
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [found] })
    call.kill()
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [] })
  })

  it('closes the menu that a shortcut opens in a browser, and writes there', async () => {
    const { folder } = sway.desktop
    writeFileSync(join(folder, 'page.html'), '<title>Mail</title><textarea autofocus></textarea>')
    // Chromium refuses to start as root with its sandbox on.
    const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const quiet = ['--no-first-run', '--disable-background-networking', `--user-data-dir=${folder}/profile`]
    const page = `file://${folder}/page.html`
    const browser = sway.desktop.spawn('chromium', [...root, ...quiet, '--ozone-platform=wayland', page])
    onTestFinished(() => void browser.kill())
    const inPage = { textField: true, windowTitle: 'Mail - Chromium', text: { before: '' } }
    await until('the page', async () =>
      expect(await helper.call('focus', { maxChars: 9 })).toMatchObject(inPage),
    )
    await helper.call('setHotkey', { key: 'rightAlt' })
    await forget()
    // Alt and E open the browser's menu.
    await play('+rightAlt +E -E -rightAlt')
    await hears('pressStart, edit down, edit up')
    await until('the menu to close', async () =>
      expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ read: true }),
    )
  })

  it('leaves alone what AltGr types on a layout that comes later', async () => {
    const { written } = await openBox('Price')
    sway.setLayout('de')
    await helper.next('layoutChanged')
    expect(await helper.call('keyboardLayout')).toMatchObject({ altGr: true, altGrLetters: { E: '€' } })
    await helper.call('setHotkey', { key: 'rightAlt' })
    await forget()
    // On this layout the two keys type '€'. The press that began the gesture is therefore
    // cancelled, and the character stays in the field, where it is found at the end.
    await play('+rightAlt +E -E -rightAlt')
    await hears('pressStart, cancel')
    const typed = { text: 'für Größe 5', route: 'type', submit: true }
    // One step for each character: 'für Größe 5' has 11, with its two spaces.
    expect(await helper.call('insert', typed)).toMatchObject({ route: 'type', steps: 11 })
    expect(await written).toBe('€für Größe 5')
  })

  it('hears right Alt where it also changes the script', async () => {
    sway.setLayout('kr(kr104)')
    await helper.next('layoutChanged')
    expect(await helper.call('keyboardLayout')).toMatchObject({ changesScript: true })
    await forget()
    // The pause equals LONG_MS, so play waits for pressStart and holds the key on, which makes
    // this a hold and no tap.
    await play('+rightAlt 400 -rightAlt')
    await hears('pressStart, holdStart, release, holdEnd')
  })

  it('asks no second time', async () => {
    // A second process that has never asked finds the permission granted, so the answer outlives
    // the helper that got it.
    const next = new HelperProcess(sway.desktop.spawn(HELPER, []))
    expect(await next.next('ready')).toMatchObject({ permissions: { inputMonitoring: 'granted' } })
    await next.end()
  })

  // Handed over as functions, because sway and helper are set in beforeAll, after this body has
  // run.
  records(() => ({ desktop: sway.desktop, helper }))
  recordsWhereDevicesChange(() => ({ desktop: sway.desktop, helper }))
})
