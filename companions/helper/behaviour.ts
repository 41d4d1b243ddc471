/*
 * Runs one set of cases against whichever desktop the given function opens, so that helpers for
 * different systems are held to the same behaviour. The cases share one desktop and, until the
 * last of them, one helper. Each plays the person through xdotool and the bench, sends commands
 * with call, awaits reports with next, and often compares what a box held when it closed. Because
 * of the sharing, a case has to leave keys released, shortcuts unset and windows closed for the
 * next one.
 */
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished } from 'vitest'
import { readSpeech } from './audio/wav'
import { records } from './recording'
import { type HelperProcess, until, type VirtualDesktop } from './testing'

/** What these cases need of a desktop; whatever else they do goes the same way on all. */
export interface Bench {
  desktop: VirtualDesktop
  /**
   * Gives the process back at once; whoever starts it has to await its ready event before sending
   * commands.
   */
  startHelper(): HelperProcess
  /** Ends the helper as a crash does. */
  killHelper(): void
  /** A window with a text field, which has the keyboard. */
  openBox(title: string, kind?: 'password'): Promise<Box>
  /** What the person has copied in some program. */
  copy(text: string): Promise<unknown>
  clipboard(): Promise<string>
  /** A program of this name that listens to the microphone. */
  listenAs(name: string): Promise<{ stop(): void }>
}

export interface Box {
  /** What was in the field when Return or Escape closed the window; Escape leaves nothing. */
  written: Promise<string>
  close(): void
  hang(ms: number): void
}

/** A system that is played by another one has to be fetched and set up once. */
const FIRST_MS = 300_000

/**
 * To xdotool, digits are key codes of the display, so these name a key whatever the layout puts on
 * it.
 */
const RIGHT_ALT = '108'
const CAPS_LOCK = '66'

