/*
 * Reads an EPUB into a `Manuscript`. The container file leads to the package file, whose items
 * give the pages, the tables of contents and the cover. Pages are read first, noting in `places`
 * where each page and anchor begins; only then can the entries of a table of contents be turned
 * into chapters, because they are looked up there.
 */
import { posix } from 'node:path'
import { refuse } from '../refusal'
import type { Archive } from './archive'
import { type Found, Manuscript } from './manuscript'
import { isContents, type MarkupDocument, type MarkupNode, parsedMarkup, readBlocks } from './markup'
import { removeUnread, WITHIN } from './markup-unread'

interface Item {
  id: string
  path: string
  type: string
  properties: string[]
}

/** An EPUB: its pages in their order, and its table of contents for the chapters. */
export function readEpub(archive: Archive): Found {
  refuseProtected(archive)
  const xml = (path: string) => {
    const text = archive.text(path)
    return text === undefined ? undefined : parsedMarkup(text, 'text/xml')
  }
  const path = all(xml('META-INF/container.xml'), 'rootfile')[0]?.getAttribute('full-path') ?? ''
  const opf = xml(path) ?? refuse('unsupported_format', 'This book is damaged.', { reason: 'not_readable' })

  const items = all(opf, 'item').map(
    (it): Item => ({
      id: it.getAttribute('id') ?? '',
      path: beside(path, it.getAttribute('href') ?? ''),
      type: it.getAttribute('media-type') ?? '',
      properties: (it.getAttribute('properties') ?? '').split(' '),
    }),
  )
  const item = (id: string | null | undefined) => items.find((it) => it.id === id)

  const book = new Manuscript()
  book.title = all(opf, 'title')[0]?.textContent.trim() ?? ''
  book.author = all(opf, 'creator')
    .map((it) => it.textContent.trim())
    .join(', ')

  // Maps a path, or a path with "#" and an id, to its position in the book. Both sides build their
  // keys with the same path rules, or links wouldn't find their pages.
  const places = new Map<string, number>()
  for (const page of all(opf, 'itemref')) {
    const found = item(page.getAttribute('idref'))
    const markup = found && archive.text(found.path)
    // Pages that are missing, empty or a table of contents get no place, so chapters that point to
    // them are left out.
    if (!markup || isContents(markup)) continue
    places.set(found.path, book.end)
    const { documentElement } = parsedMarkup(markup, 'text/html')
    removeUnread(documentElement, WITHIN.book)
    readBlocks(documentElement, book, (id) => places.set(`${found.path}#${id}`, book.end))
  }

  const contents = items.find(({ properties }) => properties.includes('nav'))
  const ncx =
    item(all(opf, 'spine')[0]?.getAttribute('toc')) ?? items.find(({ type }) => type.includes('dtbncx'))
  // The newer form is tried before the older one, which is skipped once the book has contents.
  for (const file of [contents, ncx]) {
    const toc = file && !book.hasContents && xml(file.path)
    if (!toc) continue
    for (const { title, link, depth } of file === contents ? linksIn(toc) : pointsIn(toc)) {
      const to = beside(file.path, link)
      // An anchor that wasn't met while reading falls back to the beginning of its page.
      const place = places.get(to) ?? places.get(to.split('#')[0]!)
      if (place !== undefined) book.chapter(title, depth, place)
    }
  }

  const named = all(opf, 'meta').find((it) => it.getAttribute('name') === 'cover')
  // From the clearest statement to the weakest: a property of the item, the older meta entry, and
  // last an image with "cover" in its id.
  const cover =
    items.find(({ properties }) => properties.includes('cover-image')) ??
    item(named?.getAttribute('content')) ??
    items.find(({ id, type }) => /cover/i.test(id) && type.startsWith('image/'))
  book.cover = cover && archive.bytes(cover.path)
  return book.found('epub')
}

/** Fonts may be scrambled in a book that everybody can read; anything else that is belongs to a shop's own reader. */
function refuseProtected(archive: Archive): void {
  const encryption = archive.text('META-INF/encryption.xml')
  const hidden = all(
    encryption === undefined ? undefined : parsedMarkup(encryption, 'text/xml'),
    'CipherReference',
  )
  const isFont = (it: MarkupNode) => /\.(?:otf|ttf|woff2?|ttc|dfont)$/i.test(it.getAttribute('URI') ?? '')
  // Holds for an empty list too, so a book without an encryption file passes.
  if (!hidden.every(isFont))
    refuse('unsupported_format', 'This book is copy-protected, so only its shop’s own reader can open it.', {
      reason: 'drm',
    })
}

/** Elements by their name, whatever prefix the file uses. */
function all(document: MarkupDocument | undefined, name: string): MarkupNode[] {
  const ending = `:${name}`
  return document
    ? [...document.querySelectorAll('*')].filter(
        ({ nodeName }) => nodeName === name || nodeName.endsWith(ending),
      )
    : []
}

/**
 * From "OPS/toc.xhtml", the link "text/ch%201.xhtml#p2" leads to "OPS/text/ch 1.xhtml#p2". A link
 * with nothing but an id stays in the same file.
 */
function beside(file: string, link: string): string {
  const [path = '', id] = link.split('#')
  const to = path ? posix.join(posix.dirname(file), decoded(path)) : file
  return id ? `${to}#${decoded(id)}` : to
}

function decoded(text: string): string {
  try {
    // Throws on a stray "%", as in "100%.xhtml"; the name is then taken as it stands.
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

interface Entry {
  title: string
  link: string
  depth: number
}

const depthWithin = (node: MarkupNode, name: string): number => {
  // Starts at -1 so that the outermost list counts as depth 0 and a list within it as 1. A node
  // outside any list gets 0 as well.
  let depth = -1
  for (let at: MarkupNode | null = node; at; at = at.parentNode)
    if (at.nodeName.toLowerCase() === name) depth++
  return Math.max(0, depth)
}

/** The table of contents as a page. Beside it the page may list figures and page numbers. */
function linksIn(nav: MarkupDocument): Entry[] {
  const lists = all(nav, 'nav')
  // Without a list marked as "toc" the first one serves. If there is none at all, no link counts
  // as inside and the result is empty.
  const toc = lists.find((it) => it.getAttribute('epub:type') === 'toc') ?? lists[0]
  const isInside = (node: MarkupNode | null): boolean => {
    for (let at = node; at; at = at.parentNode) if (at === toc) return true
    return false
  }
  return all(nav, 'a')
    .filter(isInside)
    .map((it) => ({
      title: it.textContent,
      link: it.getAttribute('href') ?? '',
      depth: depthWithin(it, 'ol'),
    }))
}

/** The table of contents in the older form. */
function pointsIn(ncx: MarkupDocument): Entry[] {
  // Label and target are siblings within one entry, so they are matched by their common parent. An
  // entry without a label gets an empty title.
  const labels = all(ncx, 'navLabel')
  return all(ncx, 'content').map((it) => ({
    title: labels.find(({ parentNode }) => parentNode === it.parentNode)?.textContent ?? '',
    link: it.getAttribute('src') ?? '',
    depth: depthWithin(it, 'navpoint'),
  }))
}
