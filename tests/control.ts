import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { spawnBeside, until, VirtualDesktop } from '../companions/helper/testing'
import { sandboxArguments } from '../scripts/sandbox.mjs'
import type { AccountView } from '../src/shared/records/account'
import type { AppStatus } from '../src/shared/records/app'
import type { BarView } from '../src/shared/records/bar'
import type { HistoryItem } from '../src/shared/records/history'
import type { Permissions } from '../src/shared/records/permissions'
import type { Settings } from '../src/shared/records/settings'

/** This file runs from `tests/`, and bundled from `out/`. */
export const ROOT = __dirname.replace(/([\\/]out)?[\\/](tests|bench)$/, '')

/** Electron's own program, when the tests are to run on the real thing: `npm test -- --electron` sets it. */
const { RAVVEL_ELECTRON: ELECTRON } = process.env

const RIGHT_ALT = '108'
const ANSWER_MS = 60_000

export type WindowName = 'app' | 'setup' | 'bar'

export interface AppState {
  dictation: { kind: string } & Record<string, unknown>
  bar: BarView
  timing: Record<string, unknown> | null
  reading: Record<string, unknown> | null
  shortcuts: Array<{ name: string } & Record<string, unknown>>
  app: AppStatus
  permissions: Permissions
  account: AccountView | null
  settings: Settings
  windows: { app: boolean; setup: boolean }
}

export interface StartOptions {
  /** The application shows itself here; without one it draws its pages unseen, and the helper hears no keys. */
  desktop?: VirtualDesktop
  env?: Record<string, string | undefined>
  /** What `settings.json` holds at the start; setup is done unless it says otherwise. */
  settings?: Partial<Settings>
  /** A data folder to use again; it stays when the application ends. */
  dataDir?: string
  args?: string[]
  /** For the runtime, such as a profiler's switch. */
  execArgv?: string[]
  /** False: the real service of the settings, and nobody signed in by default. */
  fake?: boolean
  /** A main script to run in the place of the application's own. */
  main?: string
  /** False: as people run it, without the test control; then only `inMain`, `logged` and `stop` work. */
  testing?: boolean
}

/** The built application, running for a test. End it with `quit()`. */
export class RunningApp {
  /** Every line that it has logged. */
  readonly log: string[] = []
  private readonly waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  private lastId = 0
  private socket: Socket | undefined
  private readonly ended: Promise<number | null>

  constructor(
    readonly process: ChildProcess,
    private readonly env: NodeJS.ProcessEnv,
    readonly dataDir: string,
    /** Its sockets, and its data unless that was given. */
    private readonly folder: string,
    /** A display that is there for it alone. */
    private readonly display: VirtualDesktop | null,
  ) {
    for (const stream of [process.stdout!, process.stderr!]) {
      createInterface({ input: stream }).on('line', (line) => this.log.push(line.replace(/^\[ravvel\] /, '')))
    }
    this.ended = new Promise((resolve) => process.on('exit', resolve))
  }

  async connect(path: string): Promise<void> {
    this.socket = await this.reach(path)
    this.socket.on('close', () => {
      const ended = new Error(`the application ended:\n${this.log.join('\n')}`)
      for (const call of this.waiting.values()) call.reject(ended)
      this.waiting.clear()
    })
    createInterface({ input: this.socket }).on('line', (line) => {
      const { __id, ok, result, error } = JSON.parse(line)
      const call = this.waiting.get(__id)
      this.waiting.delete(__id)
      if (ok) call?.resolve(result)
      else call?.reject(new Error(error))
    })
  }

  /** Connects to one of its sockets as soon as it is there. */
  private async reach(path: string): Promise<Socket> {
    const socket = await until(path, () => (this.process.exitCode ? null : connected(path)))
    if (!socket) throw new Error(`the application ended:\n${this.log.join('\n')}`)
    return socket
  }

  /** Gives any command of the test control. */
  command<T = unknown>(name: string, args: Record<string, unknown> = {}): Promise<T> {
    const id = ++this.lastId
    return new Promise<T>((resolve, reject) => {
      const late = () => reject(new Error(`no answer to ${name}:\n${this.log.slice(-20).join('\n')}`))
      setTimeout(late, ANSWER_MS).unref()
      this.waiting.set(id, { resolve: resolve as (value: unknown) => void, reject })
      this.socket!.write(`${JSON.stringify({ ...args, __id: id, __cmd: name })}\n`)
    })
  }

