import { EventEmitter } from 'node:events'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { app } from './app'
import type { OpenedWindow, Session } from './chromium'
import { type ConsoleLine, followConsole } from './console'
import { refuseUse } from './destroyed'
import { refusable } from './event'
import { NativeImage } from './image'
import { sendInput } from './input'
import { answerInvoke, hearSend } from './ipc'
import { Navigation } from './navigation'
import { pageScript } from './page-script'
import { chromium, headless, server } from './platform'
import { openContents } from './registry'
import { type FromPage, PageChannel, type PageListener, type ToPage } from './server'
import { nativeTheme } from './theme'
import type { BrowserWindowConstructorOptions } from './types'

type OpenHandler = (details: { url: string; frameName: string; disposition: string }) => { action: 'deny' }

interface ContentsEvents {
  'did-start-loading': []
  'did-stop-loading': []
  'did-finish-load': []
  'did-fail-load': [
    event: Electron.Event,
    code: number,
    description: string,
    url: string,
    isMainFrame: boolean,
  ]
  'did-start-navigation': [
    event: Electron.Event<{ url: string; isSameDocument: boolean; isMainFrame: boolean }>,
    url: string,
    isSameDocument: boolean,
    isMainFrame: boolean,
  ]
  'did-navigate': [event: Electron.Event, url: string]
  'did-navigate-in-page': [event: Electron.Event, url: string]
  'will-navigate': [event: Electron.Event<{ url: string; isMainFrame: boolean }>, url: string]
  'dom-ready': []
  'page-title-updated': [event: Electron.Event, title: string]
  'console-message': [event: Electron.Event<ConsoleLine>]
  'render-process-gone': [event: Electron.Event, details: Electron.RenderProcessGoneDetails]
  /** Never comes here: over a text, the browser shows a menu of its own. */
  'context-menu': [event: Electron.Event, params: Electron.ContextMenuParams]
  'ipc-message': [event: object, channel: string, ...args: unknown[]]
  destroyed: []
  /**
   * For the window alone: the page has drawn something; it may look different now; the person closes it by the
   * desktop's means, or takes hold of an edge or of an area that moves the window.
   */
  'first-paint': []
  drawing: []
  'frame-gripped': [grip: string, at: Electron.Point]
  'close-requested': []
}

/** In inches. */
const PAPER: Record<string, Electron.Size> = {
  Letter: { width: 8.5, height: 11 },
  Legal: { width: 8.5, height: 14 },
  A4: { width: 8.27, height: 11.69 },
}

let lastId = 0

/** One page: its document, its channel and its process. */
export class WebContents extends EventEmitter<ContentsEvents> implements PageListener {
  readonly id = ++lastId
  readonly mainFrame = new MainFrame()
  #channel = new PageChannel(this)
  #navigation = new Navigation(this)
  #crashed = false
  #destroyed = false
  #muted = false
  #page: Promise<Session>
  #openHandler: OpenHandler = () => ({ action: 'deny' })

  constructor(
    private readonly window: Promise<OpenedWindow>,
    private readonly options: BrowserWindowConstructorOptions,
  ) {
    super()
    this.setMaxListeners(0)
    openContents.set(this.id, this)
    server.add(this.#channel)
    this.#page = window.then(({ session }) => this.#prepare(session))
    this.#page.catch((error) => {
      if (!this.#destroyed) console.error('A window could not be opened:', error.message)
      this.gone()
    })
    app.emit('web-contents-created', refusable(), this)
  }

  get secret(): string {
    return this.#channel.secret
  }

  /** Reaches the document that is there: one that still loads doesn't hear it. */
  send(channel: string, ...args: unknown[]): void {
    this.#channel.say(['push', channel, args])
  }

  async loadURL(url: string): Promise<void> {
    this.#navigation.begin()
    await this.#navigation.open(await this.#page, url)
  }

  loadFile(file: string, options: Electron.LoadFileOptions = {}): Promise<void> {
    const url = pathToFileURL(path.resolve(app.getAppPath(), file))
    url.search = options.search ?? new URLSearchParams(options.query).toString()
    url.hash = options.hash ?? ''
    return this.loadURL(url.href)
  }

  reload(): void {
    this.#navigation.begin()
    this.#do('Page.reload')
  }

  stop(): void {
    this.#do('Page.stopLoading')
  }

  getURL(): string {
    return this.mainFrame.url
  }

  getTitle(): string {
    return this.#navigation.title
  }

