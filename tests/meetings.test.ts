/*
 * Pretends to be in a call by running a copy of `pacat` under the name of a calling program, then
 * checks the prompt, the recording, the pill and the finished note. One desktop, service and
 * application serve all the tests, which run in order and build on each other's state. The tests
 * with a calendar remove their notes and disconnect it, because a later one expects a page with a
 * single row. Requests go through the main process into a window found by its title, while clicks
 * come from a real pointer moved by `xdotool`.
 */
import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, until, VirtualDesktop } from '../companions/helper/testing'
import type { MeetingLiveState, StartNoteAnswer } from '../src/shared/records/meeting'
import type { LocalNote, NotesPage } from '../src/shared/records/notes'
import { type RunningApp, startApp } from './control'
import { calendarNow } from './meeting-run'
import { SpeakingService } from './service'

const missing = missingPrograms(['flite', 'ffmpeg', 'zenity'])
if (missing.length > 0) console.warn(`Calls are not tested: ${missing.join(', ')} not installed`)

const PATIENCE = { timeout: 60_000, interval: 300 }
/** Electron speaks with the desktop's own notifications, which a bare desktop lacks. */
const ELECTRON = process.env.RAVVEL_ELECTRON !== undefined
const PROMPT = 'Ravvel meeting prompt'
const PILL = 'Ravvel recording pill'
/** A call that ends earlier doesn't end its recording. */
const LEAST_SECONDS = 15

