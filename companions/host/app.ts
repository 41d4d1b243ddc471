/*
 * Leads an application through its life with an `app` object shaped like Electron's. What the
 * package says, the paths and the switches are gathered first, because `start` hands the profile
 * and the switches to the platform once, then waits for it and emits `ready`. Leaving goes through
 * `quit`, which listeners and windows can refuse, or through `exit`, which asks nobody. Both stop
 * the platform before the process ends, save for an `exit` before `start`. The set of open
 * windows, shared with the registry, decides whether the last one is gone.
 */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import path from 'node:path'
import type { WebContents } from './contents'
import { openControl } from './control'
import { refusable } from './event'
import type { NativeImage } from './image'
import { findKeyRing } from './key-ring'
import { processMetrics } from './metrics'
import { knownPath } from './paths'
import { settings, startPlatform, stopPlatform } from './platform'
import { platform } from './ready'
import { openWindows } from './registry'
import { SingleInstance } from './single-instance'
import type { BrowserWindow } from './window'

interface AppEvents {
  ready: [event: object]
  'window-all-closed': []
  'before-quit': [event: Electron.Event]
  'will-quit': [event: Electron.Event]
  quit: [event: object, exitCode: number]
  activate: [event: object, hasVisibleWindows: boolean]
  'open-url': [event: Electron.Event, url: string]
  'open-file': [event: Electron.Event, path: string]
  'second-instance': [event: object, argv: string[], workingDirectory: string, additionalData: unknown]
  'web-contents-created': [event: object, contents: WebContents]
  'browser-window-created': [event: object, window: BrowserWindow]
  'browser-window-focus': [event: object, window: BrowserWindow]
  'browser-window-blur': [event: object, window: BrowserWindow]
  'render-process-gone': [event: object, contents: WebContents, details: Electron.RenderProcessGoneDetails]
  'child-process-gone': [event: object, details: Electron.Details]
}

class App extends EventEmitter<AppEvents> {
  name = 'Electron'
  /** An automated run may pose as an installed application, and as another version of it. */
  readonly isPackaged = process.env.RAVVEL_HOST_PACKAGED === '1'
  accessibilitySupportEnabled = false
  readonly commandLine = new CommandLine()

  /** Members that Electron has on macOS or Windows only: absent here, as they are in Electron on Linux. */
  declare readonly dock: Electron.Dock | undefined
  declare setActivationPolicy: Electron.App['setActivationPolicy']
  declare getAccessibilitySupportFeatures: Electron.App['getAccessibilitySupportFeatures']
  declare isInApplicationsFolder: Electron.App['isInApplicationsFolder']
  declare moveToApplicationsFolder: Electron.App['moveToApplicationsFolder']
  declare getFileIcon: (path: string, options?: Electron.FileIconOptions) => Promise<NativeImage>
  declare setAppUserModelId: Electron.App['setAppUserModelId']

  #version = process.versions.electron ?? ''
  #folder = process.cwd()
  #paths = new Map<string, string>()
  #instance?: SingleInstance
  #started = false
  #quitting = false
  #stopping = false
  /**
   * Filled by `relaunch`, started only in `#leave`: asking for a successor doesn't end this run,
   * and each call adds another one.
   */
  #successors: Electron.RelaunchOptions[] = []
  /**
   * Listens from construction on, so whoever asks after `ready` was emitted still gets a promise
   * that resolves.
   */
  #whenReady = new Promise<void>((resolve) => this.once('ready', () => resolve()))

  /** The application's main script has been found: what its package says about it. */
  describe(folder: string, { name, version }: { name?: string; version?: string }): void {
    this.#folder = folder
    // The environment goes before the package, and the package before Electron's own version,
    // which stays when neither names one.
    this.#version = process.env.RAVVEL_HOST_VERSION ?? version ?? this.#version
    this.name = name ?? this.name
  }

