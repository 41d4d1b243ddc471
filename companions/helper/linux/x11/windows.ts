import x11 from 'x11'
import type { Frame, Window } from '../../system'
import { appName } from '../app-names'
import { executableOf } from '../processes'
import type { Display } from './display'

const TERMINALS =
  /^(u?xterm|u?rxvt|st|st-256color)$|terminal|konsole|kitty|alacritty|terminator|tilix|ghostty|wezterm|console|guake|yakuake|ptyxis|kgx|^foot/i

/** Answers the window that gets the person's keys, or null on an empty desktop. */
export async function activeWindow(display: Display): Promise<Window | null> {
  return describe(display, (await activeWindowId(display)) || (await focusedTopWindow(display)))
}

/** The window in front as the window manager tells it; 0 for none. */
export async function activeWindowId(display: Display): Promise<number> {
  const active = await display.property(display.root, '_NET_ACTIVE_WINDOW')
  return active.length >= 4 ? active.readUInt32LE(0) : 0
}

async function describe(display: Display, id: number): Promise<Window | null> {
  const pid = id ? await display.pidOf(id) : null
  if (!pid) return null
  const [name, oldName, kinds, bundleId] = await Promise.all([
    display.property(id, '_NET_WM_NAME'),
    display.property(id, 'WM_NAME'),
    display.property(id, 'WM_CLASS'),
    executableOf(pid),
  ])
  // As the application names this kind of windows for the window manager.
  const kind = kinds.toString('latin1').split('\0')[1] ?? ''
  return windowOf(id, name.toString('utf8') || oldName.toString('latin1'), kind, bundleId, pid)
}

/** `kind`: as the application names this kind of windows. */
export async function windowOf(
  id: number,
  title: string,
  kind: string,
  bundleId: string,
  pid: number,
): Promise<Window> {
  const name = (await appName(kind, bundleId)) || kind || bundleId || title
  const isTerminal = TERMINALS.test(kind)
  return { id, title, kind, isTerminal, app: { name, bundleId: bundleId || kind.toLowerCase(), pid } }
}

/** Without a window manager only the keyboard focus tells; it may be deep inside the window. */
async function focusedTopWindow(display: Display): Promise<number> {
  let { focus: window } = await display.ask<{ focus: number }>('GetInputFocus')
  while (window > 1 && window !== display.root) {
    if ((await display.property(window, 'WM_CLASS')).length > 0) return window
    const tree = await display.ask<{ parent: number }>('QueryTree', window).catch(() => ({ parent: 0 }))
    window = tree.parent
  }
  return 0
}

/** Answers every window that the window manager knows. */
export async function openWindows(display: Display): Promise<Window[]> {
  const list = await display.property(display.root, '_NET_CLIENT_LIST')
  const ids = Array.from({ length: list.length >> 2 }, (_, index) => list.readUInt32LE(index * 4))
  const windows = await Promise.all(ids.map((id) => describe(display, id)))
  return windows.filter((window) => window !== null)
}

export async function activateWindow(display: Display, id: number): Promise<void> {
  const BY_A_PAGER = 2
  const message = await display.atom('_NET_ACTIVE_WINDOW')
  display.send('SendClientMessage', display.root, id, message, 32, [BY_A_PAGER, 0, 0])
  await display.sync()
}

export async function frameOf(display: Display, id: number): Promise<Frame> {
  const [{ width, height }, place] = await Promise.all([
    display.ask<{ width: number; height: number }>('GetGeometry', id),
    display.ask<{ destX: number; destY: number }>('TranslateCoordinates', id, display.root, 0, 0),
  ])
  return { x: place.destX, y: place.destY, width, height }
}

const SIGN_OF_LIFE_MS = 500

/** Whether a window's application is at work, or hangs; true for one that never promised to tell. */
export async function isResponding(display: Display, id: number): Promise<boolean> {
  const [protocols, ping, known] = await Promise.all([
    display.atom('WM_PROTOCOLS'),
    display.atom('_NET_WM_PING'),
    display.property(id, 'WM_PROTOCOLS'),
  ])
  const promised = Array.from({ length: known.length >> 2 }, (_, index) => known.readUInt32LE(index * 4))
  if (!promised.includes(ping)) return true
  return new Promise((resolve) => {
    // The answer goes to the desktop's root, as the window manager's questions are answered.
    const listen = (eventMask: number) => display.send('ChangeWindowAttributes', display.root, { eventMask })
    const finish = (isAlive: boolean) => {
      clearTimeout(late)
      stopHearing()
      listen(0)
      resolve(isAlive)
    }
    const late = setTimeout(() => finish(false), SIGN_OF_LIFE_MS)
    const stopHearing = display.onEvent(({ name, data }) => {
      if (name === 'ClientMessage' && data[0] === ping && data[2] === id) finish(true)
    })
    listen(x11.eventMask.SubstructureNotify!)
    display.send('SendClientMessage', id, id, protocols, 32, [ping, 0, id], 0)
  })
}

const MENUS = [
  '_NET_WM_WINDOW_TYPE_MENU',
  '_NET_WM_WINDOW_TYPE_DROPDOWN_MENU',
  '_NET_WM_WINDOW_TYPE_POPUP_MENU',
]
const VIEWABLE = 2

/** Whether any application's menu is open. It has the keys then, though the focus stays with its window. */
export async function isMenuOpen(display: Display): Promise<boolean> {
  const menus = await Promise.all(MENUS.map((name) => display.atom(name)))
  const { children } = await display.ask<{ children: number[] }>('QueryTree', display.root)
  const open = children.map(async (id) => {
    const type = await display.property(id, '_NET_WM_WINDOW_TYPE')
    if (type.length < 4 || !menus.includes(type.readUInt32LE(0))) return false
    const { mapState } = await display.ask<{ mapState: number }>('GetWindowAttributes', id)
    return mapState === VIEWABLE
  })
  return (await Promise.all(open.map((menu) => menu.catch(() => false)))).includes(true)
}