  isLoading(): boolean {
    return this.#navigation.loading
  }

  isLoadingMainFrame(): boolean {
    return this.#navigation.loading
  }

  isCrashed(): boolean {
    return this.#crashed
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  /** A page has the focus whenever its window has it. */
  focus(): void {}

  /** Kept as a fact only: Chromium has no switch for the sound of one page. */
  setAudioMuted(muted: boolean): void {
    this.#muted = muted
  }

  isAudioMuted(): boolean {
    return this.#muted
  }

  /** Pages may only be refused a window; the host opens none for them. */
  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler
  }

  /** Waits while the page loads, as the script is meant for the new document. */
  // biome-ignore lint/suspicious/noExplicitAny: only the caller knows what the script answers
  async executeJavaScript(code: string, userGesture = false): Promise<any> {
    if (this.isLoading()) await new Promise<void>((resolve) => this.once('did-stop-loading', resolve))
    const page = await this.#page
    const { result, exceptionDetails } = await page.send('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    })
    if (!exceptionDetails) return result.value
    const { exception, text } = exceptionDetails
    throw new Error(exception?.description?.split('\n')[0] ?? String(exception?.value ?? text))
  }

  async capturePage(rect?: Electron.Rectangle): Promise<NativeImage> {
    const page = await this.#page
    const { offscreen } = this.options.webPreferences ?? {}
    const scale = (typeof offscreen === 'object' && offscreen.deviceScaleFactor) || 1
    const { cssLayoutViewport: view } = await page.send('Page.getLayoutMetrics')
    const { x, y, width, height } = rect ?? { x: 0, y: 0, width: view.clientWidth, height: view.clientHeight }
    // Counted from the top of the document, however far it is scrolled.
    const clip = { x: view.pageX + x, y: view.pageY + y, width, height, scale }
    const { data } = await page.send('Page.captureScreenshot', { format: 'png', clip })
    return new NativeImage(Buffer.from(data, 'base64'))
  }

  async printToPDF(options: Electron.PrintToPDFOptions): Promise<Buffer> {
    const { margins = {}, pageSize = 'Letter' } = options
    const paper = typeof pageSize === 'object' ? pageSize : PAPER[pageSize]
    if (!paper) throw new Error(`The host doesn't know the paper ${pageSize}`)
    const page = await this.#page
    const { data } = await page.send('Page.printToPDF', {
      landscape: options.landscape,
      printBackground: options.printBackground,
      paperWidth: paper.width,
      paperHeight: paper.height,
      marginTop: margins.top,
      marginBottom: margins.bottom,
      marginLeft: margins.left,
      marginRight: margins.right,
    })
    return Buffer.from(data, 'base64')
  }

  async insertText(text: string): Promise<void> {
    const page = await this.#page
    await page.send('Input.insertText', { text })
  }

  /** The word is selected while its menu is open. */
  replaceMisspelling(text: string): void {
    void this.insertText(text)
  }

  sendInputEvent(event: Parameters<typeof sendInput>[1]): void {
    this.#page.then((page) => sendInput(page, event)).catch(() => {})
  }

  copy(): void {
    this.#edit('Copy')
  }

  cut(): void {
    this.#edit('Cut')
  }

  paste(): void {
    this.#edit('Paste')
  }

  selectAll(): void {
    this.#edit('SelectAll')
  }

  undo(): void {
    this.#edit('Undo')
  }

  redo(): void {
    this.#edit('Redo')
  }

  forcefullyCrashRenderer(): void {
    this.#do('Page.crash')
  }

  /** Ends the page without asking it. */
  close(): void {
    this.window
      .then(async ({ targetId }) => (await chromium()).browser.send('Target.closeTarget', { targetId }))
      .catch(() => {})
    this.gone()
  }

  setBackground(color: string): void {
    this.#do('Emulation.setDefaultBackgroundColorOverride', { color: rgba(color) })
  }

  /** Without a display only this moves the page's edges, and tells the page that it has the focus. */
  follow({ focused, bounds }: { focused: boolean; bounds: Electron.Rectangle }): void {
    if (!headless) return
    this.#do('Emulation.setFocusEmulationEnabled', { enabled: focused })
    const { x: left, y: top, width, height } = bounds
    this.window
      .then(async ({ windowId }) =>
        (await chromium()).browser.send('Browser.setWindowBounds', {
          windowId,
          bounds: { left, top, width, height },
        }),
      )
      .catch(() => {})
  }

  gone(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    openContents.delete(this.id)
    server.remove(this.#channel)
    nativeTheme.off('updated', this.#followTheme)
    refuseUse(this, ['secret', 'follow', 'gone', 'heard', 'answerSync', 'processGone'])
    this.emit('destroyed')
  }

  heard(message: FromPage, answer: (message: ToPage) => void): void {
    // What was on its way when the page went.
    if (this.#destroyed) return
    if (message[0] === 'frame') return void this.emit('frame-gripped', message[1], message[2])
    if (message[0] === 'drawing') return void this.emit('drawing')
    if (message[0] === 'send') return void hearSend(this, message[1], message[2])
    const [, call, channel, args] = message
    answerInvoke(this, channel, args)
      .then((value) => answer(['answer', call, value]))
      .catch((error) => answer(['failure', call, `Error invoking remote method '${channel}': ${error}`]))
  }

  answerSync(channel: string, args: unknown[]): unknown {
    return hearSend(this, channel, args)
  }

  /** The page's process has ended, or Chromium as a whole. */
  processGone(details: Electron.RenderProcessGoneDetails): void {
    if (this.#destroyed || this.#crashed) return
    this.#crashed = true
    this.emit('render-process-gone', refusable(), details)
    app.emit('render-process-gone', refusable(), this, details)
  }

  async #prepare(page: Session): Promise<Session> {
    page.once('close', () => this.gone())
    page.on('Inspector.targetCrashed', () => this.processGone({ reason: 'crashed', exitCode: 133 }))
    page.on('Inspector.targetReloadedAfterCrash', () => {
      this.#crashed = false
    })
    page.on('Page.windowOpen', ({ url, windowName }) => {
      this.#openHandler({ url, frameName: windowName, disposition: 'new-window' })
    })
    page.on('Page.javascriptDialogOpening', ({ type }) => this.#answerDialog(type))
    const { transparent, backgroundColor = '#ffffff', webPreferences } = this.options
    await Promise.all([
      page.send('Emulation.setScriptExecutionDisabled', { value: webPreferences?.javascript === false }),
      page.send('Emulation.setDefaultBackgroundColorOverride', {
        color: rgba(transparent ? '#00000000' : backgroundColor),
      }),
      page.send('Emulation.setEmulatedMedia', colourScheme()),
      this.#navigation.follow(page),
      followConsole(page, (line) => this.emit('console-message', refusable(line))),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScript(this.secret, this.options, false),
      }),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScript(this.secret, this.options, true),
        worldName: 'bridge',
      }),
      page.send('Runtime.runIfWaitingForDebugger'),
    ])
    nativeTheme.on('updated', this.#followTheme)
    return page
  }

  #followTheme = (): void => {
    this.#do('Emulation.setEmulatedMedia', colourScheme())
  }

  /** Only a close that the desktop asks for is held up: the window decides about it. */
  #answerDialog(type: string): void {
    const closing = type === 'beforeunload' && !this.#navigation.leaving
    this.#do('Page.handleJavaScriptDialog', { accept: type !== 'confirm' && !closing })
    if (closing) this.emit('close-requested')
  }

