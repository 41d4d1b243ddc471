/*
 * Turns PNG data into bitmaps and back. Reading joins the IDAT chunks, inflates them, undoes the
 * row filters and spreads one to four channels over four bytes a pixel. Writing stores unfiltered
 * RGBA rows and wraps each chunk in its length and checksum.
 */
import { deflateSync, inflateSync } from 'node:zlib'

export interface Bitmap {
  width: number
  height: number
  /** Four bytes for each pixel: blue, green, red, alpha. */
  pixels: Buffer
}

/**
 * Channels by PNG colour type: grey, RGB, grey with alpha, RGBA. Palette images, type 3, have no
 * entry and are refused.
 */
const CHANNELS: Record<number, number> = { 0: 1, 2: 3, 4: 2, 6: 4 }

/** Reads the plain kinds of PNG that Chromium and drawing programs write: 8 bits a channel, not interlaced. */
export function readPng(png: Buffer): Bitmap {
  // The header chunk comes first: 8 bytes of signature, 4 of length and 4 of name put the width at
  // 16.
  const width = png.readUInt32BE(16)
  const height = png.readUInt32BE(20)
  const [depth, colour = 0, , , interlaced] = png.subarray(24, 29)
  const channels = CHANNELS[colour]
  if (depth !== 8 || !channels || interlaced) throw new Error('This kind of PNG is not supported')
  const rows = unfilter(inflateSync(imageData(png)), width * channels, height, channels)
  const pixels = Buffer.alloc(width * height * 4)
  for (let pixel = 0; pixel < width * height; pixel++) {
    const at = pixel * channels
    // Below three channels, one grey value serves blue, green and red. An odd number of channels
    // means no alpha, so the pixel becomes opaque.
    const grey = channels < 3
    pixels[pixel * 4] = rows[at + (grey ? 0 : 2)]!
    pixels[pixel * 4 + 1] = rows[at + (grey ? 0 : 1)]!
    pixels[pixel * 4 + 2] = rows[at]!
    pixels[pixel * 4 + 3] = channels % 2 ? 255 : rows[at + channels - 1]!
  }
  return { width, height, pixels }
}

function imageData(png: Buffer): Buffer {
  const parts: Buffer[] = []
  for (let at = 8; at < png.length; ) {
    const length = png.readUInt32BE(at)
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') parts.push(png.subarray(at + 8, at + 8 + length))
    // Length, name and checksum take 12 bytes besides the data: after a chunk at 33 with 100 bytes
    // of data, the next is at 145.
    at += length + 12
  }
  return Buffer.concat(parts)
}

/** Each row says how it was predicted from its neighbours: the bytes before it, above it, and above those. */
function unfilter(data: Buffer, rowLength: number, height: number, channels: number): Buffer {
  const rows = Buffer.alloc(rowLength * height)
  for (let row = 0; row < height; row++) {
    // A filter byte precedes each row, so with 12 bytes a row, row 2 has its filter at 26 and its
    // data from 27.
    const filter = data[row * (rowLength + 1)]
    const from = row * (rowLength + 1) + 1
    const to = row * rowLength
    for (let column = 0; column < rowLength; column++) {
      const left = column < channels ? 0 : rows[to + column - channels]!
      const up = row === 0 ? 0 : rows[to + column - rowLength]!
      const corner = row === 0 || column < channels ? 0 : rows[to + column - rowLength - channels]!
      const predicted =
        filter === 0
          ? 0
          : filter === 1
            ? left
            : filter === 2
              ? up
              : filter === 3
                ? (left + up) >> 1
                : nearest(left, up, corner)
      // The buffer keeps the sum modulo 256, as the format asks: 200 + 100 becomes 44. Later
      // predictions read these finished bytes, so rows and columns have to go upwards.
      rows[to + column] = data[from + column]! + predicted
    }
  }
  return rows
}

function nearest(left: number, up: number, corner: number): number {
  const guess = left + up - corner
  const [fromLeft, fromUp, fromCorner] = [
    Math.abs(guess - left),
    Math.abs(guess - up),
    Math.abs(guess - corner),
  ]
  // Ties go to left, then up, as the format fixes it. For left 10, up 20 and corner 12 the guess
  // is 18, at distances 8, 2 and 6, so up is taken.
  if (fromLeft <= fromUp && fromLeft <= fromCorner) return left
  return fromUp <= fromCorner ? up : corner
}

export function writePng({ width, height, pixels }: Bitmap): Buffer {
  const rows = Buffer.alloc((width * 4 + 1) * height)
  for (let pixel = 0; pixel < width * height; pixel++) {
    // Leaves room for the filter bytes, which stay 0 for "none". In a bitmap 2 wide, pixel 3 goes
    // to 12 + 1 + 1 = 14.
    const at = pixel * 4 + Math.floor(pixel / width) + 1
    const [blue = 0, green = 0, red = 0, alpha = 0] = pixels.subarray(pixel * 4, pixel * 4 + 4)
    rows.set([red, green, blue, alpha], at)
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8)
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([
    signature,
    part('IHDR', header),
    part('IDAT', deflateSync(rows)),
    part('IEND', Buffer.alloc(0)),
  ])
}

function part(name: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(name, 'latin1'), data])
  const frame = Buffer.alloc(content.length + 8)
  frame.writeUInt32BE(data.length, 0)
  frame.set(content, 4)
  // The checksum covers name and data, but not the length.
  frame.writeUInt32BE(checksum(content), content.length + 4)
  return frame
}

function checksum(data: Buffer): number {
  let sum = 0xffffffff
  for (const byte of data) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit++) sum = sum & 1 ? (sum >>> 1) ^ 0xedb88320 : sum >>> 1
  }
  // `^` gives a signed number; `>>> 0` makes it unsigned, as `writeUInt32BE` requires.
  return (sum ^ 0xffffffff) >>> 0
}
