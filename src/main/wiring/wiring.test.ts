/*
 * Checks single wiring functions of the main process without Electron. The larger cases pass in
 * hand-made, incomplete parts cast to Parts, so a function that starts to read another part needs
 * it added here. Order and timing are steered by hand: one case holds a promise open to place a
 * sign-in inside a sign-out, another moves a fake clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { unsupportedBackend } from '../launch/login-item'
import { offReporter } from '../reports/reporter'
import { DEFAULT_SETTINGS } from '../settings'
import { emptyParts, type Parts } from './parts'
import { reportFromPage } from './reports'
import { followSession } from './session'
import { changeSettings } from './settings'
import { Refreshes } from './sync'
import { afterClosing } from './windows'

// Vitest lifts this above the imports, so modules that import electron get an empty object in its
// place.
vi.mock('electron', () => ({}))

it.each([
  [true, false, 'hide'],
  [false, false, 'quit'],
  [false, true, 'hide'],
])(
  'a closed window with “Minimize to tray” %s, while recording %s: %s',
  (minimizeToTray, isRecording, then) => {
    expect(afterClosing({ ...DEFAULT_SETTINGS, minimizeToTray }, isRecording)).toBe(then)
  },
)

// Reading a part too early throws with the part's name, rather than giving an undefined that fails
// somewhere else.
it('names a part that is read before it is built', () => {
  expect(() => emptyParts().store).toThrow('"store"')
})

describe('a sign-out while a meeting is being recorded', () => {
  it('closes the notes once the recording is kept, and never those of the next person', async () => {
    const opened: Array<string | null> = []
    const settings = { notesSeenAt: 0 }
    // Becomes the resolver of suspend's promise once suspend is called; calling it then stands for
    // the recording being kept.
    let keepRecording = () => {}
    let person: string | null = 'amy'
    let tell: (event: string, info: object | null) => void = () => {}
    const nothing = () => {}
    const store = {
      personId: 'amy' as string | null,
      open(personId: string | null) {
        this.personId = personId
        opened.push(personId)
      },
      migrate: () => 0,
    }
    const suspend = () =>
      new Promise<void>((resolve) => {
        keepRecording = resolve
      })
    followSession({
      account: {
        onSession: (listener: typeof tell) => {
          tell = listener
        },
        onAccountDeleted: nothing,
        person: () => person && { personId: person },
      },
      launch: { dataDir: '' },
      notes: {
        store,
        meeting: { resume: nothing, suspend },
        offers: { detector: { refresh: nothing, refreshCalendar: nothing } },
      },
      sync: { stop: async () => {}, poke: nothing },
      personal: { startSync: nothing },
      settings: { get: () => settings, remember: (patch: object) => Object.assign(settings, patch) },
      store: { signOut: nothing },
      dictation: { endSession: nothing, resumePending: nothing },
      setupSteps: { dispose: async () => {} },
      listen: {
        reader: { stop: nothing },
        stream: { clear: nothing },
        downloads: { signOut: nothing, resumeAll: nothing },
      },
      home: { forgetMeeting: nothing },
      microphoneTest: { stop: async () => {} },
      windows: { broadcast: nothing },
    } as unknown as Parts)

    // The sign-out starts first and waits on suspend. The next person signs in during that wait,
    // and only then is the recording kept. A late open(null) from the sign-out would now close the
    // notes of the wrong person.
    person = null
    tell('signedOut', null)
    expect(opened).toEqual([])
    person = 'ben'
    tell('signedIn', { personId: 'ben' })
    keepRecording()
    // What follows the recording runs asynchronously, so the test polls until the store has been
    // opened for the new person.
    await vi.waitFor(() => expect(opened.at(-1)).toBe('ben'))
    expect(opened).not.toContain(null)
    // Notes that were written up before the first sign-in are no news.
    expect(settings.notesSeenAt).toBeGreaterThan(0)
  })
})

it('applies a setting also where the disk is too full to keep it', async () => {
  let settings = DEFAULT_SETTINGS
  const setRate = vi.fn()
  const broadcast = vi.fn()
  const parts = {
    settings: {
      get: () => settings,
      // Changes the value in memory and then fails, as a write to a full disk would.
      // changeSettings must pass the error on, yet the new rate must still reach the reader and
      // the windows.
      set(patch: object) {
        settings = { ...settings, ...patch }
        throw new Error('ENOSPC')
      },
    },
    launch: {},
    loginItem: unsupportedBackend,
    secrets: { get: () => null },
    training: {},
    store: {},
    helper: { keys: { applySettings: async () => {} } },
    listen: { reader: { setRate } },
    windows: { broadcast },
  } as unknown as Parts
  await expect(changeSettings(parts, { readRate: 2 })).rejects.toThrow('ENOSPC')
  expect(setRate).toHaveBeenCalledWith(2)
  expect(broadcast).toHaveBeenCalledWith('settingsChanged', expect.objectContaining({ readRate: 2 }))
})

describe('Refreshes', () => {
  beforeEach(() => {
    vi.useFakeTimers({ now: 1_000_000 })
  })
  afterEach(() => {
    vi.useRealTimers()
  })

  it('ask the service rarely, and let the pages read again once nobody here is writing', () => {
    const asked = { poke: 0, me: 0, pages: 0 }
    const refreshes = new Refreshes({
      sync: { running: true, poke: () => void asked.poke++ },
      useFake: () => false,
      refreshMe: () => void asked.me++,
      pokeWorkspacePages: () => void asked.pages++,
    })
    for (let focus = 0; focus < 3; focus++) refreshes.focused()
    expect(asked).toEqual({ poke: 1, me: 1, pages: 0 })

    // Three calls within the delay end in a single request, so me goes from 1 to 2 and not to 4.
    for (let change = 0; change < 3; change++) refreshes.refreshMeSoon()
    vi.advanceTimersByTime(5000)
    expect(asked.me).toBe(2)

    // Own writing holds the pages back: a sync pass 3000 ms after it reaches none of them, and
    // they are told 1000 ms later.
    refreshes.wrote()
    vi.advanceTimersByTime(3000)
    refreshes.synced()
    expect(asked).toEqual({ poke: 2, me: 2, pages: 0 })
    vi.advanceTimersByTime(1000)
    expect(asked.pages).toBe(1)
    // Three passes in a row lead to one more page refresh within 2000 ms, taking pages from 1 to
    // 2; the minute after it shows that none was left over.
    for (let pass = 0; pass < 3; pass++) refreshes.synced()
    expect(asked).toEqual({ poke: 2, me: 3, pages: 1 })
    vi.advanceTimersByTime(2000)
    expect(asked.pages).toBe(2)
    vi.advanceTimersByTime(60_000)
    expect(asked.pages).toBe(2)
  })
})

it('passes on what a page reports only in a form that can hold no texts', () => {
  const error = vi.fn()
  const reporter = { ...offReporter, error }
  // A report with free words as its area, and one that is null, are dropped whole rather than
  // passed on in part.
  reportFromPage(reporter, { area: 'my diary', code: 'x' })
  reportFromPage(reporter, null)
  expect(error).not.toHaveBeenCalled()
  reportFromPage(reporter, { area: 'history', code: 'list', message: 'm'.repeat(2000) })
  // The description is a fixed text and not the page's own. The page's message travels in the
  // failure, cut from 2000 to 1000 characters.
  const [area, code, description, failure] = error.mock.calls[0]!
  expect([area, code, description]).toEqual(['history', 'list', 'Uncaught error in a window'])
  expect(failure.message).toHaveLength(1000)
})
