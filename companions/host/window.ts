import { EventEmitter } from 'node:events'
import type { OpenedWindow } from './chromium'
import { WebContents } from './contents'
import type { NativeImage } from './image'
import { chromium } from './platform'

const open = new Set<BrowserWindow>()
let lastId = 0

export class BrowserWindow extends EventEmitter {
  readonly id = ++lastId
  readonly webContents: WebContents
  #opened: Promise<OpenedWindow>
  #bounds: Electron.Rectangle
  #visible: boolean
  #closed = false

  static getAllWindows(): BrowserWindow[] {
    return [...open]
  }

  static fromWebContents(contents: WebContents): BrowserWindow | null {
    return BrowserWindow.getAllWindows().find((window) => window.webContents === contents) ?? null
  }

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super()
    this.#bounds = {
      x: options.x ?? 0,
      y: options.y ?? 0,
      width: options.width ?? 800,
      height: options.height ?? 600,
    }
    this.#visible = options.show ?? true
    this.#opened = chromium().then((running) => running.openWindow(this.#bounds))
    this.#opened.then(({ session }) => session.once('close', () => this.#gone())).catch(() => {})
    this.webContents = new WebContents(this.#opened, options.webPreferences ?? {})
    this.webContents.once('first-paint', () => this.emit('ready-to-show'))
    open.add(this)
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url)
  }

  loadFile(file: string, options?: Electron.LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(file, options)
  }

  capturePage(): Promise<NativeImage> {
    return this.webContents.capturePage()
  }

  show(): void {
    this.#visible = true
    this.emit('show')
  }

  hide(): void {
    this.#visible = false
    this.emit('hide')
  }

  isVisible(): boolean {
    return this.#visible
  }

  isDestroyed(): boolean {
    return this.#closed
  }

  getBounds(): Electron.Rectangle {
    return { ...this.#bounds }
  }

  close(): void {
    let refused = false
    this.emit('close', { preventDefault: () => (refused = true) })
    if (!refused) this.destroy()
  }

  destroy(): void {
    this.#opened.then(({ session }) => session.send('Page.close')).catch(() => {})
    this.#gone()
  }

  #gone(): void {
    if (this.#closed) return
    this.#closed = true
    open.delete(this)
    this.webContents.gone()
    this.emit('closed')
  }
}
