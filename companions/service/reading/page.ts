import { Readability } from '@mozilla/readability'
import { iconOf } from './icons'
import { type Found, Manuscript } from './manuscript'
import { type MarkupDocument, type MarkupNode, parsedMarkup, readBlocks } from './markup'
import { removeUnread, WITHIN } from './markup-unread'

/** A page that holds little beside its article is read whole: the library leaves headings out. */
const MOSTLY = 0.8

/** Parts of a line that the library takes for paragraphs. */
const UNKNOWN_INLINE = /(?<=<\/?)(?:acronym|bdi|big|s|strike|tt|u)(?=[\s>])/gi

/** What stands around a text, or comes over it. */
const AROUND = ['nav', 'footer', 'aside', 'dialog']
const ROLES = ['navigation', 'contentinfo', 'complementary', 'dialog', 'alertdialog']
const SURROUNDINGS = [...AROUND, ...ROLES.map((role) => `[role="${role}"]`)].join()

/** A web page: its article, or everything on it when there is none to be found. */
export function readPage(html: string, address?: string): Found {
  const document = parsedMarkup(html.replace(UNKNOWN_INLINE, 'span'))
  const all = readBody(document)
  // There it names who is quoted.
  for (const part of [...document.querySelectorAll(SURROUNDINGS)])
    if (!part.closest('blockquote')) part.remove()
  removeUnread(document.documentElement, WITHIN.page)
  const whole = readBody(document)

  const found = new Readability(document as never, {
    serializer: (node) => node as unknown as MarkupNode,
  }).parse()
  const article = new Manuscript()
  article.title = found?.title || all.title
  article.author = found?.byline ?? ''
  if (found?.content) readBlocks(found.content, article)

  const isArticle = article.end > 0 && article.end < all.end * MOSTLY
  const read = isArticle ? article : whole.end > 0 ? whole : all
  const icon = address ? iconOf(html, address) : undefined
  return { ...read.found('html'), ...(icon && { icon }) }
}

function readBody(document: MarkupDocument): Manuscript {
  const body = new Manuscript()
  body.title = document.querySelector('title')?.textContent ?? ''
  readBlocks(document.querySelector('body') ?? document.documentElement, body)
  return body
}
