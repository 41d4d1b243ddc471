import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { BrowserWindow } from 'electron'
import { replaceFile } from '../files'

const MARGIN_INCHES = 0.75

/** Prints a page that nobody sees. It comes from a file, since addresses that hold a whole page have a limit. */
export async function printPage(html: string, folder: string, name: string): Promise<Uint8Array> {
  const file = join(folder, `${name}.print.html`)
  const window = new BrowserWindow({
    show: false,
    width: 800,
    height: 1000,
    webPreferences: { sandbox: true, javascript: false, offscreen: true },
  })
  try {
    replaceFile(file, html, { flush: false })
    await window.loadFile(file)
    const margins = { top: MARGIN_INCHES, bottom: MARGIN_INCHES, left: MARGIN_INCHES, right: MARGIN_INCHES }
    return await window.webContents.printToPDF({ pageSize: 'Letter', printBackground: false, margins })
  } finally {
    window.destroy()
    rmSync(file, { force: true })
  }
}
