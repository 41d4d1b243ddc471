/*
 * Turns a photo into text: its size is checked, a program converts it to PNG, Tesseract reads
 * that, and a Manuscript collects the blocks.
 */
import { isTooLarge, pictureIn } from '../accounts/pictures'
import { refuse } from '../refusal'
import { type Found, Manuscript } from './manuscript'
import { run } from './programs'

/** A photo of a page. */
export async function readPhoto(file: Buffer, path: string): Promise<Found> {
  const { type, size } = pictureIn(file)!
  if (!size) refuse('unsupported_format', 'This picture is damaged.', { reason: 'not_readable' })
  // Checked before a program spends time and memory on decoding it.
  if (isTooLarge(size!))
    refuse('payload_too_large', 'This picture is too large to be read.', { reason: 'not_readable' })
  const upright = `${path}.png`
  const { code } =
    type === 'image/heic'
      ? await run('heif-convert', [path, upright], 'libheif-examples')
      : await run('ffmpeg', ['-v', 'error', '-nostdin', '-i', path, '-frames:v', '1', upright], 'ffmpeg')
  // A missing program never gets here, since run rejects then.
  if (code !== 0) refuse('unsupported_format', 'This picture is damaged.', { reason: 'not_readable' })
  const { out } = await run('tesseract', [upright, '-', '--psm', '1'], 'tesseract-ocr')
  const book = new Manuscript()
  // Blank lines part the blocks. "vil-\nlage" becomes "village", but "Anglo-\nSaxon" keeps its
  // hyphen, as a capital follows.
  for (const block of out.toString().split(/\n\s*\n/)) book.add(block.replace(/(\p{L})-\n(?=\p{Ll})/gu, '$1'))
  return book.found('image')
}
