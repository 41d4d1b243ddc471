/*
 * Checks the bridge without Electron. `fakeWire` records what goes out and lets a test push
 * messages in; the tests that need a bridge build it over that and look at the calls that result.
 * The others look at the shared tables alone: whether bridge and channel list cover each other,
 * and which page a requested name ends up as.
 */
import { expect, test, vi } from 'vitest'
import { BRIDGE } from '../shared/bridge'
import { APP_PAGES, CH, normalizeAppPage } from '../shared/ipc'
import { buildBridge, type Wire } from './expose'

function fakeWire() {
  const listeners = new Map<string, Set<(event: unknown, ...payload: unknown[]) => void>>()
  const wire = {
    invoke: vi.fn(async () => 'answer'),
    send: vi.fn(),
    sendSync: vi.fn(() => 'en'),
    // `set` returns the map, so the chained `get` finds the set just made for a channel's first
    // listener.
    on: (channel: string, listener: (event: unknown, ...payload: unknown[]) => void) =>
      (listeners.get(channel) ?? listeners.set(channel, new Set()).get(channel)!).add(listener),
    removeListener: (channel: string, listener: (event: unknown, ...payload: unknown[]) => void) =>
      listeners.get(channel)?.delete(listener),
  } satisfies Wire
  const push = (channel: string, ...payload: unknown[]) => {
    // The empty object takes the place of Electron's event, which the bridge has to drop.
    for (const listener of listeners.get(channel) ?? []) listener({}, ...payload)
  }
  return { wire, push }
}

test('the bridge reaches every channel of the table', () => {
  const used = Object.values(BRIDGE).flatMap((area) => Object.values(area).map((it) => it.channel as string))
  // `buildBridge` reads the locale itself, so no method of the table stands for that channel.
  const every = Object.values(CH).filter((channel) => channel !== CH.uiLocaleSync)
  // This fails both for a channel without a method and for a method whose channel isn't in `CH`.
  expect(new Set(used)).toEqual(new Set(every))
  expect(new Set(every).size).toBe(247)
})

test('what a page leaves out is filled in', () => {
  const { wire } = fakeWire()
  const bridge = buildBridge(wire, {}, 'linux', false)
  bridge.listen.list()
  bridge.notes.start('meeting', 'Standup')
  bridge.notes.createQuickNote()
  bridge.history.get('id')
  // The `undefined` has to be sent, so that `null` stays the fourth argument after the channel.
  expect(wire.invoke.mock.calls).toEqual([
    ['listen:list', ''],
    ['notes:start', 'meeting', 'Standup', undefined, null],
    ['notes:createQuick', {}],
    ['history:get', 'id'],
  ])
})

test('subscriptions end one by one and pass just what they promise', () => {
  const { wire, push } = fakeWire()
  const bridge = buildBridge(wire, {}, 'linux', false)
  const [first, second, navigated] = [vi.fn(), vi.fn(), vi.fn()]
  const end = bridge.library.onChanged(first)
  bridge.library.onChanged(second)
  bridge.app.onNavigate(navigated)
  push('library:changed', 'payload')
  end()
  push('library:changed')
  push('app:navigate', 'notes', 'new-meeting', { title: 'Standup' })
  // `[[]]` is one call without arguments: the pushed 'payload' was held back, and the second push
  // came after `end()`.
  expect(first.mock.calls).toEqual([[]])
  expect(second.mock.calls).toEqual([[], []])
  expect(navigated).toHaveBeenCalledWith('notes', 'new-meeting', { title: 'Standup' })
})

// The pretended platform counts only together with `RAVVEL_E2E`, and an empty one gives way to the
// real one.
test.each([
  [{ RAVVEL_E2E: '1', RAVVEL_E2E_RENDER_PLATFORM: 'darwin' }, 'darwin'],
  [{ RAVVEL_E2E_RENDER_PLATFORM: 'darwin' }, 'linux'],
  [{ RAVVEL_E2E: '1', RAVVEL_E2E_RENDER_PLATFORM: '' }, 'linux'],
])('with %j pages draw for %s', (env, platform) => {
  expect(buildBridge(fakeWire().wire, env, 'linux', false).platform).toBe(platform)
})

test('requested pages become existing ones', () => {
  expect(['library', 'settings', 'workspace', '', undefined].map((page) => normalizeAppPage(page))).toEqual([
    'dictionary',
    'settings',
    'home',
    'home',
    'home',
  ])
  expect(normalizeAppPage('library', 'notes')).toBe('dictionary')
  expect(APP_PAGES).toHaveLength(8)
})
