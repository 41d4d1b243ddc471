import { initKf8File, initMobiFile } from '@lingo-reader/mobi-parser'
import { refuse } from '../refusal'
import { type Found, Manuscript } from './manuscript'
import { isContents, parsedFragment, readBlocks } from './markup'
import { removeUnread, WITHIN } from './markup-unread'

const FIRST_RECORD = 78
const ENCRYPTION = 12
const VERSION = 36

interface Contents {
  label: string
  href: string
  children?: Contents[]
}

/** A MOBI or AZW3 file. The library writes its pictures into the folder. */
export async function readKindle(file: Buffer, folder: string): Promise<Found> {
  const start = file.readUInt32BE(FIRST_RECORD)
  if (file.readUInt16BE(start + ENCRYPTION) !== 0)
    refuse('unsupported_format', 'This book is copy-protected, so only its shop’s own reader can open it.', {
      reason: 'drm',
    })
  const isNew = file.readUInt32BE(start + VERSION) === 8
  const parsed = await (isNew ? initKf8File : initMobiFile)(file, folder)
  const { title, author } = parsed.getMetadata()
  const book = new Manuscript()
  book.title = title ?? ''
  book.author = (author ?? []).join(', ')

  const places = new Map<string, number>()
  for (const { id } of parsed.getSpine()) {
    const html = parsed.loadChapter(id)?.html
    if (!html || isContents(html)) continue
    places.set(id, book.end)
    const page = parsedFragment(html)
    removeUnread(page, WITHIN.book)
    readBlocks(page, book, (name) => places.set(`${id} ${name}`, book.end))
  }
  const list = (entries: Contents[], depth: number) => {
    for (const { label, href, children } of entries) {
      const to = parsed.resolveHref(href)
      const name = /\[(?:id|name)="(.*)"\]|^#(.+)$/.exec(to?.selector ?? '')
      const place = to && (places.get(`${to.id} ${name?.[1] ?? name?.[2]}`) ?? places.get(to.id))
      if (place !== undefined) book.chapter(label, depth, place)
      list(children ?? [], depth + 1)
    }
  }
  list(parsed.getToc(), 0)

  book.cover = coverIn(file, start)
  return book.found(isNew ? 'azw3' : 'mobi')
}

const FIRST_PICTURE = 108
const COVER = 201

/** The library misses a cover that is the first of the pictures, which most are. */
function coverIn(file: Buffer, start: number): Buffer | undefined {
  const facts = file.indexOf('EXTH', start)
  if (facts < 0) return undefined
  let at = facts + 12
  for (let left = file.readUInt32BE(facts + 8); left > 0; left--) {
    if (file.readUInt32BE(at) === COVER) {
      const record = file.readUInt32BE(start + FIRST_PICTURE) + file.readUInt32BE(at + 8)
      const from = FIRST_RECORD + record * 8
      return file.subarray(file.readUInt32BE(from), file.readUInt32BE(from + 8))
    }
    at += file.readUInt32BE(at + 4)
  }
  return undefined
}
