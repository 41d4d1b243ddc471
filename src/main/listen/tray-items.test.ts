/*
 * Checks the tray's Listen entries and the helpers that feed them: the choice of playback, the
 * shortcut, the copied link and the shortened title. The menu is built from a plain state object,
 * and the tests compare labels and a few fields without clicking anything.
 */
import { expect, it } from 'vitest'
import {
  buildListenItems,
  copiedLinkOf,
  currentPlayback,
  readCopiedLink,
  shortcutAccelerator,
  shortTitle,
  type TrayListenActions,
  type TrayListenState,
} from './tray-items'

const IDLE_LISTEN: TrayListenState = { copiedLink: null, playback: null, readShortcut: null }
/**
 * Answers every property with a function that does nothing, so that no action has to be listed
 * here.
 */
const actions = new Proxy({}, { get: () => () => {} }) as TrayListenActions
const link = { url: 'https://example.com/a', host: 'example.com' }
const playing = { status: 'playing', title: 'Tides', source: 'bar' } as const

const labels = (state: Partial<TrayListenState>, platform = 'linux') =>
  buildListenItems({ ...IDLE_LISTEN, ...state }, actions, platform).map(({ label }) => label)

it('offers what can be done with what plays and what was copied', () => {
  expect(labels({})).toEqual(['Listen to an article…', 'Read selected text aloud'])
  expect(labels({ playback: playing, copiedLink: link })).toEqual([
    'Pause: Tides',
    'Listen to copied link (example.com)',
    'Read selected text aloud',
    'Open Listen',
  ])
  // Menus show a double one once, and a single one not at all.
  expect(labels({ playback: { ...playing, status: 'paused', title: 'Q&A' } })[0]).toBe('Resume: Q&&A')
  const page = { id: '1', title: 'An article', status: 'playing' } as const
  // Both play in the first call, and the bar wins; the page counts only when the bar is null.
  expect([currentPlayback(playing, page), currentPlayback(null, page)]).toMatchObject([
    playing,
    { source: 'page' },
  ])
})

it('shows the shortcut as each system can', () => {
  // The last entry is the selection only while nothing plays, as playback puts Open Listen after
  // it.
  const selection = (readShortcut: string[], platform: string) =>
    buildListenItems({ ...IDLE_LISTEN, readShortcut }, actions, platform).at(-1)
  expect(selection(['⌘', '⇧', 'L'], 'darwin')).toMatchObject({
    accelerator: 'Command+Shift+L',
    registerAccelerator: false,
  })
  expect(selection(['right ⌥', 'L'], 'darwin')).toMatchObject({ sublabel: 'right ⌥ + L' })
  expect(selection(['right ⌥', 'L'], 'linux')?.label).toBe('Read selected text aloud  (right Alt + L)')
  // None of these makes an accelerator: modifiers without a key, `fn`, which has no name in the
  // table, a key alone, and no keys.
  expect([['⌘', '⇧'], ['fn', 'L'], ['L'], []].map(shortcutAccelerator)).toEqual([null, null, null, null])
})

it.each([
  ['https://www.Example.com/a b', null],
  ['https://www.Example.com:81/a', 'example.com:81'],
  ['example.com', null],
  ['http://localhost:8080/', null],
  [`https://example.com/${'a'.repeat(2048)}`, null],
  ['', null],
])('finds the copied link in %s', (text, host) => {
  expect(copiedLinkOf(text)?.host ?? null).toBe(host)
})

// Longer titles are cut to 31 characters, which leaves room for the ellipsis in 32. The third has
// its last space at index 30, beyond 0.6 × 32 = 19.2, and ends there; the fourth has no space and
// keeps all 31.
it.each([
  ['  \n ', 'Untitled'],
  ['Short  and\nsweet', 'Short and sweet'],
  ['Why the tides turn — here, and in the far north', 'Why the tides turn — here, and…'],
  ['Incomprehensibilities-of-a-very-long-name', 'Incomprehensibilities-of-a-very…'],
])('writes %j as %j', (title, short) => {
  expect(shortTitle(title)).toBe(short)
})

it('never keeps the menu waiting for the clipboard', async () => {
  const lines: string[] = []
  const read = (text: Promise<string>) =>
    readCopiedLink(
      () => text,
      (line) => lines.push(line),
      10,
    )
  expect(await read(Promise.resolve(link.url))).toEqual(link)
  // This promise never settles, so that the null comes from the limit of 10 ms and nothing is
  // logged.
  expect(await read(new Promise(() => {}))).toBeNull()
  expect(await read(Promise.reject(new Error('no clipboard')))).toBeNull()
  expect(lines).toEqual(['tray listen state failed: no clipboard'])
})
