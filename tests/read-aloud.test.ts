/*
 * Has the app read aloud what is selected in a zenity field, and follows it through the bar, the
 * tray, the media keys and the loudspeaker's own sound. The tests share one desktop, service and
 * app, started and signed in once, and run in order, so each leaves the app ready for the next.
 * Most steps act without waiting and then poll the app's state, since speech, windows and
 * selection all arrive late. The last test reads the log that the others have filled.
 */
import type { ChildProcess } from 'node:child_process'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { wav } from '../companions/service/notes/testing'
import type { BarView } from '../src/shared/records/bar'
import type { SetupListen } from '../src/shared/records/setup'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

/**
 * xdotool takes a number as a keycode, so this works whatever the layout calls the key.
 */
const RIGHT_ALT = '108'
const PATIENCE = { timeout: 60_000 }

const TEXT = [
  'The harbour was quiet in the morning.',
  'Two boats came in with the tide, and a third one waited outside until the bridge was open.',
  'Nobody spoke, because everybody was listening to the water.',
  'After breakfast the children went down to the beach and looked for shells.',
  'In the evening all of them sat around the table and told each other what they had found.',
].join(' ')

const missing = missingPrograms(['zenity'])
if (missing.length > 0) console.warn(`Reading aloud is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('a text that is selected in another program', () => {
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  // Joined by a plus sign, the keys are pressed together: right Alt and l become `108+l`.
  const tap = (...keys: string[]) => desktop.run('xdotool', 'key', '--delay', '50', keys.join('+'))
  const listen = () => tap(RIGHT_ALT, 'l')
  // Compares just the fields that are named, so a test can wait for one part of the bar while the
  // rest changes.
  const barIs = (view: object) =>
    expect.poll(async () => (await app.state()).bar, PATIENCE).toMatchObject(view)
  const reads = (read: object) => barIs({ phase: 'reading', read })
  // Throws if the bar has no such button, and returns before the click has taken effect. Callers
  // poll for the result.
  const click = (button: string) =>
    app.eval('bar', `document.querySelector('[data-button=${button}]').click()`)
  /** What the keyboard's media keys do. */
  async function pressMedia(key: 'Pause' | 'Play'): Promise<void> {
    const ask = (name: string, ...what: string[]) =>
      desktop.run('dbus-send', '--session', '--print-reply', `--dest=${name}`, ...what)
    const names = await ask('org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus.ListNames')
    // Players are found by the prefix of their name on the session bus, and the match stops at the
    // closing quote. If the app has not registered a player, the match is null and this throws.
    const [player] = /org\.mpris\.[\w.]+/.exec(names)!
    await ask(player, '/org/mpris/MediaPlayer2', `org.mpris.MediaPlayer2.Player.${key}`)
  }
  const tray = async () => {
    const items = await app.command<Array<{ id: string; label: string }>>('trayMenu')
    // The menu has one entry or the other, depending on the state. Undefined, when it has neither,
    // keeps a poll waiting.
    return items.find(({ id }) => id === 'listen-pause' || id === 'listen-resume')?.label
  }

  /** A field of another program, whose whole text is selected. */
  async function select(title: string, text: string, ...options: string[]): Promise<ChildProcess> {
    // Further options, such as `--hide-text`, skip the wait for the selection below, because a
    // hidden text is not expected to be told.
    const field = desktop.spawn('zenity', ['--entry', `--title=${title}`, `--entry-text=${text}`, ...options])
    await desktop.windowInFront(title)
    await expect.poll(() => app.helper('focus'), PATIENCE).toMatchObject({ textField: true })
    // A busy program selects its text a moment later.
    if (options.length === 0) {
      await expect.poll(() => app.helper('selection'), PATIENCE).toMatchObject({ text })
    }
    return field
  }

  /** Records what the loudspeaker plays; answers how to get its words. */
  function record(): () => Promise<string[]> {
    // The low latency keeps parec from holding back much sound, which would be lost when it is
    // killed.
    const format = ['--format=s16le', '--rate=16000', '--channels=1', '--latency-msec=50']
    const recorder = desktop.spawn('parec', ['--device=speaker.monitor', ...format])
    const heard: Buffer[] = []
    recorder.stdout!.on('data', (part) => heard.push(part))
    return async () => {
      recorder.kill()
      // A Buffer can be a slice of a larger block of memory, and its `buffer` would then be the
      // whole block. Copying it first gives memory with just these bytes, from offset 0, to be
      // read as 16-bit samples.
      const sound = new Int16Array(new Uint8Array(Buffer.concat(heard)).buffer)
      return wordsOf(await service.understand(wav(sound, sound)))
    }
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    await app.eval(
      'app',
      `ravvel.account.emailStart('ada@example.com')
        .then(({ devCode }) => ravvel.account.emailVerify('ada@example.com', devCode))`,
    )
    // The list fills from here on, so even a view that lasts too briefly for polling can be found
    // later. The closing `true` gives eval a plain value to return.
    await app.eval('bar', `window.seen = []; ravvel.bar.onView((view) => seen.push(view)); true`)
  })

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
  })

  afterEach(() => tap('Escape'))

  it('is heard from the loudspeaker, to its last word', async () => {
    await select('Story', TEXT)
    // Recording begins before the keys are pressed, so that the first words are on it.
    const words = record()
    await listen()
    await reads({ status: 'playing' })
    await expect.poll(tray, PATIENCE).toMatch(/^Pause: The harbour was/)
    await expect.poll(async () => (await app.state()).bar.phase).toBe('ready')

    const heard = new Set(await words())
    const said = wordsOf(TEXT).filter((word) => word.length > 3)
    const missed = said.filter((word) => !heard.has(word))
    // Recognition may miss some words, so a share is allowed. TEXT has 37 words of more than three
    // letters: 12 missed are 0.32 and pass, 13 are 0.351 and fail.
    expect(missed.length / said.length, `not heard: ${missed}`).toBeLessThan(0.35)
    // This is the last word of the text and occurs nowhere else in it, so hearing it shows that
    // the end was not cut off.
    expect(heard).toContain('found')
    // The capsule is there before the program has told what is selected.
    const seen = await app.eval<BarView[]>('bar', 'seen')
    expect(seen.find(({ phase }) => phase === 'reading')?.read).toMatchObject({
      status: 'loading',
      left: '…',
    })
  })

  it('is paused, skipped through, hurried and stopped', async () => {
    // The jumps lead to sound that is still arriving.
    await service.fault({
      route: 'GET /v1/listen/audio/:id',
      bytesPerSecond: 40_000,
      noLength: true,
      times: 2,
    })
    await select('Again', `${TEXT} ${TEXT}`)
    await listen()
    await reads({ status: 'playing' })
    // The same keys pause a reading that plays and, further down, resume it. The jumps in between
    // are made while it is paused.
    await listen()
    await reads({ status: 'paused' })
    await expect.poll(tray, PATIENCE).toMatch(/^Resume/)
    await click('forward')
    await click('forward')
    await listen()
    await reads({ status: 'playing' })
    // Both jumps count.
    const progress = async () => (await app.state()).bar.read!.progress
    expect(await progress()).toBeGreaterThan(0.47)
    await pressMedia('Pause')
    await reads({ status: 'paused' })
    await pressMedia('Play')
    await reads({ status: 'playing' })
    await click('speed')
    await reads({ status: 'playing', rate: 1.2 })
    // Three jumps back against two forward have to end near the beginning, with the reading still
    // going.
    await click('back')
    await click('back')
    await click('back')
    await expect.poll(progress, PATIENCE).toBeLessThan(0.1)
    await reads({ status: 'playing' })
    await click('stop')
    await barIs({ phase: 'ready', toast: null })
  })

  it('falls silent when the person dictates', async () => {
    await select('Interrupted', TEXT)
    await listen()
    await reads({ status: 'playing' })
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await barIs({ phase: 'listening' })
    await desktop.speak('Thank you')
    // Checked while the key is still held: the reading has to be gone, not paused, so nothing is
    // left to resume on release.
    expect((await app.state()).reading).toBeNull()
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    await barIs({ phase: 'ready' })
  })

  it('takes turns with the item that plays in Listen, and the microphone hears neither', async () => {
    const { id } = await app.eval<{ id: string }>(
      'app',
      `ravvel.listen.addLinkOrText(${JSON.stringify(`${TEXT} ${TEXT}`)})`,
    )
    await app.openApp('listen')
    const button = (name: string) => `document.querySelector('[data-test="${name}"]')`
    // The button's title names what a click would do: `Play` means that the item is silent,
    // `Pause` that it plays. A busy button is still loading and counts as neither.
    const itemIs = (next: 'Play' | 'Pause') =>
      app.waitFor(
        'app',
        `${button('listen-play')}?.title === '${next}' && ${button('listen-play')}.ariaBusy !== 'true'`,
      )
    await app.waitFor('app', `${button(`listen-row-${id}`)} !== null`)
    await app.eval('app', `${button(`listen-row-${id}`)}.click()`)
    await itemIs('Play')
    await app.eval('app', `${button('listen-play')}.click()`)
    await itemIs('Pause')

    await select('Beside', TEXT)
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await itemIs('Play')
    // Another key during the hold makes it something other than a dictation, so the item that fell
    // silent on the press plays on after the release.
    await tap('x')
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    await itemIs('Pause')
    await listen()
    await reads({ status: 'playing' })
    await itemIs('Play')
    // Starting the item pauses the reading of the selection, just as the reading had silenced the
    // item.
    await app.eval('app', `${button('listen-play')}.click()`)
    await reads({ status: 'paused' })

    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await barIs({ phase: 'listening' })
    await desktop.speak('Thank you')
    await itemIs('Play')
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    await barIs({ phase: 'ready' })
    // After a real dictation the item stays silent, unlike after the tap on x above.
    await itemIs('Play')
    await app.openApp('home')
  })

  it('is asked for when there is none, and never read from a password field', async () => {
    await select('Empty', '')
    await listen()
    await barIs({ toast: { kind: 'noSelection', text: 'Select the text to read first' } })
    await select('Secret', 'My password', '--hide-text')
    await listen()
    await barIs({ toast: { kind: 'secure', text: 'Ravvel doesn’t read password fields' } })
  })

  it('can be tried in the setup, on a text of its own', async () => {
    await app.openSetup()
    const selected = 'Select these words and press the keys.'
    // The listener is added before listenArm, so that no state is missed. The braces keep `text`
    // local to this script, and `window.text` lets a later one reach the paragraph.
    await app.eval(
      'setup',
      `{
        const text = document.createElement('p')
        text.textContent = ${JSON.stringify(selected)}
        text.style.userSelect = 'text'
        document.body.append(text)
        getSelection().selectAllChildren(text)
        window.text = text
        window.states = []
        ravvel.setup.onListen((state) => states.push(state))
        ravvel.setup.listenArm(true)
      }`,
    )
    await listen()
    await app.waitFor('setup', `states.at(-1)?.status === 'playing'`)
    await app.eval('setup', 'ravvel.setup.listenStop()')
    await app.waitFor('setup', `states.at(-1).status === 'idle'`)
    const states = await app.eval<SetupListen[]>('setup', 'states')
    // Stopping resets the progress but keeps the text that was tried.
    expect(states.at(-1)).toEqual({ status: 'idle', progress: 0, text: selected })

    // Who goes on to the next step has heard enough, however much was selected.
    await app.eval(
      'setup',
      `text.textContent = ${JSON.stringify(TEXT.repeat(20))}
      getSelection().selectAllChildren(text)`,
    )
    // Twenty copies are about 1300 words, far more than can be read in the minute that PATIENCE
    // allows. If the bar stops reading within it, listenArm(false) was the cause.
    await listen()
    await app.waitFor('setup', `states.at(-1)?.status === 'playing'`)
    await app.eval('setup', 'ravvel.setup.listenArm(false)')
    await expect.poll(async () => (await app.state()).bar.phase, PATIENCE).not.toBe('reading')
  })

  // Comes after the others because it judges what they have logged; run alone, it would find
  // little to search.
  it('leaves none of its words in a log', () => {
    expect(app.log.join('\n')).not.toMatch(/harbour|breakfast|password$/i)
  })
})

/**
 * Splits at everything that isn't a letter and ignores case, so `The harbour was quiet.` gives
 * the, harbour, was, quiet. A text without letters gives an empty list. It may stand below its
 * uses, as the tests run after the module has loaded.
 */
const wordsOf = (text: string): string[] => text.toLowerCase().match(/\p{L}+/gu) ?? []
