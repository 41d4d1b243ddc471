import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Page } from 'playwright-core'

/** The first needs a third of the time: it can't show windows. */
const BROWSERS = ['chromium-headless-shell', 'chromium', 'google-chrome']

export interface GalleryBrowser {
  /** Opens the gallery with the given query: `show=app&page=history&theme=light`. */
  open: (query: string, size?: { width: number; height: number }) => Promise<Page>
  close: () => Promise<void>
}

/** The built pages in a real Chromium, with the made-up application behind them: for tests and measurements. */
export async function openGalleryBrowser(): Promise<GalleryBrowser> {
  const gallery = pathToFileURL('out/gallery/gallery/index.html')
  // Module scripts load from files only with the last switch.
  const args = ['--disable-gpu', '--disable-background-networking', '--allow-file-access-from-files']
  const browser = await chromium.launch({ executablePath: chromiumPath(), args })

  return {
    async open(query, viewport = { width: 1200, height: 760 }) {
      const page = await browser.newPage({ viewport })
      page.setDefaultTimeout(60_000)
      page.on('pageerror', (error) => console.error(error))
      await page.goto(`${gallery}?${query}`)
      await page.waitForSelector('#root > *')
      return page
    },
    close: () => browser.close(),
  }
}

function chromiumPath(): string {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const found = folders
    .flatMap((folder) => BROWSERS.map((name) => join(folder, name)))
    .find((file) => {
      try {
        accessSync(file, constants.X_OK)
        return true
      } catch {
        return false
      }
    })
  if (!found) throw new Error('Chromium isn’t installed here')
  return found
}
