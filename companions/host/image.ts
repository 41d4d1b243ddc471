/*
 * Holds pictures as PNG bytes keyed by scale factor. Raw pixels are packed into PNG on the way in
 * and unpacked again in `toBitmap`, so the other readers go through `toPNG`, which picks the
 * density. `nativeImage` offers the ways to make one, from a file, a buffer, pixels or a data URL.
 */
import { readFileSync } from 'node:fs'
import { readPng, writePng } from './png'

/** A picture as PNG bytes, once for each density that it was given for. */
export class NativeImage {
  #densities = new Map<number, Buffer>()
  #template = false

  constructor(png: Buffer, scaleFactor = 1) {
    // An empty buffer isn't stored, which is what makes `createEmpty` give a picture whose
    // `isEmpty` is true.
    if (png.length) this.#densities.set(scaleFactor, png)
  }

  addRepresentation({ scaleFactor = 1, buffer, dataURL }: Electron.AddRepresentationOptions): void {
    this.#densities.set(scaleFactor, buffer ?? bytesOf(dataURL ?? ''))
  }

  isEmpty(): boolean {
    return this.#densities.size === 0
  }

  getSize(): Electron.Size {
    const png = this.toPNG()
    // A PNG begins with an 8-byte signature, then 4 bytes of length and 4 of type for its header
    // chunk; so the width stands at 16 and the height at 20, big-endian.
    return png.length
      ? { width: png.readUInt32BE(16), height: png.readUInt32BE(20) }
      : { width: 0, height: 0 }
  }

  getScaleFactors(): number[] {
    return [...this.#densities.keys()]
  }

  toPNG({ scaleFactor }: Electron.ToPNGOptions = {}): Buffer {
    const [first = Buffer.alloc(0)] = this.#densities.values()
    // Without the wanted density, the one added first is given: a picture with just 2 and 3
    // answers a plain call with 2. An empty picture gives an empty buffer.
    return this.#densities.get(scaleFactor ?? 1) ?? first
  }

  toDataURL(options?: Electron.ToDataURLOptions): string {
    return `data:image/png;base64,${this.toPNG(options).toString('base64')}`
  }

  toBitmap(options?: Electron.ToBitmapOptions): Buffer {
    return readPng(this.toPNG(options)).pixels
  }

  setTemplateImage(template: boolean): void {
    this.#template = template
  }

  isTemplateImage(): boolean {
    return this.#template
  }
}

export const nativeImage = {
  createEmpty: () => new NativeImage(Buffer.alloc(0)),

  createFromBuffer: (png: Buffer, options?: Electron.CreateFromBufferOptions) =>
    new NativeImage(png, options?.scaleFactor),

  createFromBitmap: (pixels: Buffer, { width, height, scaleFactor }: Electron.CreateFromBitmapOptions) =>
    new NativeImage(writePng({ width, height, pixels }), scaleFactor),

  createFromDataURL: (url: string) => new NativeImage(bytesOf(url)),

  /** Empty when there is no such file. */
  createFromPath(path: string): NativeImage {
    try {
      return new NativeImage(readFileSync(path))
    } catch {
      return nativeImage.createEmpty()
    }
  },
}

function bytesOf(dataUrl: string): Buffer {
  // Without a comma indexOf gives -1, so the slice starts at 0 and the whole text is read as
  // base64.
  return Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64')
}
