/*
 * Follows one start of the application from the inside and writes the outcome as JSON to a given
 * path. The constructor first leaves a failure there, `mark` collects times, and `check` goes
 * through pages and helper before it asks the application to quit. Each later outcome replaces the
 * whole file, up to the one written on `will-quit`. `isFinished` is what the ways to an end share:
 * once it is set, `fail` no longer does anything.
 */
import { writeFileSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { app, BrowserWindow } from 'electron'
import type { HelperManager } from '../helper/manager'

/**
 * May be missing at run time. `mayBreak` therefore asks with `typeof`, which yields 'undefined'
 * for an unknown name where a plain read would throw.
 */
declare const BUILD_SMOKE_FAULTS: string | undefined

type Step =
  'mainReady' | 'startupDone' | 'renderersReady' | 'helperReady' | 'helperPing' | 'passed' | 'quitting'

/** What an outside runner reads when the run is over. */
export interface SmokeReport {
  ok: boolean
  stage: string
  error?: string
  stack?: string
  /**
   * Milliseconds from the start of the process to the first time that a step was marked; steps
   * that weren't reached are absent.
   */
  timings: Partial<Record<Step, number>>
  warnings: string[]
  platform: string
  version: string
  pid: number
}

const WHOLE_RUN_MS = 60_000
const PAGES_MS = 15_000

const errorOf = (value: unknown): Error => (value instanceof Error ? value : new Error(String(value)))

/** Proves that a fresh start draws its windows, hides them, reaches the helper and quits. */
export class SmokeRun {
  private readonly timings: SmokeReport['timings'] = {}
  private readonly warnings: string[] = []
  /**
   * Set by a pass as well as by a failure, so an error during the shutdown can't turn a pass into
   * a failure.
   */
  private isFinished = false
  /**
   * The step marked last, which the time limit reports as the place where the run got stuck.
   */
  private stage = 'loading'

  /** Without a path there is no such run, and every call does nothing. */
  constructor(private readonly path: string | undefined) {
    if (!path) return
    process.on('uncaughtException', (error) => this.fail('uncaughtException', error))
    process.on('unhandledRejection', (error) => this.fail('unhandledRejection', error))
    app.on('render-process-gone', (_event, contents, { reason, exitCode }) =>
      this.fail('render-process-gone', `renderer ${contents.getURL()} gone: ${reason} (exit ${exitCode})`),
    )
    // Other processes than renderers may go without failing the run; their end is just noted in
    // the report.
    app.on('child-process-gone', (_event, { type, reason, exitCode }) => {
      if (reason !== 'clean-exit') this.warnings.push(`${type} process gone: ${reason} (exit ${exitCode})`)
    })
    // After a pass this replaces the stage 'passed' by 'quit', so a report that still says
    // 'passed' comes from a run that didn't get this far. A quit before the pass is a failure.
    app.on('will-quit', () => {
      this.mark('quitting')
      if (this.isFinished) this.write({ ok: true, stage: 'quit' })
      else this.fail('quit', 'the app quit before the smoke test finished')
    })
    setTimeout(
      () => this.fail(this.stage, `the smoke test took longer than ${WHOLE_RUN_MS / 1000} s`),
      WHOLE_RUN_MS,
    ).unref()
    // Stays in the file if the process dies before any handler can run.
    this.write({ ok: false, stage: 'loading', error: 'the main process never reported ready' })
  }

  mark(step: Step): void {
    this.stage = step
    // `??=` keeps the first time of a step. An uptime of 1.2344 s is noted as 1234.
    if (this.path) this.timings[step] ??= Math.round(process.uptime() * 1000)
  }

  fail(stage: string, value: unknown): void {
    if (!this.path || this.isFinished) return
    this.isFinished = true
    const { message, stack } = errorOf(value)
    this.write({ ok: false, stage, error: message, stack })
    process.stderr.write(`[ravvel] SMOKE FAIL (${stage}): ${stack ?? message}\n`)
    // `exit`, not `quit`: it skips `will-quit`, whose handler would find `isFinished` set and
    // write a success over this failure.
    app.exit(1)
  }

  /** The last step of the start. */
  async check(helper: Pick<HelperManager, 'state' | 'call'>): Promise<void> {
    if (!this.path || this.isFinished) return
    try {
      const pages = await this.checkPages()
      await this.checkHelper(helper)
      // Time for trouble that shows late: a renderer that dies meanwhile goes through `fail`,
      // hence the second look at `isFinished`.
      await pause(1500)
      if (this.isFinished) return
      this.isFinished = true
      this.mark('passed')
      this.write({ ok: true, stage: 'passed' })
      process.stdout.write(`[ravvel] SMOKE PASS: ${pages.length} window(s) ${pages.join(', ')}\n`)
      app.quit()
    } catch (error) {
      this.fail('startup', error)
    }
  }

  private async checkPages(): Promise<string[]> {
    this.mark('startupDone')
    // One deadline for all windows together, not 15 seconds for each.
    const deadline = Date.now() + PAGES_MS
    const windows = BrowserWindow.getAllWindows()
    if (windows.length === 0) throw new Error('startup opened no window')
    if (smokeFault('renderer-crash')) {
      // A process that ends while its page is still on the way is replaced unnoticed.
      await pingRenderer(windows[0]!, deadline)
      windows[0]!.webContents.forcefullyCrashRenderer()
    }
    const pages: string[] = []
    for (const window of windows) {
      const { title } = await pingRenderer(window, deadline)
      const place = window.webContents
        .getURL()
        .replace(/[?#].*/, '')
        .split('/')
        .slice(-2)
        .join('/')
      pages.push(`${place} "${title}"`)
    }
    this.mark('renderersReady')
    // Asked after every page has drawn, so that a window which shows itself on its first drawing
    // is caught, too.
    const visible = windows.filter((window) => window.isVisible()).map((window) => window.getTitle())
    if (visible.length > 0)
      throw new Error(`${visible.length} window(s) became visible: ${visible.join(', ')}`)
    return pages
  }

  private async checkHelper(helper: Pick<HelperManager, 'state' | 'call'>): Promise<void> {
    if (helper.state !== 'ready') throw new Error(`the helper is ${helper.state}, not ready`)
    this.mark('helperReady')
    await helper.call('ping', {}, 5000)
    this.mark('helperPing')
  }

  private write(outcome: Pick<SmokeReport, 'ok' | 'stage' | 'error' | 'stack'>): void {
    const report: SmokeReport = {
      ...outcome,
      timings: this.timings,
      warnings: this.warnings,
      platform: `${process.platform}-${process.arch}`,
      version: app.getVersion() || 'unknown',
      pid: process.pid,
    }
    try {
      writeFileSync(this.path!, `${JSON.stringify(report, null, 2)}\n`)
    } catch {
      // The runner sees the exit code all the same.
    }
  }
}

/** Only a build made with `RAVVEL_BUILD_SMOKE_FAULTS=1` breaks something on purpose. */
const mayBreak = typeof BUILD_SMOKE_FAULTS === 'string'
const smokeFault = (point: 'renderer-crash'): boolean => mayBreak && process.env.RAVVEL_SMOKE_FAULT === point

interface DrawnPage {
  readyState: string
  children: number
  title: string
}

/**
 * Runs inside the page. The parentheses make the braces an object instead of a block. Children are
 * -1 without a root element and 0 with an empty one: both count as not drawn, but the error
 * message tells them apart.
 */
const DRAWN = `({
  readyState: document.readyState,
  children: document.getElementById('root')?.childElementCount ?? -1,
  title: document.title,
})`

/** Waits until a window's page has drawn something. */
async function pingRenderer({ webContents }: BrowserWindow, deadline: number): Promise<DrawnPage> {
  const inTime = () => Date.now() < deadline
  while (webContents.isLoadingMainFrame()) {
    if (!inTime()) throw new Error(`${webContents.getURL()} never finished loading`)
    await pause(50)
  }
  // Looks at the page before the clock, so a window that has drawn already passes even if the ones
  // before it used up the time.
  for (;;) {
    const page: DrawnPage = await webContents.executeJavaScript(DRAWN)
    if (page.readyState === 'complete' && page.children > 0) return page
    if (!inTime()) {
      const { readyState, children } = page
      const state = `readyState ${readyState}, root children ${children}`
      throw new Error(`${webContents.getURL()} loaded but drew nothing (${state})`)
    }
    await pause(100)
  }
}
