import { t } from '../../shared/i18n'
import { messageOf } from '../message-of'
import { parseNotes, type ReadyUpdate, type Update } from './policy'

/** What a feed says about its newest release. */
export interface FeedRecord {
  version: string
  releaseNotes?: unknown
  critical?: unknown
}

/** The platform's updater: it reads the feed, downloads, verifies and installs. */
export interface UpdateEngine {
  autoDownload: boolean
  autoInstallOnAppQuit: boolean
  forceDevUpdateConfig: boolean
  logger: unknown
  setFeedURL(feed: { provider: 'generic'; url: string }): void
  checkForUpdates(): Promise<{ downloadPromise?: Promise<unknown> | null } | null | undefined>
  quitAndInstall(silent: boolean, runAfter: boolean): void
  on(event: 'checking-for-update', listener: () => void): unknown
  on(event: 'update-not-available' | 'update-available', listener: (record: FeedRecord) => void): unknown
  on(event: 'update-downloaded', listener: (record: FeedRecord) => void): unknown
  on(event: 'download-progress', listener: (progress: { percent: number }) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
}

export type InstallMode = 'install' | 'download'

/** A system package on Linux is the package manager's; there the person is sent to the download page. */
export const installModeFor = (platform: string, env: Record<string, string | undefined>): InstallMode =>
  platform === 'linux' && !env.APPIMAGE ? 'download' : 'install'

export interface UpdaterDeps {
  appStore: boolean
  feedUrl(): string | null
  packaged: boolean
  installOnQuit: boolean
  mode: InstallMode
  engine(): UpdateEngine
  /** The system's own updater, through which the engine installs on macOS. */
  system: Pick<NodeJS.EventEmitter, 'listeners' | 'off' | 'once'>
  onState(update: Update): void
  onReady?(update: ReadyUpdate): void
  /** Keeps what would be lost by an install; answers whether one may still quit the application. */
  beforeInstall(): Promise<boolean>
  /** An install that was begun came to nothing: the application stays. */
  onInstallFailed?(): void
  /** The system has the update after all. */
  onInstallable?(): void
  log(line: string): void
  now?(): number
  everyMs?: number
}

const MINUTE = 60_000
const EVERY_MS = 240 * MINUTE
/** For how long an install may keep the application waiting for its end. */
const INSTALL_MS = MINUTE
const TAKEN = 'update-downloaded'
const WAKE_GAP_MS = 15 * MINUTE
const SHOWN_FROM_FAILURE = 3
const RETRY_MINUTES = [1, 5, 15, 60, 240]

const retryDelayMs = (failures: number): number =>
  RETRY_MINUTES[Math.min(Math.max(failures, 1), RETRY_MINUTES.length) - 1]! * MINUTE

const shouldCheckOnWake = (now: number, lastCheckAt: number | null): boolean =>
  lastCheckAt === null || now - lastCheckAt >= WAKE_GAP_MS

function readFeedMeta({ version, releaseNotes, critical }: FeedRecord) {
  return {
    version,
    critical: critical === true || critical === 'true' || critical === 1,
    notes: parseNotes(releaseNotes, version),
  }
}

const UNSIGNED = /signature|code ?sign|not signed|did not pass validation/i
const NO_RELEASE = /\b404\b|cannot find/i

const firstLine = (text: string): string => text.split('\n')[0]!

/** Decides when to look for an update, and turns what the engine says into one state. */
export class Updater {
  current: Update = { state: 'off' }
  failureCount = 0

  /** What stays true while a check or a download comes and goes. */
  private stable: Update = this.current
  private lastCheckAt: number | null = null
  /** The person asked for a check, and none has succeeded since. */
  private isAwaited = false
  private pending = { critical: false, notes: [] as string[] }
  private engine: UpdateEngine | null = null
  private periodic: NodeJS.Timeout | undefined
  private retry: NodeJS.Timeout | undefined
  /** What is gone back to when an install comes to nothing. */
  private installing: ReadyUpdate | null = null
  private installEnd: NodeJS.Timeout | undefined

  constructor(private readonly deps: UpdaterDeps) {}

  /** Checks now and from then on every few hours; answers whether there is anything to check. */
  start(): boolean {
    const { appStore, log, everyMs = EVERY_MS } = this.deps
    if (appStore) log('updates: the App Store updates this build')
    else if (!this.configure()) log('updates: no feed configured')
    if (!this.engine) return false
    void this.check()
    this.periodic ??= setInterval(() => void this.check(), everyMs).unref()
    return true
  }

  /** `manual`: the person asked. */
  async check(manual = false): Promise<void> {
    const { appStore, log } = this.deps
    const { state } = this.current
    if (appStore || state === 'installing') return
    if (!this.engine && !this.configure()) return
    if (!manual && (state === 'ready' || state === 'downloading')) return
    this.isAwaited ||= manual
    try {
      const found = await this.engine!.checkForUpdates()
      // How the download goes is told by events.
      found?.downloadPromise?.catch(() => {})
    } catch (error) {
      // The engine's own event tells what to make of it.
      log(`updates: ${messageOf(error)}`)
    }
  }

  /** The computer woke up, or the person came back to it. */
  onWake(): void {
    if (this.engine && shouldCheckOnWake(this.now(), this.lastCheckAt)) void this.check()
  }

  /** Quits to install the update that is ready; answers whether it begins to. */
  install(): boolean {
    if (this.current.state !== 'ready' || !this.engine) return false
    this.installing = this.current
    // macOS may have refused the update before, and then says nothing more.
    this.installEnd = setTimeout(() => this.installFailed('the system didn’t take the update'), INSTALL_MS)
    this.set({ state: 'installing', version: this.current.version })
    void this.quitAndInstall(this.engine)
    return true
  }

