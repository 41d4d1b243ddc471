import { setTimeout as pause } from 'node:timers/promises'
import { app, type BrowserWindow } from 'electron'
import { startNextImages } from '../launch/open-again'
import { log } from '../log'
import { messageOf } from '../message-of'
import { push } from '../windows/push'
import type { Parts } from './parts'

const SHUT_DOWN_MS = 8000
const LAST_WORDS_MS = 5000

/** Asks the app window for what somebody has typed and how far they have listened, and waits until it is kept. */
export async function keepLastWords(parts: Parts): Promise<void> {
  const window = parts.windows.app
  if (!window) return
  await lastWordsSaved(window, parts).catch((error) =>
    log(`the last words that were typed: ${messageOf(error)}`),
  )
}

/** The page saves what is typed in a field when somebody leaves that, and now nobody does. */
async function lastWordsSaved(window: BrowserWindow, { listen: { library } }: Parts): Promise<void> {
  const until = performance.now() + LAST_WORDS_MS
  // By the time it answers, all that it has told is here.
  await Promise.race([window.webContents.executeJavaScript('window.saveFields?.()'), pause(LAST_WORDS_MS)])
  // It keeps its place first, and says then that it has paused.
  if (library.isPlaying) push(window, 'listenControl', 'pause')
  while (library.isPlaying && performance.now() < until) await pause(10)
}

/**
 * Quits when the last words are kept and `shutDown` is through, so that nothing is cut off; should a part of it hang,
 * all the same. Who asks again meanwhile waits for the same end.
 */
export function quitInOrder(parts: Parts, shutDown: () => Promise<void>): void {
  let words: 'asked for' | 'kept' | undefined
  let end: 'begun' | 'through' | undefined
  app.on('before-quit', (event) => {
    parts.isQuitting = true
    if (words === 'kept' || !parts.windows.app) return
    event.preventDefault()
    if (words) return
    words = 'asked for'
    void keepLastWords(parts).then(() => {
      words = 'kept'
      app.quit()
    })
  })
  // On Windows, whoever started it from a terminal has no other way to ask.
  process.on('disconnect', () => app.quit())
  app.on('will-quit', (event) => {
    if (end === 'through') return
    event.preventDefault()
    if (end) return
    end = 'begun'
    void inTime(shutDown, parts).then(() => {
      end = 'through'
      startNextImages()
      app.quit()
    })
  })
}

async function inTime(shutDown: () => Promise<void>, { helper }: Parts): Promise<void> {
  const late = new Promise<void>((resolve) => {
    // The keyboard is free again whatever hangs.
    setTimeout(() => resolve(helper.manager.stop()), SHUT_DOWN_MS)
  })
  await Promise.race([shutDown(), late]).catch((error) => log(`shutting down failed: ${messageOf(error)}`))
}

/**
 * Windows ends the person's session without any word of a quit. While something would be lost by that, it has to wait
 * until the application has quit in order.
 */
export function holdUpSessionEnd(parts: Parts): void {
  let isEnding = false
  const isBusy = () => {
    const { dictating, recordingMeeting, noteUnsaved } = parts.updates.host.activity()
    return dictating || recordingMeeting || noteUnsaved
  }
  app.on('browser-window-created', (_event, window) => {
    // Every window is asked.
    window.on('query-session-end', (event) => {
      const begins = !isEnding && !parts.isQuitting
      if (begins && !isBusy()) return
      isEnding = true
      event.preventDefault()
      // No window may go while it answers.
      if (begins) setImmediate(() => app.quit())
    })
  })
}