  state = () => this.command<AppState>('state')
  eval = <T>(window: WindowName, code: string) => this.command<T>('eval', { target: window, js: code })
  /** Saves a picture of a window as PNG. */
  capture = (window: WindowName, path: string) =>
    this.command<{ width: number; height: number }>('capture', { target: window, path })
  /** Presses a key in the app window, such as "Enter" with ["control"]. */
  key = (key: string, modifiers: string[] = []) => this.command('key', { key, modifiers })
  type = (text: string) => this.command('type', { text })
  openApp = (page: string, place: { id?: string; pane?: string; sub?: string; open?: string } = {}) =>
    this.command('openApp', { page, ...place })
  openSetup = () => this.command('openSetup')
  settings = (patch: Partial<Settings> = {}) => this.command<Settings>('settings', { patch })
  seed = (items: Array<Partial<HistoryItem>>) => this.command<HistoryItem[]>('seed', { items })
  history = () => this.command<HistoryItem[]>('history')
  helper = (cmd: string, fields = {}) => this.command<Record<string, unknown>>('helper', { cmd, fields })
  /** Says something while the dictation key is held, or a shortcut with it. */
  async dictate(desktop: VirtualDesktop, words: string, ...shortcut: string[]): Promise<void> {
    const keys = [RIGHT_ALT, ...shortcut]
    await desktop.run('xdotool', ...keys.flatMap((key) => ['keydown', key]))
    await until('the microphone', async () => {
      const { bar } = await this.state()
      if (bar.phase !== 'listening') throw new Error(`the bar is ${bar.phase}`)
    })
    await desktop.speak(words)
    await desktop.run('xdotool', ...keys.toReversed().flatMap((key) => ['keyup', key]))
  }

  /** Waits until a dictation has landed; answers the History, the newest first. */
  dictated = async () => {
    await this.logged(/dictation inserting → done/)
    return this.history()
  }
  opened = () => this.command<string[]>('opened')
  /** Waits for a page that the application opens in the browser; answers its address. */
  openedPage = (part: string): Promise<string> =>
    until(`the page ${part}`, async () => {
      const page = (await this.opened()).find((it) => it.includes(part))
      if (!page) throw new Error('it is not open')
      return page
    })

  /** Runs code in the main process, where `electron` and `trays` are at hand; answers what it returns. */
  async inMain<T>(code: string): Promise<T> {
    const socket = await this.reach(join(this.folder, 'host'))
    socket.write(`${JSON.stringify({ run: code })}\n`)
    for await (const line of createInterface({ input: socket })) {
      socket.destroy()
      const { value, error } = JSON.parse(line)
      if (error) throw new Error(error)
      return value
    }
    throw new Error('the application ended')
  }

  /** Waits until a condition holds in a page; answers its value. */
  waitFor = <T>(window: WindowName, code: string, ms?: number): Promise<T> =>
    until(
      code,
      async () => {
        const value = await this.eval<T>(window, code)
        if (!value) throw new Error(`it is ${value}`)
        return value
      },
      ms,
    )

  /** Waits until a line like this has been logged. */
  logged = (pattern: RegExp, ms?: number): Promise<string> =>
    until(
      `the log line ${pattern}`,
      () => {
        const line = this.log.find((it) => pattern.test(it))
        if (line === undefined) throw new Error(this.log.slice(-10).join('\n'))
        return line
      },
      ms,
    )

  /** Starts the application once more with the same data, as a person or another program does. */
  launchAgain(args: string[], folder = ROOT): Promise<number | null> {
    const [program, ...first] = this.process.spawnargs
    const options = { env: this.env, cwd: folder, stdio: 'ignore' } as const
    const child = spawn(program!, [...first, ...args], options)
    return new Promise((resolve) => child.on('exit', resolve))
  }

