import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ActivationEvent } from '@ravvel/contract/events'
import type { AppReport } from '@ravvel/contract/reports'
import { replaceFile } from '../files'
import { ServiceClient, type ServicePlace } from '../service/client'
import { buildReport, type ReportSource } from './text'

export interface ReporterDeps extends ReportSource, ServicePlace {
  /** Null: nobody is signed in, or their token has run out; it is never renewed for a report. */
  session(): { token: string; personId: string } | null
  usageAnalytics(): boolean
  /** The data folder. */
  dir: string
  log(line: string): void
}

/** Tells the service about failures and first steps; nobody waits for it, and it never fails its caller. */
export interface Reporter {
  error(area: string, code: string, description: string, error?: unknown): void
  crash(area: string, code: string, description: string, error?: unknown): void
  event(event: ActivationEvent): void
}

export const offReporter: Reporter = { error() {}, crash() {}, event() {} }

const PENDING_DIR = 'pending-reports'
const FLAGS_FILE = 'activation-sent.json'
const RUN_CAP = 30
const PENDING_AT_ONCE = 10
const TIMEOUT_MS = 10_000

/** "unreachable" is also what a service that fails answers: the report may be kept later. */
type Sent = 'kept' | 'refused' | 'unreachable'

export class ServiceReporter implements Reporter {
  private readonly sentThisRun = new Set<string>()
  private sentCount = 0
  private flags: Record<string, unknown> | undefined
  private readonly inflight = new Set<Promise<unknown>>()

  constructor(private readonly deps: ReporterDeps) {}

  error(area: string, code: string, description: string, error?: unknown): void {
    const report = this.newReport('error', area, code, description, error)
    if (report) this.track(this.post(report))
  }

  /** On disk before this returns, since the process may not live much longer. */
  crash(area: string, code: string, description: string, error?: unknown): void {
    const report = this.newReport('crash', area, code, description, error)
    if (!report) return
    const file = this.keep(report)
    this.track(
      this.post(report).then((sent) => {
        if (file && sent === 'kept') remove(file)
      }),
    )
  }

  event(event: ActivationEvent): void {
    const session = this.deps.session()
    if (!session || !this.deps.usageAnalytics()) return
    const onceKey = event.event === 'dictation_failed' ? null : `${session.personId}:${event.event}`
    if (onceKey && (this.savedFlags()[onceKey] || !this.isFirst(`event:${onceKey}`))) return
    this.track(
      this.ask('/v1/events', event, session.token).then((status) => {
        if (onceKey && isKept(status)) this.saveFlag(onceKey)
        // A later moment of this run may try again.
        else if (onceKey && !isRefused(status)) this.sentThisRun.delete(`event:${onceKey}`)
      }),
    )
  }

  /** Sends the crashes that earlier runs could not; only the oldest, should there be many. */
  async flushPending(): Promise<void> {
    const names = this.pendingFiles()
    for (const name of names.slice(0, PENDING_AT_ONCE)) {
      const file = this.path(PENDING_DIR, name)
      const report = readReport(file)
      if (!report || (await this.post(report)) !== 'unreachable') remove(file)
    }
    for (const name of names.slice(PENDING_AT_ONCE)) remove(this.path(PENDING_DIR, name))
  }

  /** Completes when nothing is on its way any more. */
  async settle(): Promise<void> {
    while (this.inflight.size > 0) await Promise.allSettled(this.inflight)
  }

  /** Null when this run has said so already, or has said enough. */
  private newReport(...what: Tail<Parameters<typeof buildReport>>): AppReport | null {
    const report = this.build(...what)
    if (!report || this.sentCount >= RUN_CAP || !this.isFirst(`${report.kind}\n${report.message}`))
      return null
    this.sentCount += 1
    return report
  }

  private build(...what: Tail<Parameters<typeof buildReport>>): AppReport | null {
    try {
      return buildReport(this.deps, ...what)
    } catch {
      // Anything can be thrown as an error, whatever its fields hold.
      return null
    }
  }

  private isFirst(key: string): boolean {
    if (this.sentThisRun.has(key)) return false
    this.sentThisRun.add(key)
    return true
  }

  private track(work: Promise<unknown>): void {
    const settled = work.catch(() => {}).finally(() => this.inflight.delete(settled))
    this.inflight.add(settled)
  }

  private async post(report: AppReport): Promise<Sent> {
    const status = await this.ask('/v1/reports', report, this.deps.session()?.token)
    if (isKept(status)) return 'kept'
    if (status !== null) this.deps.log(`report not kept: HTTP ${status}`)
    return isRefused(status) ? 'refused' : 'unreachable'
  }

  /** Answers the status, or null without any answer. */
  private async ask(path: string, body: object, accessToken?: string): Promise<number | null> {
    const headers = accessToken ? { authorization: `Bearer ${accessToken}` } : undefined
    const client = new ServiceClient(this.deps, null)
    const call = { method: 'POST', path, headers, json: body, timeoutMs: TIMEOUT_MS } as const
    return client.read(call, async ({ status }) => status).catch(({ status }) => status || null)
  }

  private path(...parts: string[]): string {
    return join(this.deps.dir, ...parts)
  }

  private keep(report: AppReport): string | null {
    const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0')
    const file = this.path(PENDING_DIR, `${Date.now()}-${random}.json`)
    try {
      mkdirSync(this.path(PENDING_DIR), { recursive: true, mode: 0o700 })
      writeFileSync(file, JSON.stringify(report), { mode: 0o600 })
      return file
    } catch {
      return null
    }
  }

  private pendingFiles(): string[] {
    try {
      return readdirSync(this.path(PENDING_DIR))
        .filter((name) => name.endsWith('.json'))
        .sort()
    } catch {
      return []
    }
  }

  private savedFlags(): Record<string, unknown> {
    this.flags ??= readObject(this.path(FLAGS_FILE)) ?? {}
    return this.flags
  }

  private saveFlag(key: string): void {
    const flags = this.savedFlags()
    flags[key] = true
    try {
      replaceFile(this.path(FLAGS_FILE), JSON.stringify(flags))
    } catch {
      // The event may be sent once more in a later run.
    }
  }
}

type Tail<List extends unknown[]> = List extends [unknown, ...infer Rest] ? Rest : never

const isKept = (status: number | null): boolean => status !== null && status >= 200 && status < 300
const isRefused = (status: number | null): boolean => status !== null && status >= 400 && status < 500

function remove(file: string): void {
  try {
    rmSync(file, { force: true })
  } catch {
    // Another program may hold it, such as a virus scanner; the next start tries again.
  }
}

const readReport = (file: string) => readObject(file) as AppReport | null

function readObject(file: string): Record<string, unknown> | null {
  try {
    const content = JSON.parse(readFileSync(file, 'utf8'))
    return content !== null && typeof content === 'object' && !Array.isArray(content) ? content : null
  } catch {
    return null
  }
}
