import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type NativeImage, nativeImage } from 'electron'

export interface MacTrayIcon {
  isPackaged: boolean
  resourcesPath: string
  appPath: string
  /** An update waits: the glyph gets a dot, and its colour from the menu bar. */
  badge?: { dark: boolean }
}

/** Blue, green, red, alpha. */
const DOT = [243, 112, 0, 255]

/** The menu-bar image in both densities; without a badge the system colours it. */
export function createMacTrayIcon({ badge, ...place }: MacTrayIcon): NativeImage {
  const image = nativeImage.createEmpty()
  for (const scaleFactor of [1, 2]) {
    const picture = picturePath(place, scaleFactor) ?? drawBars(scaleFactor).toPNG()
    const buffer = badge ? badged(picture, 16 * scaleFactor, badge.dark) : picture
    image.addRepresentation({ scaleFactor, width: 16, height: 16, buffer })
  }
  if (!badge) image.setTemplateImage(true)
  return image
}

function picturePath({ isPackaged, resourcesPath, appPath }: MacTrayIcon, scale: number): Buffer | null {
  const name = scale === 1 ? 'trayTemplate.png' : 'trayTemplate@2x.png'
  const places = [...(isPackaged ? [join(resourcesPath, name)] : []), join(appPath, 'assets', name)]
  for (const path of places) {
    try {
      return readFileSync(path)
    } catch {
      // The next place may have it.
    }
  }
  return null
}

/** The five bars, should their picture be missing: where each begins and ends, in 16ths. */
const BARS = [
  [2, 11],
  [8, 14],
  [5, 13],
  [8, 14],
  [2, 11],
] as const

function drawBars(scale: number): NativeImage {
  const size = 16 * scale
  const pixels = Buffer.alloc(size * size * 4)
  BARS.forEach(([top, bottom], bar) => {
    for (let y = top * scale; y < bottom * scale; y++) {
      for (let x = (1 + bar * 3) * scale; x < (3 + bar * 3) * scale; x++) pixels[(y * size + x) * 4 + 3] = 255
    }
  })
  return nativeImage.createFromBitmap(pixels, { width: size, height: size })
}

function badged(picture: Buffer, size: number, dark: boolean): Buffer {
  const pixels = nativeImage.createFromBuffer(picture).toBitmap()
  const drawn = badgeTrayBitmap(pixels, size, size, dark)
  return nativeImage.createFromBitmap(drawn, { width: size, height: size }).toPNG()
}

/** Colours the glyph for a dark or a light menu bar, and puts a blue dot with a clear ring at its top right. */
export function badgeTrayBitmap(pixels: Buffer, width: number, height: number, dark: boolean): Buffer {
  const drawn = Buffer.from(pixels)
  const ink = dark ? 255 : 0
  const unit = width / 16
  const radius = 2.6 * unit
  const centre = { x: width - radius, y: radius }
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4
      const distance = Math.hypot(x + 0.5 - centre.x, y + 0.5 - centre.y)
      if (distance <= radius) drawn.set(DOT, at)
      else if (distance <= radius + 1.2 * unit) drawn.fill(0, at, at + 4)
      else drawn.fill(Math.round((ink * drawn[at + 3]!) / 255), at, at + 3)
    }
  }
  return drawn
}
