/*
 * Sends failures of the main process, of windows and of child processes to the service, and writes
 * those it catches itself to the log. Each report asks `live` for the reporter anew, so switching
 * to the fake service silences reports without a new start. What pages report about themselves
 * takes a separate way, through a check that limits its form and length.
 */
import { homedir, release } from 'node:os'
import { format } from 'node:util'
import { app, BrowserWindow, dialog } from 'electron'
import type { PageErrorReport } from '../../shared/records/app'
import { log } from '../log'
import { messageOf } from '../message-of'
import { offReporter, type Reporter, ServiceReporter } from '../reports/reporter'
import { osName } from '../reports/text'
import { type Parts, useFake } from './parts'

const FLUSH_AFTER_MS = 5000

/** Tells the service about failures, wherever they happen. */
export function wireReports(parts: Parts) {
  const { launch, settings } = parts
  const service = launch.reports
    ? new ServiceReporter({
        serviceUrl: () => settings.get().serviceUrl,
        network: parts.network,
        session: () => parts.account.liveToken(),
        usageAnalytics: () => settings.get().usageAnalytics !== false,
        version: app.getVersion(),
        platform: process.platform,
        os: osName(process.platform, release(), process.getSystemVersion?.()),
        home: homedir(),
        dir: launch.dataDir,
        log,
      })
    : null

  /** Says nothing while nobody would hear it. */
  const live = (): Reporter => (service && !useFake(parts) ? service : offReporter)
  // A smoke run with a report installs none of these handlers, so failures there keep the
  // runtime's own treatment.
  if (!launch.smokeReport) catchFailures(parts, live)
  return {
    live,
    /** Sends what earlier runs could not, when the start is over. */
    flushLater(): void {
      // The reporter is asked for when the time is up, so nothing is flushed if the fake service
      // was chosen meanwhile. `unref` keeps the timer from holding the process open.
      setTimeout(() => live() === service && service?.flushPending(), FLUSH_AFTER_MS).unref()
    },
    fromPage: (report: unknown) => reportFromPage(live(), report),
  }
}

/** The process goes on after a failure that nothing caught; the person loses less that way. */
function catchFailures(parts: Parts, live: () => Reporter): void {
  const shown = (value: unknown) => (value instanceof Error && value.stack) || format('%s', value)
  process.on('uncaughtException', (error) => {
    log(`uncaught exception: ${shown(error)}`)
    live().crash('main', 'uncaught_exception', 'Uncaught exception in main', error)
    // Before the platform is ready a failure ends the start; afterwards the process goes on. The
    // log and the report come first because `giveUp` exits.
    if (!app.isReady()) giveUp(error)
  })
  process.on('unhandledRejection', (reason) => {
    log(`unhandled rejection: ${shown(reason)}`)
    live().error('main', 'unhandled_rejection', 'Unhandled promise rejection in main', reason)
  })
  app.on('render-process-gone', (_event, contents, { reason, exitCode }) => {
    // A clean exit, or an end while the application quits, is expected and not reported.
    if (reason === 'clean-exit' || parts.isQuitting) return
    const name = parts.windows.nameOf(BrowserWindow.fromWebContents(contents))
    log(`renderer gone (${name}): ${reason} ${exitCode}`)
    const description = `The ${name} window's process ended (exit code ${exitCode})`
    live().crash('renderer', `${name}_${reason}`, description)
  })
  app.on('child-process-gone', (_event, { type, reason, exitCode }) => {
    if (reason === 'clean-exit' || parts.isQuitting) return
    log(`child process gone: ${type} ${reason} ${exitCode}`)
    // A type of 'GPU' with the reason 'crashed' gives 'gpu_crashed'.
    const code = `${type}_${reason}`.toLowerCase()
    live().crash('process', code, `A ${type} process ended (exit code ${exitCode})`)
  })
}

/** Half an application would only keep the next one from starting. */
function giveUp(error: unknown): void {
  dialog.showErrorBox(app.getName(), messageOf(error))
  // `exit` skips the quit events, so the orderly shutdown that hangs on them does not run.
  app.exit(1)
}

/**
 * One to 48 letters, digits, underscores, dots, colons or hyphens. A page's area and code must fit
 * or the report is dropped; a name that doesn't fit becomes 'Error'.
 */
const TOKEN = /^[\w.:-]{1,48}$/
const MAX_MESSAGE = 1000
const MAX_STACK = 40_000

/** What a page says of its own failures; it is checked, since pages show foreign texts. */
export function reportFromPage(reporter: Reporter, report: unknown): void {
  if (typeof report !== 'object' || report === null) return
  const { area, code, name, message, stack } = report as Partial<Record<keyof PageErrorReport, unknown>>
  if (!TOKEN.test(String(area)) || !TOKEN.test(String(code))) return
  const isUncaught = typeof message === 'string' || typeof stack === 'string'
  // An undefined stack is assigned as well, since the new error would otherwise carry a stack that
  // points here instead of into the page.
  const error = Object.assign(new Error(String(message ?? '').slice(0, MAX_MESSAGE)), {
    name: typeof name === 'string' && TOKEN.test(name) ? name : 'Error',
    stack: typeof stack === 'string' ? stack.slice(0, MAX_STACK) : undefined,
  })
  const description = isUncaught ? 'Uncaught error in a window' : 'Handled error in a window'
  // The error goes along only if the page gave a message or a stack as text; otherwise the report
  // consists of area, code and description.
  reporter.error(String(area), String(code), description, isUncaught ? error : undefined)
}
