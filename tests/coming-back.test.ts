/*
 * Compares two copies of the app page after a change: one that was open when the change came, and
 * one loaded afresh in a hidden window. For each push channel, a table gives the place to look at,
 * the action that causes the push, and a text that proves it has arrived. The cases share one
 * running application and go in the table's order, so later ones build on notes, folders and
 * calendar events that earlier ones left. The last tests walk through the pages and end a
 * dictation by closing the window.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { until } from '../companions/helper/testing'
import { APP_PAGES, type PushKey } from '../src/shared/ipc'
import type { LocalNote, NoteFolder } from '../src/shared/records/notes'
import { ROOT } from './control'
import { calendarNow, MeetingRun, missing } from './meeting-run'

/** Where in the app window, as the test control names places. */
interface Place {
  page: string
  id?: string
  sub?: string
}

/** Something that lasts. */
interface State {
  /**
   * A function, because the ids of the notes are known only once earlier cases have run.
   */
  place(): Place
  begin(): Promise<unknown>
  /** What the page says of it that is there when it begins. */
  says: string
}

const REFUSAL = { code: 'internal', message: 'no', status: 500 } as const

/** Whatever can be read and pressed on a page, and how it stands. */
const SIGHT = `(() => {
  const states = ['data-test', 'data-failed', 'aria-pressed', 'aria-checked', 'aria-busy']
  const controls = document.querySelectorAll('button, input, select, [role="radio"], [role="switch"]')
  return [
    JSON.stringify(document.documentElement.dataset),
    ...document.body.innerText.split('\\n'),
    ...[...controls].map((it) => [...states.map((name) => it.getAttribute(name)), it.disabled, it.value].join(' ')),
  ]
})()`

