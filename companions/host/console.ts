/*
 * Turns three kinds of DevTools events, console calls, uncaught exceptions and log entries, into
 * one form of line and hands each to the caller's callback.
 */
import type { Session } from './chromium'

export interface ConsoleLine {
  message: string
  level: 'debug' | 'info' | 'warning' | 'error'
  lineNumber: number
  sourceId: string
}

const LEVELS: Record<string, ConsoleLine['level']> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
}

/** What the page writes to its console, and the errors that nothing in it caught. */
export async function followConsole(page: Session, tell: (line: ConsoleLine) => void): Promise<void> {
  // The protocol counts lines from 0 and `ConsoleLine` from 1, so 11 becomes 12; a missing number
  // becomes 1. Types without an entry in `LEVELS`, such as "log", count as "info".
  const line = (message: string, type: string, lineNumber = 0, sourceId = '') => {
    if (process.env.RAVVEL_HOST_DEBUG) console.error(`[page] ${message} (${sourceId}:${lineNumber + 1})`)
    tell({ message, level: LEVELS[type] ?? 'info', lineNumber: lineNumber + 1, sourceId })
  }

  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const { lineNumber, url } = stackTrace?.callFrames[0] ?? {}
    line(args.map((arg) => arg.value ?? arg.description ?? arg.type).join(' '), type, lineNumber, url)
  })
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, lineNumber, url } }) => {
    line(`${text} ${exception?.description ?? exception?.value ?? ''}`, 'error', lineNumber, url)
  })
  page.on('Log.entryAdded', ({ entry }) => line(entry.text, entry.level, entry.lineNumber, entry.url))
  // Enabled after the listeners are in place, as `Log.enable` at once sends the entries collected
  // so far.
  await Promise.all([page.send('Runtime.enable'), page.send('Log.enable')])
}