  /** Editing commands go with a key press that means nothing by itself. */
  #edit(command: string): void {
    this.#do('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] })
  }

  /** For what the application doesn't wait for; a page that has gone has nothing left to do. */
  #do: Session['send'] = (method, params) => {
    const done = this.#page.then((page) => page.send(method, params))
    done.catch(() => {})
    return done
  }
}

/** The page's document itself; what it embeds has no way to the application. */
export class MainFrame {
  url = ''
  readonly parent = null

  get top(): MainFrame {
    return this
  }
}

export const webContents = {
  getAllWebContents: () => [...openContents.values()],
  fromId: (id: number) => openContents.get(id),
}

const colourScheme = () => ({
  features: [{ name: 'prefers-color-scheme', value: nativeTheme.shouldUseDarkColors ? 'dark' : 'light' }],
})

/** Reads "#rgb", "#rrggbb" and "#aarrggbb". */
function rgba(color: string): { r: number; g: number; b: number; a: number } {
  const digits = color.replace('#', '')
  const full = digits.length < 6 ? digits.replace(/./g, '$&$&') : digits
  const [a = 255, r = 0, g = 0, b = 0] = (full.length === 6 ? `ff${full}` : full)
    .match(/../g)!
    .map((it) => parseInt(it, 16))
  return { r, g, b, a: a / 255 }
}
