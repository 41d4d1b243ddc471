import { expect, it } from 'vitest'
import type { KeyListener, Keys } from '../system'
import { Keyboard } from './keyboard'

it('has the system hold back all that it was told before it knew the layout', async () => {
  const heldBack: Record<string, unknown> = {}
  let listener!: KeyListener
  const keys: Keys = {
    listen: async (heard) => {
      listener = heard
      return 'active'
    },
    layout: async () => ({ altGrLetters: null }),
    holdBackShortcuts: (shortcuts) => {
      heldBack.shortcuts = shortcuts
    },
    holdBackEscape: (held) => {
      heldBack.escape = held
    },
    holdBackButton: (button) => {
      heldBack.button = button
    },
    keepMenuClosed: async () => {},
  }
  const keyboard = new Keyboard(
    keys,
    () => Promise.reject(new Error('no desktop')),
    () => {},
  )
  const ask = { name: 'ask', keyCode: 65, modifiers: ['rightAlt'] }
  keyboard.setShortcuts([ask])
  keyboard.setMouseButton('back')
  await keyboard.start()
  for (const name of Object.keys(heldBack)) delete heldBack[name]

  listener.layout({ altGrLetters: null })
  expect(heldBack).toEqual({ shortcuts: [ask], escape: [], button: 'back' })
})
