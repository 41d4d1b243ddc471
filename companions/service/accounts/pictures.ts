interface Size {
  width: number
  height: number
}

interface Format {
  type: string
  begins: RegExp
  size: (file: Buffer) => Size | undefined
}

const FORMATS: Format[] = [
  { type: 'image/jpeg', begins: /^\xff\xd8\xff/, size: jpegSize },
  {
    type: 'image/png',
    begins: /^\x89PNG\r\n\x1a\n/,
    size: (file) => ({ width: file.readUInt32BE(16), height: file.readUInt32BE(20) }),
  },
  { type: 'image/webp', begins: /^RIFF.{4}WEBP/s, size: webpSize },
  { type: 'image/heic', begins: /^.{4}ftyp(heic|heix|heim|mif1|msf1)/s, size: heicSize },
]

/** Phones take less, and a small file can claim to be any size. */
const MOST_PIXELS = 120_000_000

export const isTooLarge = ({ width, height }: Size): boolean => width * height > MOST_PIXELS

/** Tells a picture by its first bytes, whatever its sender calls it. Its size is missing when it is damaged. */
export function pictureIn(file: Buffer): { type: string; size?: Size } | undefined {
  const beginning = file.toString('latin1', 0, 16)
  const format = FORMATS.find(({ begins }) => begins.test(beginning))
  if (!format) return undefined
  try {
    return { type: format.type, size: format.size(file) }
  } catch {
    // The file ends before its size.
    return { type: format.type }
  }
}

/** The size stands in the first frame header, behind segments of any length. */
function jpegSize(file: Buffer): Size {
  let at = 2
  for (let marker = file[at + 1]!; !isFrame(marker); marker = file[at + 1]!)
    at += 2 + file.readUInt16BE(at + 2)
  return { width: file.readUInt16BE(at + 7), height: file.readUInt16BE(at + 5) }
}

const isFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

const [EXIF_OR_XMP, IPTC] = [0xe1, 0xed]

/**
 * A JPEG without its camera's notes, which tell where a photo was taken; of them, only which side is up is kept. Behind
 * the picture's end, phones store more of them, with notes of their own.
 */
export function withoutNotes(jpeg: Buffer): Buffer {
  const kept = [jpeg.subarray(0, 2)]
  let at = 2
  while (!isFrame(jpeg[at + 1]!)) {
    const segment = jpeg.subarray(at, at + 2 + jpeg.readUInt16BE(at + 2))
    if (segment[1] !== EXIF_OR_XMP && segment[1] !== IPTC) kept.push(segment)
    else if (segment.toString('latin1', 4, 8) === 'Exif') kept.push(notesOf(sideUp(segment.subarray(10))))
    at += segment.length
  }
  const end = jpeg.indexOf('ffd9', at, 'hex')
  return Buffer.concat([...kept, jpeg.subarray(at, end < 0 ? jpeg.length : end + 2)])
}

const ORIENTATION = 0x112
const UPRIGHT = 1

function sideUp(notes: Buffer): number {
  const isLittleEndian = notes.toString('latin1', 0, 2) === 'II'
  const read = (at: number, size: number) =>
    isLittleEndian ? notes.readUIntLE(at, size) : notes.readUIntBE(at, size)
  try {
    const list = read(4, 4)
    for (let entry = list + 2; entry < list + 2 + 12 * read(list, 2); entry += 12)
      if (read(entry, 2) === ORIENTATION) return read(entry + 8, 2)
  } catch {
    // They end too early.
  }
  return UPRIGHT
}

const notesOf = (side: number): Buffer =>
  Buffer.from(
    `\xff\xe1\0\x22Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0${String.fromCharCode(side & 0xff)}\0\0\0\0\0\0`,
    'latin1',
  )

function webpSize(file: Buffer): Size | undefined {
  switch (file.toString('latin1', 12, 16)) {
    case 'VP8 ':
      return { width: file.readUInt16LE(26) & 0x3fff, height: file.readUInt16LE(28) & 0x3fff }
    case 'VP8L': {
      const bits = file.readUInt32LE(21)
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    case 'VP8X':
      return { width: file.readUIntLE(24, 3) + 1, height: file.readUIntLE(27, 3) + 1 }
  }
}

/** The file also holds smaller pictures, each with its size: a preview, or the tiles of the large one. */
function heicSize(file: Buffer): Size | undefined {
  const sizes: Size[] = []
  for (let at = file.indexOf('ispe'); at >= 0; at = file.indexOf('ispe', at + 4))
    sizes.push({ width: file.readUInt32BE(at + 8), height: file.readUInt32BE(at + 12) })
  return sizes.sort((a, b) => b.width * b.height - a.width * a.height)[0]
}