  /** The main script has been read: start what it needs, then tell it. */
  async start(): Promise<void> {
    this.#started = true
    // Worked out once, from `userData` as it is now: a later `setPath` or `setName` changes what
    // `getPath` answers, but not this folder.
    settings.profile = path.join(this.getPath('userData'), 'pages')
    settings.switches = this.commandLine.switches()
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.#stop())
    if (process.env.RAVVEL_HOST_CONTROL) openControl(process.env.RAVVEL_HOST_CONTROL)
    await Promise.all([startPlatform(), findKeyRing(this.commandLine.getSwitchValue('password-store'))])
    // Set before the event, so that listeners of `ready` already find `isReady()` true and a
    // locale that isn't empty.
    platform.isReady = true
    this.emit('ready', {})
  }

  getName(): string {
    return this.name
  }

  setName(name: string): void {
    this.name = name
  }

  getVersion(): string {
    return this.#version
  }

  getAppPath(): string {
    return this.#folder
  }

  getPath(name: string): string {
    const set = this.#paths.get(name)
    if (set) return set
    // Follows the name unless a path was set: with `appData` at `/home/me/.config` and the name
    // `Notes`, this is `/home/me/.config/Notes`. `sessionData` and `logs` move along with it.
    if (name === 'userData') return path.join(this.getPath('appData'), this.name)
    if (name === 'sessionData') return this.getPath('userData')
    if (name === 'logs') return path.join(this.getPath('userData'), 'logs')
    const known = knownPath(name)
    if (!known) throw new Error(`Failed to get '${name}' path`)
    return known
  }

  setPath(name: string, to: string): void {
    this.#paths.set(name, to)
  }

  /** Chromium settles it later than the main script runs. */
  getLocale(): string {
    return platform.isReady ? this.getSystemLocale() : ''
  }

  getSystemLocale(): string {
    return this.getPreferredSystemLanguages()[0]!
  }

