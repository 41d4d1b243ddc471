import { setTimeout as pause } from 'node:timers/promises'
import { powerMonitor } from './power'
import { has, run } from './programs'
import { screen } from './screen'
import { nativeTheme } from './theme'
import { XDisplay, type XEvent } from './x-display'

const LEFT_MS = 500
const TOOL_PX = 20

/** The person's desktop: its monitors, its pointer, and the windows that Chromium opens on it. */
export class XDesktop {
  /** A server without a window manager leaves focus, places and sizes to the applications. */
  hasManager = false
  /** Whether somebody mixes its windows; without that, what is transparent is black. */
  isComposited = false
  #caught = new Set<number>()
  /** Windows that the application hasn't shown yet, whatever Chromium does with them. */
  #hidden = new Set<number>()

  static async open(): Promise<XDesktop> {
    const display = await XDisplay.connect()
    const desktop = new XDesktop(display)
    const { SubstructureNotify = 0, PropertyChange = 0 } = display.eventMask
    display.do('ChangeWindowAttributes', display.root, { eventMask: SubstructureNotify | PropertyChange })
    const compositor = await display.atom('_NET_WM_CM_S0')
    desktop.isComposited =
      Boolean(process.env.WAYLAND_DISPLAY) ||
      process.env.RAVVEL_COMPOSITED === '1' ||
      (await display.ask<number>('GetSelectionOwner', compositor)) !== 0
    await Promise.all([
      desktop.#readMonitors(),
      desktop.#followPointer(),
      desktop.#followIdleTime(),
      readTheme(),
    ])
    display.on('event', desktop.#keepHidden)
    const workArea = await display.atom('_NET_WORKAREA')
    display.on('event', ({ name, atom }) => {
      if (name === 'PropertyNotify' && atom === workArea) void desktop.#readMonitors()
    })
    return desktop
  }

  private constructor(readonly display: XDisplay) {}

  /**
   * Catches the next window of Chromium and hides it. Between its making and its appearance lie some 30 ms, in which
   * it is taken from the window manager: it then neither gets the focus nor a place in the taskbar. When this process
   * was too busy for that, the window manager has it already, and gives it back once it is hidden.
   */
  catchWindow(pid: number): Promise<number> {
    const { display } = this
    return new Promise((resolve) => {
      const follow = async ({ name, wid }: XEvent) => {
        if (!/^(Create|Map|Reparent)Notify$/.test(name) || this.#caught.has(wid)) return
        if (!(await this.#belongsTo(wid, pid)) || this.#caught.has(wid)) return
        if (name === 'CreateNotify') {
          display.do('ChangeWindowAttributes', wid, { overrideRedirect: 1 })
          await pause(LEFT_MS)
          if (!this.#caught.has(wid)) await this.#showForgotten(wid)
          return
        }
        this.#caught.add(wid)
        this.#hidden.add(wid)
        display.off('event', follow)
        await this.#takeBack(wid)
        resolve(wid)
      }
      display.on('event', follow)
    })
  }

  /**
   * A window manager that was asked to show a window just before it was taken from it forgets about it. Chromium's
   * own tools are small windows that never show.
   */
  async #showForgotten(window: number): Promise<void> {
    const { width } = await this.display
      .ask<{ width: number }>('GetGeometry', window)
      .catch(() => ({ width: 0 }))
    if (width > TOOL_PX) this.display.do('MapWindow', window)
  }

  /**
   * Hides a window until the window manager's frame is off it: its place would count from there. The manager may
   * just be about to show it, so once isn't enough.
   */
  async #takeBack(window: number): Promise<void> {
    for (let tries = 0; tries < 200 && this.#hidden.has(window); tries++) {
      this.display.do('UnmapWindow', window)
      const { parent } = await this.display.ask<{ parent: number }>('QueryTree', window)
      if (parent === this.display.root) return
      await pause(10)
    }
  }

  /** From now on the window may be seen. */
  release(window: number): void {
    this.#hidden.delete(window)
  }

  /** A Chromium that starts slowly shows a window long after it was caught. */
  #keepHidden = ({ name, wid }: XEvent): void => {
    if (/^(Map|Reparent)Notify$/.test(name) && this.#hidden.has(wid)) void this.#takeBack(wid).catch(() => {})
  }

  async #belongsTo(window: number, pid: number): Promise<boolean> {
    const LOCAL_PID = 2
    const asked = [{ client: window, mask: LOCAL_PID }]
    const [owner] = await this.display.askExtension<{ value: number[] }[]>('res', 'QueryClientIds', asked)
    return owner?.value[0] === pid
  }

  async #readMonitors(): Promise<void> {
    const { display } = this
    const [area, manager, monitors, whole] = await Promise.all([
      display.numbers(display.root, '_NET_WORKAREA'),
      display.numbers(display.root, '_NET_SUPPORTING_WM_CHECK'),
      display.askExtension<Electron.Rectangle[]>('xinerama', 'QueryScreens').catch(() => []),
      display.ask<{ width: number; height: number }>('GetGeometry', display.root),
    ])
    this.hasManager = manager.length > 0
    const [x = 0, y = 0, width = whole.width, height = whole.height] = area
    const all = monitors.length ? monitors : [{ x: 0, y: 0, width: whole.width, height: whole.height }]
    screen.setMonitors(all.map((bounds) => ({ bounds, workArea: overlap(bounds, { x, y, width, height }) })))
  }

  /** Reads of the pointer answer at once, with where it was at the read before. */
  async #followPointer(): Promise<void> {
    let place = { x: 0, y: 0 }
    const refresh = async () => {
      const { rootX, rootY } = await this.display.ask<{ rootX: number; rootY: number }>(
        'QueryPointer',
        this.display.root,
      )
      place = { x: rootX, y: rootY }
    }
    await refresh()
    screen.pointer = () => {
      void refresh()
      return place
    }
  }

  async #followIdleTime(): Promise<void> {
    let lastInput = Date.now()
    const refresh = async () => {
      const { idle } = await this.display.askExtension<{ idle: number }>(
        'screen-saver',
        'QueryInfo',
        this.display.root,
      )
      lastInput = Date.now() - idle
    }
    await refresh().catch(() => {})
    powerMonitor.lastInput = () => {
      void refresh().catch(() => {})
      return lastInput
    }
  }
}

async function readTheme(): Promise<void> {
  if (!has('gsettings')) return
  const { output } = await run('gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme'])
  nativeTheme.followSystem(output.toString().includes('dark'))
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): Electron.Rectangle {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : a
}