/** The person who changes from one system to another notices nothing: every helper shows all of this. */
export function behaves(open: () => Promise<Bench>): {
  showBox(title: string, kind?: 'password'): Promise<Box>
} {
  // These are filled in by beforeAll, after the cases have been declared, and the helper is
  // replaced whenever start runs again. Code that runs later has to read the variables then, not
  // keep an earlier value.
  let bench: Bench
  let desktop: VirtualDesktop
  let helper: HelperProcess

  const start = async () => {
    helper = bench.startHelper()
    await helper.next('ready')
    await helper.call('startHotkey')
  }

  const showBox = async (title: string, kind?: 'password') => {
    const box = await bench.openBox(title, kind)
    // Registered before the waiting starts, so that a window whose focus never comes is closed too
    // and doesn't stay in front of the next case.
    onTestFinished(() => box.close())
    await desktop.windowInFront(title)
    // A window in front may not have given its field the focus yet, and text inserted now could
    // miss it. The error makes until ask again.
    await until('the field to have the focus', async () => {
      if (!(await helper.call('focus')).textField) throw new Error('it has not')
    })
    return box
  }

  beforeAll(async () => {
    bench = await open()
    desktop = bench.desktop
    await start()
  }, FIRST_MS)

  // When open fails there is no desktop, and the question mark keeps that first error from being
  // followed by a second one.
  afterAll(() => desktop?.close())

  beforeEach(() => {
    // The list is emptied in place because the helper process owns it. Frames left from an earlier
    // recording would otherwise be added to the sum in the first case.
    helper.events.length = 0
  })

  // One dictation from end to end: key down, voice, key up, stop, insert. The events are awaited
  // in the order in which they have to come, the bare key before the gesture made of it.
  it('hears the key, records the voice and writes the text where the person is', async () => {
    await helper.call('setHotkey', { key: 'rightAlt' })
    expect(await helper.call('startHotkey')).toMatchObject({ state: 'active' })
    const box = await showBox('Letter')

    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    expect(await helper.next('key')).toMatchObject({ name: 'rightAlt', down: true })
    expect(await helper.next('gesture')).toMatchObject({ kind: 'pressStart' })
    const path = join(desktop.folder, 'dictation.wav')
    const dir = join(desktop.folder, 'dictation-seg')
    const segments = { dir, prefix: 'seg', format: 'wav' }
    const recording = { path, maxSeconds: 60, streamFrames: true, segments }
    expect(await helper.call('startRecording', recording)).toMatchObject({ streamEncoding: 'pcm16' })
    // The key stays down while the voice plays, which turns the press into a hold. That is why
    // holdStart is awaited after the speech, and why letting go brings both release and holdEnd.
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
    // The same sound leaves by two ways, as frames and as a file. Equal sums show that neither
    // lost or doubled a sample, the tail after the key included.
    expect(frames.reduce((sum, frame) => sum + Number(frame.samples), 0)).toBe(recorded)
    const segment = await helper.next('segment')
    expect(segment).toMatchObject({ index: 0, final: true, startMs: 0 })
    // A first segment that is also the final one has to hold the whole recording, so its length
    // must equal that of the file.
    expect(readSpeech(String(segment.path)).length).toBe(recorded)

    const inserted = await helper.call('insert', { text: 'Hello there – 你好 €', submit: true })
    // Lengths count characters, not bytes: the Chinese characters, the dash and the euro sign are
    // one each, which makes 18. Submitting presses Return, and that closes the box and settles
    // written.
    expect(inserted).toMatchObject({ read: true, verified: true, lengthBefore: 0, lengthAfter: 18 })
    expect(await box.written).toBe('Hello there – 你好 €')
  })

  it('keeps what is dictated apart from the words around it, and away from open menus', async () => {
    const box = await showBox('Sentences')
    // Neither text brings a blank along. The one between the sentences in the final result has to
    // come from the helper, which looks at what stands before the cursor.
    for (const text of ['Thank you.', 'See you soon.']) await helper.call('insert', { text })
    await desktop.run('xdotool', 'key', 'Home')
    // xdotool returns before the field has dealt with the key. An empty text before the cursor
    // proves that it has arrived at the start, where the next text needs its blank behind it
    // instead of in front.
    await until('the cursor', async () =>
      expect(await helper.call('focus', { maxChars: 9 })).toMatchObject({ text: { before: '' } }),
    )
    await helper.call('insert', { text: 'Hi Ada.', route: 'type' })
    const windows = () => desktop.run('xdotool', 'search', '--onlyvisible', '--name', '')
    const withoutMenu = await windows()
    await desktop.run('xdotool', 'key', 'Menu')
    // An open menu is a window of its own, so the list of visible windows differs once it is
    // there.
    await until('the menu', async () => expect(await windows()).not.toBe(withoutMenu))
    const intoMenu = { text: 'Select all, delete.', route: 'type' }
    // Letters typed into a menu would choose its entries. Although typing was asked for, the
    // answer has to be the copy route, with nothing read by the field.
    expect(await helper.call('insert', intoMenu)).toMatchObject({ route: 'copy', read: false })
    await desktop.run('xdotool', 'key', 'Escape', 'Return')
    expect(await box.written).toBe('Hi Ada. Thank you. See you soon.')
  })

  it('puts a word in place of another that was selected with its blank', async () => {
    const box = await showBox('Appointment')
    await helper.call('insert', { text: 'We meet on Tuesday in Paris.' })
    // Three jumps lead past "We meet on". Whether a jump stops before or after a blank depends on
    // the toolkit, so the selection may take the blank on either side of Tuesday, and both are
    // accepted below.
    await desktop.run('xdotool', 'key', 'Home', 'ctrl+Right', 'ctrl+Right', 'ctrl+Right', 'ctrl+shift+Right')
    await until('the selection', async () =>
      expect(await helper.call('selection')).toMatchObject({
        text: expect.stringMatching(/^ Tuesday$|^Tuesday $/),
      }),
    )
    // The selected blank is replaced along with the word and has to be put back on its side;
    // otherwise the result would read "onWednesday" or "Wednesdayin".
    await helper.call('insert', { text: 'Wednesday', submit: true })
    expect(await box.written).toBe('We meet on Wednesday in Paris.')
  })

  it('keeps Escape from the dialog that the person dictates into', async () => {
    const box = await showBox('Kept')
    await helper.call('insert', { text: 'still here' })
    await helper.call('keepEscape', { on: true })
    await desktop.run('xdotool', 'keydown', 'Escape')
    await helper.next('escape')
    // Switched off while the key is still down. Its repeats and its release belong to the press
    // that was kept, and a single one reaching the dialog would close it with nothing written.
    await helper.call('keepEscape', { on: false })
    // Held a little longer, the key repeats itself.
    await new Promise((resolve) => setTimeout(resolve, 900))
    await desktop.run('xdotool', 'keyup', 'Escape')
    await desktop.run('xdotool', 'key', 'Return')
    expect(await box.written).toBe('still here')

    // The counterpart: a fresh press after the switching off has to reach the window again and
    // close it.
    const other = await showBox('Closed')
    await desktop.run('xdotool', 'key', 'Escape')
    expect(await other.written).toBe('')
  })

  it('keeps a shortcut from the field, and loses no letter after it', async () => {
    await helper.call('setShortcuts', { shortcuts: [{ name: 'edit', keyCode: 69, modifiers: ['rightAlt'] }] })
    const box = await showBox('Shortcut')
    // The shortcut and the plain letter further down use the same key, so an e too many in the box
    // would show that the shortcut had leaked through.
    await desktop.run('xdotool', 'key', `${RIGHT_ALT}+26`)
    expect(await helper.next('shortcut')).toMatchObject({ name: 'edit', down: true })
    expect(await helper.next('shortcut')).toMatchObject({ name: 'edit', down: false })
    await helper.call('setShortcuts', { shortcuts: [] })
    // Alt goes down and up by itself before the letter. The e arrives only if neither the modifier
    // nor the removed shortcut still holds on to the key.
    await desktop.run('xdotool', 'key', RIGHT_ALT, '26', 'Return')
    expect(await box.written).toBe('e')
  })

  it('gives the person their own copy back after a paste, and at once when they paste themselves', async () => {
    const box = await showBox('Note')
    await bench.copy('my own copy')
    await until('the copy', async () => expect(await bench.clipboard()).toBe('my own copy'))
    expect(await helper.call('insert', { text: 'dictated' })).toMatchObject({ read: true })
    // The clipboard carries the dictated text for a moment, and insert may answer before the
    // person's copy is back, so this has to be waited for.
    await until('the copy to come back', async () => expect(await bench.clipboard()).toBe('my own copy'))
    await helper.call('insert', { text: 'again:' })
    // This time nothing waits for the copy to return. Ctrl goes down a tenth of a second before v,
    // and by then the clipboard must hold the person's copy, or "again:" would be pasted twice.
    await desktop.run('xdotool', 'keydown', 'Control_L', 'sleep', '0.1', 'key', 'v', 'keyup', 'Control_L')
    await desktop.run('xdotool', 'key', 'Return')
    expect(await box.written).toBe('dictated again:my own copy')
  })

  it('leaves Ctrl to the person who holds it while a text is pasted', async () => {
    const box = await showBox('Held')
    await bench.copy(': mine')
    await desktop.run('xdotool', 'keydown', '37')
    await helper.call('insert', { text: 'yours' })
    // Ctrl has been down since before the insert. Had the helper let go of it for its own paste,
    // this key would write a letter instead of pasting ": mine".
    await desktop.run('xdotool', 'key', '55')
    await desktop.run('xdotool', 'keyup', '37')
    await desktop.run('xdotool', 'key', 'Return')
    expect(await box.written).toBe('yours: mine')
  })

  it('waits for an application that hangs, because the text lands once it goes on', async () => {
    const box = await showBox('Busy')
    await helper.call('insert', { text: 'Thank you.' })
    // The window hangs for longer than an ordinary answer takes. Return must not overtake the
    // text, or the box would close with the first sentence alone.
    box.hang(5000)
    expect(await helper.call('insert', { text: 'See you soon.', submit: true })).toMatchObject({ read: true })
    expect(await box.written).toBe('Thank you. See you soon.')
  })

  it('types what it is told to type, whatever the keyboard has keys for', async () => {
    const box = await showBox('Typed')
    // With Caps Lock on, plain key presses would swap upper and lower case, so the typing has to
    // allow for it.
    await desktop.run('xdotool', 'key', CAPS_LOCK)
    const typed = await helper.call('insert', { text: 'Größe: 5 € (Ω)', route: 'type', submit: true })
    // One step for each of the 14 characters, those without a key of their own included.
    expect(typed).toMatchObject({ route: 'type', steps: 14, lengthAfter: 14 })
    expect(await box.written).toBe('Größe: 5 € (Ω)')
    // The lock belongs to the shared desktop and would change the letters of later cases.
    await desktop.run('xdotool', 'key', CAPS_LOCK)
  })

  it('reads the selection, the text around it, and later corrections', async () => {
    const box = await showBox('Draft')
    await helper.call('insert', { text: 'See you on Thursday' })
    const watch = { id: 'dictation', pasted: 'See you on Thursday', windowMs: 9000, pollMs: 20, idleMs: 100 }
    await helper.call('watchPostPaste', watch)
    // This key deletes the last letter, and so the report has to show "Thursda".
    await desktop.run('xdotool', 'key', '22')
    expect(await helper.next('postPasteEdited')).toMatchObject({
      id: 'dictation',
      before: '',
      after: '',
      current: 'See you on Thursda',
    })
    // Nothing is selected, so the whole field stands in, cut to its first 7 characters. The focus
    // below is cut from the other end: 4 characters before the cursor give "rsda".
    expect(await helper.call('selection', { maxChars: 7, fallbackToField: true })).toMatchObject({
      text: 'See you',
      editable: true,
      wholeField: true,
    })
    expect(await helper.call('focus', { maxChars: 4 })).toMatchObject({
      windowTitle: 'Draft',
      text: { before: 'rsda', after: '', selected: '' },
    })
    box.close()
  })

  it('keeps away from passwords', async () => {
    const box = await showBox('Password', 'password')
    expect(await helper.call('focus', { maxChars: 200 })).toMatchObject({ secure: true })
    // The text has to be absent altogether; an empty one would still claim that the field had been
    // read.
    expect(await helper.call('focus', { maxChars: 200 })).not.toHaveProperty('text')
    expect(await helper.call('insert', { text: 'hello' })).toMatchObject({
      event: 'error',
      code: 'secureField',
    })
    expect(await helper.call('selection')).toMatchObject({ event: 'error', code: 'secureField' })
    box.close()
  })

  it('leaves the text on the clipboard when the window is gone', async () => {
    // Boxes of earlier cases may still be closing, and the insert would then find a window to
    // write into.
    await until('an empty desktop', async () => expect(await helper.call('focus')).not.toHaveProperty('app'))
    expect(await helper.call('insert', { text: 'not lost' })).toMatchObject({ route: 'copy', read: false })
    expect(await bench.clipboard()).toBe('not lost')
  })

  // Passed as a function because both variables are still empty while the cases are being
  // declared.
  records(() => ({ desktop, helper }))

  it('notices a call by its use of the microphone', async () => {
    const call = await bench.listenAs('Discord')
    // Without a window, it is still the application that the person may have silenced.
    const bundleId = expect.stringMatching(/^discord/)
    expect(await helper.next('meetingApps')).toMatchObject({
      apps: [{ platform: 'discord', presence: 'in_call', bundleId }],
    })
    call.stop()
    // Its window may be gone before it has let go of the microphone.
    await until('the end of the call', async () =>
      expect(await helper.next('meetingApps')).toMatchObject({ apps: [] }),
    )
  })

  it('answers every command', async () => {
    expect(await helper.call('ping')).toMatchObject({ event: 'ping' })
    expect(await helper.call('dance')).toMatchObject({ event: 'error', code: 'unknownCommand' })
    // Every plain object inherits a toString, so a careless lookup by name would find a command
    // here.
    expect(await helper.call('toString')).toMatchObject({ event: 'error', code: 'unknownCommand' })
    expect(await helper.call('insert')).toMatchObject({ event: 'error', code: 'badCommand' })
    // A line with an id but no command: the error has to carry the id, so that the sender can tell
    // which request failed.
    helper.process.stdin!.write('{"id":"nameless"}\n')
    expect(await helper.next('error')).toMatchObject({ id: 'nameless', code: 'badCommand' })
  })

  it('leaves a playable recording behind, and nothing else, when it is killed or told to end', async () => {
    // Both ways of ending come in the middle of a recording that nobody stopped, so the file has
    // to be in order already.
    for (const end of [() => bench.killHelper(), () => helper.end()]) {
      const path = join(desktop.folder, 'cut-off.wav')
      await helper.call('startRecording', { path, maxSeconds: 60 })
      await desktop.speak('hello')
      await end()
      await until('its programs to end', async () => {
        const running = await desktop.run('pactl', 'list', 'short', 'clients')
        expect(running).not.toMatch(/parec|pacat|Ravvel/)
      })
      // Reading proves that the header fits, and a loud sample proves that the voice is in the
      // file, not just silence.
      expect(readSpeech(path).some((sample) => Math.abs(sample) > 3000)).toBe(true)
      await start()
    }
  })

  return { showBox }
}
