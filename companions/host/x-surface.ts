import { setTimeout as pause } from 'node:timers/promises'
import type { OpenedWindow } from './chromium'
import { Silhouette } from './silhouette'
import { type Build, type Report, Surface } from './surface'
import type { XDesktop } from './x-desktop'
import type { XDisplay, XEvent } from './x-display'

const ADD = 1
const REMOVE = 0
const SHAPE_SET = 0
const BOUNDING = 0
const NO_BACKGROUND = 0
const CLEAR = 0
const INPUT = 2
const NEVER_FOCUSED = 0
const FROM_PAGER = 2
const ICONIC = 3
const ALL_DESKTOPS = 0xffffffff
const BY_GRAB = [1, 2]
const BY_POINTER = 5

const ON_WAYLAND = Boolean(process.env.WAYLAND_DISPLAY)
/** After a window comes up on Wayland: when its shape changes, and for how long. */
const RESHAPE_MS = [100, 50] as const

/** Not quite: a page gives no picture of itself while its window has no area at all. */
const NOTHING = [{ x: 0, y: 0, width: 1, height: 1 }]
/** Enough to make it another shape, and too little to be seen. */
const A_LITTLE = { x: 0, y: 0, width: 2, height: 1 }

/**
 * A window on a display. One that never takes the focus stays out of the window manager's hands altogether, as a
 * tooltip does: it is then on every desktop, exactly where it is put, and a click in it leaves the focus where the
 * person types. It comes up above all others, and nothing raises it again.
 */
export class XSurface extends Surface {
  #display: XDisplay
  #window: Promise<number>
  #id = 0
  #mapped = false
  #ignoring = false
  /** What the page has drawn, where the rest of the window is transparent. */
  #drawn?: Electron.Rectangle[]
  #silhouette?: Promise<Silhouette>
  /** What the application lets show: all of it until it says anything, and nothing where it lists nothing. */
  #allowed?: Electron.Rectangle[]
  /** A cut-out window isn't made smaller on Wayland, where X would show it white for a while. */
  #native: Electron.Rectangle
  #reshaping?: NodeJS.Timeout

  constructor(
    private readonly desktop: XDesktop,
    opened: Promise<OpenedWindow>,
    report: Report,
    build: Build,
    bounds: Electron.Rectangle,
    workArea: () => Electron.Rectangle,
  ) {
    super(report, build, bounds, workArea)
    this.#display = desktop.display
    this.#native = bounds
    this.#window = opened.then(({ native }) => this.#prepare(native!))
    this.#window.catch(() => {})
    if (!build.transparent) return
    this.#drawn = NOTHING
    this.#cut(this.#shown)
    this.#silhouette = opened.then(
      ({ session }) => new Silhouette(session, (drawn) => this.#showDrawn(drawn)),
    )
    this.#silhouette.catch(() => {})
  }

  override setBounds(bounds: Electron.Rectangle): void {
    super.setBounds(bounds)
    if (ON_WAYLAND && this.#drawn && isWithin(bounds, this.#native)) return
    this.#native = bounds
    this.#do((id) =>
      this.#display.do('MoveResizeWindow', id, bounds.x, bounds.y, bounds.width, bounds.height),
    )
  }

