/*
 * Reads Word, OpenDocument, Markdown and plain text into a `Manuscript`. The first three are
 * brought into a tree of markup that `readBlocks` walks, while plain text is split into paragraphs
 * here.
 */
import { zipSync } from 'fflate'
import mammoth from 'mammoth'
import MarkdownIt from 'markdown-it'
import { refuse } from '../refusal'
import type { Archive } from './archive'
import { type Found, Manuscript } from './manuscript'
import { parsedFragment, parsedMarkup, readBlocks } from './markup'
import { removeUnread, WITHIN } from './markup-unread'

/** The title and author that an office program noted. */
function describe(book: Manuscript, facts: string | undefined): void {
  // Takes the first element of that name, with or without a prefix such as "dc:". Missing facts or
  // a missing element give an empty string.
  const property = (name: string) =>
    new RegExp(`<(?:\\w+:)?${name}[^>]*>([^<]*)<`).exec(facts ?? '')?.[1] ?? ''
  // Parsing the value as markup resolves its entities, so "&amp;amp;" becomes "&amp;".
  const plain = (text: string) => parsedFragment(text).textContent.trim()
  book.title = plain(property('title'))
  book.author = plain(property('creator'))
}

/** A Word document. The library unpacks whatever it finds, so it gets the parts with text alone. */
export async function readWord(archive: Archive): Promise<Found> {
  const parts = archive.names.filter((name) => /\.(?:xml|rels)$/.test(name))
  // Stored without compression, since the library unpacks it again right away.
  const small = zipSync(Object.fromEntries(parts.map((name) => [name, archive.bytes(name)!])), { level: 0 })
  const { value } = await mammoth.convertToHtml(
    { buffer: Buffer.from(small) },
    { convertImage: mammoth.images.imgElement(async () => ({ src: '' })), ignoreEmptyParagraphs: true },
  )
  const book = new Manuscript()
  describe(book, archive.text('docProps/core.xml'))
  const page = parsedFragment(value)
  removeUnread(page, WITHIN.page)
  readBlocks(page, book)
  return book.found('docx')
}

export function readOpenDocument(archive: Archive): Found {
  if (archive.text('META-INF/manifest.xml')?.includes('encryption-data'))
    refuse('unsupported_format', 'This document is protected with a password.', { reason: 'drm' })
  const book = new Manuscript()
  describe(book, archive.text('meta.xml'))
  const content = parsedMarkup(archive.text('content.xml') ?? '<none/>', 'text/xml')
  // Without the usual text element the whole document is read instead.
  readBlocks(content.querySelector('office\\:text') ?? content.documentElement, book)
  return book.found('odt')
}

export function readMarkdown(text: string): Found {
  const book = new Manuscript()
  // The lines that some programs put first are for them.
  const html = new MarkdownIt({ html: true }).render(text.replace(/^---\n[\s\S]*?\n---\n/, ''))
  readBlocks(parsedFragment(html), book)
  return book.found('md')
}

/** Lines of about this length were broken by a program; shorter ones by a person. */
const BROKEN = { shortest: 45, longest: 100 }

export function readPlainText(text: string): Found {
  const book = new Manuscript()
  for (const block of text.split(/\n\s*\n/)) {
    const lines = block.split('\n')
    // The last line isn't measured, because a broken paragraph may end anywhere. Lines of 72, 70
    // and 12 characters become one paragraph; lines of 20 and 72 stay two.
    const isBroken = lines
      .slice(0, -1)
      .every(({ length }) => length >= BROKEN.shortest && length <= BROKEN.longest)
    for (const paragraph of isBroken ? [lines.join(' ')] : lines) book.add(paragraph)
  }
  return book.found('txt')
}
