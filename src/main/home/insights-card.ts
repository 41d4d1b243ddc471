import { ClipboardItem, clipboard, nativeImage } from 'electron'

const PNG = 'data:image/png;base64,'

/** The picture in a page's data address, or null when it holds none. */
export const pngOf = (dataUrl: unknown): Buffer | null =>
  typeof dataUrl === 'string' && dataUrl.startsWith(PNG)
    ? Buffer.from(dataUrl.slice(PNG.length), 'base64')
    : null

/** Puts a picture on the clipboard; answers whether there was one. */
export async function writePngDataUrlToClipboard(dataUrl: unknown): Promise<boolean> {
  const png = pngOf(dataUrl)
  if (!png || nativeImage.createFromBuffer(png).isEmpty()) return false
  const type = 'image/png'
  await clipboard.write([new ClipboardItem({ [type]: new Blob([new Uint8Array(png)], { type }) })])
  return true
}

const DEFAULT_NAME = 'ravvel-insights.png'

/** A file name without anything that a file system could stumble over. */
export function cardFileName(wanted: unknown): string {
  const name = String(wanted || DEFAULT_NAME)
    .replace(/[^a-z\d._-]/gi, '-')
    .replace(/^-+/, '')
  if (!name) return DEFAULT_NAME
  return /\.png$/i.test(name) ? name : `${name}.png`
}
