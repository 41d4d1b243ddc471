import { unzipSync } from 'fflate'
import { refuse } from '../refusal'

/** A book of two million words has ten million bytes of text, and pictures are left where they are. */
const MOST_BYTES = 256 * 1024 * 1024

/** A ZIP file, of which only what is asked for is unpacked, and never more than a book can hold. */
export class Archive {
  readonly names: string[] = []
  private left = MOST_BYTES

  constructor(private readonly file: Uint8Array) {
    unzipSync(file, { filter: ({ name }) => this.names.push(name) < 0 })
  }

  bytes(name: string): Uint8Array | undefined {
    // The unpacked size that the file states is also the most that is unpacked.
    return unzipSync(this.file, {
      filter: (entry) => entry.name === name && this.take(entry.originalSize),
    })[name]
  }

  text(name: string): string | undefined {
    const bytes = this.bytes(name)
    return bytes && new TextDecoder(encodingOf(bytes)).decode(bytes)
  }

  private take(size: number): boolean {
    this.left -= size
    if (this.left < 0)
      refuse('payload_too_large', 'This file unpacks to more than a book can hold.', {
        reason: 'not_readable',
      })
    return true
  }
}

const encodingOf = (bytes: Uint8Array): string => {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le'
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be'
  const [, named] =
    /^<\?xml[^>]*encoding=["']([\w-]+)/.exec(Buffer.from(bytes.subarray(0, 200)).toString('latin1')) ?? []
  return named ?? 'utf-8'
}
