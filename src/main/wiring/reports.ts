import { homedir, release } from 'node:os'
import { app, BrowserWindow } from 'electron'
import type { PageErrorReport } from '../../shared/records/app'
import type { Settings } from '../../shared/records/settings'
import type { Launch } from '../launch'
import type { OpenWindows } from '../open-windows'
import { offReporter, type Reporter, ServiceReporter } from '../reports/reporter'
import { osName } from '../reports/text'

export interface ReportWiring {
  launch: Launch
  settings(): Settings
  session(): { token: string; personId: string } | null
  /** With a stand-in for the service there is nobody to tell. */
  useFake(): boolean
  isQuitting(): boolean
  windows(): OpenWindows
  log(line: string): void
}

const FLUSH_AFTER_MS = 5000

/** Tells the service about failures, wherever they happen. */
export function wireReports(wiring: ReportWiring) {
  const { launch, settings, session, useFake, log } = wiring
  const service = launch.reports
    ? new ServiceReporter({
        serviceUrl: () => settings().serviceUrl,
        session,
        usageAnalytics: () => settings().usageAnalytics !== false,
        version: app.getVersion(),
        platform: process.platform,
        os: osName(process.platform, release(), process.getSystemVersion?.()),
        home: homedir(),
        dir: launch.dataDir,
        log,
      })
    : null

  /** Says nothing while nobody would hear it. */
  const live = (): Reporter => (service && !useFake() ? service : offReporter)
  if (!launch.smokeReport) catchFailures(wiring, live)
  return {
    live,
    /** Sends what earlier runs could not, when the start is over. */
    flushLater(): void {
      setTimeout(() => live() === service && service?.flushPending(), FLUSH_AFTER_MS).unref()
    },
    fromPage: (report: unknown) => reportFromPage(live(), report),
  }
}

/** The process goes on after a failure that nothing caught; the person loses less that way. */
function catchFailures({ isQuitting, windows, log }: ReportWiring, live: () => Reporter): void {
  const shown = (value: unknown) => (value instanceof Error && value.stack) || String(value)
  process.on('uncaughtException', (error) => {
    log(`uncaught exception: ${shown(error)}`)
    live().crash('main', 'uncaught_exception', 'Uncaught exception in main', error)
  })
  process.on('unhandledRejection', (reason) => {
    log(`unhandled rejection: ${shown(reason)}`)
    live().error('main', 'unhandled_rejection', 'Unhandled promise rejection in main', reason)
  })
  app.on('render-process-gone', (_event, contents, { reason, exitCode }) => {
    if (reason === 'clean-exit' || isQuitting()) return
    const name = windows().nameOf(BrowserWindow.fromWebContents(contents))
    log(`renderer gone (${name}): ${reason} ${exitCode}`)
    const description = `The ${name} window's process ended (exit code ${exitCode})`
    live().crash('renderer', `${name}_${reason}`, description)
  })
  app.on('child-process-gone', (_event, { type, reason, exitCode }) => {
    if (reason === 'clean-exit' || isQuitting()) return
    log(`child process gone: ${type} ${reason} ${exitCode}`)
    const code = `${type}_${reason}`.toLowerCase()
    live().crash('process', code, `A ${type} process ended (exit code ${exitCode})`)
  })
}

const TOKEN = /^[\w.:-]{1,48}$/
const MAX_MESSAGE = 1000
const MAX_STACK = 40_000

/** What a page says of its own failures; it is checked, since pages show foreign texts. */
export function reportFromPage(reporter: Reporter, report: unknown): void {
  if (typeof report !== 'object' || report === null) return
  const { area, code, name, message, stack } = report as Partial<Record<keyof PageErrorReport, unknown>>
  if (!TOKEN.test(String(area)) || !TOKEN.test(String(code))) return
  const isUncaught = typeof message === 'string' || typeof stack === 'string'
  const error = Object.assign(new Error(String(message ?? '').slice(0, MAX_MESSAGE)), {
    name: typeof name === 'string' && TOKEN.test(name) ? name : 'Error',
    stack: typeof stack === 'string' ? stack.slice(0, MAX_STACK) : undefined,
  })
  const description = isUncaught ? 'Uncaught error in a window' : 'Handled error in a window'
  reporter.error(String(area), String(code), description, isUncaught ? error : undefined)
}