  override show(focus: boolean): void {
    this.report({ visible: true, minimized: false })
    this.#do(async (id) => {
      if (!this.#mapped && this.#managed) {
        await this.#display.setNumbers(id, '_NET_WM_USER_TIME', 'CARDINAL', focus ? [] : [NEVER_FOCUSED])
      }
      this.#mapped = true
      this.desktop.release(id)
      this.#map(id)
      if (!this.#managed) this.#display.do('RaiseWindow', id)
    })
    if (focus) this.focus()
  }

  override hide(): void {
    this.report({ visible: false })
    this.#do((id) => {
      this.#mapped = false
      this.#display.do('UnmapWindow', id)
    })
  }

  override focus(): void {
    if (!this.build.focusable) return
    this.#do(async (id) => {
      if (this.#managed) return this.#display.tellManager(id, '_NET_ACTIVE_WINDOW', [FROM_PAGER, 0, 0])
      this.#display.do('RaiseWindow', id)
      this.#display.do('SetInputFocus', id, 1)
    })
  }

  override blur(): void {
    if (!this.#managed) this.#do(() => this.#display.do('SetInputFocus', 1, 1))
  }

  override minimize(): void {
    if (this.#managed) this.#do((id) => this.#display.tellManager(id, 'WM_CHANGE_STATE', [ICONIC]))
    else this.hide()
    this.report({ minimized: true })
  }

  override restore(): void {
    this.show(true)
  }

  override setMaximized(maximized: boolean): void {
    if (!this.#managed) {
      super.setMaximized(maximized)
      return
    }
    this.report({ maximized })
    this.#setState(maximized, '_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ')
  }

  override setFullScreen(fullScreen: boolean): void {
    if (!this.#managed) {
      super.setFullScreen(fullScreen)
      return
    }
    this.report({ fullScreen })
    this.#setState(fullScreen, '_NET_WM_STATE_FULLSCREEN')
  }

  override setAlwaysOnTop(on: boolean): void {
    this.#setState(on, '_NET_WM_STATE_ABOVE')
  }

  override setVisibleOnAllWorkspaces(on: boolean): void {
    this.#setState(on, '_NET_WM_STATE_STICKY')
    if (on) this.#do((id) => this.#display.setNumbers(id, '_NET_WM_DESKTOP', 'CARDINAL', [ALL_DESKTOPS]))
  }

  override setIgnoreMouseEvents(ignore: boolean): void {
    if (ignore === this.#ignoring) return
    this.#ignoring = ignore
    this.#do(async (id) => {
      const shape = await this.#display.extension('shape')
      if (ignore) shape.Rectangles!(SHAPE_SET, INPUT, id, 0, 0, NOTHING.map(asList))
      else shape.Mask!(SHAPE_SET, INPUT, id, 0, 0, 0)
    })
  }

  override setShape(rects: Electron.Rectangle[]): void {
    this.#allowed = rects
    this.#cut(this.#shown)
  }

  override redrawn(): void {
    this.#silhouette?.then((silhouette) => silhouette.look()).catch(() => {})
  }

  override setTitle(title: string): void {
    this.#do((id) => this.#display.setText(id, '_NET_WM_NAME', title))
  }

  override setIcon({ width, height, pixels }: { width: number; height: number; pixels: Buffer }): void {
    const values = Array.from({ length: width * height }, (_, index) => pixels.readUInt32LE(index * 4))
    this.#do((id) => this.#display.setNumbers(id, '_NET_WM_ICON', 'CARDINAL', [width, height, ...values]))
  }

  override get handle(): number {
    return this.#id
  }

  override moveTop(): void {
    this.#do((id) => this.#display.do('RaiseWindow', id))
  }

  override async followPointer(
    from: Electron.Point,
    moved: (right: number, down: number) => void,
  ): Promise<void> {
    const BUTTON = 0x100
    for (;;) {
      const now = await this.#display.ask<{ rootX: number; rootY: number; keyMask: number }>(
        'QueryPointer',
        this.#display.root,
      )
      if (!(now.keyMask & BUTTON)) return
      moved(now.rootX - from.x, now.rootY - from.y)
      await pause(12)
    }
  }

  override destroy(): void {
    clearTimeout(this.#reshaping)
    this.#display.off('event', this.#follow)
    this.desktop.release(this.#id)
  }

  get #managed(): boolean {
    return this.desktop.hasManager && this.build.focusable
  }

  async #prepare(id: number): Promise<number> {
    this.#id = id
    const display = this.#display
    const { StructureNotify = 0, PropertyChange = 0, FocusChange = 0 } = display.eventMask
    display.do('ChangeWindowAttributes', id, {
      eventMask: StructureNotify | PropertyChange | FocusChange,
      overrideRedirect: this.build.focusable ? 0 : 1,
      // Where its shape grows, what lay there stays until the page has drawn; Wayland shows that through clear parts.
      ...(this.build.transparent &&
        (ON_WAYLAND ? { backgroundPixel: CLEAR } : { backgroundPixmap: NO_BACKGROUND })),
    })
    const { x, y, width, height } = this.bounds
    display.do('MoveResizeWindow', id, x, y, width, height)
    // Wayland desktops give the keyboard to any other window that comes up unmanaged.
    const kind = await display.atom('_NET_WM_WINDOW_TYPE_NOTIFICATION')
    if (!this.build.focusable) await display.setNumbers(id, '_NET_WM_WINDOW_TYPE', 'ATOM', [kind])
    const DECORATIONS = 2
    await display.setNumbers(id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [
      DECORATIONS,
      0,
      this.build.frame ? 1 : 0,
      0,
      0,
    ])
    display.on('event', this.#follow)
    return id
  }

  /** What the window manager and the person do to the window. */
  #follow = async (event: XEvent): Promise<void> => {
    const id = event.wid
    if (id !== this.#id) return
    const display = this.#display
    // Nobody but the application moves a window that never takes the focus; cut out, it is smaller than it tells.
    if (event.name === 'ConfigureNotify' && this.build.focusable) {
      const place = await display.ask<{ destX: number; destY: number }>(
        'TranslateCoordinates',
        id,
        display.root,
        0,
        0,
      )
      this.bounds = { x: place.destX, y: place.destY, width: event.width, height: event.height }
      this.report({ bounds: this.bounds })
    }
    if (event.name === 'FocusIn' && isOwnFocus(event)) this.report({ focused: true })
    if (event.name === 'FocusOut' && isOwnFocus(event)) this.report({ focused: false })
    if (event.name === 'PropertyNotify' && event.atom === (await display.atom('_NET_WM_STATE')))
      await this.#readState(id)
  }

  async #readState(id: number): Promise<void> {
    if (!this.#mapped) return
    const display = this.#display
    const [states, maximized, fullScreen, hidden] = await Promise.all([
      display.numbers(id, '_NET_WM_STATE'),
      display.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
      display.atom('_NET_WM_STATE_FULLSCREEN'),
      display.atom('_NET_WM_STATE_HIDDEN'),
    ])
    this.report({
      maximized: states.includes(maximized),
      fullScreen: states.includes(fullScreen),
      minimized: states.includes(hidden),
    })
  }

  /** GNOME shows a window that comes up on Wayland whole, whatever its shape is, until that really changes. */
  #map(id: number): void {
    this.#display.do('MapWindow', id)
    if (!ON_WAYLAND || !this.#drawn) return
    const [after, during] = RESHAPE_MS
    clearTimeout(this.#reshaping)
    this.#reshaping = setTimeout(() => {
      this.#cut([...this.#shown!, A_LITTLE])
      this.#reshaping = setTimeout(() => this.#cut(this.#shown), during)
    }, after)
  }

  /** A visible window asks the window manager; a hidden one carries its wishes with it. */
  #setState(on: boolean, ...names: string[]): void {
    if (!this.build.focusable) return
    this.#do(async (id) => {
      const atoms = await Promise.all(names.map((name) => this.#display.atom(name)))
      if (this.#mapped && this.#managed) {
        return this.#display.tellManager(id, '_NET_WM_STATE', [
          on ? ADD : REMOVE,
          atoms[0]!,
          atoms[1] ?? 0,
          1,
        ])
      }
      const states = (await this.#display.numbers(id, '_NET_WM_STATE')).filter(
        (state) => !atoms.includes(state),
      )
      await this.#display.setNumbers(id, '_NET_WM_STATE', 'ATOM', on ? [...states, ...atoms] : states)
    })
  }

  #showDrawn(drawn: Electron.Rectangle[]): void {
    const before = this.#shown!
    this.#drawn = drawn.length ? drawn : NOTHING
    this.#cut(this.#shown)
    if (!ON_WAYLAND) return
    // What was drawn outside is still seen there, until X clears it because the window gets it back for a moment.
    this.#cut([...before, ...this.#shown!])
    this.#cut(this.#shown)
  }

  /** What shows and takes clicks is what the page has drawn, as far as the application allows it. */
  get #shown(): Electron.Rectangle[] | undefined {
    return this.#drawn && this.#allowed ? common(this.#drawn, this.#allowed) : (this.#drawn ?? this.#allowed)
  }

  #cut(shown: Electron.Rectangle[] | undefined): void {
    this.#do(async (id) => {
      const shape = await this.#display.extension('shape')
      // At once: whatever shows in between would flash.
      if (shown) shape.Rectangles!(SHAPE_SET, BOUNDING, id, 0, 0, shown.map(asList))
      else shape.Mask!(SHAPE_SET, BOUNDING, id, 0, 0, 0)
    })
  }

  /** One thing after the other, from the moment the window exists. */
  #do(action: (id: number) => void | Promise<void>): void {
    this.#window = this.#window.then(async (id) => {
      await Promise.resolve(action(id)).catch(() => {})
      return id
    })
    this.#window.catch(() => {})
  }
}

