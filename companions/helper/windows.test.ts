/*
 * Runs the Windows helper under Wine on a virtual Linux desktop. The behaviour shared with other
 * systems comes from behaves, which is told here how to start the helper, open boxes and reach the
 * clipboard; the rest tests what is particular to Windows. Two ways lead in: `windows.ask` has a
 * program on the Windows side open windows, hang, or hold the clipboard, while xdotool presses
 * keys from outside. Desktop, helper and settings are shared, so tests undo what they change, and
 * the last one ends the helper.
 */
import { copyFileSync, existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest'
import { startApp } from '../../tests/control'
import { behaves } from './behaviour'
import { HelperProcess, missingPrograms, until, VirtualDesktop } from './testing'
import { hasWine, Windows } from './windows/wine/wine'

const missing = missingPrograms()
if (!hasWine()) missing.push('wine64')
if (missing.length > 0)
  console.warn(`The helper for Windows is not tested: ${missing.join(', ')} not installed`)

/**
 * The registry's roots for the signed-in person and for the whole computer. Consent to the
 * microphone is kept under both.
 */
const PERSON = 0x8000_0001
const COMPUTER = 0x8000_0002
/**
 * The clipboard's number for Unicode text. It is a string because formats with names, such as
 * 'HTML Format', are asked for in the same way.
 */
const TEXT = '13'
/**
 * Windows ends such texts with a zero character, and base64 carries the bytes through a request:
 * 'a' becomes 'YQAAAA=='.
 */
const utf16 = (text: string) => Buffer.from(`${text}\0`, 'utf16le').toString('base64')
const CONSENT =
  'Software\\Microsoft\\Windows\\CurrentVersion\\CapabilityAccessManager\\ConsentStore\\microphone'

/**
 * The style bit that makes an edit field hide what is typed.
 */
const PASSWORD = 0x20

/** Where these keys are on every keyboard. */
const LEFT_CTRL = 0x1d
const V = 0x2f

describe.skipIf(missing.length > 0)('the helper on Windows', () => {
  let desktop: VirtualDesktop
  let windows: Windows
  let helper: HelperProcess

  // The variables above are set by this setup, so tests can use them, but the bodies of describe
  // blocks, which run earlier, can't.
  const { showBox } = behaves(async () => {
    desktop = await VirtualDesktop.start()
    windows = await Windows.start(desktop)
    return {
      desktop,
      // Sets the shared variable again, so that after a restart the tests below talk to the new
      // process.
      startHelper() {
        helper = new HelperProcess(desktop.spawn(windows.helper, []))
        return helper
      },
      killHelper() {
        void windows.ask('kill')
        // As after a power cut, the next one finds half of what it has in a file of its own.
        const [library] = readdirSync(desktop.folder).filter((name) => /^ravvel-helper-.*\.node$/.test(name))
        const path = join(desktop.folder, library!)
        writeFileSync(`${path}.half`, readFileSync(path).subarray(0, 1_000_000))
        // Renaming puts the shortened file in place in one step. A process that still has the old
        // one open keeps it whole, which writing over it would not ensure.
        renameSync(`${path}.half`, path)
      },
      async openBox(title, kind) {
        await windows.ask('open', { title, style: kind ? PASSWORD : 0 })
        await windows.inFront(title)
        // Waiting for the end begins as soon as the box is in front, before a test can close it.
        return {
          written: windows.closed(title),
          close: () => void windows.ask('close', { title }),
          hang: (ms) => void windows.ask('hang', { ms }),
        }
      },
      copy: (text) => windows.ask('copy', { formats: [[TEXT, utf16(text)]] }),
      async clipboard() {
        const data = await windows.ask<string>('copied', { format: TEXT })
        // What comes back may go on after the text, so it is cut at the first zero character.
        return Buffer.from(data, 'base64').toString('utf16le').split('\0', 1)[0]!
      },
      // Pretends that a program of this name uses the microphone. Notepad, copied under that name,
      // gives it a process and a window, and the registry gets the entry that Windows keeps for
      // programs that listen.
      async listenAs(name) {
        const program = join(desktop.folder, `${name}.exe`)
        copyFileSync(join(windows.drive, 'windows/notepad.exe'), program)
        const running = windows.run(program)
        await windows.inFront('Untitled - Notepad')
        // The entry is named after the program's path with '#' for each slash: '/tmp/x/call.exe',
        // which Wine sees on drive Z, becomes 'Z:#tmp#x#call.exe'.
        const path = `${CONSENT}\\NonPackaged\\${`Z:${program}`.replaceAll('/', '#')}`
        const tell = (stopped: number) =>
          windows.ask('setting', { root: PERSON, path, name: 'LastUsedTimeStop', value: stopped })
        // A stop time of 0 means that the program is still listening. Any other, like the 1 in
        // stop(), means that it has finished.
        await tell(0)
        return {
          stop() {
            void tell(1)
            running.kill()
          },
        }
      },
    }
  })

  // Takes names such as 'BackSpace' as well as X key codes such as '108', which is right Alt here.
  const press = (...keys: string[]) => desktop.run('xdotool', 'key', '--delay', '50', ...keys)
  /** What the helper tells, until it has told the last of these. */
  const gestures = async (...kinds: string[]) => {
    // Takes the gestures one by one in their order, so a wrong one in between fails at once.
    for (const kind of kinds) expect(await helper.next('gesture')).toMatchObject({ kind })
  }

  describe('hears the keyboard', () => {
    // Wine hears no keys while none of its windows has them.
    beforeAll(() => windows.ask('open', { title: 'Keys' }))
    beforeEach(async () => {
      await windows.ask('focus', { title: 'Keys' })
      await windows.inFront('Keys')
      await helper.call('setHotkey', { key: 'rightAlt' })
      // So that the first tap is no second one.
      for (const on of [true, false]) await helper.call('setShortcutRecording', { on })
    })
    // Done after each test, so that a failure in the one that grabs the keyboard doesn't make the
    // others deaf.
    afterEach(() => windows.ask('ungrab'))
    afterAll(() => windows.ask('close', { title: 'Keys' }))

    // The second value is the X key code that xdotool presses. The helper has to answer with its
    // own name for the key, once down and once up.
    it.each([
      ['rightAlt', '108'],
      ['leftAlt', '64'],
      ['rightCtrl', '105'],
      ['leftCtrl', '37'],
      ['rightShift', '62'],
      ['leftShift', '50'],
    ])('%s', async (key, code) => {
      await helper.call('setHotkey', { key })
      await press(code)
      expect(await helper.next('key')).toMatchObject({ name: key, down: true })
      expect(await helper.next('key')).toMatchObject({ name: key, down: false })
    })

    it('Ctrl and Win, whichever is let go first', async () => {
      await helper.call('setHotkey', { key: 'ctrlWin' })
      // Both keys go down in the same order each time, and only the order of letting go changes.
      // The hold must end once either way.
      for (const [first, last] of [
        ['37', '133'],
        ['133', '37'],
      ] as const) {
        await desktop.run('xdotool', 'keydown', '37', 'keydown', '133')
        await gestures('pressStart', 'holdStart')
        await desktop.run('xdotool', 'keyup', first, 'keyup', last)
        await gestures('release', 'holdEnd')
      }
    })

    it('and takes AltGr for the one key that it is', async () => {
      // Windows tells AltGr as a left Ctrl with a scan code of its own, 0x21d instead of 0x1d,
      // followed by right Alt. With right Alt as the hotkey, the pair has to give a single press.
      const ctrl = { key: 0xa2, scanCode: 0x21d }
      const alt = { key: 0xa5, scanCode: 0x38, isRight: true }
      await windows.ask('keys', { moves: [ctrl, alt] })
      await gestures('pressStart', 'holdStart')
      await windows.ask('keys', {
        moves: [
          { ...ctrl, up: true },
          { ...alt, up: true },
        ],
      })
      await gestures('release', 'holdEnd')
    })

    it('and knows right Alt and right Ctrl by their places where they also change the script', async () => {
      // On these layouts the key codes are those for changing the script, so only the scan code
      // together with isRight tells which key it is.
      for (const [hotkey, key, scanCode] of [
        ['rightAlt', 0x15, 0x38],
        ['rightCtrl', 0x19, 0x1d],
      ] as const) {
        await helper.call('setHotkey', { key: hotkey })
        await windows.ask('keys', { moves: [{ key, scanCode, isRight: true }] })
        await gestures('pressStart', 'holdStart')
        await new Promise((resolve) => setTimeout(resolve, 600))
        // The gestures were taken out by next, so the key's own press must be all that is left:
        // 600 ms of holding bring nothing further.
        expect(helper.events).toEqual([expect.objectContaining({ event: 'key', down: true })])
        await windows.ask('keys', { moves: [{ key, scanCode, isRight: true, up: true }] })
        await gestures('release', 'holdEnd')
        // The release of this round would otherwise turn up in the comparison of the next.
        helper.events.length = 0
      }
      // Other Korean keyboards have a key of its own for that.
      const hangul = { key: 0x15, scanCode: 0x72 }
      await helper.call('setHotkey', { key: 'rightAlt' })
      // This key has the same code, 0x15, but another place and no isRight. It must stay silent,
      // so the gestures below have to come from the real right Alt alone, with none left over.
      await windows.ask('keys', { moves: [hangul, { ...hangul, up: true }] })
      await press('108')
      await gestures('pressStart', 'release', 'tap')
      expect(helper.events.filter(({ event }) => event === 'gesture')).toEqual([])
    })

    it('and a button of the mouse, which no program gets', async () => {
      await helper.call('setMouseButton', { button: 'back' })
      await desktop.run('xdotool', 'mousemove', '300', '240', 'mousedown', '8')
      await gestures('pressStart', 'holdStart')
      await desktop.run('xdotool', 'mouseup', '8')
      await gestures('release', 'holdEnd')
      // The setting would otherwise stay for the tests that follow.
      await helper.call('setMouseButton', { button: 'off' })
    })

    it('and lets go of a key whose release Windows never told', async () => {
      await desktop.run('xdotool', 'keydown', '108')
      await gestures('pressStart', 'holdStart')
      const other = desktop.spawn('xterm', ['-title', 'Linux'])
      // The release has to wait until the Linux window has the keyboard. It then goes there, and
      // Wine never hears of it, so the helper must find out for itself that the key is up.
      await desktop.windowInFront('Linux')
      await desktop.run('xdotool', 'keyup', '108')
      other.kill()
      await gestures('release', 'holdEnd')
    })

    it('again after another program has taken it', async () => {
      await windows.ask('grab')
      // These presses fall into the time when the other program has the keyboard. The key is not
      // the hotkey, so they add no gesture.
      await press('38', '38', '38')
      await press('108')
      await gestures('pressStart', 'release', 'tap')
    })
  })

  it('gives back all that was copied, and keeps dictations out of the clipboard’s history', async () => {
    const formats = [
      [TEXT, utf16('cells')],
      ['HTML Format', Buffer.from('<b>cells</b>\0').toString('base64')],
      ['PNG', Buffer.alloc(300_000, 'picture').toString('base64')],
    ] as const
    const copied = (format: string) => windows.ask<string>('copied', { format })
    await showBox('Table')
    await windows.ask('copy', { formats })
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    // The mark belongs to dictated texts: it is there while one is on the clipboard, and again
    // after the copy below, but must not stick to the person's own formats when they return.
    const isMarked = async () =>
      expect(await copied('ExcludeClipboardContentFromMonitorProcessing')).toBe('AAAAAA==')
    await isMarked()
    for (const [format, data] of formats) {
      await until(`the ${format}`, async () => expect((await copied(format)).startsWith(data)).toBe(true))
    }
    expect(await copied('ExcludeClipboardContentFromMonitorProcessing')).toBe('')
    await helper.call('insert', { text: 'for later', route: 'copy' })
    await isMarked()
  })

  it('pastes what was said into a program that hangs while another one reads it', async () => {
    const reader = await windows.readCopies()
    onTestFinished(() => reader.kill())
    await windows.ask('copy', { byNobody: true, formats: [[TEXT, utf16('my own copy')]] })
    await windows.ask('open', { title: 'Late', kind: 'Letter' })
    await windows.inFront('Late')
    // Until somebody types, the last text counts as standing here: a closed window's number may have come back.
    await press('BackSpace')
    // The other program has read the person's copy by now, so its second read below is that of the
    // dictated text.
    await reader.hasRead(1)
    await windows.ask('hang')
    const inserted = helper.call('insert', { text: 'dictated' })
    // The dictated text has been read, but not by the window that it is for, which still hangs. If
    // the helper took this read for the paste, it would put the old copy back, and 'Late' would
    // paste that after going on.
    await reader.hasRead(2)
    // After a text was read, the person's own copy comes back sooner than this.
    await new Promise((resolve) => setTimeout(resolve, 1200))
    await windows.ask('goOn')
    await inserted
    await until('the text', async () =>
      expect(await helper.call('focus', { maxChars: 20 })).toMatchObject({ text: { before: 'dictated' } }),
    )
    await windows.ask('close', { title: 'Late' })
  })

  it('waits for no program that hangs with the person’s copy, and leaves that alone', async () => {
    await windows.ask('open', { title: 'Copied here' })
    // The text is only promised: its window has to deliver it when somebody asks. Once that window
    // hangs, whoever asks for the copy would wait for it.
    await windows.ask('promise', { format: Number(TEXT), data: utf16('my own copy') })
    const notepad = windows.run('notepad')
    await windows.inFront('Untitled - Notepad')
    await windows.ask('hang')
    onTestFinished(async () => {
      notepad.kill()
      await windows.ask('goOn')
      await windows.ask('close', { title: 'Copied here' })
    })
    // Saving the copy isn't possible without waiting, so the text is typed and the clipboard is
    // left as it is. The 8 is the length of 'dictated'.
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ route: 'type', lengthAfter: 8 })
    await windows.ask('goOn')
    expect(await windows.ask('copied', { format: TEXT })).toBe(utf16('my own copy'))
  })

  it('opens the microphone, and ends, while a program hangs that it has asked again and again', async () => {
    const other = new HelperProcess(desktop.spawn(windows.helper, []))
    await other.next('ready')
    await windows.ask('open', { title: 'Hung', kind: 'Letter' })
    await windows.inFront('Hung')
    await windows.ask('hang')
    onTestFinished(async () => {
      // The window has to go on before it can close.
      await windows.ask('goOn')
      await windows.ask('close', { title: 'Hung' })
    })
    // Asks repeatedly, because each question to a program that hangs may leave something waiting,
    // and that must not hold up the recording.
    for (let times = 0; times < 6; times++) await helper.call('focus', { maxChars: 100 })
    const recording = { path: join(desktop.folder, 'meanwhile.wav'), maxSeconds: 60, startCue: false }
    expect(await helper.call('startRecording', recording)).toMatchObject({ event: 'startRecording' })
    await helper.call('cancelRecording')
    await other.call('focus', { maxChars: 100 })
    const goneOn = windows.ask('lastInput')
    // end() answers undefined and the hanging program a value, so this fails if the helper ends
    // only after that program has answered.
    expect(await Promise.race([other.end(), goneOn])).toBeUndefined()
  })

  it('says so when another program keeps the clipboard to itself', async () => {
    await windows.ask('holdClipboard')
    // Registered before the check, so that the clipboard is free for later tests even if it fails.
    onTestFinished(() => windows.ask<void>('letGoOfClipboard'))
    expect(await helper.call('insert', { text: 'kept out', route: 'copy' })).toMatchObject({ code: 'failed' })
  })

  it('lets the application replace and delete a file that a virus scanner has open', async () => {
    const path = join(desktop.folder, 'settings.json')
    const change = async (what: string) => {
      // The file is held before the script runs, so both changes meet it open. Wine shows the
      // Linux file system as drive Z, which is why the module is imported from there.
      await windows.ask('holdFile', { path })
      const files = `file:///Z:${join(import.meta.dirname, '../../src/main/files.ts')}`
      const script = `import { writeFileSync } from 'node:fs'; import * as files from '${files}'; ${what}`
      await windows.ask('script', { args: ['--input-type=module', '--eval', script] })
    }
    writeFileSync(path, 'old')
    await change(`files.replaceFile('${path}', 'new')`)
    await until('the new settings', () => expect(readFileSync(path, 'utf8')).toBe('new'))
    await change(`writeFileSync('${path}.tmp', ''); files.remove('${path}')`)
    await until('no settings', () => expect(existsSync(path)).toBe(false))
  })

  it('replaces the whole text of a plain dialog', async () => {
    const box = await showBox('Whole')
    // Asked once beforehand to drop the keys of earlier tests. The second answer then holds what
    // this paste pressed, which is Ctrl and V by their places.
    await windows.ask('scanCodes')
    await helper.call('insert', { text: 'one' })
    expect(await windows.ask('scanCodes')).toEqual([LEFT_CTRL, V])
    // Without selectAll the box would keep 'one' in front of the new text.
    await helper.call('insert', { text: 'two', selectAll: true, submit: true })
    expect(await box.written).toBe('two')
  })

  it('reads the fields of programs that describe themselves, and the page around them', async () => {
    // The title doubles as the page's address, which the helper has to find around the field.
    const title = 'https://example.com/letter'
    await windows.ask('open', { title, kind: 'Letter' })
    await windows.inFront(title)
    const focus = () => helper.call('focus', { maxChars: 100 })
    await until('the field', async () => expect(await focus()).toMatchObject({ textField: true, url: title }))
    expect(await helper.call('insert', { text: 'See you soon' })).toMatchObject({ verified: true })
    // Selects the last two letters of 'soon', so 'See you so' stays before the selection.
    await press('shift+Left', 'shift+Left')
    await until('the selection', async () =>
      expect(await focus()).toMatchObject({ text: { before: 'See you so', selected: 'on', after: '' } }),
    )
    expect(await helper.call('selection')).toMatchObject({ text: 'on', editable: true })
    // Drops the selection, which the next text would otherwise replace. 'Bye.' then follows 'soon'
    // after a space.
    await press('End')
    await helper.call('insert', { text: 'Bye.' })
    expect(await focus()).toMatchObject({ text: { before: 'See you soon Bye.' } })
    await windows.ask('close', { title })
  })

  it('tells at once when Windows’ settings forbid the microphone', async () => {
    const set = (root: number, below: string, value: string) =>
      windows.ask('setting', { root, path: `${CONSENT}${below}`, name: 'Value', value })
    const told = (microphone: string) =>
      expect(helper.next('permissions')).resolves.toMatchObject({ microphone })
    await set(PERSON, '\\NonPackaged', 'Deny')
    await told('denied')
    const recording = { path: join(desktop.folder, 'denied.wav') }
    expect(await helper.call('startRecording', recording)).toMatchObject({ code: 'permissionDenied' })
    // The computer's setting outweighs the person's: now that both deny, the answer is
    // 'restricted'. Allowing it for the computer uncovers the person's own denial again, and the
    // last change leaves the microphone granted for later tests.
    await set(COMPUTER, '', 'Deny')
    await told('restricted')
    await set(COMPUTER, '', 'Allow')
    await told('denied')
    await set(PERSON, '\\NonPackaged', 'Allow')
    await told('granted')
  })

  it('has the application write a spoken sentence into Notepad, heard by the service on Windows', async () => {
    // The application starts a helper of its own through RAVVEL_HELPER, so this one goes first. No
    // test after this could use it.
    await helper.end()
    const settings = { serviceUrl: await windows.serve() }
    const app = await startApp({ desktop, fake: false, settings, env: { RAVVEL_HELPER: windows.helper } })
    onTestFinished(async () => void (await app.quit()))
    // Until the helper listens for the hotkey, a dictation could not be started.
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    const signIn = `ravvel.account.emailStart('ada@example.com').then(({ devCode }) =>
      ravvel.account.emailVerify('ada@example.com', devCode))`
    await app.eval('app', signIn)

    windows.run('notepad')
    await windows.inFront('Untitled - Notepad')
    // Put there before dictating, so that its return at the end shows that the text passed through
    // without replacing it.
    await windows.ask('copy', { formats: [[TEXT, utf16('my own copy')]] })
    await app.dictate(desktop, 'Thank you for your help.')
    const [item] = await app.dictated()
    expect(item).toMatchObject({ formatted: 'Thank you for your help.', appName: 'notepad' })
    expect(await app.helper('focus', { maxChars: 100 })).toMatchObject({
      text: { before: 'Thank you for your help.' },
    })
    await until('the copy to come back', async () => {
      expect(await windows.ask('copied', { format: TEXT })).toBe(utf16('my own copy'))
    })
  })
})