  /** The languages of the session, the best one first: "de_AT.UTF-8" is "de-AT". */
  getPreferredSystemLanguages(): string[] {
    const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG } = process.env
    const named = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG || '']
    // With LANGUAGE `de:en_GB` and LANG `de_DE.UTF-8`, this gives `de`, `en-GB`, `de-DE`. `C`,
    // `POSIX` and empty entries don't pass the pattern.
    const languages = named
      .map((name) => name.replace(/[.@].*/, '').replace('_', '-'))
      .filter((name) => /^[a-z]{2,3}(-\w+)*$/i.test(name))
    // Never empty, which `getSystemLocale` relies on when it takes the first. The set drops
    // repeated languages and keeps the order.
    return languages.length ? [...new Set(languages)] : ['en-US']
  }

  isReady(): boolean {
    return platform.isReady
  }

  whenReady(): Promise<void> {
    return this.#whenReady
  }

  focus(_options?: Electron.FocusOptions): void {
    ;[...openWindows].find((window) => window.isVisible())?.focus()
  }

  /** Asks every window first; one that refuses to close keeps the application running. */
  quit(): void {
    if (this.#quitting) return
    const event = refusable()
    this.emit('before-quit', event)
    if (event.defaultPrevented) return
    // Must precede the closing: `windowClosed` stays silent while this is set, so the last window
    // doesn't start a second way out.
    this.#quitting = true
    for (const window of openWindows) window.close()
    // A window still in the set after `close()` counts as a refusal; the flag is taken back so
    // that a later `quit` can try again.
    if (openWindows.size) this.#quitting = false
    else this.#lastWindowClosed()
  }

  exit(code = 0): void {
    // Before `start` there is no platform to stop and no one is told. `#leave` ends the process,
    // so nothing below runs then.
    if (!this.#started) this.#leave(code)
    this.#quitting = true
    for (const window of openWindows) window.destroy()
    this.emit('quit', {}, code)
    void this.#end(code)
  }

  relaunch(options: Electron.RelaunchOptions = {}): void {
    // The program inside an AppImage is gone by then.
    if (!process.env.APPIMAGE) this.#successors.push(options)
  }

  windowClosed(): void {
    if (openWindows.size || this.#quitting) return
    // A listener takes over the decision: the application then runs on without windows until it
    // quits by itself.
    if (this.listenerCount('window-all-closed')) this.emit('window-all-closed')
    else this.quit()
  }

  requestSingleInstanceLock(additionalData?: Record<string, unknown>): boolean {
    // Made at the first request and kept, so `userData` has to be settled by then; later requests
    // use the same folder.
    this.#instance ??= new SingleInstance(this.getPath('userData'), (launch) =>
      this.emit('second-instance', {}, launch.argv, launch.workingDirectory, launch.additionalData),
    )
    return this.#instance.claim(additionalData)
  }

  hasSingleInstanceLock(): boolean {
    return this.#instance?.held ?? false
  }

  releaseSingleInstanceLock(): void {
    this.#instance?.release()
  }

  /** A run from the source tree registers nothing with the desktop. */
  setAsDefaultProtocolClient(_scheme: string): boolean {
    return false
  }

  getLoginItemSettings(_options?: Electron.LoginItemSettingsOptions) {
    return { openAtLogin: false, wasOpenedAtLogin: false }
  }

  setLoginItemSettings(_settings: Electron.Settings): void {}

  setAccessibilitySupportEnabled(enabled: boolean): void {
    this.accessibilitySupportEnabled = enabled
  }

  getAppMetrics() {
    return processMetrics()
  }

  /** A window may refuse to close; whoever asks again means it. */
  #stop(): void {
    // The first signal only asks. `#stopping` is never taken back, so any later signal destroys
    // the windows before quitting, even long after a refusal.
    if (this.#stopping) for (const window of openWindows) window.destroy()
    this.#stopping = true
    this.quit()
  }

  #lastWindowClosed(): void {
    const event = refusable()
    this.emit('will-quit', event)
    if (event.defaultPrevented) {
      // The windows are gone but the application lives on; without this, each later `quit` would
      // return at once.
      this.#quitting = false
      return
    }
    this.emit('quit', {}, 0)
    void this.#end(0)
  }

  async #end(code: number): Promise<void> {
    await stopPlatform()
    this.#leave(code)
  }

  #leave(code: number): never {
    // Released before the successors start, or they could find the lock still held and take
    // themselves for a second instance.
    this.#instance?.release()
    for (const { execPath = process.execPath, args = process.argv.slice(1) } of this.#successors) {
      const launcher = execPath === process.execPath ? [path.join(__dirname, 'launch.cjs')] : []
      // Detached and not waited for, so that the successor outlives this process, while it still
      // writes to the same terminal.
      spawn(execPath, [...launcher, ...args], { detached: true, stdio: 'inherit' }).unref()
    }
    process.exit(code)
  }
}

/** Chromium settles it before any script runs, whether the command line names it or not. */
const SETTLED: Partial<Record<string, string>> = {
  'ozone-platform': process.env.WAYLAND_DISPLAY ? 'wayland' : 'x11',
}

class CommandLine {
  #switches = new Map<string, string>()

  appendSwitch(name: string, value = ''): void {
    this.#switches.set(name, value)
  }

  hasSwitch(name: string): boolean {
    return this.#find(name) !== undefined
  }

  getSwitchValue(name: string): string {
    return this.#find(name) ?? ''
  }

  #find(name: string): string | undefined {
    // Matches the whole name only: `--lang=de` answers to `lang`, but `--language=de` doesn't. The
    // first match wins.
    const given = process.argv.find((arg) => arg === `--${name}` || arg.startsWith(`--${name}=`))
    // What the script appended goes before the command line. The 3 stands for the two dashes and
    // the equals sign: `--lang=de` cut at 4 + 3 leaves `de`. A bare `--lang` leaves an empty
    // string, which `hasSwitch` still counts as present.
    return this.#switches.get(name) ?? given?.slice(name.length + 3) ?? SETTLED[name]
  }

  /** As Chromium takes them. */
  switches(): string[] {
    // Only appended switches are listed, not those from this process's own command line. An empty
    // value gives the bare name.
    return [...this.#switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`))
  }
}

/**
 * Has to come after both classes and `SETTLED`: constructing it makes a `CommandLine`, and a class
 * can't be used before its declaration has run.
 */
export const app = new App()
