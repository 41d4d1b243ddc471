import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { CDPSession } from 'playwright-core'

export interface ChromiumOptions {
  /** Where pages keep their storage between runs. */
  profile: string
  headless: boolean
  switches: string[]
  /** Takes hold of the next window that the process puts on the display; answers its number there. */
  catchWindow?: (pid: number) => Promise<number>
}

export interface OpenedWindow {
  session: Session
  targetId: string
  windowId: number
  /** Its number on the display, when there is one. */
  native?: number
}

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-gpu',
  '--disable-breakpad',
  '--deny-permission-prompts',
  '--autoplay-policy=no-user-gesture-required',
  // A window behind another one is still at work.
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-session-crashed-bubble',
  '--password-store=basic',
  // Pages of a development server reach the loopback channel only without these checks.
  '--disable-features=LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets,Translate,MediaRouter',
  // Built pages load their module scripts from files.
  '--allow-file-access-from-files',
]

/**
 * Where nobody sees its windows, a Chromium without any starts faster. Debian's; the one on the PATH is a script that
 * stands between us and its process.
 */
const SHELL = '/usr/lib/chromium/chromium-headless-shell'
const HEADLESS = ['--headless', '--screen-info={1440x900}']

/** The host places windows by the X protocol, on Wayland through its bridge, and counts in the server's pixels. */
const ON_DISPLAY = ['--ozone-platform=x11', '--force-device-scale-factor=1']

/** One Chromium process, spoken to over a pipe, so that it ends by itself when this process does. */
export class Chromium extends EventEmitter<{ gone: [code: number | null, signal: string | null] }> {
  readonly browser = newSession(this)
  readonly pid: number
  readonly gone: Promise<void>
  #sessions = new Map<string | undefined, Session & EventEmitter>([[undefined, this.browser]])
  #calls = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>()
  #lastCall = 0
  #process: ChildProcess
  #opener!: Session
  #openerId?: string
  #opening: Promise<unknown> = Promise.resolve()

  /** The end of what it has written; its reason, when it doesn't start. */
  #lastWords = ''

  static async start(options: ChromiumOptions): Promise<Chromium> {
    await profileFree(options.profile)
    const chromium = new Chromium(options)
    try {
      await chromium.#attach()
      return chromium
    } catch (error) {
      throw new Error(`${(error as Error).message}\n${chromium.#lastWords.trim()}`)
    }
  }

