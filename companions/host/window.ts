/*
 * Offers Electron's BrowserWindow on top of two parts: a surface, which is the window on the
 * desktop, and a WebContents, which is the page in it. Methods pass wishes to the surface, which
 * reports what became of them to #changed; that stores the new stance, which the getters read, and
 * emits the events. Closing starts at the page: its `destroyed` event leads to #gone, which takes
 * down the surface and removes the window from openWindows.
 */
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { app } from './app'
import { WebContents } from './contents'
import { refuseUse } from './destroyed'
import { refusable } from './event'
import type { NativeImage } from './image'
import { isComposited, openWindow } from './platform'
import { readPng } from './png'
import { openWindows } from './registry'
import { screen } from './screen'
import type { Stance, Surface } from './surface'
import type { BrowserWindowConstructorOptions } from './types'

interface WindowEvents {
  'ready-to-show': []
  'page-title-updated': [event: Electron.Event, title: string]
  close: [event: Electron.Event]
  closed: []
  show: []
  hide: []
  focus: []
  blur: []
  move: []
  moved: []
  resize: []
  resized: []
  minimize: []
  restore: []
  maximize: []
  unmaximize: []
  'enter-full-screen': []
  'leave-full-screen': []
  /** Windows asks; here only a test does. */
  'query-session-end': [event: Electron.Event]
}

/** Which events tell that a window's stance has changed: the first when it became so, the second when it no longer is. */
const NEWS = {
  visible: ['show', 'hide'],
  focused: ['focus', 'blur'],
  minimized: ['minimize', 'restore'],
  maximized: ['maximize', 'unmaximize'],
  fullScreen: ['enter-full-screen', 'leave-full-screen'],
} as const

/**
 * Counts up and is never reset, so the id of a closed window isn't given to a later one.
 */
let lastId = 0

export class BrowserWindow extends EventEmitter<WindowEvents> {
  readonly id = ++lastId
  readonly webContents: WebContents
  #surface: Surface
  #stance: Stance
  #options: BrowserWindowConstructorOptions
  #title: string
  #onTop: boolean
  #destroyed = false

  static getAllWindows(): BrowserWindow[] {
    return [...openWindows]
  }

