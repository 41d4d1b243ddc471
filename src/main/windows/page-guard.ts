import { app, type session, type WebContents } from 'electron'

const FOR_THE_SYSTEM = /^(https?|mailto):/i

/** Pages keep their document and open no windows of their own; their links leave for the browser. */
export function keepPagesInPlace(open: (address: string) => Promise<void>): void {
  const leave = (address: string) => {
    if (FOR_THE_SYSTEM.test(address)) open(address).catch(() => {})
  }
  app.on('web-contents-created', (_event, page) => {
    page.setWindowOpenHandler(({ url }) => {
      leave(url)
      return { action: 'deny' }
    })
    page.on('will-navigate', (event) => {
      const isReload = event.url === page.getURL()
      if (isReload) return
      event.preventDefault()
      leave(event.url)
    })
  })
}

/** Pages need neither camera nor place nor anything else that Chromium would grant unasked: the helper records. */
export function refusePermissions({ defaultSession }: typeof session): void {
  defaultSession.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  defaultSession.setPermissionCheckHandler(() => false)
}

const AGAIN_MS = [0, 1000, 5000, 30_000]
const LONG_AGO_MS = 60_000

/** A page whose process has ended is loaded again; when it ends time after time, more and more rarely. */
export function reloadLostPages(isQuitting: () => boolean): void {
  const losses = new WeakMap<WebContents, { times: number; at: number }>()
  app.on('render-process-gone', (_event, page, { reason }) => {
    if (reason === 'clean-exit') return
    const at = Date.now()
    const last = losses.get(page)
    const times = last && at - last.at < LONG_AGO_MS ? last.times + 1 : 0
    losses.set(page, { times, at })
    setTimeout(
      () => {
        if (!page.isDestroyed() && !isQuitting()) page.reload()
      },
      AGAIN_MS[Math.min(times, AGAIN_MS.length - 1)],
    ).unref()
  })
}