  async #attach(): Promise<void> {
    const caught = this.options.catchWindow?.(this.pid)
    const opener = this.#nextPage()
    await this.browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    const first = await opener
    this.#opener = first.session
    this.#openerId = first.targetId
    this.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
      if (openerId !== first.targetId) this.#shut(sessionId, targetId)
    })
    await this.#opener.send('Runtime.runIfWaitingForDebugger')
    await caught
  }

  private constructor(private readonly options: ChromiumOptions) {
    super()
    const page = prepareProfile(options.profile)
    const isShell = options.headless && !process.env.RAVVEL_CHROMIUM && existsSync(SHELL)
    this.#process = spawn(
      process.env.RAVVEL_CHROMIUM || (isShell ? SHELL : 'chromium'),
      [
        ...FLAGS,
        `--user-data-dir=${options.profile}`,
        ...(options.headless ? HEADLESS : ON_DISPLAY),
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
        ...options.switches,
        isShell ? page : `--app=${page}`,
      ],
      // A group of its own: what a terminal tells this process, Chromium hears from it alone.
      { detached: true, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] },
    )
    this.#process.stderr!.on('data', (chunk: Buffer) => {
      this.#lastWords = (this.#lastWords + chunk).slice(-1000)
      if (process.env.RAVVEL_HOST_DEBUG) process.stderr.write(chunk)
    })
    this.pid = this.#process.pid ?? 0
    this.gone = new Promise((resolve) => {
      const end = (code: number | null, signal: string | null) => {
        for (const call of this.#calls.values()) call.reject(new Error('Chromium has ended'))
        this.#calls.clear()
        this.emit('gone', code, signal)
        resolve()
      }
      this.#process.once('exit', end)
      this.#process.once('error', (error) => {
        console.error(
          'Chromium did not start; put it on the PATH or name it in RAVVEL_CHROMIUM:',
          error.message,
        )
        end(null, null)
      })
    })
    const [, , , input, output] = this.#process.stdio as [null, null, Readable, Writable, Readable]
    input.on('error', () => {})
    readMessages(output, (text) => this.#receive(JSON.parse(text)))
  }

  /**
   * Opens a window without browser controls and leaves its page waiting for `Runtime.runIfWaitingForDebugger`.
   * One at a time: nothing but the order tells which page belongs to which call.
   */
  openWindow(bounds: { x: number; y: number; width: number; height: number }): Promise<OpenedWindow> {
    const opened = this.#opening.then(async () => {
      const next = this.#nextPage()
      const caught = this.options.catchWindow?.(this.pid)
      const features = `popup,noopener,left=${bounds.x},top=${bounds.y},width=${bounds.width},height=${bounds.height}`
      await this.#opener.send('Runtime.evaluate', {
        expression: `void window.open('about:blank', '_blank', '${features}')`,
        userGesture: true,
      })
      const { session, targetId } = await next
      const { windowId } = await this.browser.send('Browser.getWindowForTarget', { targetId })
      return { session, targetId, windowId, native: await caught }
    })
    this.#opening = opened.catch(() => {})
    return opened
  }

  async close(): Promise<void> {
    await this.browser.send('Browser.close').catch(() => {})
    await this.gone
  }

  call(method: string, params: unknown, sessionId: string | undefined): Promise<never> {
    const input = this.#process.stdio[3] as Writable
    return new Promise((resolve, reject) => {
      const { exitCode, signalCode } = this.#process
      if (!this.pid || exitCode !== null || signalCode !== null)
        return reject(new Error('Chromium has ended'))
      const id = ++this.#lastCall
      this.#calls.set(id, { resolve, reject })
      input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /** For a window that a page has opened by itself: it waits to be let go on, and its page with it. */
  #shut(sessionId: string, targetId: string): void {
    this.call('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => {})
    this.browser.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  #nextPage(): Promise<{ session: Session; targetId: string }> {
    return new Promise((resolve, reject) => {
      const attached: Parameters<typeof this.browser.on<'Target.attachedToTarget'>>[1] = (event) => {
        const { targetId, openerId } = event.targetInfo
        if (openerId !== this.#openerId) return
        this.browser.off('Target.attachedToTarget', attached)
        resolve({ session: this.#sessions.get(event.sessionId)!, targetId })
      }
      this.browser.on('Target.attachedToTarget', attached)
      this.gone.then(() => reject(new Error('Chromium has ended')))
    })
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const call = this.#calls.get(message.id)
      this.#calls.delete(message.id)
      if (message.error) call?.reject(new Error(message.error.message))
      else call?.resolve(message.result as never)
      return
    }
    if (message.method === 'Target.attachedToTarget') {
      const id = message.params.sessionId as string
      this.#sessions.set(id, newSession(this, id))
    }
    this.#sessions.get(message.sessionId)?.emit(message.method, message.params)
    if (message.method === 'Target.detachedFromTarget') {
      const id = message.params.sessionId as string
      this.#sessions.get(id)?.emit('close')
      this.#sessions.delete(id)
    }
  }
}

interface Message {
  id?: number
  result?: unknown
  error?: { message: string }
  method: string
  params: Record<string, unknown>
  sessionId?: string
}

/** The browser itself, or one page. Commands and events are typed by the protocol. */
export type Session = Pick<CDPSession, 'send' | 'on' | 'once' | 'off'>

function newSession(chromium: Chromium, id?: string): Session & EventEmitter {
  const send: CDPSession['send'] = (method, params) => chromium.call(method, params ?? {}, id)
  return Object.assign(new EventEmitter(), { send }) as unknown as Session & EventEmitter
}

/** A Chromium whose host was killed needs a moment to end; another one with the same profile would give up. */
async function profileFree(profile: string): Promise<void> {
  const deadline = Date.now() + 5000
  while (profileOwner(profile)) {
    if (Date.now() > deadline) throw new Error(`Another run uses ${profile}`)
    await pause(50)
  }
}

/** The process that the profile's lock names, if it still runs. */
function profileOwner(profile: string): number | undefined {
  try {
    const pid = Number(readlinkSync(path.join(profile, 'SingletonLock')).split('-').at(-1))
    process.kill(pid, 0)
    return pid
  } catch {
    return undefined
  }
}

function prepareProfile(profile: string): string {
  const preferences = path.join(profile, 'Default', 'Preferences')
  mkdirSync(path.dirname(preferences), { recursive: true, mode: 0o700 })
  // The window manager draws the frames, as it does for other applications.
  const settings = { browser: { custom_chrome_frame: false }, profile: { exit_type: 'Normal' } }
  writeFileSync(preferences, JSON.stringify(settings))
  const page = path.join(profile, 'start.html')
  writeFileSync(page, '<!doctype html><title></title>')
  return pathToFileURL(page).href
}

/** Messages end with a zero byte; a picture arrives in hundreds of chunks, which are joined only once. */
function readMessages(stream: Readable, receive: (text: string) => void): void {
  let chunks: Buffer[] = []
  stream.on('data', (data: Buffer) => {
    let start = 0
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      const message = Buffer.concat([...chunks, data.subarray(start, end)]).toString()
      chunks = []
      start = end + 1
      try {
        receive(message)
      } catch (error) {
        // What goes wrong in one listener of the application keeps no further message from it.
        process.nextTick(() => {
          throw error
        })
      }
    }
    if (start < data.length) chunks.push(data.subarray(start))
  })
}