  static getFocusedWindow(): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.isFocused()) ?? null
  }

  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null
  }

  static fromId(id: number): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.id === id) ?? null
  }

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
    // Where the desktop doesn't composite, a transparent window becomes an opaque black one; the
    // page gets the changed options too.
    if (options.transparent && !isComposited())
      options = { ...options, transparent: false, backgroundColor: '#000000' }
    this.#options = options
    this.#title = options.title ?? app.name
    this.#onTop = options.alwaysOnTop ?? false
    const bounds = firstBounds(options)
    // Must be set before openWindow, since a surface may report while it is being opened and
    // #changed compares with this.
    this.#stance = {
      bounds,
      visible: false,
      focused: false,
      minimized: false,
      maximized: false,
      fullScreen: false,
    }
    const build = {
      frame: options.frame ?? true,
      focusable: options.focusable ?? true,
      transparent: options.transparent ?? false,
    }
    const { opened, surface } = openWindow(bounds, build, (change) => this.#changed(change))
    this.#surface = surface
    this.webContents = new WebContents(opened, options)
    this.webContents.once('destroyed', () => this.#gone())
    // The first paint may come after the window has gone; then nothing is emitted.
    this.webContents.once('first-paint', () => !this.isDestroyed() && this.emit('ready-to-show'))
    this.webContents.on('page-title-updated', (event, title) => {
      this.emit('page-title-updated', event, title)
      if (!event.defaultPrevented) this.setTitle(title)
    })
    this.webContents.on('close-requested', () => this.close())
    this.webContents.on('drawing', () => this.#surface.redrawn())
    this.webContents.on('frame-gripped', (grip, at) => this.#grip(grip, at))
    if (typeof options.icon === 'string') this.#showIcon(options.icon)
    // Registered before it is shown, so that listeners set off by the focus can find it through
    // getFocusedWindow.
    openWindows.add(this)
    if (options.alwaysOnTop) this.setAlwaysOnTop(true)
    if (options.show ?? true) this.show()
    app.emit('browser-window-created', refusable(), this)
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }

  loadFile(file: string, options?: Electron.LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(file, options)
  }

  reload(): void {
    this.webContents.reload()
  }

  capturePage(rect?: Electron.Rectangle): Promise<NativeImage> {
    return this.webContents.capturePage(rect)
  }

  show(): void {
    this.#surface.show(true)
  }

  showInactive(): void {
    this.#surface.show(false)
  }

  hide(): void {
    this.#surface.hide()
  }

  focus(): void {
    this.#surface.focus()
  }

  blur(): void {
    this.#surface.blur()
  }

  minimize(): void {
    this.#surface.minimize()
  }

  /**
   * Undoes one step: a window minimized while maximized comes back maximized, and a second call
   * returns it to its former size.
   */
  restore(): void {
    if (this.isMinimized()) this.#surface.restore()
    else this.unmaximize()
  }

  maximize(): void {
    // Covers minimized windows too, as isVisible is false for them.
    if (!this.isVisible()) this.show()
    if (!this.isMaximized()) this.#surface.setMaximized(true)
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#surface.setMaximized(false)
  }

  setFullScreen(on: boolean): void {
    if (on !== this.isFullScreen()) this.#surface.setFullScreen(on)
  }

  isVisible(): boolean {
    return this.#stance.visible && !this.#stance.minimized
  }

  isFocused(): boolean {
    return this.#stance.focused
  }

  isMinimized(): boolean {
    return this.#stance.minimized
  }

  isMaximized(): boolean {
    return this.#stance.maximized
  }

  isFullScreen(): boolean {
    return this.#stance.fullScreen
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  isFocusable(): boolean {
    return this.#options.focusable ?? true
  }

  isResizable(): boolean {
    return this.#options.resizable ?? true
  }

  /**
   * A copy, so that a caller who changes it doesn't alter the stored stance.
   */
  getBounds(): Electron.Rectangle {
    return { ...this.#stance.bounds }
  }

  /**
   * Parts left out stay as they are, the size is raised to the minimum, and the rest is rounded:
   * at minWidth 400 a width of 300.4 becomes 400, and an x of 10.6 becomes 11. The getters follow
   * once the surface has reported.
   */
  setBounds(bounds: Partial<Electron.Rectangle>): void {
    const { x, y, width, height } = { ...this.#stance.bounds, ...bounds }
    const { minWidth = 0, minHeight = 0 } = this.#options
    this.#surface.setBounds({
      x: Math.round(x),
      y: Math.round(y),
      width: Math.round(Math.max(width, minWidth)),
      height: Math.round(Math.max(height, minHeight)),
    })
  }

  getMinimumSize(): number[] {
    const { minWidth = 0, minHeight = 0 } = this.#options
    return [minWidth, minHeight]
  }

  /**
   * Takes effect at the next setBounds; a window that is already smaller stays so until then.
   */
  setMinimumSize(minWidth: number, minHeight: number): void {
    this.#options = { ...this.#options, minWidth, minHeight }
  }

  getContentBounds(): Electron.Rectangle {
    return this.getBounds()
  }

  getSize(): number[] {
    return [this.#stance.bounds.width, this.#stance.bounds.height]
  }

  getContentSize(): number[] {
    return this.getSize()
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height })
  }

  getPosition(): number[] {
    return [this.#stance.bounds.x, this.#stance.bounds.y]
  }

  setPosition(x: number, y: number): void {
    this.setBounds({ x, y })
  }

  center(): void {
    this.setBounds(centred(this.getBounds()))
  }

  getTitle(): string {
    return this.#title
  }

  setTitle(title: string): void {
    this.#title = title
    this.#surface.setTitle(title)
  }

  setBackgroundColor(color: string): void {
    this.webContents.setBackground(color)
  }

  isAlwaysOnTop(): boolean {
    return this.#onTop
  }

  setAlwaysOnTop(on: boolean, _level?: string, _relativeLevel?: number): void {
    this.#onTop = on
    this.#surface.setAlwaysOnTop(on)
  }

  /**
   * The handle fills the first four bytes, the lowest first, and the other four stay zero.
   */
  getNativeWindowHandle(): Buffer {
    const handle = Buffer.alloc(8)
    handle.writeUInt32LE(this.#surface.handle)
    return handle
  }

  moveTop(): void {
    this.#surface.moveTop()
  }

  /** Electron knows no such wish on Linux. */
  setSkipTaskbar(_skip: boolean): void {}

  setVisibleOnAllWorkspaces(on: boolean, _options?: Electron.VisibleOnAllWorkspacesOptions): void {
    this.#surface.setVisibleOnAllWorkspaces(on)
  }

  setIgnoreMouseEvents(ignore: boolean, _options?: Electron.IgnoreMouseEventsOptions): void {
    this.#surface.setIgnoreMouseEvents(ignore)
  }

  /** Nothing shows where the list is empty: on X, Electron does the same, whatever its documentation says. */
  setShape(rects: Electron.Rectangle[]): void {
    this.#surface.setShape(rects)
  }

  /** Asks first: a listener of `close` may refuse. */
  close(): void {
    const event = refusable()
    this.emit('close', event)
    if (!event.defaultPrevented) this.destroy()
  }

  /**
   * Skips the `close` event. The rest happens in #gone, once the page reports `destroyed`.
   */
  destroy(): void {
    this.webContents.close()
  }

  #showIcon(file: string): void {
    // An icon that can't be read is only logged, so the window still opens.
    try {
      this.#surface.setIcon(readPng(readFileSync(file)))
    } catch (error) {
      console.error(`The icon ${file} can't be shown:`, error)
    }
  }

  /** The person pulls at an edge, named by its direction, or at the title area. */
  #grip(grip: string, at: Electron.Point): void {
    if (grip === 'double-click') {
      if (this.#options.maximizable === false) return
      if (this.isMaximized()) this.unmaximize()
      else this.maximize()
      return
    }
    // Taken once, when the grip begins: `right` and `down` count from there, so adding them to the
    // current bounds would count the same way repeatedly.
    const { x, y, width, height } = this.getBounds()
    this.#surface.followPointer({ x: x + at.x, y: y + at.y }, (right, down) => {
      // Compared before the letters are looked for, as `move` contains an `e` and would widen the
      // window.
      if (grip === 'move') return this.setPosition(x + right, y + down)
      // West and north change origin and size against each other, so that the opposite edge stays:
      // at x 100 and width 500, pulling `w` right by 30 gives x 130 and width 470. A corner such
      // as `nw` does both.
      this.setBounds({
        ...(grip.includes('w') ? { x: x + right, width: width - right } : {}),
        ...(grip.includes('n') ? { y: y + down, height: height - down } : {}),
        ...(grip.includes('e') ? { width: width + right } : {}),
        ...(grip.includes('s') ? { height: height + down } : {}),
      })
    })
  }

  /**
   * Stores the stance before it emits, so that a listener who asks the window gets the new values.
   * Events come from differences to the former stance, so a repeated report emits none.
   */
  #changed(change: Partial<Stance>): void {
    if (this.#destroyed) return
    const before = this.#stance
    this.#stance = { ...before, ...change }
    const { bounds } = this.#stance
    // The page doesn't exist yet when the surface reports during the constructor.
    this.webContents?.follow(this.#stance)
    if (bounds.width !== before.bounds.width || bounds.height !== before.bounds.height) {
      this.emit('resize')
      this.emit('resized')
    }
    if (bounds.x !== before.bounds.x || bounds.y !== before.bounds.y) {
      this.emit('move')
      this.emit('moved')
    }
    for (const [key, [began, ended]] of Object.entries(NEWS) as [
      keyof typeof NEWS,
      [keyof WindowEvents, keyof WindowEvents],
    ][]) {
      // Compares the bare flags: a report of `minimized` alone emits `minimize` without `hide`,
      // though isVisible turns false.
      if (this.#stance[key] !== before[key]) this.emit(this.#stance[key] ? began : ended)
    }
    if (this.#stance.focused === before.focused) return
    app.emit(this.#stance.focused ? 'browser-window-focus' : 'browser-window-blur', refusable(), this)
  }

  #gone(): void {
    if (this.#destroyed) return
    // Comes before the flag is set, because #changed ignores reports afterwards and the `blur` of
    // a focused window would be lost.
    this.#surface.destroy()
    this.#destroyed = true
    // Off the list before `closed`, so that a listener who counts the open windows no longer meets
    // this one.
    openWindows.delete(this)
    refuseUse(this)
    this.emit('closed')
    app.windowClosed()
  }
}

/**
 * A coordinate that isn't given is centred on its own. On a work area of 1440 by 875 that begins
 * at y 25, the default 800 by 600 gives x 320 and y 163.
 */
function firstBounds(options: BrowserWindowConstructorOptions): Electron.Rectangle {
  const size = { width: options.width ?? 800, height: options.height ?? 600 }
  const middle = centred({ x: 0, y: 0, ...size })
  return { x: options.x ?? middle.x, y: options.y ?? middle.y, ...size }
}

function centred({ width, height }: Electron.Rectangle): Electron.Rectangle {
  const { workArea } = screen.getPrimaryDisplay()
  // The maximum keeps the top left corner in view when the window is larger than the work area:
  // 2000 wide on 1440 would begin at -280, so x becomes the area's left edge.
  const x = Math.max(workArea.x, Math.round(workArea.x + (workArea.width - width) / 2))
  const y = Math.max(workArea.y, Math.round(workArea.y + (workArea.height - height) / 2))
  return { x, y, width, height }
}
