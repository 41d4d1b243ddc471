import type { BrowserWindow } from 'electron'
import { type OpenWindows, resolvedTheme, whenLoaded } from './open-windows'
import { push } from './push'
import { createNubWindow, createPromptWindow } from './windows'

const CREATE = { prompt: createPromptWindow, nub: createNubWindow }

/** A floating window that is made when it is first needed, and from then on hidden when it has nothing to show. */
export class FloatingPage {
  /** The person's pointer is at work in it. */
  isInteractive = false

  constructor(
    private readonly windows: OpenWindows,
    private readonly name: keyof typeof CREATE,
    /** Tells the page what to draw. */
    private readonly send: () => void,
  ) {}

  get window(): BrowserWindow | null {
    return this.windows[this.name]
  }

  get isVisible(): boolean {
    return this.window?.isVisible() ?? false
  }

  /**
   * Brings it up without taking the focus, as soon as there is something drawn and if that is still wanted then. Fails
   * where the system gives it no window.
   */
  async show(place: (window: BrowserWindow) => void, isWanted: () => boolean): Promise<void> {
    const window = this.window ?? this.open()
    if (!this.isInteractive) place(window)
    await new Promise<void>((resolve) => whenLoaded(window, resolve))
    if (window.isDestroyed() || !isWanted()) return
    this.send()
    if (window.isVisible()) return
    this.setInteractive(false)
    window.showInactive()
  }

  hide(): void {
    const { window } = this
    if (!window) return
    this.setInteractive(false)
    this.send()
    window.hide()
  }

  /** Otherwise clicks go to what lies below, while the page still sees the pointer move. */
  setInteractive(isWanted: boolean): void {
    const { window } = this
    this.isInteractive = isWanted && this.isVisible
    if (this.isInteractive) window?.setIgnoreMouseEvents(false)
    else window?.setIgnoreMouseEvents(true, { forward: true })
  }

  private open(): BrowserWindow {
    const window = CREATE[this.name]()
    this.windows[this.name] = window
    this.windows.follow(window, this.name)
    window.webContents.on('did-finish-load', () => {
      push(window, 'themeChanged', resolvedTheme())
      this.send()
    })
    window.on('closed', () => {
      this.windows[this.name] = null
      this.isInteractive = false
    })
    return window
  }
}
