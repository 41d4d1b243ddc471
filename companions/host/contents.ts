import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { OpenedWindow, Session } from './chromium'
import { NativeImage } from './image'
import { answerInvoke, hearSend } from './ipc'
import type { PageSetup } from './page/setup'
import { server } from './platform'
import { type FromPage, PageChannel, type PageListener, type ToPage } from './server'

const all = new Map<number, WebContents>()
let lastId = 0

/** One page: its document, its channel and its process. */
export class WebContents extends EventEmitter implements PageListener {
  readonly id = ++lastId
  readonly mainFrame = new MainFrame()
  #channel = new PageChannel(this)
  #connected = false
  #early: ToPage[] = []
  #loading = false
  #gone = false
  #session: Promise<Session>

  constructor(
    opened: Promise<OpenedWindow>,
    private readonly preferences: Electron.WebPreferences,
  ) {
    super()
    all.set(this.id, this)
    server.add(this.#channel)
    this.#session = opened.then(({ session }) => this.#prepare(session))
    this.#session.catch(() => {})
  }

  send(channel: string, ...args: unknown[]): void {
    const message: ToPage = ['push', channel, args]
    if (this.#connected) this.#channel.say(message)
    else this.#early.push(message)
  }

  async loadURL(url: string): Promise<void> {
    this.#loading = true
    this.#connected = false
    this.emit('did-start-loading')
    const session = await this.#session
    const finished = new Promise<void>((resolve) => session.once('Page.loadEventFired', () => resolve()))
    const { errorText } = await session.send('Page.navigate', { url })
    if (errorText) throw this.#failed(errorText, url)
    await finished
  }

  loadFile(file: string, options: Electron.LoadFileOptions = {}): Promise<void> {
    const url = pathToFileURL(path.resolve(file))
    url.search = options.search ?? new URLSearchParams(options.query).toString()
    url.hash = options.hash ?? ''
    return this.loadURL(url.href)
  }

  reload(): void {
    this.#loading = true
    this.#session.then((session) => session.send('Page.reload')).catch(() => {})
  }

  getURL(): string {
    return this.mainFrame.url
  }

  isLoading(): boolean {
    return this.#loading
  }

  isDestroyed(): boolean {
    return this.#gone
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this.#loading) await new Promise((resolve) => this.once('did-stop-loading', resolve))
    const session = await this.#session
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    })
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description?.split('\n')[0] ?? exceptionDetails.text)
    }
    return result.value
  }

  async capturePage(): Promise<NativeImage> {
    const session = await this.#session
    const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
    return new NativeImage(Buffer.from(data, 'base64'))
  }

  /** The window has closed. */
  gone(): void {
    this.#gone = true
    all.delete(this.id)
    server.remove(this.#channel)
    this.emit('destroyed')
  }

  opened(): void {
    this.#connected = true
    for (const message of this.#early.splice(0)) this.#channel.say(message)
  }

  heard(message: FromPage): void {
    if (message[0] === 'send') return void hearSend(this, message[1], message[2])
    const [, call, channel, args] = message
    answerInvoke(this, channel, args).then(
      (value) => this.#channel.say(['answer', call, value]),
      (error) => this.#channel.say(['failure', call, `Error invoking remote method '${channel}': ${error}`]),
    )
  }

  answerSync(channel: string, args: unknown[]): unknown {
    return hearSend(this, channel, args)
  }

  async #prepare(session: Session): Promise<Session> {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.mainFrame.url = frame.url
      this.emit('did-navigate', {}, frame.url)
    })
    session.on('Page.domContentEventFired', () => this.emit('dom-ready'))
    session.on('Page.loadEventFired', () => {
      this.#loading = false
      this.emit('did-finish-load')
      this.emit('did-stop-loading')
    })
    session.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstPaint') this.emit('first-paint')
    })
    await Promise.all([
      session.send('Page.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.#script(false) }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: this.#script(true),
        worldName: 'bridge',
      }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
    return session
  }

  /** The page's start-up script, for its own world or for that of its bridge script. */
  #script(bridge: boolean): string {
    const setup: Omit<PageSetup, 'preload'> = {
      address: `${server.origin}/${this.#channel.secret}`,
      crossing: this.#channel.secret,
      process: { platform: process.platform, env: process.env },
    }
    const preload = bridge && this.preferences.preload ? readFileSync(this.preferences.preload, 'utf8') : ''
    const script = readFileSync(path.join(__dirname, 'page.js'), 'utf8')
    return `((hostSetup) => {${script}
})({ ...${JSON.stringify(setup)}, ${bridge ? `preload(require, process, module, exports) {${preload}\n}` : ''} })`
  }

  #failed(errorText: string, url: string): Error {
    this.#loading = false
    const description = errorText.replace('net::', '')
    this.emit('did-fail-load', {}, -2, description, url, true)
    this.emit('did-stop-loading')
    return new Error(`${description} (-2) loading '${url}'`)
  }
}

class MainFrame {
  url = ''
  readonly parent = null
  get top(): MainFrame {
    return this
  }
}

export const webContents = {
  getAllWebContents: () => [...all.values()],
  fromId: (id: number) => all.get(id),
}