  /** The processes that belong to the application. */
  processes(): number[] {
    const parents = new Map(
      readdirSync('/proc')
        .map(Number)
        .filter(isAlive)
        .map((pid) => [pid, Number(statOf(pid)?.[1])]),
    )
    const belongs = (pid: number | undefined): boolean =>
      pid !== undefined && (pid === this.process.pid || belongs(parents.get(pid)))
    return [...parents.keys()].filter(belongs)
  }

  helperPid = (): number =>
    this.processes().find((pid) => readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes('out/helper'))!

  /** Ends the application as the person does; answers its exit code. */
  async quit(): Promise<number | null> {
    if (this.process.exitCode === null) this.process.kill()
    return this.exited()
  }

  /** Speaks with the copy that the application has started in its own place. */
  reconnect = () => this.connect(join(this.folder, 'control'))

  /** Deletes what the application has left. */
  forget(): void {
    this.socket?.destroy()
    void this.display?.close()
    rmSync(this.folder, { recursive: true, force: true })
  }

  /** Waits until the application has ended by itself; answers its exit code. `keep`: another copy goes on. */
  async exited({ keep = false } = {}): Promise<number | null> {
    const code = await Promise.race([this.ended, timeout(60_000)])
    if (code === 'late') this.process.kill('SIGKILL')
    if (!keep) this.forget()
    if (code === 'late') throw new Error(`the application didn’t quit:\n${this.log.slice(-20).join('\n')}`)
    return code
  }
}

const connected = (path: string): Promise<Socket> =>
  new Promise((resolve, reject) => {
    const socket = connect(path, () => resolve(socket)).on('error', reject)
  })

/** State and parent of a process, among others. */
function statOf(pid: number): string[] | null {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8')
    return stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  } catch {
    return null
  }
}

/** A process that has ended may stand in the list until somebody asks for its exit code. */
export const isAlive = (pid: number): boolean => !['Z', undefined].includes(statOf(pid)?.[0])

const timeout = (ms: number) =>
  new Promise<'late'>((resolve) => {
    setTimeout(() => resolve('late'), ms).unref()
  })

/** The program that runs the application, and its first arguments. */
function runtime(execArgv: string[]): [string, ...string[]] {
  if (!ELECTRON) return [process.execPath, ...execArgv, join(ROOT, 'out/host/launch.cjs')]
  return [ELECTRON, ...sandboxArguments(ELECTRON), '--require', join(ROOT, 'out/tests/electron.cjs')]
}

/** Starts the built application (`npm run build`) with data of its own. */
export async function startApp(options: StartOptions = {}): Promise<RunningApp> {
  const { settings = {}, fake = true, testing = true, main = ROOT, args = [], execArgv = [] } = options
  // Electron draws nothing without a display.
  const display = ELECTRON && !options.desktop ? await VirtualDesktop.start() : null
  const desktop = options.desktop ?? display
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-app-'))
  const dataDir = options.dataDir ?? join(folder, 'data')
  const control = join(folder, 'control')
  mkdirSync(dataDir, { recursive: true })
  if (!options.dataDir || options.settings) {
    const content = { setupDone: true, hotkeyScheme: 2, uiLanguage: 'en', ...settings }
    writeFileSync(join(dataDir, 'settings.json'), JSON.stringify(content))
  }
  const env = {
    ...(desktop ? desktop.env : { ...process.env, RAVVEL_HOST_HEADLESS: '1' }),
    RAVVEL_DATA_DIR: dataDir,
    RAVVEL_TEST_CONTROL: testing ? control : undefined,
    RAVVEL_HOST_CONTROL: join(folder, 'host'),
    RAVVEL_HOST_KEY_RING: '1',
    ...(fake && { RAVVEL_FAKE_SERVICE: '1', RAVVEL_TEST_SIGNED_IN: '1', RAVVEL_FAKE_DELAY_MS: '50' }),
    ...options.env,
  }
  const [program, ...first] = runtime(execArgv)
  const child = spawnBeside(program, [...first, main, ...args], { env, stdio: ['ignore', 'pipe', 'pipe'] })
  const app = new RunningApp(child, env, dataDir, folder, display)
  if (!testing) return app
  try {
    await app.connect(control)
  } catch (error) {
    await app.quit().catch(() => {})
    throw error
  }
  return app
}
