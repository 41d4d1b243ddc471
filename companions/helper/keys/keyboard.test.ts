/*
 * Runs a real Keyboard against a fake Keys object whose listener the tests call by hand. The fake
 * records what it is asked to hold back, and the say callback catches what the application would
 * hear. Calling start is what fills in the listener, so both tests await it before sending events.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { expect, it } from 'vitest'
import type { KeyListener, Keys } from '../system'
import { Keyboard } from './keyboard'

let listener!: KeyListener
const heldBack: Record<string, unknown> = {}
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
/**
 * The desktop promise may reject because only keeping Escape asks for the front window, and
 * neither test does that.
 */
const keyboardThat = (says: (event: string, fields: object) => void) =>
  new Keyboard(keys, () => Promise.reject(new Error('no desktop')), says)

it('has the system hold back all that it was told before it knew the layout', async () => {
  const keyboard = keyboardThat(() => {})
  const ask = { name: 'ask', keyCode: 65, modifiers: ['rightAlt'] }
  keyboard.setShortcuts([ask])
  keyboard.setMouseButton('back')
  await keyboard.start()
  // Emptied so that the expectation can only be met by what the layout event sends again, not by
  // the setters' own calls.
  for (const name of Object.keys(heldBack)) delete heldBack[name]

  listener.layout({ altGrLetters: null })
  expect(heldBack).toEqual({ shortcuts: [ask], escape: [], button: 'back' })
})

it('takes a tap for a tap also when it was held up itself', async () => {
  const heard: unknown[] = []
  const keyboard = keyboardThat((event, said) => event === 'gesture' && heard.push(said))
  await keyboard.start()
  // The key's release waits outside, as one does that the desktop has sent.
  const server = createServer((desktop) => desktop.write('down')).listen(0)
  await once(server, 'listening')
  const socket = connect((server.address() as AddressInfo).port)
  const [desktop] = await once(server, 'connection')
  // Uses up the first write, so the handler added next lets the key go only at 'up'.
  await once(socket, 'data')
  listener.key(108, 'rightAlt', true)
  socket.on('data', () => listener.key(108, 'rightAlt', false))
  desktop.write('up')
  // Blocks the event loop for 350 ms, past HOLD_MS (300), so the hold timer is overdue while 'up'
  // waits in the socket. The timer only schedules an immediate, and the socket is read before that
  // runs; a timer that decided by itself would give holdStart and holdEnd here.
  for (const until = performance.now() + 350; performance.now() < until; );
  await expect.poll(() => heard).toMatchObject([{ kind: 'pressStart' }, { kind: 'release' }, { kind: 'tap' }])
  socket.destroy()
  server.close()
})
