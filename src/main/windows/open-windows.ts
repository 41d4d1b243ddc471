import { app, BrowserWindow, nativeTheme } from 'electron'
import { type AppPage, normalizeAppPage, type Pushes, type PushKey } from '../../shared/ipc'
import type { Theme } from '../../shared/records/app'
import type { MeetingContext } from '../../shared/records/meeting'
import type { JoinCard } from '../../shared/records/workspace'
import { push } from './push'
import { createAppWindow, createSetupWindow, type Show, windowBackgroundColor } from './windows'

/** What happens to the app window that other areas follow. */
export type AppWindowEvent =
  'focus' | 'blur' | 'show' | 'hide' | 'minimize' | 'crashed' | 'leaving' | 'closed'

export interface OpenWindowsDeps {
  testing: boolean
  /** `RAVVEL_WINDOW`: "none" keeps windows that open by themselves in the background. */
  windowMode: string | undefined
  /** This start was the computer's own, at login: on a Mac, there is no Dock icon yet. */
  startedHidden(): boolean
  /** Before the start has settled which window comes first, none comes forward. */
  isSettled(): boolean
  setupDone(): boolean
  isQuitting(): boolean
  /** What follows when the person closes the app window. Hidden, it stays in the tray. */
  onClose(): 'hide' | 'quit' | 'stay'
  quit(): void
  /** Resolves when the app window may go: what somebody has typed in it is kept. */
  keepLastWords(): Promise<void>
  onAppWindow(event: AppWindowEvent): void
  beforeSetup(): void
  /** Its page is gone: the window was closed, or the page begins anew. */
  onSetupLeft(): void
  log(line: string): void
}

export const resolvedTheme = (): Theme => (nativeTheme.shouldUseDarkColors ? 'dark' : 'light')

const isLive = (window: BrowserWindow | null): window is BrowserWindow =>
  window !== null && !window.isDestroyed()

/** The windows that are open, one of each kind at most, and which of them comes forward. */
export class OpenWindows {
  app: BrowserWindow | null = null
  setup: BrowserWindow | null = null
  bar: BrowserWindow | null = null
  /** The meeting prompt and the recording pill; their own hosts make them. */
  prompt: BrowserWindow | null = null
  nub: BrowserWindow | null = null

  private silentUntil = 0

  constructor(private readonly deps: OpenWindowsDeps) {}

  /** Tells every window but the floating ones. */
  readonly broadcast = <K extends PushKey>(key: K, ...payload: Pushes[K]): void => {
    const floating = [this.bar, this.prompt, this.nub]
    for (const window of BrowserWindow.getAllWindows()) {
      if (!floating.includes(window)) push(window, key, ...payload)
    }
  }

  /** Brings the application forward, wherever the person left it. */
  readonly activate = (): void => {
    if (!this.deps.isSettled()) return
    const open = [this.setup, this.app].filter(isLive)
    const front = open.find((window) => window.isFocused()) ?? open[0]
    if (front) this.show(front)
    else if (this.deps.setupDone()) this.openApp('home')
    else this.openSetup()
  }

  /** The system brings the application forward, as for a click on its Dock icon. */
  readonly systemActivate = (): void => {
    if (Date.now() >= this.silentUntil) this.activate()
  }

  ignoreActivation(ms: number): void {
    this.silentUntil = Date.now() + ms
  }

  readonly openApp = (page?: string, show: Show = 'focus', sub?: string, meeting?: MeetingContext): void => {
    const shown = normalizeAppPage(page)
    const open = isLive(this.app) ? this.app : null
    const window = open ?? this.createApp(shown, show)
    // A new window has its page in its address.
    if (open || sub !== undefined) {
      whenLoaded(window, () => push(window, 'appNavigate', shown, sub, meeting))
    }
    if (open) this.bringUp(open, show)
  }

