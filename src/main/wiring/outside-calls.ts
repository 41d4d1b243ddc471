import { app } from 'electron'
import { tokenFromLink } from '../account/invitations'
import { Links } from '../launch/links'
import { openAgain } from '../launch/open-again'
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
