/*
 * Translates input events in Electron's shape into DevTools protocol commands for one page.
 * `sendInput` takes the path by whether the event has a `keyCode`: keys are described by
 * `describeKey` with the help of `NAMED`, while all other events must have an entry in
 * `MOUSE_EVENTS`. Both paths share the modifier bits, and the promise settles with the page's
 * reply.
 */
import type { Session } from './chromium'

type InputEvent = Electron.KeyboardInputEvent | Electron.MouseInputEvent | Electron.MouseWheelInputEvent

/** Keys with names of their own, as accelerators call them: what a page calls them, and their code. */
const NAMED: Record<string, [key: string, code: number]> = {
  backspace: ['Backspace', 8],
  tab: ['Tab', 9],
  enter: ['Enter', 13],
  return: ['Enter', 13],
  escape: ['Escape', 27],
  esc: ['Escape', 27],
  space: [' ', 32],
  pageup: ['PageUp', 33],
  pagedown: ['PageDown', 34],
  end: ['End', 35],
  home: ['Home', 36],
  left: ['ArrowLeft', 37],
  up: ['ArrowUp', 38],
  right: ['ArrowRight', 39],
  down: ['ArrowDown', 40],
  insert: ['Insert', 45],
  delete: ['Delete', 46],
}

const MODIFIERS: Record<string, number> = {
  alt: 1,
  control: 2,
  ctrl: 2,
  meta: 4,
  cmd: 4,
  command: 4,
  shift: 8,
}
const KEY_EVENTS = { keyDown: 'rawKeyDown', rawKeyDown: 'rawKeyDown', keyUp: 'keyUp', char: 'char' } as const
const MOUSE_EVENTS: Record<string, 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel'> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseWheel: 'mouseWheel',
}

export async function sendInput(page: Session, event: InputEvent): Promise<void> {
  // Bits are joined by OR, so `ctrl` beside `control` counts once and an unknown name adds
  // nothing: control and shift give 2 | 8 = 10.
  const modifiers = (event.modifiers ?? []).reduce((bits, name) => bits | (MODIFIERS[name] ?? 0), 0)
  if ('keyCode' in event) {
    const { text, ...key } = describeKey(event.keyCode, event.modifiers?.includes('shift') ?? false)
    const type = KEY_EVENTS[event.type]
    // Only `char` carries text, and it replaces `key` because it is spread last. A key press
    // therefore types nothing until a `char` event follows it.
    const typed = type === 'char' ? { text, key: text } : {}
    return page.send('Input.dispatchKeyEvent', { type, modifiers, ...key, ...typed }) as Promise<never>
  }
  const type = MOUSE_EVENTS[event.type]
  if (!type) throw new Error(`The host doesn't know the input event ${event.type}`)
  const { deltaX = 0, deltaY = 0 } = event as Electron.MouseWheelInputEvent
  const pressing = type === 'mousePressed' || type === 'mouseReleased'
  await page.send('Input.dispatchMouseEvent', {
    type,
    modifiers,
    x: event.x,
    y: event.y,
    button: pressing ? (event.button ?? 'left') : 'none',
    clickCount: pressing ? (event.clickCount ?? 1) : 0,
    // The platform counts the wheel's turns upwards, the page downwards.
    ...(type === 'mouseWheel' ? { deltaX: -deltaX, deltaY: -deltaY } : {}),
  })
}

function describeKey(keyCode: string, shifted: boolean) {
  // `ArrowLeft` and `left` both end at the entry `left`.
  const named = NAMED[keyCode.toLowerCase().replace(/^arrow/, '')]
  if (named) {
    const [key, code] = named
    const text = { Enter: '\r', ' ': ' ' }[key] ?? ''
    return { key, code: key === ' ' ? 'Space' : key, windowsVirtualKeyCode: code, text }
  }
  if (/^F\d{1,2}$/i.test(keyCode)) {
    const key = keyCode.toUpperCase()
    // F1 gives 111 + 1 = 112, F12 gives 123.
    return { key, code: key, windowsVirtualKeyCode: 111 + Number(key.slice(1)), text: '' }
  }
  const key = shifted ? keyCode.toUpperCase() : keyCode
  const upper = keyCode.toUpperCase()
  // `a` becomes `KeyA` with 65 and `7` becomes `Digit7` with 55; other characters keep their text
  // but get an empty code and 0.
  const code = /^[A-Z]$/.test(upper) ? `Key${upper}` : /^\d$/.test(upper) ? `Digit${upper}` : ''
  return { key, code, windowsVirtualKeyCode: code ? upper.charCodeAt(0) : 0, text: key }
}
