/*
 * Wires the real permission keeper, key handling and readiness listeners together over a fake
 * helper that answers from a table. A test emits helper events, lets the promises they start run
 * out, then reads the commands the helper was sent, the settings and the permissions pushed to the
 * windows. Settings and answers can be changed between steps, so a layout change or a refusal can
 * be played after setup.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Permissions } from '../../shared/records/permissions'
import type { Settings } from '../../shared/records/settings'
import { defaultSettingsForPlatform } from '../settings'
import { HelperKeys, type KeysDeps } from './keys'
import { HelperError, type HelperManager, type HelperRecord } from './manager'
import { type PermissionDeps, PermissionKeeper } from './permissions'
import { keepHelperReady, type ReadinessDeps } from './readiness'

const GRANTED = {
  accessibility: 'granted',
  inputMonitoring: 'granted',
  postEvents: 'granted',
  microphone: 'granted',
}

/** The whole of the helper's side of the application, over a helper that is only a table of answers. */
function build(platform: string, over: Partial<PermissionDeps & KeysDeps & ReadinessDeps> = {}) {
  // Each command is kept as its name, a space and its fields in JSON, in the order of the calls.
  const heard: string[] = []
  const log: string[] = []
  // Looked up at each call, so a test can replace an entry after building. An `Error` entry makes
  // the command fail, and a command without an entry is answered with its event name alone.
  const answers: Record<string, object | Error> = {
    startHotkey: { state: 'active' },
    keyboardLayout: { altGr: false },
  }
  // Holds one listener per event: a second registration for the same event would replace the
  // first.
  const listeners = new Map<string, (record: HelperRecord) => void>()
  const helper = {
    state: 'ready' as const,
    on: (event: string, listener: (record: HelperRecord) => void) => {
      listeners.set(event, listener)
      return () => {}
    },
    call: async (cmd: string, fields: object = {}) => {
      // Recorded before the answer is looked up, so a command that fails still shows up in
      // `heard`.
      heard.push(`${cmd} ${JSON.stringify(fields)}`)
      const answer = answers[cmd]
      if (answer instanceof Error) throw answer
      // The event is the command's own name unless the answer overrides it. A plain reply to
      // `requestPermission` is therefore not a `permissions` event, and the keeper leaves its
      // states as they were.
      return { event: cmd, ...answer }
    },
  }
  let record: Settings = defaultSettingsForPlatform(platform)
  const settings = {
    get: () => record,
    set: (patch: Partial<Settings>) => {
      // Replaces the record instead of changing it, so a `before` that a test holds keeps its old
      // values.
      record = { ...record, ...patch }
      return record
    },
    remember: (patch: Partial<Settings>) => void settings.set(patch),
  }
  // Spread last into the dependencies of all three parts, so whatever a test passes in `over` wins
  // over the defaults.
  const shared = {
    helper: helper as unknown as HelperManager,
    platform,
    log: (line: string) => log.push(line),
    ...over,
  }
  const pushed: Permissions[] = []
  const deps = {
    storeEdition: false,
    bundleChanged: vi.fn(() => false),
    openSettings: vi.fn(),
    onMicAnswered: vi.fn(),
    onCrash: vi.fn(),
    onSettingsChanged: vi.fn(),
  }
  // The keeper and the keys refer to each other. The callback may name `keys` before it is
  // declared because it runs only on a later change, not during construction.
  const permissions: PermissionKeeper = new PermissionKeeper({
    ...deps,
    onChanged: (now) => {
      pushed.push(now)
      // A permission granted after the start gets its chance to start the keys here.
      void keys.startTap()
    },
    ...shared,
  })
  const keys = new HelperKeys({
    ...deps,
    settings,
    permissions: () => permissions.current,
    checkEdition: async () => false,
    onRecording: () => {},
    onTapChanged: () => {},
    ...shared,
  })
  keepHelperReady({
    ...deps,
    permissions,
    keys,
    // Shares the list with `onChanged`, so a start adds an entry as well as each change.
    pushPermissions: () => pushed.push(permissions.current),
    onReady: () => {},
    resumePending: () => {},
    onEscape: () => {},
    onRecordedKey: () => {},
    ...shared,
  })
  const emit = (event: string, fields: object = {}) => listeners.get(event)!({ event, ...fields })
  const ready = (states: object = GRANTED) =>
    emit('ready', { version: '1', protocol: 1, permissions: states })
  return { ...deps, heard, log, answers, settings, permissions, keys, pushed, emit, ready }
}

