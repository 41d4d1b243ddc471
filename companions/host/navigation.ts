import type { Session } from './chromium'
import { allowOrigin } from './content-policy'
import type { WebContents } from './contents'
import { refusable } from './event'
import { headless, server } from './platform'
import { schemes } from './protocol'

declare const anyPage: Session
type PausedRequest = Parameters<Parameters<typeof anyPage.on<'Fetch.requestPaused'>>[1]>[0]

/** The codes that an application might look at; any other failure is the general one, -2. */
const FAILURES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
}

/** Follows one page from document to document, and tells its contents. */
export class Navigation {
  loading = false
  title = ''
  /** The application asked for the next document itself; anything else is the page's own wish. */
  #asked = false
  #underWay = false
  #wished = false
  #document = ''
  /** What shows is Chromium's own page about a failure. */
  #failed = false

  constructor(private readonly contents: WebContents) {}

  /** Whether the page is on its way to another document, rather than being closed. */
  get leaving(): boolean {
    return this.#asked || this.#wished
  }

  /** Opens an address; fails when its document can't be had. */
  async open(page: Session, url: string): Promise<void> {
    const loaded = new Promise<void>((resolve) => this.contents.once('did-stop-loading', resolve))
    const { errorText, loaderId } = await page.send('Page.navigate', { url })
    // Without a loader the way led to another place in the same document.
    if (!errorText && !loaderId) this.#stopped()
    if (!errorText) return loaded
    const description = errorText.replace('net::', '')
    const code = FAILURES[description] ?? -2
    this.contents.emit('did-fail-load', refusable(), code, description, url, true)
    this.#stopped()
    throw new Error(`${description} (${code}) loading '${url}'`)
  }

  /** The application asks for a document. */
  begin(): void {
    this.#asked = true
    this.#started()
  }

  async follow(page: Session): Promise<void> {
    const { contents } = this
    page.on('Page.frameRequestedNavigation', () => {
      this.#wished = true
    })
    page.on('Page.frameStartedNavigating', ({ url, navigationType }) => {
      const isSameDocument = navigationType.startsWith('sameDocument')
      const details = { url, isSameDocument, isMainFrame: true }
      contents.emit('did-start-navigation', refusable(details), url, isSameDocument, true)
      if (isSameDocument) return
      this.#underWay = true
      this.#started()
    })
    // The end of a way that led to no document.
    page.on('Page.frameStoppedLoading', () => {
      if (this.#underWay) this.#stopped()
    })
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.#underWay = false
      this.#wished = false
      this.#document = frame.loaderId
      this.#failed = frame.unreachableUrl !== undefined
      if (this.#failed) return
      contents.mainFrame.url = frame.url + (frame.urlFragment ?? '')
      contents.emit('did-navigate', refusable(), contents.mainFrame.url)
    })
    page.on('Page.navigatedWithinDocument', ({ url }) => {
      contents.mainFrame.url = url
      contents.emit('did-navigate-in-page', refusable(), url)
    })
    page.on('Page.lifecycleEvent', ({ name, loaderId }) => {
      if (name === 'firstPaint' && loaderId === this.#document) contents.emit('first-paint')
    })
    page.on('Page.domContentEventFired', () => {
      contents.emit('dom-ready')
      void this.#readTitle(page)
    })
    page.on('Page.loadEventFired', async () => {
      if (this.#failed) return this.#stopped()
      await this.#readTitle(page).catch(() => {})
      // Chromium only asks before it closes a page that the person has touched.
      page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {})
      contents.emit('did-finish-load')
      // Where nobody sees a page, not every Chromium tells when it has drawn it.
      if (headless) contents.emit('first-paint')
      this.#stopped()
    })
    page.on('Fetch.requestPaused', (request) => {
      this.#intercept(page, request).catch(() => {})
    })
    await Promise.all([
      page.send('Page.enable'),
      page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      page.send('Fetch.enable', {
        patterns: [
          { resourceType: 'Document' },
          { resourceType: 'Document', requestStage: 'Response' },
          ...schemes.map((scheme) => ({ urlPattern: `${scheme}:*` })),
        ],
      }),
    ])
  }

  async #intercept(page: Session, paused: PausedRequest): Promise<void> {
    const { requestId, request, responseStatusCode, responseErrorReason } = paused
    if (paused.resourceType !== 'Document') {
      // A redirect rather than an answer: Chromium then streams and seeks by itself.
      const location = `http://${server.origin}/${this.contents.secret}/scheme/${encodeURIComponent(request.url)}`
      const responseHeaders = [
        { name: 'Location', value: location },
        { name: 'Access-Control-Allow-Origin', value: '*' },
      ]
      await page.send('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders })
    } else if (responseStatusCode === undefined && responseErrorReason === undefined) {
      const refused = this.#refused(request.url)
      if (refused) await page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else await page.send('Fetch.continueRequest', { requestId })
    } else if (responseStatusCode === 200) {
      await this.#admitHost(page, paused)
    } else {
      await page.send('Fetch.continueRequest', { requestId })
    }
  }

  /** Whether the page wants to leave for an address that the application doesn't let it have. */
  #refused(url: string): boolean {
    const asked = this.#asked
    this.#asked = false
    if (asked) return false
    const event = refusable({ url, isMainFrame: true })
    this.contents.emit('will-navigate', event, url)
    if (event.defaultPrevented) this.#stopped()
    return event.defaultPrevented
  }

  /** The document's own content policy has to allow the address that its channel and its sound come from. */
  async #admitHost(page: Session, { requestId, responseHeaders = [] }: PausedRequest): Promise<void> {
    const { body, base64Encoded } = await page.send('Fetch.getResponseBody', { requestId })
    const document = Buffer.from(body, base64Encoded ? 'base64' : 'utf8').toString()
    const unpacked = responseHeaders.filter(({ name }) => !/^content-(encoding|length)$/i.test(name))
    await page.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: unpacked,
      body: Buffer.from(allowOrigin(document, `http://${server.origin}`)).toString('base64'),
    })
  }

  async #readTitle(page: Session): Promise<void> {
    const { result } = await page.send('Runtime.evaluate', { expression: 'document.title' })
    if (result.value === this.title) return
    this.title = result.value
    this.contents.emit('page-title-updated', refusable(), this.title)
  }

  #started(): void {
    if (this.loading) return
    this.loading = true
    this.contents.emit('did-start-loading')
  }

  #stopped(): void {
    if (!this.loading) return
    this.loading = false
    this.#asked = false
    this.#underWay = false
    this.contents.emit('did-stop-loading')
  }
}
