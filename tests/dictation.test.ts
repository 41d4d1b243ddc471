/*
 * Plays whole dictations on a virtual desktop: a key press, spoken words, the service's answer,
 * and the text that another program ends up with. The tests share one desktop, one service and one
 * data folder, and run in order; some rely on what earlier ones left in the history, the settings
 * or the logs. Speech comes through the desktop's microphone with `desktop.speak`, or from a file
 * that `play` has the app read faster. The bar's page collects its views in `seen`, which catches
 * states too short for polling. What landed is read from the output of the zenity window.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { samplesOfWav } from '@ravvel/contract/wav'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { playModel } from '../companions/service/language-model/testing'
import { wav } from '../companions/service/notes/testing'
import { recorded, TYPING } from '../companions/service/speech/bench/noises'
import { twoTones } from '../companions/service/speech/testing/model'
import type { BarView } from '../src/shared/records/bar'
import type { HistoryItem } from '../src/shared/records/history'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const ELECTRON = process.env.RAVVEL_ELECTRON !== undefined
/**
 * xdotool takes a bare number as a keycode, so this names a key on the keyboard and not a symbol
 * of the layout.
 */
const RIGHT_ALT = '108'
const RETURN = '36'
const THANKS = 'Thank you for your help.'
const LATE = 'I will be ten minutes late.'
/** How much faster than people most of the sentences are said. */
const PACE = 4
/** The machine may be busy with other tests. */
const PATIENCE = { timeout: 60_000 }
/**
 * A click made by script reaches inert elements too, so the selector itself has to leave out a
 * toast that is marked inert.
 */
const TOAST_BUTTON = '.bar-toast:not([inert]) button'

