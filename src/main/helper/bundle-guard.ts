import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { literally } from '@ravvel/contract/patterns'

/** What tells one copy of an application bundle from another. */
export interface BundleStamp {
  version: string
  build: string
  execIno: number
  execSize: number
  execMtimeMs: number
  /** Null for a bundle that isn't signed. */
  sigIno: number | null
  sigMtimeMs: number | null
}

/** `onDisk` is null while the bundle is missing or half-written. */
export type BundleDifference = { changed: false } | { changed: true; why: string; onDisk: BundleStamp | null }

/** What must come to rest before the application starts again. */
export interface Activity {
  dictating: boolean
  recordingMeeting: boolean
  listenPlaying: boolean
  noteUnsaved: boolean
  lastActivityAt: number
}

export interface BundleGuardDeps {
  /** Null: there is no bundle to watch. */
  appPath: string | null
  onStale(onDisk: BundleStamp | null): void
  inputs(): Activity
  relaunch(version: string | null): void
  log(line: string): void
  read?: (appPath: string) => BundleStamp | null
  now?: () => number
  everyMs?: number
  pollMs?: number
}

const SETTLE_MS = 4000

/**
 * A copy whose bundle was replaced under it loses the permissions that the person granted. The guard notices, and
 * starts the new copy as soon as nothing is in progress.
 */
export class BundleGuard {
  private readonly deps: Required<BundleGuardDeps>
  private running: BundleStamp | null = null
  private difference: Extract<BundleDifference, { changed: true }> | null = null
  private timer: NodeJS.Timeout | undefined
  private poll: NodeJS.Timeout | undefined
  private hasRelaunched = false
  private lastWait: string | null = null

  constructor(deps: BundleGuardDeps) {
    this.deps = { read: readStamp, now: Date.now, everyMs: 60_000, pollMs: 2000, ...deps }
  }

  /** The bundle on disk no longer holds the running code. */
  get stale(): boolean {
    return this.difference !== null
  }

  get onDiskVersion(): string | null {
    return this.difference?.onDisk?.version ?? null
  }

  get runningVersion(): string | null {
    return this.running?.version ?? null
  }

  /** Answers whether the guard is on. */
  start(): boolean {
    const { appPath, read, log, everyMs } = this.deps
    if (!appPath) return false
    this.running = read(appPath)
    if (!this.running) {
      log(`bundle-guard: could not read ${appPath}; off`)
      return false
    }
    log(`bundle-guard: watching ${appPath} (${this.running.version}, build ${this.running.build})`)
    this.timer ??= setInterval(() => this.check('timer'), everyMs).unref()
    return true
  }

  /** Compares the running copy with the disk; answers whether it is stale. */
  check(reason: string): boolean {
    if (!this.running) return false
    if (this.difference) {
      this.difference.onDisk = this.readDisk() ?? this.difference.onDisk
      this.tryRelaunch()
      return true
    }
    const difference = compareStamps(this.running, this.readDisk())
    if (!difference.changed) return false
    this.difference = difference
    const { log, onStale, pollMs } = this.deps
    log(`bundle-guard: the app on disk changed under the running copy (${reason}): ${difference.why}`)
    onStale(difference.onDisk)
    this.poll = setInterval(() => this.tryRelaunch(), pollMs).unref()
    this.tryRelaunch()
    return true
  }

  /** Starts the new copy when nothing is in progress; answers whether it did. */
  tryRelaunch(): boolean {
    const { log, now, inputs, relaunch } = this.deps
    if (!this.difference || this.hasRelaunched) return false
    this.difference.onDisk ??= this.readDisk()
    if (!this.difference.onDisk) return false
    const verdict = staleRelaunchVerdict({ now: now(), ...inputs() })
    if (!verdict.go) {
      if (verdict.why !== this.lastWait) log(`bundle-guard: relaunch waits (${verdict.why})`)
      this.lastWait = verdict.why
      return false
    }
    this.hasRelaunched = true
    this.stop()
    log(`bundle-guard: relaunching into ${this.onDiskVersion}`)
    relaunch(this.onDiskVersion)
    return true
  }

  stop(): void {
    clearInterval(this.timer)
    clearInterval(this.poll)
    this.timer = undefined
    this.poll = undefined
  }

  private readDisk(): BundleStamp | null {
    return this.deps.read(this.deps.appPath!)
  }
}

/** The bundle that an executable belongs to. */
export function appBundlePath(execPath: string): string | null {
  return /^(.+?\.app)\/Contents\/MacOS\/[^/]+$/.exec(execPath)?.[1] ?? null
}

/** The text that a property list holds under a key. */
function plistString(plist: string, key: string): string | null {
  return new RegExp(`<key>${literally(key)}</key>\\s*<string>([^<]*)</string>`).exec(plist)?.[1] ?? null
}

/** Null for a bundle that is missing or half-written. */
export function readStamp(appPath: string): BundleStamp | null {
  try {
    const contents = join(appPath, 'Contents')
    const plist = readFileSync(join(contents, 'Info.plist'), 'utf8')
    const executable = plistString(plist, 'CFBundleExecutable')
    const version = plistString(plist, 'CFBundleShortVersionString')
    if (!executable || !version) return null
    const { ino, size, mtimeMs } = statSync(join(contents, 'MacOS', executable))
    const signature = statSync(join(contents, '_CodeSignature/CodeResources'), { throwIfNoEntry: false })
    return {
      version,
      build: plistString(plist, 'CFBundleVersion') ?? version,
      execIno: ino,
      execSize: size,
      execMtimeMs: mtimeMs,
      sigIno: signature?.ino ?? null,
      sigMtimeMs: signature?.mtimeMs ?? null,
    }
  } catch {
    return null
  }
}

function compareStamps(running: BundleStamp, onDisk: BundleStamp | null): BundleDifference {
  const differs = (...keys: Array<keyof BundleStamp>) => keys.some((key) => running[key] !== onDisk?.[key])
  const named = ({ version, build }: BundleStamp) => `${version} (${build})`
  const why = !onDisk
    ? 'the app bundle is missing or being replaced'
    : differs('version', 'build')
      ? `version ${named(running)} running, ${named(onDisk)} on disk`
      : differs('execIno', 'execSize', 'execMtimeMs')
        ? 'the executable on disk was replaced'
        : differs('sigIno', 'sigMtimeMs')
          ? 'the code signature on disk changed'
          : null
  return why === null ? { changed: false } : { changed: true, why, onDisk }
}

export type RelaunchVerdict =
  { go: true } | { go: false; why: 'dictating' | 'recording' | 'listening' | 'unsaved-note' | 'settling' }

export function staleRelaunchVerdict(activity: Activity & { now: number }): RelaunchVerdict {
  if (activity.dictating) return { go: false, why: 'dictating' }
  if (activity.recordingMeeting) return { go: false, why: 'recording' }
  if (activity.listenPlaying) return { go: false, why: 'listening' }
  if (activity.noteUnsaved) return { go: false, why: 'unsaved-note' }
  if (activity.now - activity.lastActivityAt < SETTLE_MS) return { go: false, why: 'settling' }
  return { go: true }
}
