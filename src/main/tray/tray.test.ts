/*
 * Checks the tray menus by the order of their labels and the badge by single pixels, without a
 * running Electron. `labels` flattens a template to one line of text, with a dash for each
 * separator.
 */
import { expect, it, vi } from 'vitest'
import { badgeTrayBitmap } from './mac-icon'
import { buildMacTrayMenuTemplate, buildTrayMenuTemplate, type MenuItems, type TrayActions } from './menu'

// `mac-icon` imports `nativeImage`, but `badgeTrayBitmap` works on the buffer alone, so an empty
// module is enough.
vi.mock('electron', () => ({}))

const nothing = () => {}
const actions: TrayActions = {
  openRavvel: nothing,
  startDictation: nothing,
  recordMeeting: nothing,
  newQuickNote: nothing,
  checkForUpdates: nothing,
  quitRavvel: nothing,
}
const update = { label: 'Install update 2.0', onClick: nothing }
const labels = (items: MenuItems) =>
  items.map(({ type, label }) => (type === 'separator' ? '—' : label)).join(', ')

it('puts a waiting update where each system looks for it', () => {
  expect(labels(buildTrayMenuTemplate({ actions, listen: [], update }))).toBe(
    'Open Ravvel, —, Start dictation, Record meeting, New quick note, —, Install update 2.0, —, Quit Ravvel',
  )
  expect(
    labels(buildTrayMenuTemplate({ actions, listen: [{ label: 'Listen' }], update: null }, 'linux')),
  ).toBe('Open Ravvel, —, Dictate, Meeting notes, Listen, —, Check for Updates, —, Quit')
  expect(labels(buildMacTrayMenuTemplate({ actions, listen: [], update }))).toBe(
    'Install update 2.0, —, Open Ravvel, —, Dictate, Record meeting, —, Quit Ravvel',
  )
})

it('draws a blue dot with a clear ring, and a glyph that suits the menu bar', () => {
  const black = Buffer.alloc(16 * 16 * 4)
  for (let at = 3; at < black.length; at += 4) black[at] = 255
  const drawn = badgeTrayBitmap(black, 16, 16, true)
  const pixel = (x: number, y: number) => [...drawn.subarray((y * 16 + x) * 4, (y * 16 + x) * 4 + 4)]
  // At 16 pixels the dot's centre is (13.4, 2.6) and its radius 2.6. Pixel (13, 2) lies about 0.14
  // away, inside the dot; (10, 2) about 2.9 away, in the ring that ends at 3.8; (2, 12) is glyph,
  // white for a dark bar.
  expect([pixel(13, 2), pixel(10, 2), pixel(2, 12)]).toEqual([
    [243, 112, 0, 255],
    [0, 0, 0, 0],
    [255, 255, 255, 255],
  ])
})