/**
 * What a grab takes comes back by itself. And where no window has the focus, X lends it to whatever lies under the
 * pointer, and doesn't tell a window that the pointer has left when that ends.
 */
const isOwnFocus = ({ mode, detail }: XEvent): boolean => !BY_GRAB.includes(mode) && detail !== BY_POINTER

/** Where both lists cover the window. */
function common(drawn: Electron.Rectangle[], allowed: Electron.Rectangle[]): Electron.Rectangle[] {
  const shared = drawn.flatMap((one) =>
    allowed.map((other) => {
      const x = Math.max(one.x, other.x)
      const y = Math.max(one.y, other.y)
      const width = Math.min(one.x + one.width, other.x + other.width) - x
      const height = Math.min(one.y + one.height, other.y + other.height) - y
      return { x, y, width, height }
    }),
  )
  const rects = shared.filter(({ width, height }) => width > 0 && height > 0)
  return rects.length ? rects : NOTHING
}

const isWithin = (inner: Electron.Rectangle, outer: Electron.Rectangle): boolean =>
  inner.x >= outer.x &&
  inner.y >= outer.y &&
  inner.x + inner.width <= outer.x + outer.width &&
  inner.y + inner.height <= outer.y + outer.height

const asList = ({ x, y, width, height }: Electron.Rectangle): number[] => [x, y, width, height]
