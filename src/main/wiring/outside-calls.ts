import { setTimeout as pause } from 'node:timers/promises'
import { app, type BrowserWindow } from 'electron'
import { tokenFromLink } from '../account/invitations'
import { Links } from '../launch/links'
import { openAgain, startNextImages } from '../launch/open-again'
import { log } from '../log'
import { messageOf } from '../message-of'
import { openJoinLink } from './account'
import { openPdf } from './listen'
import type { Parts } from './parts'

export function wireLinks(parts: Parts): Links {
  const { windows } = parts
  return new Links({
    windows,
    joinToken: tokenFromLink,
    openJoinLink: (link) => openJoinLink(parts, link),
    openPdf: (path) => openPdf(parts, path),
    calendarConnected: () => calendarChanged(parts),
    deliverCallback: (link) => parts.account.deliverCallback(link),
  })
}

/** A calendar came or went: everybody who shows meetings looks again. */
export function calendarChanged({ notes, home, windows }: Parts): void {
  home.forgetMeeting()
  void notes.offers.detector.refreshCalendar()
  windows.broadcast('calendarChanged')
}

/** Hears what the system asks of the application: links, files, further launches, a click on its icon. */
export function hearTheSystem(parts: Parts): void {
  const { launch, links, windows, refreshes, updates } = parts
  if (launch.packaged && !launch.testing) {
    app.setAsDefaultProtocolClient('ravvel-dev')
    if (launch.appName === 'Ravvel') app.setAsDefaultProtocolClient('ravvel')
  }
  app.on('open-url', (event, link) => {
    event.preventDefault()
    links.handleUrl(link)
  })
  app.on('open-file', (event, path) => {
    event.preventDefault()
    links.openFile(path)
  })
  app.on('second-instance', (_event, argv, folder) => {
    if (!parts.isQuitting) links.secondLaunch(argv, folder)
    // The person wants it back already. After an update, the next copy waits for this one by itself.
    else if (updates.updater.current.state !== 'installing') openAgain(argv.slice(1))
  })
  app.on('browser-window-focus', refreshes.focused)
  app.on('activate', () => {
    windows.systemActivate()
    refreshes.focused()
  })
  // The tray, the menu bar and the keys go on without a window.
  app.on('window-all-closed', () => {})
}

const SHUT_DOWN_MS = 8000
const LAST_WORDS_MS = 5000

/** A page keeps what somebody types until they pause, and on a busy computer it tells of that late, too. */
async function lastWordsSaved({ webContents }: BrowserWindow, { windows, updates }: Parts): Promise<void> {
  const until = performance.now() + LAST_WORDS_MS
  // By the time it answers, all that it has told is here.
  await Promise.race([webContents.executeJavaScript('0'), pause(LAST_WORDS_MS)])
  if (updates.host.activity().noteUnsaved) windows.broadcast('notesSave')
  while (updates.host.activity().noteUnsaved && performance.now() < until) await pause(10)
}

/** Quits when `shutDown` is through, so that nothing is cut off; should a part of it hang, all the same. */
export function quitInOrder(parts: Parts, shutDown: () => Promise<void>): void {
  let isDown = false
  app.on('before-quit', (event) => {
    const window = parts.windows.app
    // Asked once; an update restarts when nothing is unsaved.
    const hasLastWords = !parts.isQuitting && window
    parts.isQuitting = true
    if (!hasLastWords) return
    event.preventDefault()
    void lastWordsSaved(window, parts)
      .catch((error) => log(`the last words of a note: ${messageOf(error)}`))
      .then(() => app.quit())
  })
  app.on('will-quit', (event) => {
    if (isDown) return
    event.preventDefault()
    const late = new Promise<void>((resolve) => {
      // The keyboard is free again whatever hangs.
      setTimeout(() => resolve(parts.helper.manager.stop()), SHUT_DOWN_MS)
    })
    void Promise.race([shutDown(), late])
      .catch((error) => log(`shutting down failed: ${messageOf(error)}`))
      .then(() => {
        isDown = true
        startNextImages()
        app.quit()
      })
  })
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
