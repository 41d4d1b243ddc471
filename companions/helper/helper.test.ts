/*
 * Runs the bundled helper on a virtual X11 desktop and checks it from outside, with real programs:
 * zenity for fields, xterm for a terminal, xclip for the clipboard and chromium for pages. The
 * setup given to `behaves` starts the desktop, builds the helper into its folder and hands over
 * the tools that the shared tests use. The tests here then send commands to the helper, press keys
 * with xdotool and wait with `until` for what the desktop shows. They share one desktop, so
 * whatever a test changes, such as the layout or the microphone, it has to put back.
 */
import { execFileSync } from 'node:child_process'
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
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { readSpeech, writeWav } from './audio/wav'
import { behaves } from './behaviour'
import { contentsOf } from './linux/formats'
import { Keymap } from './linux/keymap'
import { hasFlatpak, openFlatpak } from './linux/testing-flatpak'
import { sharedWithX } from './linux/wayland/clipboard'
import { XClipboard } from './linux/x11/clipboard'
import { Display } from './linux/x11/display'
import { recordsWhereDevicesChange } from './recording'
import { HelperProcess, missingPrograms, until, VirtualDesktop } from './testing'

/**
 * Without these programs the whole suite is skipped with a warning instead of failing.
 */
const missing = missingPrograms(['zenity', 'xterm', 'xclip', 'chromium', 'setxkbmap'])
if (missing.length > 0) console.warn(`The helper is not tested: ${missing.join(', ')} not installed`)

/**
 * A keycode, not the name of a symbol, so it means the same physical key under whatever layout a
 * test sets.
 */
const RIGHT_ALT = '108'