const missing = missingPrograms(['zenity', 'xclip', 'ffmpeg', 'dbus-send'])
if (missing.length > 0) console.warn(`Dictation is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('a dictation', () => {
  // Outlives a single app: `open` hands the same folder to the app that follows a killed one,
  // which is how a recording can be recovered.
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-dictation-'))
  /** What earlier runs have logged. */
  const logged: string[] = []
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  // Arguments travel as JSON and are spread in the page: `ask('settings.set', { language: null })`
  // evaluates `ravvel.settings.set(...[{"language":null}])`. What JSON can't carry, such as a
  // function, doesn't arrive.
  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  // Keys given together are one chord: `tap(RIGHT_ALT, 'e')` presses `108+e`. Keys that follow one
  // another need a call each.
  const tap = (...keys: string[]) => desktop.run('xdotool', 'key', '--delay', '50', keys.join('+'))
  // Polls the bar's present state, so it suits states that last. A phase that passes between two
  // polls is missed here; `showed` finds it.
  const barIs = (view: object) =>
    expect.poll(async () => (await app.state()).bar, PATIENCE).toMatchObject(view)
  /** Waits until the bar has shown something since the dictation began; it may be gone again. */
  const showed = (what: string) =>
    app.waitFor('bar', `seen.some(({ phase, toast }) => ${what})`, PATIENCE.timeout)
  // The text is put between single quotes in the page's script, so a straight apostrophe would end
  // the string early. The curly ones in the app's messages do no harm.
  const noticed = (text: string) => showed(`toast?.text === '${text}'`)
  // Throws when the button isn't there yet, so wait for the toast or the phase that brings it
  // first.
  const clickBar = (button: string) => app.eval('bar', `document.querySelector('${button}').click()`)

  /** What the desktop's notifications have said. */
  let notified: string
  // Puts a script named notify-send first on the desktop's PATH. It appends its fourth argument to
  // a file beside itself, one line for each notification. `beforeAll` calls this before `open`,
  // because a running process keeps the PATH it was started with.
  function hearNotifications(): void {
    const program = join(desktop.folder, 'notify-send')
    notified = `${program}.said`
    writeFileSync(program, '#!/bin/sh\necho "$4" >> "$0.said"\n', { mode: 0o755 })
    desktop.env.PATH = `${desktop.folder}:${process.env.PATH}`
  }
  /** Switches a screen reader on or off, as the desktop's settings do. */
  async function readScreen(on: boolean): Promise<void> {
    const status = ['string:org.a11y.Status', 'string:ScreenReaderEnabled', `variant:boolean:${on}`]
    const call = ['/org/a11y/bus', 'org.freedesktop.DBus.Properties.Set']
    // With `--print-reply`, dbus-send waits for the answer, so the property has been set by the
    // time this returns.
    await desktop.run('dbus-send', '--session', '--print-reply', '--dest=org.a11y.Bus', ...call, ...status)
  }

  /** Another program's window with a text field, which has the keyboard. */
  async function openField(title: string, ...options: string[]) {
    const box = desktop.spawn('zenity', ['--entry', `--title=${title}`, ...options])
    let text = ''
    box.stdout!.on('data', (part) => {
      text += part
    })
    // Listens for the exit from the start, so that a window which closes before anybody asks is
    // still noticed. zenity prints its text when it is confirmed; closed with Escape it prints
    // nothing, and this gives ''.
    const sent = new Promise((resolve) => box.on('exit', resolve)).then(() => text.trim())
    await desktop.windowInFront(title)
    // A window in front is not enough: the helper must see the text field too, or a dictation
    // begun now could find no place for its words.
    await expect.poll(() => app.helper('focus'), PATIENCE).toMatchObject({ textField: true })
    // Return waits for the bar to be ready again, since pressed any earlier it would close the
    // window before the text is in it.
    const send = async () => {
      await barIs({ phase: 'ready' })
      await desktop.run('xdotool', 'key', RETURN)
      return sent
    }
    /** What the person hands over with Return, and what was handed over. */
    return { send, sent }
  }

  /** Begins a hands-free dictation and says something; it goes on listening. */
  async function say(words: string, ...shortcut: string[]): Promise<void> {
    // Each call writes over the same file, so a dictation has to be done reading it before the
    // next `say`.
    const path = join(desktop.folder, 'said.wav')
    await desktop.run('flite', '-voice', 'awb', '-t', words, path)
    await play(path, ...shortcut)
  }

  async function play(path: string, ...shortcut: string[]): Promise<void> {
    await app.command('sourceFile', { path, pace: PACE })
    // Emptied before the key is tapped: otherwise the 'listening' of the dictation before would
    // satisfy the wait below at once.
    await app.eval('bar', 'seen.length = 0')
    await tap(RIGHT_ALT, ...shortcut)
    await showed(`phase === 'listening'`)
    // Sound of 16,000 two-byte samples a second takes 32 bytes a millisecond. A file of 96,000
    // bytes lasts 3000 ms, which at a pace of 4 means a wait of 750 ms.
    const ms = statSync(path).size / 32
    await new Promise((resolve) => setTimeout(resolve, ms / PACE))
  }

  async function open(env = {}): Promise<void> {
    // `app` is still undefined at the first start, which is when the service's address is handed
    // over. A later start finds it in the data folder.
    const settings = app ? undefined : { serviceUrl: service.address }
    app = await startApp({ desktop, dataDir, fake: false, env, settings })
    // A key pressed before this line is logged would not reach the app.
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    // `seen` lives in the bar's page, so each new app needs it set up again. The closing `true`
    // gives the script a plain value to return.
    await app.eval('bar', 'window.seen = []; ravvel.bar.onView((view) => seen.push(view)); true')
  }

  async function signIn(): Promise<void> {
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    hearNotifications()
    await open()
    await signIn()
  })

  // The optional calls let this run even when `beforeAll` failed halfway, so that what did start
  // is still ended. The folder goes last, when nothing writes to it any more.
  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('lands in another program while its key is held, and the bar follows', async () => {
    const field = await openField('Letter')
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    // Speaking starts after the bar listens; words said sooner would be lost to the recording.
    await barIs({ phase: 'listening' })
    await desktop.speak(THANKS)
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    expect(await field.send()).toBe(THANKS)

    // Nothing has emptied `seen` since `open`, and this is the first dictation, so it holds the
    // views of this one alone. A set keeps the order in which its values first appeared, so
    // repeated views don't disturb the comparison below.
    const seen = await app.eval<BarView[]>('bar', 'seen')
    // A busy machine takes long enough to get ready that the bar shows it.
    const phases = new Set(seen.map(({ phase }) => phase).filter((phase) => phase !== 'preparing'))
    expect([...phases]).toEqual(['listening', 'polishing', 'inserting', 'ready'])
    expect(Math.max(...seen.flatMap(({ levels }) => levels))).toBeGreaterThan(0.3)
    const [item] = await app.history()
    expect(item).toMatchObject({ formatted: THANKS, appBundleId: 'zenity' })
    expect(existsSync(item!.audioPath!)).toBe(true)
    // The whole file is parsed as one JSON value, which works while it holds a single line. A
    // dictation placed before this test would make it throw.
    const report = JSON.parse(readFileSync(join(dataDir, 'dictations.jsonl'), 'utf8'))
    expect(report).toMatchObject({ route: 'stream', outcome: 'pasted', app: 'zenity', requests: 1 })
    expect(await ask('history.repolish', item!.id)).toEqual({ ok: true, formatted: THANKS })
  })

  it('takes the next sentence while the last one is on its way', async () => {
    const field = await openField('Quick')
    // The loop doesn't wait for the first text to land before the key goes down again. The result
    // must still have both sentences in order, with one space between them.
    for (const words of [THANKS, LATE]) {
      await desktop.run('xdotool', 'keydown', RIGHT_ALT)
      await barIs({ phase: 'listening' })
      await desktop.speak(words)
      await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    }
    expect(await field.send()).toBe(`${THANKS} ${LATE}`)
  })

  it('is a part of the sentence that it is said into', async () => {
    const field = await openField('Middle', '--entry-text=I am late in town.')
    await tap('Home')
    for (let word = 0; word < 3; word++) await tap('ctrl', 'Right')
    await tap(RIGHT_ALT)
    await barIs({ phase: 'listening' })
    await desktop.speak('Because of the traffic.')
    await tap(RIGHT_ALT)
    expect(await field.send()).toBe('I am late because of the traffic in town.')
  })

  it('goes on without the key until its next tap, whatever is typed with it; a second tap sends what was written', async () => {
    const field = await openField('Chat')
    await tap(RIGHT_ALT)
    await barIs({ phase: 'listening' })
    // A letter pressed together with the key is no tap of the key alone, so the dictation goes on
    // and the words spoken next still count.
    await tap(RIGHT_ALT, 'q')
    await desktop.speak(LATE)
    await tap(RIGHT_ALT)
    // This second tap takes the place of Return, which is why the test awaits `sent` and never
    // calls `send`.
    await tap(RIGHT_ALT)
    expect(await field.sent).toBe(LATE)
  })

  it('can be cancelled, and brought back', async () => {
    const field = await openField('Doubt')
    await say(THANKS)
    await clickBar('[data-button=cancel]')
    await noticed('Transcript cancelled')
    await clickBar(TOAST_BUTTON)
    // The toast goes once its button has been used; only then does `send` look for the ready bar.
    await barIs({ toast: null })
    expect(await field.send()).toBe(THANKS)
  })

  it('keeps Escape to itself until its text has landed', async () => {
    const field = await openField('Polishing')
    // Three seconds of delay keep the bar polishing long enough for Escape to arrive in that
    // phase.
    await service.fault({ route: 'GET /v1/dictation/stream', delayMs: 3000 })
    await say(THANKS)
    await tap(RIGHT_ALT)
    await barIs({ phase: 'polishing' })
    await tap('Escape')
    await noticed('Transcript cancelled')
    // zenity closes on Escape, so a window that is still there shows that the first press went to
    // the dictation. The second one reaches the window, which closes without printing a text.
    await desktop.windowInFront('Polishing')
    await tap('Escape')
    expect(await field.sent).toBe('')
  })

  it('waits on the clipboard when the cursor has gone elsewhere', async () => {
    await openField('Before')
    await say(LATE)
    // The new window takes the keyboard while the dictation still listens, so the words belong to
    // a field that is no longer in front. They must not land in this one either.
    const other = await openField('After')
    await tap(RIGHT_ALT)
    await noticed('Copied · press Ctrl+V to paste')
    expect(await desktop.run('xclip', '-o', '-selection', 'clipboard')).toBe(LATE)
    expect(await other.send()).toBe('')
  })

  it('is never typed into a password field', async () => {
    const field = await openField('Secret', '--hide-text')
    await say(THANKS)
    await tap(RIGHT_ALT)
    await noticed('Ravvel doesn’t type into password fields')
    expect(await field.send()).toBe('')
    // Counts what all tests up to here have left in the history. Adding, removing or moving a
    // dictation above changes the number.
    expect(await app.history()).toHaveLength(8)
  })

  it.skipIf(ELECTRON)(
    'says by a notification why it failed where a screen reader runs, and only there',
    async () => {
      // Asks for an edit in a field with nothing selected, which fails at once. `seen` is emptied
      // first so that the second call can't be satisfied by the first one's toast.
      const fail = async () => {
        await app.eval('bar', 'seen.length = 0')
        await tap(RIGHT_ALT, 'e')
        await noticed('Select the text to change first')
      }
      const field = await openField('Empty')
      await fail()
      await readScreen(true)
      await fail()
      // Both failures showed a toast, yet the file must hold exactly one line: a notification from
      // the first, without a screen reader, would make it two.
      await expect
        .poll(() => existsSync(notified) && readFileSync(notified, 'utf8'), PATIENCE)
        .toBe('Select the text to change first\n')
      await readScreen(false)
      await field.send()
    },
  )

  it('hears a sentence after a second of typing', async () => {
    const field = await openField('Typing')
    const path = join(desktop.folder, 'typed.wav')
    await desktop.run('flite', '-voice', 'awb', '-t', THANKS, path)
    const typing = recorded(TYPING['on a laptop']!, -16)
    // The typing comes first and the sentence follows in the same recording, so the words have to
    // be found behind the noise.
    const samples = Int16Array.from([...typing, ...samplesOfWav(readFileSync(path))])
    writeFileSync(path, wav(samples, samples))
    await play(path)
    await tap(RIGHT_ALT)
    expect(await field.send()).toBe(THANKS)
  })

  it('leaves its key to a shortcut that opens a page', async () => {
    // The promise is turned into `true` because just its completion matters here, not the note.
    await app.eval('app', 'ravvel.notes.createQuickNote({ folderId: null }).then(() => true)')
    const asks = 'document.activeElement?.dataset.test === "ask-input"'
    await tap(RIGHT_ALT, 'a')
    await app.waitFor('app', asks)
    // In front by now, it closes what it has opened.
    await new Promise((resolve) => setTimeout(resolve, 800))
    await tap(RIGHT_ALT, 'a')
    await app.waitFor('app', '!document.querySelector("[data-test=ask-window]")')
  })

  it('is copied where Ravvel itself is in front, and no field in it has the cursor', async () => {
    await app.openApp('home')
    await app.waitFor('app', 'document.hasFocus()')
    // With a field focused, the text would have a place to go inside the app. Taking the focus
    // away leaves the clipboard.
    await app.eval('app', 'document.activeElement.blur()')
    await say(LATE)
    await tap(RIGHT_ALT)
    await noticed('Copied · press Ctrl+V to paste')
    expect(await desktop.run('xclip', '-o', '-selection', 'clipboard')).toBe(LATE)
  })

  it('changes the selected text', async () => {
    // Nothing here selects the text: the entry opens with its text selected, and the edit relies
    // on that.
    const field = await openField('Draft', '--entry-text=I think that we really should leave.')
    await say('make it shorter', 'e')
    await tap(RIGHT_ALT, 'e')
    await barIs({ phase: 'ready', toast: null })
    expect(await field.send()).toBe('We should leave.')
  })

  it('changes it in other ways with a language model that somebody has named', async () => {
    // A variable, because the model's answer is swapped further down; `playModel` gets a function
    // that looks it up at each request. Inside this test it hides the helper function `play`.
    let play: Parameters<typeof playModel>[0] = () => ({ text: 'Friends, we ought to be going!' })
    const { address, asked, close } = await playModel((it) => play(it))
    // The service must start again after this is set, since a running process doesn't see a change
    // to this one's environment.
    process.env.RAVVEL_LANGUAGE_MODEL = address
    await service.stop()
    await service.start()
    const field = await openField('Letter', '--entry-text=We should leave.')
    await say('make it sound like my grandmother', 'e')
    await tap(RIGHT_ALT, 'e')
    await barIs({ phase: 'ready', toast: null })
    expect(await field.send()).toBe('Friends, we ought to be going!')
    expect(asked[0]!.messages[1]!.content).toMatch(/We should leave.*make it sound like my grandmother/is)
    asked.length = 0
    // Without instructions the sentence is typed as it was said and the model isn't asked at all.
    // With them, the model's answer is typed instead.
    for (const [instructions, typed] of [
      ['', THANKS],
      ['Like my grandmother', 'Friends, we ought to be going!'],
    ]) {
      await ask('styleInstructions.save', 'other', instructions)
      const message = await openField('Thanks')
      await say(THANKS)
      await tap(RIGHT_ALT)
      expect(await message.send()).toBe(typed)
      if (!instructions) expect(asked).toEqual([])
    }
    // Whoever cancels leaves the model to what comes next.
    const left = new Promise((resolve) => {
      play = () => (response) => response.on('close', () => resolve('left'))
    })
    await say(THANKS)
    await tap(RIGHT_ALT)
    // `asked` was emptied before the loop. Its second round made one request and this dictation
    // makes the other, so two means that the model is now being waited for.
    await expect.poll(() => asked.length, PATIENCE).toBe(2)
    await tap('Escape')
    await barIs({ phase: 'ready' })
    // The pause resolves with undefined, so a connection that is never dropped fails the
    // comparison after four seconds and doesn't hang the test.
    expect(await Promise.race([left, pause(4000)])).toBe('left')
    await ask('styleInstructions.save', 'other', '')
    // Removed before the service starts again, so that the tests below run without a language
    // model.
    delete process.env.RAVVEL_LANGUAGE_MODEL
    close()
    await service.stop()
    await service.start()
  })

  it('copies the changed text when the old one isn’t selected any more', async () => {
    const field = await openField('Moved on', '--entry-text=We really should leave.')
    // The delay leaves time to press End while the edit is under way. That key drops the
    // selection, so there is nothing left to replace and the field must keep its old text.
    await service.fault({ route: 'POST /v1/edits', delayMs: 3000 })
    await say('make it shorter', 'e')
    await tap(RIGHT_ALT, 'e')
    await barIs({ phase: 'polishing' })
    await tap('End')
    await noticed('Copied · press Ctrl+V to paste')
    expect(await desktop.run('xclip', '-o', '-selection', 'clipboard')).toBe('We should leave.')
    expect(await field.send()).toBe('We really should leave.')
  })

  it('is typed as it was said when it can’t be translated', async () => {
    await app.settings({ translateInto: 'de' })
    const field = await openField('Brief')
    await say(LATE, 't')
    await tap(RIGHT_ALT, 't')
    await noticed('Typed as said: it couldn’t be translated')
    expect(await field.send()).toBe(LATE)
  })

  it('survives a service that is gone in the middle of a sentence', async () => {
    const field = await openField('Gone')
    await say(THANKS)
    await service.stop('SIGKILL')
    await tap(RIGHT_ALT)
    await noticed('Couldn’t reach Ravvel')
    // The service has to be back before the click, because the toast's button tries the same
    // recording again.
    await service.start()
    await clickBar(TOAST_BUTTON)
    await barIs({ toast: null })
    expect(await field.send()).toBe(THANKS)
  })

  it('reaches History by itself, with its own time, once the service is back', async () => {
    await openField('Train')
    await say(LATE)
    await service.stop('SIGKILL')
    // Taken after the words were said and before they can be delivered, so an item dated by its
    // arrival would come out later than this.
    const stoppedAt = Date.now()
    await tap(RIGHT_ALT)
    await noticed('Couldn’t reach Ravvel')
    await barIs({ toast: null })
    await service.start()
    // The newest item so far is the other sentence, from the test before, so a match on this one
    // can't come from an old dictation.
    const newest = async () => (await app.history())[0]
    await expect.poll(newest).toMatchObject({ formatted: LATE, appBundleId: 'zenity' })
    expect((await newest())!.createdAt).toBeLessThan(stoppedAt)
  }, 90_000)

  it('survives answers that are cut off', async () => {
    const field = await openField('Cut')
    // Both answers are cut, the stream's and that of the plain request, so that neither route can
    // bring the text. The button's new attempt then gets through.
    await service.fault({ route: 'GET /v1/dictation/stream', cutAfterBytes: 100 })
    await service.fault({ route: 'POST /v1/dictations', cutAfterBytes: 20 })
    await say(LATE)
    await tap(RIGHT_ALT)
    await noticed('Something went wrong')
    await clickBar(TOAST_BUTTON)
    await barIs({ toast: null })
    expect(await field.send()).toBe(LATE)
  })

  it('is understood in other languages once a speech model has arrived', async () => {
    const [samples, tones] = ['tones.raw', 'tones.wav'].map((name) => join(desktop.folder, name))
    writeFileSync(samples!, twoTones())
    await desktop.run('ffmpeg', '-f', 's16le', '-ar', '16000', '-i', samples!, tones!)
    // The mark in front of a piece begins a new word: '▁Hallo' and '▁Welt.' become "Hallo Welt."
    // The recording is the same two tones each time, so just the language setting decides the
    // words.
    service.learn({ 'en-US': ['▁Hello', '▁world.'], de: ['▁Hallo', '▁Welt.'] })
    for (const [language, text] of [
      [null, 'Hello world.'],
      ['de', 'Hallo Welt.'],
    ]) {
      await ask('settings.set', { language })
      const field = await openField(`In ${language}`)
      await play(tones!)
      await tap(RIGHT_ALT)
      expect(await field.send()).toBe(text)
    }
    await ask('settings.set', { language: null })
    // Later tests say English sentences again, so both the language and the learned words are put
    // back.
    await service.forget()
  })

  it('survives the helper', async () => {
    const field = await openField('Helper')
    await say(THANKS)
    // No tap ends this dictation: the helper's death does, and what had been said until then must
    // still be typed.
    process.kill(app.helperPid(), 'SIGKILL')
    expect(await field.send()).toBe(THANKS)
  })

  it('waits for its person where the service ends their session while they speak', async () => {
    const [{ id }] = (await app.history()) as [HistoryItem]
    await openField('Session')
    await say(LATE)
    const refuse = { code: 'unauthorized', message: 'No', reason: 'device_revoked' } as const
    // The refusal answers a request that has nothing to do with the dictation. Repolishing an old
    // item is merely what lets the app learn of its lost session while it listens.
    await service.fault({ route: 'POST /v1/dictations/repolish', refuse })
    await ask('history.repolish', id)
    await noticed('You’re signed out, so dictation is off')
    await signIn()
    const newest = async () => (await app.history())[0]
    await expect.poll(newest, PATIENCE).toMatchObject({ formatted: LATE, appBundleId: 'zenity' })
  })

  it('survives the application', async () => {
    await ask('settings.set', { training: false })
    await openField('Application')
    await say(LATE)
    const killed = app
    killed.process.kill('SIGKILL')
    await killed.exited({ keep: true })
    // `open` is about to replace `app`, and the killed one's lines would be out of reach for the
    // log test at the end.
    logged.push(...killed.log)
    // These limits stay in force for the rest of the suite; the next test needs the six seconds.
    await open({ RAVVEL_STREAM: 'off', RAVVEL_MAX_SECONDS: '6' })
    killed.forget()
    const newest = async () => (await app.history())[0]
    await expect.poll(newest, PATIENCE).toMatchObject({ formatted: LATE, appBundleId: 'zenity' })
  })

  it('ends at its longest, and its recording is given away only by those who share theirs', async () => {
    await ask('settings.set', { training: true })
    const refuse = { code: 'bad_request', message: 'No' } as const
    await service.fault({ route: 'PUT /v1/dictations/:id/raw-audio', times: 9, refuse })
    const field = await openField('Long')
    await say(THANKS)
    // Nothing taps the key a second time: the limit of six seconds, set when the app was last
    // started, ends the dictation.
    await noticed('Stopped at 0:06')
    expect(await field.send()).toBe(THANKS)
    await app.logged(/raw audio/)
    // This app also delivered the dictation recovered in the test before, made with training off.
    // A second line would mean that its recording had been offered too.
    expect(app.log.filter((line) => line.includes('raw audio'))).toHaveLength(1)
  })

  // Has to stay last, as it searches what the others have written. The pattern takes a piece of
  // each sentence used often above; new sentences need theirs added.
  it('leaves none of its words in a log', () => {
    const reports = readFileSync(join(dataDir, 'dictations.jsonl'), 'utf8')
    expect([...logged, ...app.log, reports].join('\n')).not.toMatch(/thank|minutes|shorter|should leave/i)
  })
})
