import { app } from 'electron'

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