describe.skipIf(missing.length > 0)('a call', () => {
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  // This gives source text for the main process, not a window. Where no window has the title,
  // `isVisible` answers false, but `inPage` throws.
  const windowOf = (title: string) =>
    `electron.BrowserWindow.getAllWindows().find((it) => it.getTitle() === ${JSON.stringify(title)})`
  const isVisible = (title: string) => app.inMain<boolean>(`return ${windowOf(title)}?.isVisible() ?? false`)
  /** Runs code in the page of a window. */
  const inPage = <T>(title: string, code: string) =>
    app.inMain<T>(`return ${windowOf(title)}.webContents.executeJavaScript(${JSON.stringify(code)})`)
  const ask = <T>(call: string, ...args: unknown[]) =>
    inPage<T>('Ravvel', `ravvel.${call}(...${JSON.stringify(args)})`)

  /** Moves the person's own pointer there, until the page sees it. */
  async function point(title: string, selector: string): Promise<void> {
    // The target is the window's corner plus the element's centre in the page: a window at 100
    // with an element at 20 that is 40 wide gives 100 + 20 + 20 = 140. This holds as long as the
    // page begins at the window's corner.
    const { x, y } = await app.inMain<{ x: number; y: number }>(`return ${windowOf(title)}.getBounds()`)
    const code = `(({ x, y, width, height }) => [x + width / 2, y + height / 2])(document.querySelector('${selector}').getBoundingClientRect())`
    await until(`the pointer on ${selector}`, async () => {
      const [left, top] = await inPage<[number, number]>(title, code)
      // First one pixel to the right, then the spot itself, so that the pointer moves even if it
      // was there already. Without movement the page might not notice the hover.
      for (const nudge of [1, 0]) {
        await desktop.run('xdotool', 'mousemove', `${Math.round(x + left) + nudge}`, `${Math.round(y + top)}`)
      }
      expect(await inPage(title, `document.querySelector('${selector}').matches(':hover')`)).toBe(true)
    })
  }

  /** A program that listens as the real one does in a call. */
  async function joinCall(name = 'zoom') {
    const program = join(desktop.folder, name)
    // The copy is made once for each name and used again by later calls under that name.
    if (!existsSync(program)) copyFileSync(await desktop.run('which', 'pacat'), program)
    const call = desktop.spawn(program, ['--record', '--device=mic'])
    // The recorded sound pours into this pipe. Left unread, it would fill up and block the
    // program.
    call.stdout!.resume()
    return call
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    const settings = { serviceUrl: service.address, meetingPanelDock: false }
    // Plays the desktop's notifications, and somebody who clicks each.
    const notify = join(desktop.folder, 'notify-send')
    // The script writes its arguments, one per line, to `notify-send.said` beside itself and then
    // prints `default`, which stands for the click. The file is overwritten each time, so it holds
    // the last notification.
    writeFileSync(notify, '#!/bin/sh\nprintf "%s\\n" "$@" > "$0.said"\necho default\n', { mode: 0o755 })
    // The desktop's folder comes first in PATH, so this `notify-send` is found before an installed
    // one.
    const env = {
      PATH: `${desktop.folder}:${process.env.PATH}`,
      RAVVEL_MEETING_LEAST_SECONDS: String(LEAST_SECONDS),
    }
    app = await startApp({ desktop, fake: false, testing: false, settings, env })
    await app.logged(/helper .* ready/)
    // `ask` runs in the page of this window, so the window has to exist before the sign-in.
    await until('the app window', async () => expect(await isVisible('Ravvel')).toBe(true))
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    expect(await ask('account.emailVerify', 'ada@example.com', devCode)).toMatchObject({ ok: true })
  })

  afterAll(async () => {
    // A failed start may leave some of these unset; the others are still closed.
    await app?.quit()
    await service?.close()
    await desktop?.close()
  })

  /** An event goes on now, in a calendar that the person has connected. */
  async function planned(title: string): Promise<void> {
    // Keeps the address instead of opening a browser. The test then posts the calendar file to
    // that page itself, so this must be in place before `calendar.connect`.
    await app.inMain(`electron.shell.openExternal = async (url) => { process.ravvelOpened = url }`)
    expect(await ask('calendar.connect')).toEqual({ ok: true })
    const form = new FormData()
    form.set('file', new File([calendarNow(title)], 'own.ics'))
    const page = await app.inMain<string>('return process.ravvelOpened')
    expect((await fetch(page, { method: 'POST', body: form })).ok).toBe(true)
  }

  it('that the calendar announced is recorded without a word, where the person wants that', async () => {
    await planned('Budget')
    // Shows the prompt with no call going on, so that it can be dismissed before the real call
    // joins.
    await ask('prompt.preview')
    await expect.poll(() => inPage(PROMPT, 'document.body.innerText'), PATIENCE).toContain('Budget')
    await point(PROMPT, '.prompt-text')
    await point(PROMPT, '[data-test="prompt-dismiss"]')
    await desktop.run('xdotool', 'click', '1')
    await expect.poll(() => isVisible(PROMPT), PATIENCE).toBe(false)

    // From here a call starts its recording without a click. The setting is turned off again at
    // the end, since a later test waits for the prompt.
    await ask('settings.set', { autoStartCalendarMeetings: true })
    const call = await joinCall()
    await expect.poll(() => ask('notes.current'), PATIENCE).toBeTruthy()
    const id = await ask<string>('notes.current')
    expect(await ask('notes.get', id)).toMatchObject({ title: 'Budget', calendarEvent: { title: 'Budget' } })
    expect(await isVisible(PROMPT)).toBe(false)
    call.kill()
    await ask('notes.stop')
    // The next call is another one only once this one is known to be over.
    await expect.poll(() => ask('notes.detected'), PATIENCE).toBeNull()
    await ask('notes.remove', id)
    await ask('settings.set', { autoStartCalendarMeetings: false })
    expect(await ask('calendar.disconnect')).toEqual({ ok: true })
  })

  // Each row names the programs that join during one note and the state its mail to the guests
  // must then have: one program leaves it scheduled, two cancel it.
  it.each([
    ['of one application goes to the guests of its event', ['zoom'], 'scheduled'],
    ['is mailed to nobody by itself when another one was recorded with it', ['zoom', 'slack'], 'cancelled'],
  ])('%s', async (_what, programs, status) => {
    await planned('Budget')
    const answer = await ask<StartNoteAnswer>('notes.start', 'meeting', 'Budget')
    const id = answer.ok ? answer.id : ''
    for (const program of programs) {
      // The programs join one after the other, each killed before the next, while the same note
      // goes on recording.
      const call = await joinCall(program)
      await desktop.speak('We decided to meet on Friday.')
      // Long enough that the call is noticed.
      for (let times = 0; times < 3; times++)
        await desktop.run('paplay', '--device=speaker', join(desktop.folder, 'words.wav'))
      call.kill()
    }
    await ask('notes.stop')
    // The state of the mail is read only once the note is done.
    await expect.poll(async () => (await ask<LocalNote>('notes.get', id)).status, PATIENCE).toBe('done')
    expect(await ask('notes.attendeeSend', id)).toMatchObject({ status })
    await ask('notes.remove', id)
    expect(await ask('calendar.disconnect')).toEqual({ ok: true })
  })

  it('is noticed, recorded after one click, shown while it lasts, and written up when it is over', async () => {
    const call = await joinCall()
    await expect.poll(() => isVisible(PROMPT), PATIENCE).toBe(true)
    await point(PROMPT, '[data-test="prompt-go"]')
    await desktop.run('xdotool', 'click', '1')
    await expect.poll(() => ask('notes.current'), PATIENCE).toBeTruthy()
    const id = await ask<string>('notes.current')
    const note = () => ask<LocalNote>('notes.get', id)
    expect(await isVisible(PROMPT)).toBe(false)
    expect(await isVisible(PILL)).toBe(false)

    // With another program's window in front, the pill appears; it was hidden until then. This
    // window stays open, and the last test brings it forward again.
    desktop.spawn('zenity', ['--info', '--title=Slides'])
    await desktop.windowInFront('Slides')
    await expect.poll(() => isVisible(PILL), PATIENCE).toBe(true)

    // Beside the call, the window says the same as long as it shows the notes.
    await ask('notes.dockMeetingPanel', true)
    await expect.poll(() => isVisible(PILL), PATIENCE).toBe(false)
    // The panel is still docked here, but the window has left the notes, so the pill has to come
    // back.
    await inPage('Ravvel', `__ravvelTest({ page: 'settings' })`)
    await expect.poll(() => isVisible(PILL), PATIENCE).toBe(true)
    await ask('notes.dockMeetingPanel', false)

    // One sentence is spoken for the person's side, and the same sound is played to the speaker
    // for the other side. Comparing sets ignores how many turns each side gets.
    await desktop.speak('We decided to meet on Friday.')
    await desktop.run('paplay', '--device=speaker', join(desktop.folder, 'words.wav'))
    await expect
      .poll(async () => new Set((await note()).transcript.map(({ speaker }) => speaker)), PATIENCE)
      .toEqual(new Set(['You', 'Them']))
    await point(PILL, '.nub-pill')
    await expect.poll(() => inPage(PILL, 'document.body.innerText'), PATIENCE).toContain('Friday')

    // The listeners are set while the call still runs, so the countdown and the write-up can't
    // slip past them. The closing `true` gives the script a plain value to answer with.
    const live = `window.told = []; window.state = null
      ravvel.notes.onEnhanceEvent((event) => told.push(event.lines.length))
      ravvel.notes.onLive((next) => { state = next }); true`
    await inPage('Ravvel', live)
    const state = () => inPage<MeetingLiveState | null>('Ravvel', 'state')
    // A call killed at 15 seconds or sooner could leave the recording running, and the countdown
    // below would never come.
    await expect.poll(async () => (await state())?.secs, PATIENCE).toBeGreaterThan(LEAST_SECONDS)
    call.kill()
    // As long as there is no countdown, the comparison fails and the poll goes on.
    await expect.poll(async () => (await state())?.autoStopCountdownSecs, PATIENCE).toBeLessThanOrEqual(10)
    await expect.poll(async () => (await note()).status, PATIENCE).toBe('done')
    expect(await isVisible(PILL)).toBe(false)
    // More than one distinct number of lines means that the write-up arrived in steps rather than
    // all at once.
    expect(new Set(await inPage<number[]>('Ravvel', 'told')).size).toBeGreaterThan(1)
    expect(await ask<NotesPage>('notes.page', {})).toMatchObject({
      rows: [{ id, title: 'Zoom meeting', status: 'done' }],
    })
  })

  it.skipIf(ELECTRON)('is offered by a notification where no prompt can be shown', async () => {
    // The prompt's window now throws when it should be shown, which leaves the notification as the
    // way to offer the recording.
    await app.inMain(`${windowOf(PROMPT)}.showInactive = () => { throw new Error('no room') }`)
    await joinCall('slack')
    await expect.poll(() => ask('notes.current'), PATIENCE).toBeTruthy()
    // The script writes the text before it answers with the click, so the file is there once the
    // recording runs.
    const said = readFileSync(join(desktop.folder, 'notify-send.said'), 'utf8')
    expect(said).toContain('Huddle detected\nSlack call detected — click to start taking notes.')
  })

  it('lets the application quit while something is recorded', async () => {
    // The pill shows only with another window in front, so the one from the earlier test is
    // activated again.
    await desktop.run('xdotool', 'search', '--name', 'Slides', 'windowactivate')
    expect(await ask('notes.start', 'voice')).toMatchObject({ ok: true })
    await expect.poll(() => isVisible(PILL), PATIENCE).toBe(true)
    expect(await app.quit()).toBe(0)
  })
})
