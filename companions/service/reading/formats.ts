import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { decoded } from '@ravvel/contract/text-file'
import { pictureIn } from '../accounts/pictures'
import { refuse } from '../refusal'
import { Archive } from './archive'
import type { Found } from './manuscript'

/** A file to be read, or a web page. */
export interface Unread {
  path: string
  /** As the person sees it. */
  name: string
  /** A folder that is gone afterwards. */
  folder: string
  /** Of a web page, with the type and encoding that its server named. */
  address?: string
  contentType?: string
  /** Of a PDF that was read before: so many pages are still unread. */
  pagesLeft?: number
}

interface Format {
  fits: (file: Buffer, beginning: string) => boolean
  read: (file: Buffer, unread: Unread) => Promise<Found>
}

const NO_TEXT = 'Listen reads no files of this kind.'
const unreadable = (message: string): never =>
  refuse('unsupported_format', message, { reason: 'not_readable' })

/** Told by their contents, since names lie. Each reader is loaded when it is needed. */
const FORMATS: Format[] = [
  {
    fits: (_, beginning) => /^[\s\S]{0,1000}%PDF-/.test(beginning),
    read: async (_, { path, pagesLeft }) => (await import('./pdf')).readPdf(path, pagesLeft),
  },
  { fits: (_, beginning) => beginning.startsWith('PK'), read: readArchive },
  {
    fits: (_, beginning) => beginning.startsWith('BOOKMOBI', 60),
    read: async (file, { folder }) => (await import('./kindle')).readKindle(file, folder),
  },
  {
    fits: (_, beginning) => beginning.startsWith('{\\rtf'),
    read: async (file) => (await import('./rtf')).readRtf(file),
  },
  {
    fits: (file) => Boolean(pictureIn(file)),
    read: async (file, { path }) => (await import('./photo')).readPhoto(file, path),
  },
  // Word and its kin keep documents of the old kind in such a file, and new ones that are encrypted.
  {
    fits: (_, beginning) => beginning.startsWith('\xd0\xcf\x11\xe0'),
    read: async (file) =>
      file.includes('EncryptedPackage', 0, 'utf16le')
        ? refuse('unsupported_format', 'This document is protected with a password.', { reason: 'drm' })
        : unreadable('This document has an old format. Save it as a Word document (.docx) and add that.'),
  },
  { fits: () => true, read: readText },
]

async function readArchive(file: Buffer): Promise<Found> {
  const archive = new Archive(file)
  if (archive.names.includes('META-INF/container.xml')) return (await import('./epub')).readEpub(archive)
  const documents = await import('./documents')
  if (archive.names.includes('word/document.xml')) return documents.readWord(archive)
  if (archive.names.includes('content.xml')) return documents.readOpenDocument(archive)
  return unreadable(NO_TEXT)
}

async function readText(file: Buffer, { name, address, contentType }: Unread): Promise<Found> {
  const text = await decodedText(file, contentType)
  if (!text.trim()) return unreadable('This file is empty.')
  // Control characters stand in no text, and all over anything else.
  if (/[\0-\x08\x0e-\x1a]/.test(text.slice(0, 10_000))) return unreadable(NO_TEXT)
  const ending = extname(name).toLowerCase()
  const isPage = contentType ? /html|xml/.test(contentType) : /^\.x?html?$/.test(ending)
  if (isPage || /^\s*<(?:!doctype html|html)\b/i.test(text))
    return (await import('./page')).readPage(text, address)
  const { readMarkdown, readPlainText } = await import('./documents')
  return /^\.(?:md|markdown)$/.test(ending) ? readMarkdown(text) : readPlainText(text)
}

/** In the encoding that the file or its server names, or else in UTF-8, or in what its language was written in. */
async function decodedText(file: Buffer, contentType = ''): Promise<string> {
  const beginning = file.toString('latin1', 0, 2048)
  const marks: [string, string][] = [
    ['\xef\xbb\xbf', 'utf-8'],
    ['\xff\xfe', 'utf-16le'],
    ['\xfe\xff', 'utf-16be'],
  ]
  const marked = marks.find(([mark]) => beginning.startsWith(mark))?.[1]
  const named =
    /charset=["']?([\w-]+)/i.exec(contentType) ?? /<meta[^>]+charset=["']?([\w-]+)/i.exec(beginning)
  for (const encoding of [marked, named?.[1], 'utf-8']) {
    const text = encoding ? decoded(file, encoding) : null
    if (text !== null) return text
  }
  const { decodedByLanguage } = await import('./encoding')
  return decodedByLanguage(file) ?? unreadable(NO_TEXT)
}

/** Reads whatever it is, or refuses it with a sentence for the person. */
export async function found(unread: Unread): Promise<Found> {
  const file = await readFile(unread.path)
  if (file.length === 0) return unreadable('This file is empty.')
  const beginning = file.toString('latin1', 0, 2048)
  return FORMATS.find(({ fits }) => fits(file, beginning))!.read(file, unread)
}