describe.skipIf(missing.length > 0)('the helper on X11', () => {
  let desktop: VirtualDesktop
  let helper: HelperProcess

  /** A copy of a program under another name. */
  const disguise = async (program: string, name: string) => {
    // A fresh folder for each copy lets two programs bear the same name. The file name matters
    // because it becomes the name of the executable, by which applications are told apart.
    const path = join(mkdtempSync(join(desktop.folder, 'as-')), name)
    copyFileSync(await desktop.run('which', program), path)
    return path
  }

  const listenAs = async (name: string) => {
    const call = desktop.spawn(await disguise('pacat', name), ['--record', '--device=mic'])
    // Nobody needs the recorded sound, but it has to be drained: once the pipe is full, the
    // program would block and stop listening.
    call.stdout!.resume()
    return { stop: () => void call.kill() }
  }

  const copy = async (text: string) => {
    // With -quiet, xclip stays in the foreground, so this very process owns the clipboard. Tests
    // can then stop it to play a busy application, kill it to empty the clipboard, or see it exit
    // once another program takes over.
    const copying = desktop.spawn('xclip', ['-selection', 'clipboard', '-quiet'])
    copying.stdin!.end(text)
    await until('the copy', async () => expect(await clipboard()).toBe(text))
    return copying
  }
  const clipboard = () => desktop.run('xclip', '-o', '-selection', 'clipboard')

  /** The desktop's selections as one more program sees them. */
  const openSelections = async () => {
    // The display is opened inside the test process, so the variable has to be set there too; it
    // is reset when the test ends.
    vi.stubEnv('DISPLAY', desktop.env.DISPLAY)
    onTestFinished(() => void vi.unstubAllEnvs())
    const display = await Display.open()
    return { display, selections: new XClipboard(display, () => Keymap.read(display)) }
  }

  /** A box with a text field that prints what was written into it. */
  const openBox = async (title: string, kind?: 'password') => {
    const box = desktop.spawn('zenity', [kind ? '--password' : '--entry', `--title=${title}`])
    // Resolves only when the box exits, since zenity prints the entry as it closes. A test must
    // therefore submit or close the box before it awaits this. The newline at the end is cut off.
    const written = new Promise<string>((resolve) => {
      let text = ''
      box.stdout!.setEncoding('utf8').on('data', (part) => {
        text += part
      })
      box.on('exit', () => resolve(text.trimEnd()))
    })
    // A stopped process keeps its window but answers nothing, neither keys nor questions about the
    // clipboard, until it is continued after `ms`.
    const hang = (ms: number) => {
      box.kill('SIGSTOP')
      setTimeout(() => box.kill('SIGCONT'), ms)
    }
    return { written, close: () => void box.kill(), hang }
  }

  const { showBox } = behaves(async () => {
    desktop = await VirtualDesktop.start()
    // The desktop has to be there first, because the bundle goes into its folder. The launcher is
    // put beside it, and later tests start or copy both files from there by these names.
    await build({
      entryPoints: [join(import.meta.dirname, 'linux/index.ts')],
      outfile: join(desktop.folder, 'index.cjs'),
      bundle: true,
      platform: 'node',
      format: 'cjs',
      logLevel: 'error',
    })
    copyFileSync(join(import.meta.dirname, 'linux/launcher.sh'), join(desktop.folder, 'ravvel-helper'))
    // Replaces the shared `helper`, so after a restart the tests talk to the new process.
    const startHelper = () => {
      helper = new HelperProcess(desktop.spawn('sh', [join(desktop.folder, 'ravvel-helper')]))
      return helper
    }
    // SIGKILL can't be handled, so the helper gets no chance to tidy up.
    const killHelper = () => void helper.process.kill('SIGKILL')
    return { desktop, startHelper, killHelper, openBox, copy, clipboard, listenAs }
  })

  it('gives back a picture, and a copy from an application that is busy for a moment', async () => {
    const copying = await copy('my own copy')
    await showBox('Note')
    // While its owner stands still, the old copy can't be read. The helper has to wait out these
    // 600 ms to be able to return it later.
    copying.kill('SIGSTOP')
    setTimeout(() => copying.kill('SIGCONT'), 600)
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('the copy to come back', async () => expect(await clipboard()).toBe('my own copy'))

    // Pictures are larger than the X server takes at once.
    const picture = join(desktop.folder, 'picture.png')
    // Not a real picture, only a million bytes under the type of one. That is enough, because cmp
    // compares bytes and nothing decodes them.
    writeFileSync(picture, Buffer.alloc(1_000_000, 'picture'))
    desktop.spawn('xclip', ['-selection', 'clipboard', '-t', 'image/png', '-quiet', picture])
    const copied = async () => {
      await desktop.run('sh', '-c', `xclip -o -selection clipboard -t image/png | cmp - ${picture}`)
    }
    await until('the copied picture', copied)
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('the picture to come back', copied)
  })

  it('leaves a text to an application for as long as that goes on reading it', async () => {
    await copy('my own copy')
    const { display, selections } = await openSelections()
    // This window belongs to the connection that `selections` reads through, so the test itself
    // plays the application that is pasted into and decides when and how often it reads.
    const window = display.info.client.AllocID()
    display.send('CreateWindow', window, display.root, 0, 0, 300, 100, 0, 0, 0, 0, {})
    display.send(
      'ChangeProperty',
      0,
      window,
      await display.atom('WM_NAME'),
      await display.atom('STRING'),
      8,
      'Slow',
    )
    display.send('MapWindow', window)
    onTestFinished(() => display.send('DestroyWindow', window))
    await desktop.windowInFront('Slow')
    const inserted = helper.call('insert', { text: 'dictated' })
    await until('the text', async () => expect(await selections.readText()).toBe('dictated'))
    // Eight reads, 250 ms apart, stretch over two seconds. If the helper gave the old copy back at
    // a fixed time after the first read, one of the later reads would find it.
    for (let time = 0; time < 8; time++) {
      await pause(250)
      expect(await selections.readText()).toBe('dictated')
    }
    expect(await inserted).toMatchObject({ read: true })
    await until('the copy to come back', async () => expect(await clipboard()).toBe('my own copy'))
  })

  it('keeps a floating window in front of all that open after it, whom the window manager puts above', async () => {
    const { display } = await openSelections()
    const floating = display.info.client.AllocID()
    // The window manager leaves such a window alone, so only the helper can bring it up again.
    const look = { overrideRedirect: 1 }
    display.send('CreateWindow', floating, display.root, 0, 0, 300, 100, 0, 0, 0, 0, look)
    display.send('MapWindow', floating)
    expect(await helper.call('keepInFront', { windows: [floating] })).toMatchObject({ transparent: true })
    const BELOW = 1
    // Puts the window at the very bottom first; merely staying where it was would prove nothing.
    display.send('ConfigureWindow', floating, { stackMode: BELOW })
    await showBox('Covering')
    await until('the window to come up again', async () => {
      // The X server lists children from bottom to top, so the last one shown is in front. Windows
      // that aren't viewable, or are no wider than 20 pixels, cover nothing and are passed over.
      const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
      const shown = await Promise.all(
        children.map(async (id) => {
          const [{ mapState }, { width }] = await Promise.all([
            display.ask<{ mapState: number }>('GetWindowAttributes', id),
            display.ask<{ width: number }>('GetGeometry', id),
          ])
          return mapState === 2 && width > 20
        }),
      )
      expect(children.filter((_, place) => shown[place]).at(-1)).toBe(floating)
    })
    display.send('DestroyWindow', floating)
  })

  it('keeps passwords, and what is dictated, out of the histories of clipboards', async () => {
    const MARK = 'x-kde-passwordManagerHint'
    const mark = () => desktop.run('xclip', '-o', '-selection', 'clipboard', '-t', MARK)
    await copy('my own copy')
    await showBox('History')
    // Nobody presses the paste keys here, so the text stays on offer while the mark is looked at.
    // The call is awaited only after that.
    const inserted = helper.call('insert', { text: 'dictated', post: false })
    await until('the mark', async () => expect(await mark()).toBe('secret'))
    await inserted
    await until('the own copy', async () => expect(await clipboard()).toBe('my own copy'))
    // The person's own copy never had a mark, so xclip finds no such type and fails. An answer
    // would mean that the mark had outlived the dictation.
    await expect(mark()).rejects.toThrow()

    // This owner offers the mark with a value of its own, unlike the helper's "secret", so the
    // test can tell that the original came back and not a mark that the helper made.
    const manager = desktop.spawn('xclip', ['-selection', 'clipboard', '-t', MARK, '-quiet'])
    manager.stdin!.end('of a password')
    const isMarked = async () => expect(await mark()).toBe('of a password')
    await until('the password', isMarked)
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('the password to come back', isMarked)
  })

  it('leaves the person their own copy when it goes right after a text, until they copy something else', async () => {
    // pgrep fails when nothing matches, which is how the last step sees that the keeper is gone. A
    // single number as output means exactly one keeper.
    const keepers = () => desktop.run('pgrep', '-f', `${desktop.folder}/index.cjs keep-clipboard`)
    // Of its own, or it would take this desktop's descriptions of fields along.
    const state = { XDG_STATE_HOME: join(desktop.folder, 'former') }
    const former = new HelperProcess(desktop.spawn('sh', [join(desktop.folder, 'ravvel-helper')], state))
    await former.next('ready')
    const copying = await copy('my own copy')
    await showBox('Last words')
    expect(await former.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    // Ends the helper right after the paste, when returning the copy may still be ahead of it.
    await former.end()
    await until('the copy', async () => expect(await clipboard()).toBe('my own copy'))
    // xclip exits with 0 once it has lost the clipboard. So the text just read came from the
    // keeper and not from the program that first offered it.
    expect([copying.exitCode, await keepers()]).toEqual([0, expect.stringMatching(/^\d+$/)])
    await copy('another one')
    await until('nobody to keep it', () => expect(keepers()).rejects.toThrow())
  })

  it('leaves a clipboard empty that was empty', async () => {
    const copying = await copy('my own copy')
    // A selection dies with its owner, so killing xclip leaves the clipboard without any, and
    // reading it fails.
    copying.kill()
    await until('an empty clipboard', () => expect(clipboard()).rejects.toThrow())
    await showBox('Empty')
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    await until('an empty clipboard', () => expect(clipboard()).rejects.toThrow())
  })

  it.each(['ru,us', 'ru', 'de'])(
    'pastes with the layout %s, also while its right Alt key is held',
    async (layout) => {
      await desktop.run('setxkbmap', layout)
      onTestFinished(async () => void (await desktop.run('setxkbmap', 'us')))
      const box = await showBox(`Layout ${layout}`)
      expect(await helper.call('insert', { text: 'one' })).toMatchObject({ read: true })
      // The key stays down during the paste, as when the person still holds it. Left in effect, it
      // would turn the paste keys into another combination.
      await desktop.run('xdotool', 'keydown', RIGHT_ALT)
      // Selecting everything makes "two" replace "one", and submitting closes the box. If either
      // the selection or the paste failed under the held key, the box would print something else.
      const instead = { text: 'two', selectAll: true, submit: true }
      expect(await helper.call('insert', instead)).toMatchObject({ read: true })
      await desktop.run('xdotool', 'keyup', RIGHT_ALT)
      expect(await box.written).toBe('two')
    },
  )

  it('reads a long selection, however busy the computer is, and keeps a dictation apart from a long text', async () => {
    // 20,000 lines of 17 characters make 340,000, too much for the X server to hand over at once,
    // so the selection arrives in pieces.
    const text = 'once upon a time\n'.repeat(20_000)
    const book = join(desktop.folder, 'book.txt')
    writeFileSync(book, text)
    const box = desktop.spawn('zenity', ['--text-info', '--editable', '--title=Book', `--filename=${book}`])
    onTestFinished(() => void box.kill())
    await desktop.windowInFront('Book')
    await until('the selection', async () => {
      await desktop.run('xdotool', 'key', 'ctrl+a')
      expect(await desktop.run('xclip', '-o', '-selection', 'primary')).toBe(text.trimEnd())
    })
    const { display, selections } = await openSelections()
    // Meanwhile the first piece arrives, to be read together with the news that there are any.
    const work = () => execFileSync('sleep', ['0.1'])
    // The wait blocks the whole test process for a tenth of a second, and setImmediate lets the
    // current event be handled first. Events that come meanwhile pile up and are then read in one
    // go.
    display.onEvent(({ name }) => name === 'SelectionNotify' && setImmediate(work))
    expect(await selections.readText('PRIMARY')).toBe(text)

    await until('the text, apart from the next word', async () => {
      await desktop.run('xdotool', 'key', 'ctrl+Home')
      expect(await helper.call('insert', { text: 'Hi Ada.' })).toMatchObject({ read: true })
      await desktop.run('xdotool', 'key', 'ctrl+shift+Home')
      const inserted = await selections.readText('PRIMARY')
      // On a busy computer, the text around it may come too late; then it begins anew.
      await desktop.run('xdotool', 'key', 'Delete')
      // The space at the end is the helper's doing: the book goes on with "once" right after the
      // cursor, and the two words would otherwise run together.
      expect(inserted).toBe('Hi Ada. ')
    })
  })

  it('has GNOME fetch a text before a window is told to paste it', async () => {
    // Two connections to the same display: the first offers the text, and the second reads it in
    // the place of the desktop.
    const [ours, desktops] = [await openSelections(), await openSelections()]
    const app = { name: 'Letters', bundleId: 'letters', pid: 1 }
    const window = { id: 1, title: 'Letter', kind: 'letters', isTerminal: false, app }
    let order: string[] = []
    ours.selections.onRead(() => order.push('fetched'))
    await until('the text to be fetched first', async () => {
      order = []
      // The offer may settle only after the text has been fetched. If it settled during the 60 ms
      // pause, "offered" would come first in the order and the attempt would fail.
      const offered = sharedWithX({ clipboard: ours.selections }).offer(contentsOf('dictated'), window)
      const noted = offered.then(() => order.push('offered'))
      // A desktop that is busy for a moment.
      await pause(60)
      await desktops.selections.readText()
      await noted
      expect(order).toEqual(['fetched', 'offered'])
    })
  })

  it.skipIf(!hasFlatpak)('knows what has the focus in an application from a Flatpak', async () => {
    const start = await openFlatpak(desktop, 'org.example.Letters')
    const secret = start('zenity', ['--password', '--title=Sealed'])
    await desktop.windowInFront('Sealed')
    await until('the password field', async () =>
      expect(await helper.call('focus')).toMatchObject({ secure: true }),
    )
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ code: 'secureField' })
    secret.kill()

    const letter = start('zenity', ['--entry', '--title=Letter from a Flatpak', '--entry-text=Dear Ada,'])
    onTestFinished(() => void letter.kill())
    await desktop.windowInFront('Letter from a Flatpak')
    await until('the field', async () =>
      expect(await helper.call('focus')).toMatchObject({ textField: true }),
    )
    await desktop.run('xdotool', 'key', 'End')
    // The field holds 9 characters and "see you" has 7. The expected 17 therefore include one
    // space that the helper adds between them.
    const length = 'Dear Ada, see you'.length
    expect(await helper.call('insert', { text: 'see you' })).toMatchObject({
      verified: true,
      lengthAfter: length,
    })
  })

  it('brings the window back that the desktop lowers at Alt and Escape', async () => {
    const others = [await showBox('Behind'), await showBox('Written into')]
    await helper.call('keepEscape', { on: true })
    await desktop.run('xdotool', 'key', `${RIGHT_ALT}+Escape`)
    await helper.next('escape')
    // The box is in front before the desktop lowers it, so an immediate check could pass too
    // early. Half a second leaves time for it to go down and be brought back.
    await new Promise((resolve) => setTimeout(resolve, 500))
    await desktop.windowInFront('Written into')
    await helper.call('keepEscape', { on: false })
    for (const box of others) box.close()
  })

  it('types the characters of a layout that came later, also where a shortcut was', async () => {
    // This shortcut lies on the key that is pressed by its place, 26, further down. With right
    // Alt, the German layout types the euro sign there.
    const shortcuts = [{ name: 'edit', keyCode: 69, modifiers: ['rightAlt'] }]
    await helper.call('setShortcuts', { shortcuts })
    const box = await showBox('Price')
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
    // The two shortcut events from before were already taken by `next`, so any that is left would
    // come from typing the euro sign.
    expect(helper.events.filter(({ event }) => event === 'shortcut')).toEqual([])
    await desktop.run('setxkbmap', 'us')
    // Takes the event of this change too, or the next test that waits for a new layout would get
    // this one.
    await helper.next('layoutChanged')
    await helper.call('setShortcuts', { shortcuts: [] })
  })

  it('knows right Alt and right Ctrl by their places where they also change the script', async () => {
    onTestFinished(async () => void (await desktop.run('setxkbmap', 'us')))
    // The same country's layout in two variants: only the plain one uses these keys to change the
    // script. Both must still report them as right Ctrl and right Alt, since the hotkey goes by
    // the place of the key.
    for (const variant of ['kr104', '']) {
      await desktop.run('setxkbmap', '-layout', 'kr', '-variant', variant)
      await helper.next('layoutChanged')
      expect(await helper.call('keyboardLayout')).toMatchObject({
        altGr: false,
        changesScript: variant !== '',
      })
      for (const [hotkey, keycode] of Object.entries({ rightCtrl: '105', rightAlt: RIGHT_ALT })) {
        await helper.call('setHotkey', { key: hotkey })
        await desktop.run('xdotool', 'key', keycode)
        for (const down of [true, false])
          expect(await helper.next('key')).toMatchObject({ name: hotkey, down })
      }
    }
  })

  it('pastes into a terminal with the keys that terminals know', async () => {
    // The shell creates the file before cat starts to read, so its existence shows that the
    // terminal is ready. The text arrives there line by line, only after Return.
    const typed = join(desktop.folder, 'typed')
    const terminal = desktop.spawn('xterm', ['-title', 'Terminal', '-e', `cat > ${typed}`])
    await desktop.windowInFront('Terminal')
    await until('the terminal', () => expect(existsSync(typed)).toBe(true))
    expect(await helper.call('insert', { text: 'echo one' })).toMatchObject({ read: true })
    await helper.call('insert', { text: 'two', submit: true })
    // After a click, nobody knows what stands before the cursor.
    await helper.call('insert', { text: 'un' })
    // The window that getactivewindow finds is what %1 refers to, so the click lands inside the
    // terminal, wherever it was placed.
    await desktop.run('xdotool', 'getactivewindow', 'mousemove', '--window', '%1', '50', '50', 'click', '1')
    await helper.call('insert', { text: 'zip', submit: true })
    // "two" follows "echo one" directly, so the helper puts a space between them. After the click
    // it can't know what precedes the cursor, adds nothing, and "un" and "zip" become one word.
    await until('the commands', () => expect(readFileSync(typed, 'utf8')).toBe('echo one two\nunzip\n'))
    terminal.kill()
  })

  it('copies the selection out of applications that describe nothing', async () => {
    const options = ['--entry', '--title=Silent', '--entry-text=two words']
    // The variable keeps GTK from connecting to the accessibility bus, so the helper learns of no
    // field and has to go by the marked text and a copy.
    const box = desktop.spawn('zenity', options, { NO_AT_BRIDGE: '1' })
    await desktop.windowInFront('Silent')
    const selection = () => helper.call('selection')
    const all = { text: 'two words', editable: true, wholeField: false }
    await until('the selection', async () => expect(await selection()).toMatchObject(all))
    await desktop.run('xdotool', 'key', '115')
    // With nothing marked and no field described, the helper can't tell an empty selection from an
    // unknown one, so it refuses instead of answering an empty text.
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
    // Chromium doesn't start as root with its sandbox on, and containers often run tests as root.
    const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const quiet = ['--no-first-run', '--disable-background-networking', '--disable-component-update']
    const open = (path: string) => desktop.spawn('chromium', [...root, ...quiet, `--app=file://${path}`])
    // It goes on telling of its own focus from behind.
    const behind = join(desktop.folder, 'behind.html')
    writeFileSync(
      behind,
      '<title>News</title><p>Now</p><script>setTimeout(() => location.reload(), 300)</script>',
    )
    const browser = open(behind)
    await desktop.windowInFront('News')
    // Chromium passes a second start on to the browser that already runs with the same profile, so
    // only the first process is kept to be killed.
    open(page)
    await desktop.windowInFront('Mail')
    onTestFinished(() => void browser.kill())
    const endOf = (before: string) => ({ textField: true, text: { before, after: '', selected: '' } })
    const focus = () => helper.call('focus', { maxChars: 200 })
    await until('the field', async () => expect(await focus()).toMatchObject({ textField: true }))
    await desktop.run('xdotool', 'key', 'ctrl+End')
    await until('the cursor', async () => expect(await focus()).toMatchObject(endOf('Dear Ada,\nsee you')))
    // This text brings its own space, and the expected result has just one: the helper must not
    // add another.
    expect(await helper.call('insert', { text: ' at nine' })).toMatchObject({ read: true })
    await until('the text', async () =>
      expect(await focus()).toMatchObject(endOf('Dear Ada,\nsee you at nine')),
    )
    await desktop.run('xdotool', 'key', 'ctrl+Home', 'shift+Down')
    await until('the whole line', async () =>
      expect(await focus()).toMatchObject({ text: { selected: 'Dear Ada,\n' } }),
    )
    // The selection includes the line break, but the text to insert has none. The break has to
    // survive all the same, or "Hi Bob," and "see you at nine" would end up on one line.
    await helper.call('insert', { text: 'Hi Bob,' })
    await desktop.run('xdotool', 'key', 'ctrl+End')
    await until('the other line', async () =>
      expect(await focus()).toMatchObject(endOf('Hi Bob,\nsee you at nine')),
    )

    // Goes back from the editable text to the password field, which comes before it in the page.
    await desktop.run('xdotool', 'key', 'shift+Tab')
    await until('the password field', async () => expect(await focus()).toMatchObject({ secure: true }))
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({ code: 'secureField' })

    // A page reads what is pasted even when it has nowhere to put it.
    await desktop.run('xdotool', 'mousemove', '500', '600', 'click', '1')
    await until('no field', async () => expect(await focus()).toMatchObject({ textField: false }))
    expect(await helper.call('insert', { text: 'nowhere' })).toMatchObject({ read: false })
    await desktop.run('xdotool', 'key', 'ctrl+a')
    const text = expect.stringMatching(/^New mail\s+Hi Bob,\s+see you at nine/)
    expect(await helper.call('selection')).toMatchObject({ text, editable: false })
  })

  // A function rather than the values, because both variables are still unset while the tests are
  // being declared.
  recordsWhereDevicesChange(() => ({ desktop, helper }))

  it('says when there is no microphone', async () => {
    await desktop.unplugMicrophone()
    const path = join(desktop.folder, 'nothing.wav')
    expect(await helper.call('startRecording', { path })).toMatchObject({ code: 'noDevice' })
    // The desktop is shared, and the tests that follow need to record again.
    await desktop.plugInMicrophone()
  })

  it('loses no sound while the computer is busy', async () => {
    const tone = join(desktop.folder, 'tone.wav')
    // Five seconds of a sine that repeats about every 19 samples, with peaks at 9000.
    const sine = Int16Array.from({ length: 5 * SAMPLE_RATE }, (_, at) => 9000 * Math.sin(at / 3))
    writeWav(tone, sine)
    const dir = join(desktop.folder, 'busy')
    const path = join(desktop.folder, 'busy.wav')
    // Segments of 60 seconds are longer than the whole test, so the meeting fits into its first
    // file, which is read below.
    await helper.call('startMeeting', { dir, segmentSeconds: 60 })
    await helper.call('startRecording', { path, maxSeconds: 60, startCue: false, streamFrames: true })
    const played = desktop.run('paplay', '--device=mouth', tone)
    // The helper stands still for 2.5 of the 5 seconds while the tone goes on playing. What is
    // recorded meanwhile has to wait somewhere until the helper runs again.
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
    // Each frame is decoded before joining, since base64 texts with padding can't simply be strung
    // together.
    const streamed = Buffer.concat(frames.map(({ pcm16 }) => Buffer.from(String(pcm16), 'base64')))
    // The streamed bytes are copied into an array of their own, because a Buffer may be a part of
    // a larger block, and its `buffer` would then be that whole block.
    const heard = [
      readSpeech(path),
      new Int16Array(new Uint8Array(streamed).buffer),
      readSpeech(join(dir, 'm0.wav')),
    ]
    for (const samples of heard) {
      // The wave passes zero twice in each period, so a quiet sample alone proves no gap. A peak
      // comes about every 9.4 samples, and any 12 in a row within the tone hold a loud one. The
      // count must then come within 0.05 seconds of 5.
      const loud = samples.filter((_, at) => samples.subarray(at, at + 12).some((it) => Math.abs(it) > 2000))
      expect(loud.length / SAMPLE_RATE).toBeCloseTo(5, 1)
    }
  })

  it('notices a browser’s call by its window', async () => {
    const title = 'Meet - abc-defg-hij'
    // The class and the title are all that make this xterm look like a browser in a call; the
    // window's class, in small letters, is the bundleId expected below.
    const look = ['-class', 'Google-chrome', '-T', title, '-e', 'sleep', '60']
    const browser = desktop.spawn(await disguise('xterm', 'chrome'), look)
    onTestFinished(() => void browser.kill())
    await desktop.windowInFront(title)
    // A process apart from the window listens, as in real browsers, so the two have to be matched
    // by the name of their executable and not by pid.
    const tab = await listenAs('chrome')
    const page = { bundleId: 'google-chrome', platform: 'google_meet', meetingId: 'abc-defg-hij' }
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [page] })
    tab.stop()
    expect(await helper.next('meetingApps')).toMatchObject({ apps: [] })
  })

  it('runs on the application’s own runtime, since people have no Node', async () => {
    // The space in the folder's name shows whether the launcher quotes its paths.
    const resources = join(desktop.folder, 'Ravvel on trial/resources')
    mkdirSync(resources, { recursive: true })
    for (const file of ['ravvel-helper', 'index.cjs'])
      copyFileSync(join(desktop.folder, file), join(resources, file))
    // Stands in for the packaged application: it runs Node only when told to behave as Node, and
    // gives the process a title to be recognized by.
    const runtime = `#!/bin/sh\n[ "$ELECTRON_RUN_AS_NODE" = 1 ] && exec ${process.execPath} --title=runtime "$@"`
    writeFileSync(join(resources, '../ravvel'), runtime, { mode: 0o755 })
    const packaged = new HelperProcess(desktop.spawn('sh', [join(resources, 'ravvel-helper')]))
    await packaged.next('ready')
    // This is the pid of the shell that was started first. It bears the runtime's title only if
    // the launcher replaces itself with the runtime instead of starting a child, so signals to
    // this pid reach the helper itself.
    expect(readFileSync(`/proc/${packaged.process.pid}/comm`, 'utf8')).toBe('runtime\n')
    await packaged.end()
  })

  it('learns of fields from a desktop that can tell of them only later, as at login', async () => {
    // A desktop of its own, because the shared one can already tell of its fields.
    const late = await VirtualDesktop.start()
    onTestFinished(() => late.close())
    const bus = dbus.createClient({ busAddress: late.env.DBUS_SESSION_BUS_ADDRESS! })
    // Whoever has the name and knows no answer is like a bus that isn't ready.
    await bus.requestName('org.a11y.Bus', 0)
    const early = new HelperProcess(late.spawn('sh', [join(desktop.folder, 'ravvel-helper')]))
    await early.next('ready')
    // Closing the connection frees the name, so the real service can take it. The helper isn't
    // restarted and has to find that out by trying again.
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
    // The path leads through ravvel-helper, which is a file, so nothing can be created below it.
    const path = join(desktop.folder, 'ravvel-helper/no-folder.wav')
    expect(await helper.call('startRecording', { path })).toMatchObject({ event: 'error' })
    const full = join(desktop.folder, 'full.wav')
    // Linux answers every write to /dev/full as if the disk had no space left, while opening it
    // succeeds.
    symlinkSync('/dev/full', full)
    expect(await helper.call('startRecording', { path: full })).toMatchObject({ code: 'diskFull' })
    // Both failed recordings must have let go of the microphone: a stream left open would add a
    // line to the list.
    expect(await openMicrophones()).toBe(before)
  })
})