  /** Test runs. */
  showForTest(update: Update): void {
    this.set(update)
  }

  stop(): void {
    clearInterval(this.periodic)
    clearTimeout(this.retry)
    clearTimeout(this.installEnd)
  }

  private now(): number {
    return (this.deps.now ?? Date.now)()
  }

  private get state(): Update['state'] {
    return this.current.state
  }

  private set(update: Update): void {
    this.current = update
    if (!['checking', 'downloading', 'error'].includes(update.state)) this.stable = update
    this.deps.onState(update)
  }

  private configure(): boolean {
    const { feedUrl, packaged, mode, installOnQuit, log } = this.deps
    const url = feedUrl()
    if (!url) return false
    const engine = this.engine ?? this.deps.engine()
    const say = (message: unknown) => log(`updates: ${message}`)
    engine.logger = { info: say, warn: say, error: say, debug() {} }
    engine.autoDownload = mode === 'install'
    engine.autoInstallOnAppQuit = mode === 'install' && installOnQuit
    engine.forceDevUpdateConfig = !packaged
    engine.setFeedURL({ provider: 'generic', url })
    if (!this.engine) this.listen(engine)
    this.engine = engine
    return true
  }

  private listen(engine: UpdateEngine): void {
    engine.on('checking-for-update', () => {
      this.lastCheckAt = this.now()
      if (this.state !== 'ready' && this.state !== 'installing') this.set({ state: 'checking' })
    })
    engine.on('update-not-available', ({ version }) => {
      this.answered()
      this.set({ state: 'none', version, checkedAt: this.now() })
    })
    engine.on('update-available', (record) => this.announced(record))
    engine.on('download-progress', ({ percent }) => {
      if (this.current.state !== 'downloading') return
      this.set({ ...this.current, percent: Math.round(percent) })
    })
    engine.on('update-downloaded', (record) => this.downloaded(record))
    engine.on('error', (error) => this.failed(messageOf(error)))
  }

  private answered(): void {
    this.failureCount = 0
    this.isAwaited = false
    clearTimeout(this.retry)
  }

  private announced(record: FeedRecord): void {
    const { version, critical, notes } = readFeedMeta(record)
    this.deps.log(`updates: ${version} is available${critical ? ' (critical)' : ''}`)
    this.pending = { critical, notes }
    if (this.deps.mode === 'install') {
      this.set({ state: 'downloading', version, percent: 0 })
    } else {
      this.answered()
      this.set({ state: 'available', version, critical, notes, manual: true })
    }
  }

  private downloaded(record: FeedRecord): void {
    const { version, critical, notes } = readFeedMeta(record)
    const known = notes.length > 0 ? notes : this.pending.notes
    this.deps.log(`updates: ${version} downloaded and checked`)
    this.answered()
    const ready: ReadyUpdate = {
      state: 'ready',
      version,
      ...((critical || this.pending.critical) && { critical: true }),
      ...(known.length > 0 && { notes: known }),
      readyAt: this.now(),
    }
    this.set(ready)
    this.deps.onReady?.(ready)
  }

  private failed(message: string): void {
    const { log } = this.deps
    const line = firstLine(message)
    if (this.state === 'installing') {
      this.installFailed(message)
    } else if (this.state !== 'downloading' && NO_RELEASE.test(message)) {
      log(`updates: no release on the feed yet (${line})`)
      this.answered()
      if (this.state === 'checking' || this.state === 'off') {
        this.set({ state: 'none', version: '', checkedAt: this.now() })
      }
    } else if (this.state === 'ready') {
      log(`updates: ${line}`)
    } else {
      this.countFailure(line, UNSIGNED.test(message))
    }
  }

  /** The first failures change nothing that the person sees, unless they asked. */
  private countFailure(line: string, unsigned: boolean): void {
    const failures = ++this.failureCount
    this.deps.log(`updates: failure ${failures} in a row: ${line}`)
    const message = t(unsigned ? 'main.update.unsignedError' : 'main.update.serverError')
    const isShown = this.isAwaited || failures >= SHOWN_FROM_FAILURE
    this.set(isShown ? { state: 'error', message, failures } : this.stable)
    clearTimeout(this.retry)
    this.retry = setTimeout(() => void this.check(), retryDelayMs(failures)).unref()
  }

  private async quitAndInstall(engine: UpdateEngine): Promise<void> {
    const mayQuit = await this.deps.beforeInstall()
    if (!mayQuit || this.state !== 'installing') return
    const { system } = this.deps
    const waited = system.listeners(TAKEN)
    try {
      engine.quitAndInstall(true, true)
    } catch (error) {
      this.installFailed(messageOf(error))
    }
    // Until the system has the update, the engine waits, and would then quit whatever the person does by that time.
    const added = system.listeners(TAKEN).filter((listener) => !waited.includes(listener))
    for (const listener of added) system.off(TAKEN, listener as () => void)
    if (added.length > 0) system.off(TAKEN, this.taken).once(TAKEN, this.taken)
  }

  private taken = (): void => {
    if (this.state === 'installing') void this.quitAndInstall(this.engine!)
    else this.deps.onInstallable?.()
  }

  private installFailed(message: string): void {
    const { installing } = this
    this.installing = null
    clearTimeout(this.installEnd)
    this.deps.log(`updates: installing failed: ${firstLine(message)}`)
    if (!installing) return
    this.set(installing)
    this.deps.onInstallFailed?.()
  }
}
