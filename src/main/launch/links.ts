import type { OpenWindows } from '../windows/open-windows'
import { extractDeepLinkFromArgv, extractPdfPathsFromArgv } from './launch-arguments'

export interface LinkDeps {
  windows: Pick<OpenWindows, 'openApp' | 'activate'>
  /** The invitation in a link, or null. */
  joinToken(link: string): string | null
  openJoinLink(link: string): unknown
  openPdf(path: string): unknown
  calendarConnected(): void
  /** The browser's answer to a sign-in, or a link that nobody waits for. */
  deliverCallback(link: string): void
}

/** Takes links and files from outside; what comes before the application can open it waits. */
export class Links {
  /** The first window is there, or there is none: from now on, others may open. */
  isSettled = false
  private readonly early: Array<() => void> = []
  private readonly joinLinks: string[] = []
  private readonly files: string[] = []

  constructor(private readonly deps: LinkDeps) {}

  readonly handleUrl = (link: string): void => {
    if (!this.isSettled && this.isInvitation(link)) this.joinLinks.push(link)
    else this.whenSettled(() => this.route(link))
  }

  readonly openFile = (path: string): void => {
    if (!/\.pdf$/i.test(path)) return
    if (this.isSettled) this.deps.openPdf(path)
    else this.files.push(path)
  }

  /** What another launch was asked to open, or the person's wish to see the application. */
  secondLaunch(argv: string[], folder: string): void {
    if (!this.takeArguments(argv, folder)) this.whenSettled(this.deps.windows.activate)
  }

  /** Answers whether there was anything to open. */
  takeArguments(argv: string[], folder?: string): boolean {
    const link = extractDeepLinkFromArgv(argv)
    const files = extractPdfPathsFromArgv(argv, undefined, folder)
    if (link) this.handleUrl(link)
    for (const file of files) this.openFile(file)
    return link !== null || files.length > 0
  }

  firstWindowSettled(): void {
    this.isSettled = true
    for (const open of this.early.splice(0)) open()
  }

  /** The start is over: invitations first, then files. */
  startIsOver(): void {
    for (const link of this.joinLinks.splice(0)) this.deps.openJoinLink(link)
    for (const file of this.files.splice(0)) this.deps.openPdf(file)
  }

  private whenSettled(open: () => void): void {
    if (this.isSettled) open()
    else this.early.push(open)
  }

  private isInvitation(link: string): boolean {
    return link.includes('join/') && this.deps.joinToken(link) !== null
  }

  private route(link: string): void {
    const { windows, openJoinLink, calendarConnected, deliverCallback } = this.deps
    const [, place = ''] = /^ravvel(?:-dev)?:\/\/(.*)$/s.exec(link) ?? []
    const note = /^note\/([\w-]{8,64})$/.exec(place)?.[1]
    if (place.startsWith('sources/calendar')) {
      calendarConnected()
      windows.openApp('settings', 'focus', 'sources')
    } else if (note) {
      windows.openApp('notes', 'focus', note)
    } else if (this.isInvitation(link)) {
      openJoinLink(link)
    } else {
      deliverCallback(link)
    }
  }
}