describe.skipIf(missing.length > 0)('a page that comes back', () => {
  let run: MeetingRun
  let quick: string
  let meeting: string

  /** It has been open all the time. */
  const own = { eval: <T>(code: string) => run.app.eval<T>('app', code) }
  /** It begins anew beside it, as after a crash, or when the window was closed. */
  const next = {
    // Each call of `inMain` is a separate run of code, so the window is kept on `process.next`
    // between them. The code is quoted once more to survive as a string inside that script.
    eval: <T>(code: string) =>
      run.app.inMain<T>(`return process.next.webContents.executeJavaScript(${JSON.stringify(code)})`),
    // Replaces the window of the case before. The new one takes the bounds, the address and the
    // bridge of the open window, so that a difference in sight comes from what the page knows and
    // not from its size.
    async begin() {
      const preload = JSON.stringify(join(ROOT, 'out/bridge/index.cjs'))
      await run.app.inMain(`
        const { BrowserWindow } = electron
        const own = BrowserWindow.getAllWindows().find((it) => it.webContents.getURL().includes('/app/'))
        process.next?.destroy()
        process.next = new BrowserWindow({ ...own.getBounds(), show: false, webPreferences: { preload: ${preload} } })
        await process.next.loadURL(own.webContents.getURL())`)
      // The page may set up its test control only after loading has finished, and `go` calls it.
      await until('the next page', async () => expect(await next.eval('!!window.__ravvelTest')).toBe(true))
    },
  }
  // Empty strings stand in for what a place leaves out. `void` drops the result, so this doesn't
  // wait for the page to be drawn; callers wait for what they need.
  const go = (page: typeof own, place: Place) =>
    page.eval(`void window.__ravvelTest(${JSON.stringify({ id: '', sub: '', open: '', ...place })})`)
  const press = async (test: string) => {
    const button = `document.querySelector('[data-test="${test}"]')`
    await run.app.waitFor('app', `!!${button}`)
    await own.eval(`${button}.click()`)
  }
  const settings = (sub = '') => ({ page: 'settings', sub })

  // Takes both sights anew on each try for up to 5 seconds. If they still differ, one last
  // comparison outside `until` decides, and its own error shows which lines are unequal.
  async function expectSameSight(): Promise<void> {
    const compare = async () => expect(await next.eval(SIGHT)).toEqual(await own.eval(SIGHT))
    // Clocks go on between two looks, and answers take a moment.
    await until('the same sight', compare, 5000).catch(compare)
  }

  beforeAll(async () => {
    run = await MeetingRun.begin()
  })
  afterAll(() => run?.end())

  /** By the channel that tells of it; null where a channel asks for something, or speaks to another window. */
  const STATES: Record<PushKey, State | null> = {
    historyChanged: {
      place: () => ({ page: 'history' }),
      begin: () => run.app.seed([{ formatted: 'Book the room.' }]),
      says: 'Book the room.',
    },
    settingsChanged: {
      place: settings,
      begin: () => run.ask('settings.set', { keepHistory: 'year' }),
      says: 'History kept 1 year',
    },
    themeChanged: {
      place: settings,
      begin: () => run.ask('settings.set', { appearance: 'light' }),
      says: 'Appearance',
    },
    permissionsChanged: {
      place: settings,
      begin: () => run.app.command('simulatePermission', { name: 'microphone', state: 'denied' }),
      says: 'Turn on microphone input for Ravvel',
    },
    updateChanged: {
      place: () => settings('about'),
      begin: () => run.app.command('updateShow', { state: { state: 'ready', version: '9.9.9' } }),
      says: '9.9.9',
    },
    accountChanged: {
      place: () => ({ page: 'home' }),
      begin: () => run.ask('workspace.create', 'Harbour'),
      says: 'Harbour',
    },
    wsPoke: {
      place: () => ({ page: 'workspace', sub: 'members' }),
      async begin() {
        // Asks which workspace is active now instead of relying on an id from the case that
        // created "Harbour".
        const { activeWorkspaceId } = await run.ask<{ activeWorkspaceId: string }>('account.get')
        await run.ask('workspace.invite', activeWorkspaceId, ['ben@example.com'])
      },
      says: 'ben@example.com',
    },
    libraryChanged: {
      place: () => ({ page: 'dictionary' }),
      begin: () => run.ask('library.addWord', 'Quayside', 'private'),
      says: 'Quayside',
    },
    listenChanged: {
      place: () => ({ page: 'listen' }),
      begin: () => run.ask('listen.addLinkOrText', 'The harbour was quiet in the morning.'),
      says: 'The harbour',
    },
    calendarChanged: {
      place: () => settings('sources'),
      async begin() {
        // The test plays the browser here: it finds the page that the application opened, posts a
        // calendar file to it, and comes back through the application's own link.
        await run.ask('calendar.connect')
        const form = new FormData()
        form.set('file', new File([calendarNow('Budget', 1)], 'own.ics'))
        await fetch(await run.app.openedPage('/calendar?'), { method: 'POST', body: form })
        await run.app.command('openUrl', { url: 'ravvel://sources/calendar' })
      },
      says: 'Disconnect',
    },
    notesDetected: {
      place: () => ({ page: 'notes' }),
      // Nothing to do: the "Budget" event comes from the file posted for calendarChanged, so that
      // case has to run before this one.
      begin: async () => {},
      says: 'Budget',
    },
    notesChanged: {
      place: () => ({ page: 'notes' }),
      async begin() {
        // The id serves notesQuickDictation and the last test as well.
        quick = (await run.ask<LocalNote>('notes.createQuickNote', { typed: 'Milk' })).id
      },
      says: 'Milk',
    },
    notesQuickDictation: {
      place: () => ({ page: 'notes', id: quick }),
      begin: () => press('quick-speak'),
      says: 'Listening',
    },
    notesMeetingPanel: {
      place: () => ({ page: 'notes', id: meeting }),
      async begin() {
        meeting = await run.start('Launch')
        // `place()` was first called before the meeting had an id, so the open window is brought
        // to the note here.
        await go(own, { page: 'notes', id: meeting })
      },
      says: 'Stop and write up',
    },
    notesLive: {
      place: () => ({ page: 'notes', id: meeting }),
      async begin() {
        // Beside the call, even a page that has crashed leads to what is recorded.
        await next.begin()
        await until('the note', async () => expect(await next.eval(SIGHT)).toContain('Stop and write up'))
        // Pausing waits until the fresh page has shown the running recording, as "Stop and write
        // up" is looked for before.
        await run.ask('notes.pause')
      },
      says: 'Paused',
    },
    notesAutoStopped: {
      place: () => ({ page: 'notes', id: meeting }),
      async begin() {
        // The case before left the recording paused, and no words would come.
        await run.ask('notes.resume')
        // There must be something to write up before the recording is cut off below.
        await until('words', async () =>
          expect((await run.note(meeting))!.transcript.length).toBeGreaterThan(0),
        )
        // The next file can't be written.
        rmSync(join(run.dataDir, 'meetings', meeting), { recursive: true })
        await until('the write-up', async () => expect((await run.note(meeting))!.status).toBe('done'))
      },
      says: 'Resume',
    },
    notesEnhanceEvent: {
      place: () => ({ page: 'notes', id: meeting }),
      async begin() {
        // The refusal has to be in place before the request, or the write-up could succeed and
        // show no error.
        await run.service.fault({ route: 'POST /v1/notes/:id/enhance', refuse: REFUSAL })
        await run.ask('notes.enhance', meeting, 'standup')
      },
      says: 'Something went wrong',
    },
    notesAutosent: {
      place: () => ({ page: 'notes' }),
      async begin() {
        await run.ask('notes.connect', 'slack')
        await fetch(`${await run.app.openedPage('/connect/slack')}&team=Acme`)
        const { folder } = await run.ask<{ folder: NoteFolder }>('notes.createFolder', 'Sales')
        const to = { provider: 'slack', id: 'C03', name: '#sales' }
        // The folder gets its destination and the service its refusal first; moving the note into
        // the folder then sets off the sending that fails.
        await run.ask('notes.setFolderSend', folder.id, to)
        await run.service.fault({ route: 'POST /v1/notes/:id/autosend', refuse: REFUSAL })
        await run.ask('notes.move', meeting, 'Sales')
      },
      says: 'Could not post to #sales',
    },
    uiLocale: {
      place: settings,
      // Stands last of the cases, because the texts that the others wait for are English.
      begin: () => run.ask('settings.set', { uiLanguage: 'de' }),
      says: 'Einstellungen',
    },
    appNavigate: null,
    wsJoinCard: null,
    listenControl: null,
    analyticsError: null,
    micTestState: null,
    shortcutsKey: null,
    shortcutsCancelled: null,
    windowMaximizedChanged: null,
    setupTest: null,
    setupPractice: null,
    setupListen: null,
    barView: null,
    barRead: null,
    promptMeeting: null,
    nubState: null,
  }

  // Object.entries keeps the order in which the channels are written, which the cases depend on.
  // Channels with null drop out, but the Record type still demands an entry for each one.
  it.each(Object.entries(STATES).filter((it): it is [string, State] => it[1] !== null))(
    'finds what %s tells',
    async (_key, { place, begin, says }) => {
      // The open window is at the place before the change begins, so it has to learn of it while
      // showing the page.
      await go(own, place())
      await begin()
      await run.app.waitFor('app', `document.body.innerText.includes(${JSON.stringify(says)})`)
      await next.begin()
      await go(next, place())
      await expectSameSight()
      // Leaves the page and returns within the same window, so the page is also built again there
      // and compared with the untouched fresh one.
      await go(own, { page: 'style' })
      await go(own, place())
      await expectSameSight()
    },
  )

  it('finds the same on every page', async () => {
    await go(own, settings())
    await run.app.waitFor('app', `!!document.querySelector('[data-test="set-about"]')`)
    // Turns "set-about" into "about", the name that a place takes as its `sub`.
    const rows = `[...document.querySelectorAll('button[data-test^="set-"]')].map((it) => it.dataset.test.slice(4))`
    const subs = await own.eval<string[]>(rows)
    // Guards against a selector that finds hardly any rows, with which the loop below would pass
    // without looking at the settings.
    expect(subs.length).toBeGreaterThan(10)
    const pages = [...APP_PAGES, 'workspace'].map((page) => ({ page }))
    for (const place of [...pages, ...subs.map(settings)]) {
      const before = await own.eval(SIGHT)
      await go(own, place)
      // Without this wait the old page could still be standing when the sights are compared. It
      // also means that two places in a row must look different.
      await until('another page', async () => expect(await own.eval(SIGHT)).not.toEqual(before))
      await go(next, place)
      await expectSameSight()
    }
  })

  // Comes last because it closes the window that the other tests drive. The state is still asked
  // for afterwards, so the application itself must go on running.
  it('has ended its dictation into a note by going', async () => {
    await go(own, { page: 'notes', id: quick })
    await press('quick-speak')
    await until('the microphone', async () => expect((await run.app.state()).bar.phase).toBe('listening'))
    await run.app.command('closeApp')
    await until('its end', async () => expect((await run.app.state()).bar.phase).toBe('ready'))
  })
})