  readonly openSetup = (show: Show = 'focus'): void => {
    this.deps.beforeSetup()
    this.showInDock()
    if (isLive(this.setup)) {
      this.bringUp(this.setup, show)
      return
    }
    const window = createSetupWindow(show)
    this.setup = window
    window.on('closed', () => {
      if (this.setup === window) this.setup = null
      this.deps.onSetupLeft()
    })
    window.webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
      if (isMainFrame && !isSameDocument) this.deps.onSetupLeft()
    })
    this.follow(window, 'setup')
  }

  /** Setup is done with; its window goes once Home is there, so that the person never faces an empty desktop. */
  finishSetup(): void {
    const { setup } = this
    this.setup = null
    this.openApp('home', this.quietly())
    const close = () => {
      if (isLive(setup)) setup.close()
    }
    if (this.app?.isVisible()) close()
    else this.app?.once('show', close)
  }

  /** Shows who invites the person into which workspace. */
  readonly sendJoinCard = (card: JoinCard): void => {
    this.openApp('home', this.quietly())
    const window = this.app!
    whenLoaded(window, () => push(window, 'wsJoinCard', card))
  }

  /** How a window opens that the person didn't ask for by hand. */
  quietly(): Show {
    return this.deps.windowMode === 'none' ? 'inactive' : 'focus'
  }

  readonly applyTheme = (): void => {
    for (const window of [this.app, this.setup]) {
      if (isLive(window)) window.setBackgroundColor(windowBackgroundColor())
    }
    for (const window of [this.app, this.setup, this.prompt, this.nub]) {
      push(window, 'themeChanged', resolvedTheme())
    }
  }

  /** The name under which a failure of a page is reported. */
  nameOf(window: BrowserWindow | null): string {
    return (['bar', 'app', 'setup'] as const).find((name) => window && this[name] === window) ?? 'window'
  }

  show(window: BrowserWindow): void {
    this.showInDock()
    if (window.isMinimized()) window.restore()
    window.show()
    window.focus()
  }

  private bringUp(window: BrowserWindow, show: Show): void {
    if (show === 'focus') this.show(window)
    else if (!window.isVisible()) window.showInactive()
  }

  private createApp(page: AppPage, show: Show): BrowserWindow {
    this.showInDock()
    const window = createAppWindow(page, show)
    this.app = window
    const tell = (event: AppWindowEvent) => () => this.deps.onAppWindow(event)
    window.on('focus', tell('focus'))
    window.on('blur', tell('blur'))
    window.on('show', tell('show'))
    window.on('hide', tell('hide'))
    window.on('minimize', tell('minimize'))
    window.webContents.on('render-process-gone', tell('crashed'))
    window.webContents.on('did-start-navigation', (details) => {
      if (details.isMainFrame && !details.isSameDocument) this.deps.onAppWindow('leaving')
    })
    window.on('close', (event) => {
      if (this.deps.isQuitting()) return
      event.preventDefault()
      const then = this.deps.onClose()
      if (then === 'hide') window.hide()
      else if (then === 'quit') this.deps.quit()
      else void this.deps.keepLastWords().then(() => isLive(window) && window.destroy())
    })
    window.on('closed', () => {
      if (this.app === window) this.app = null
      this.deps.onAppWindow('closed')
    })
    if (this.deps.testing) window.webContents.setAudioMuted(true)
    this.follow(window, 'app')
    return window
  }

  /** Test runs: what the page says and how its load went. */
  follow(window: BrowserWindow, name: string): void {
    if (!this.deps.testing) return
    const { log } = this.deps
    const contents = window.webContents
    contents.on('console-message', ({ message }) => log(`${name} console: ${message}`))
    contents.on('did-fail-load', (_event, code, description) =>
      log(`${name} failed to load: ${code} ${description}`),
    )
    contents.on('did-finish-load', () => log(`${name} loaded`))
  }

  /** On a Mac a start at login has no Dock icon; the first window brings it back. */
  private showInDock(): void {
    if (process.platform === 'darwin' && this.deps.startedHidden()) app.setActivationPolicy('regular')
  }
}

/** Pages hear nothing before their script runs; a window that has just been made has no address yet. */
export function whenLoaded({ webContents }: BrowserWindow, run: () => void): void {
  if (webContents.isLoadingMainFrame() || !webContents.getURL()) webContents.once('did-finish-load', run)
  else run()
}