/**
 * Promise callbacks that are already queued, and those they queue in turn, run before
 * `setImmediate` fires. The fake helper answers without timers, so one wait is enough for a chain
 * of its commands.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve))

beforeEach(() => {
  // The simulation test switches to fake timers and doesn't switch back itself.
  vi.useRealTimers()
})

describe('a helper that has started', () => {
  it('is given the keys and devices in order, again after each restart', async () => {
    const { ready, emit, heard, keys, settings, onCrash } = build('linux')
    settings.set({ microphone: 'usb', mouseButton: 'back' })
    ready()
    await settle()
    const commands = heard.map((line) => line.split(' ')[0])
    // These three are compared with their fields, to show that the chosen mouse button reaches the
    // helper; the rest are compared by name and order.
    expect(heard.slice(0, 3)).toEqual([
      'setHotkey {"key":"rightAlt"}',
      'setMouseButton {"button":"back"}',
      'setShortcutRecording {"on":false}',
    ])
    expect(commands.slice(3)).toEqual([
      'keyboardLayout',
      'setShortcuts',
      'selectDevice',
      'setSoundEffects',
      'startHotkey',
    ])
    expect(keys.registeredShortcuts[0]).toEqual({ name: 'edit', keyCode: 69, modifiers: ['rightAlt'] })
    expect(keys.tapState).toBe('active')

    // A planned restart marks the first exit as a crash, and its signal is named rather than its
    // exit code. The second has `restartInMs` null, so it isn't reported.
    emit('exit', { code: null, signal: 'SIGKILL', restartInMs: 500 })
    emit('exit', { code: 0, signal: null, restartInMs: null })
    expect(onCrash.mock.calls).toEqual([['signal_SIGKILL']])
    // Emptied in place, because the fake helper keeps pushing to this same array.
    heard.length = 0
    ready()
    await settle()
    expect(heard.map((line) => line.split(' ')[0])).toEqual(commands)
  })

  it('keeps what the person chooses while it is being set up', async () => {
    const { ready, heard, keys, settings } = build('linux')
    const before = settings.set({ microphone: 'usb', mouseButton: 'back' })
    ready()
    // Setup is already under way and not awaited, so the new choice arrives in the middle of it.
    // The arguments are evaluated first, so the settings hold the new values before
    // `applySettings` starts.
    await keys.applySettings(before, settings.set({ microphone: null, mouseButton: 'middle' }))
    await settle()
    // Only the last command counts, as setup may have sent the earlier button already.
    expect(heard.findLast((line) => line.startsWith('setMouseButton'))).toBe(
      'setMouseButton {"button":"middle"}',
    )
    expect(heard).not.toContain('selectDevice {"uid":"usb"}')
  })

  it('starts the keys even when it refuses one', async () => {
    const { ready, heard, answers, log } = build('linux')
    answers.setHotkey = new Error('no such key')
    ready()
    await settle()
    // The first command fails and the rest of the setup is skipped, yet the keys are still
    // started.
    expect(heard.map((line) => line.split(' ')[0])).toEqual(['setHotkey', 'startHotkey'])
    expect(log).toContain('configuring the helper failed: no such key')
  })

  it('moves shortcuts off the letters that AltGr types, and forgets moves that mean nothing any more', async () => {
    const { ready, answers, settings, keys, log, onSettingsChanged } = build('win32')
    // Right Alt with E types a euro sign on this layout, so the edit shortcut has to leave E and
    // lands on R. No other shortcut is moved, although D is taken too.
    answers.keyboardLayout = { altGr: true, altGrLetters: { E: '€', D: 'ð' } }
    ready()
    await settle()
    expect(settings.get().shortcuts.edit).toEqual(['right Alt', 'R'])
    expect(settings.get().shortcutMoves).toEqual({
      edit: { letter: 'E', char: '€', keys: ['right Alt', 'R'] },
    })
    expect(log).toContain('AltGr layout: moved shortcuts edit')
    expect(onSettingsChanged).toHaveBeenCalledTimes(1)

    const moved = settings.get().shortcutMoves
    // Without AltGr the note of the move is dropped, but the shortcut stays on R instead of
    // jumping back.
    answers.keyboardLayout = { altGr: false }
    await keys.followLayout()
    expect(settings.get()).toMatchObject({ shortcuts: { edit: ['right Alt', 'R'] }, shortcutMoves: {} })

    // Puts the note back, since the step above emptied it, to see it dropped for another reason:
    // the person picks other keys.
    const before = settings.set({ shortcutMoves: moved })
    const now = settings.set({ shortcuts: { ...before.shortcuts, edit: ['Ctrl', 'J'] }, hotkey: 'rightCtrl' })
    await keys.applySettings(before, now)
    expect(settings.get().shortcutMoves).toEqual({})
    expect(keys.registeredShortcuts[0]).toEqual({ name: 'edit', keyCode: 74, modifiers: ['control'] })
  })

  it('watches nothing while new keys are recorded', async () => {
    const onRecordedKey = vi.fn()
    const { ready, emit, heard, keys } = build('linux', { onRecordedKey })
    ready()
    await settle()
    // Comes before recording is on, so it must not reach `onRecordedKey`; the same event after the
    // switch must, which leaves one call out of two.
    emit('key', { name: 'leftCtrl', down: true })
    await keys.setShortcutRecordingMode(true)
    emit('key', { name: 'leftCtrl', down: true })
    expect(heard.slice(-2)).toEqual(['setShortcutRecording {"on":true}', 'setShortcuts {"shortcuts":[]}'])
    expect(onRecordedKey.mock.calls).toEqual([[{ name: 'leftCtrl', down: true }]])
  })

  it('goes back to fn on a Japanese Mac keyboard, also when the defaults are restored', async () => {
    const { ready, answers, settings, heard, keys } = build('darwin')
    answers.keyboardType = { layout: 'jis' }
    ready()
    await settle()
    expect(settings.get()).toMatchObject({
      keyboardLayout: 'jis',
      hotkey: 'fn',
      shortcuts: { listen: ['fn', 'L'] },
    })
    expect(heard).toContain('setHotkey {"key":"fn"}')

    const before = settings.get()
    // Restoring the defaults would bring back the ordinary hotkey. Applying them has to end in
    // exactly the settings from before, with fn as the last key sent to the helper.
    await keys.applySettings(before, settings.set(defaultSettingsForPlatform('darwin')))
    expect(settings.get()).toEqual(before)
    expect(heard.filter((it) => it.startsWith('setHotkey')).at(-1)).toBe('setHotkey {"key":"fn"}')
  })

  it('leaves right Alt alone where it also changes the script, unless the person chose it', async () => {
    const { ready, answers, settings, heard, keys } = build('win32')
    ready()
    await settle()
    // The first setup ran on a plain layout; this one plays a switch of layout while the
    // application is running.
    answers.keyboardLayout = { altGr: false, changesScript: true }
    await keys.followLayout()
    expect(settings.get()).toMatchObject({ hotkey: 'ctrlWin', shortcuts: { ask: ['Ctrl', 'J'] } })
    expect(heard).toContain('setHotkey {"key":"ctrlWin"}')
    expect(keys.registeredShortcuts[1]).toEqual({ name: 'ask', keyCode: 74, modifiers: ['control'] })

    // The left argument is read before the defaults are stored, so it is still the old record. The
    // layout still changes the script, so the default hotkey is moved away again.
    await keys.applySettings(settings.get(), settings.set(defaultSettingsForPlatform('win32')))
    expect(settings.get().hotkey).toBe('ctrlWin')
    // `hotkeyChosen` marks right Alt as the person's own choice, and following the same layout
    // then leaves it alone.
    settings.set({ hotkey: 'rightAlt', hotkeyChosen: true })
    await keys.followLayout()
    expect(settings.get().hotkey).toBe('rightAlt')
  })
})

describe('permissions', () => {
  it('start the keys of a Mac once they are granted, and are told to the windows', async () => {
    const { ready, emit, keys, heard, pushed, onMicAnswered } = build('darwin')
    const refused = {
      ...GRANTED,
      accessibility: 'denied',
      inputMonitoring: 'denied',
      microphone: 'notDetermined',
    }
    ready(refused)
    await settle()
    expect(keys.tapState).toBe('waiting')
    expect(heard).not.toContain('startHotkey {}')

    emit('permissions', refused)
    // The single entry comes from the start. Repeating the same states is no change, so nothing
    // more is pushed.
    expect(pushed).toHaveLength(1)
    // The microphone goes from `notDetermined` to `denied`, which counts as an answer. Nobody
    // asked from the bar, so it is reported for the default surface, `app`.
    emit('permissions', { ...GRANTED, microphone: 'denied' })
    await settle()
    expect(keys.tapState).toBe('active')
    expect(pushed.at(-1)).toMatchObject({ accessibility: 'granted', microphone: 'denied' })
    expect(onMicAnswered.mock.calls).toEqual([['denied', 'app']])
  })

  it('stay as they were while the application is being replaced', () => {
    const { ready, emit, permissions, bundleChanged, log } = build('darwin')
    bundleChanged.mockReturnValue(true)
    ready()
    emit('permissions', { ...GRANTED, accessibility: 'denied', microphone: 'denied' })
    expect(permissions.current).toEqual(GRANTED)
    // The names follow the keeper's own order, microphone first, not the order of the event's
    // fields.
    expect(bundleChanged).toHaveBeenCalledWith('permission flip: microphone, accessibility')
    expect(log.at(-1)).toBe(
      'permissions: ignoring microphone, accessibility turning off while the app is being replaced',
    )
  })

  // A refused microphone leads straight to the settings on Windows and macOS, without a command,
  // while Linux asks the helper again. Input monitoring on macOS does both: the helper is asked,
  // and the settings open because the permission is still missing afterwards.
  it.each([
    ['linux', 'microphone', [], true],
    ['win32', 'microphone', ['ms-settings:privacy-microphone'], false],
    [
      'darwin',
      'microphone',
      ['x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone'],
      false,
    ],
    [
      'darwin',
      'inputMonitoring',
      ['x-apple.systempreferences:com.apple.preference.security?Privacy_ListenEvent'],
      true,
    ],
  ] as const)(
    'on %s, %s is asked for where the person can answer',
    async (platform, name, opened, isAsked) => {
      const { ready, permissions, openSettings, heard } = build(platform)
      ready({ ...GRANTED, microphone: 'denied', inputMonitoring: 'denied' })
      await permissions.request(name)
      expect(openSettings.mock.calls.flat()).toEqual(opened)
      expect(heard.includes(`requestPermission {"permission":"${name}"}`)).toBe(isAsked)
    },
  )

  // Only Linux input monitoring passes a failure on, since there are no settings to open instead.
  // A timeout is let through even there, as the person may still be deciding.
  it.each([
    ['linux', 'inputMonitoring', 'failed', true],
    ['linux', 'inputMonitoring', 'timeout', false],
    ['linux', 'microphone', 'failed', false],
    ['darwin', 'inputMonitoring', 'failed', false],
  ] as const)(
    'on %s, a request for %s that ends with "%s" fails: %s',
    async (platform, name, code, fails) => {
      const { ready, permissions, answers } = build(platform)
      ready({ ...GRANTED, inputMonitoring: 'notDetermined' })
      answers.requestPermission = new HelperError(code, 'nobody can be asked')
      const request = permissions.request(name)
      if (fails) await expect(request).rejects.toThrow('nobody can be asked')
      else expect(await request).toMatchObject({ inputMonitoring: 'notDetermined' })
    },
  )

  // Accessibility is worked out from the other two. With input monitoring granted, anything but
  // granted post events gives `notDetermined`; with it `restricted`, the result is `denied`
  // whatever post events say.
  it.each([
    ['granted', 'denied', 'notDetermined'],
    ['granted', 'granted', 'granted'],
    ['restricted', 'granted', 'denied'],
    ['notDetermined', 'granted', 'notDetermined'],
  ])('of the App Store edition: %s and %s make %s', (inputMonitoring, postEvents, accessibility) => {
    const { permissions } = build('darwin', { storeEdition: true })
    // `maybe` is not a state the keeper knows, so the microphone comes out as `unknown`.
    expect(permissions.toPermissions({ inputMonitoring, postEvents, microphone: 'maybe' })).toEqual({
      accessibility,
      inputMonitoring,
      postEvents,
      microphone: 'unknown',
    })
  })

  it('are granted a moment after they are asked for in a simulation', async () => {
    // Just the timeouts are faked, so promises still resolve while the clock stands still.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const simulated = { accessibility: 'notDetermined', inputMonitoring: 'notDetermined' } as const
    const { ready, permissions, pushed } = build('darwin', { simulated })
    ready()
    // The request returns at once with the old states, because the grant waits for its timer.
    expect(await permissions.request('accessibility')).toMatchObject(simulated)
    // Exactly the delay of the simulated grant. Granting accessibility grants input monitoring
    // too, and the other two states come from the snapshot given at the start, so all four end up
    // granted.
    vi.advanceTimersByTime(700)
    expect(pushed.at(-1)).toEqual(GRANTED)
  })
})
