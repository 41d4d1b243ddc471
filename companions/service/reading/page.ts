import { Readability } from '@mozilla/readability'
import { iconOf } from './icons'
import { type Found, Manuscript } from './manuscript'
import { type MarkupNode, parsedMarkup, readBlocks } from './markup'

/** A page that holds little beside its article is read whole: the library leaves headings out. */
const MOSTLY = 0.8

/** Parts of a line that the library takes for paragraphs. */
const UNKNOWN_INLINE = /(?<=<\/?)(?:acronym|bdi|big|s|strike|tt|u)(?=[\s>])/gi

/** A web page: its article, or everything on it when there is none to be found. */
export function readPage(html: string, address?: string): Found {
  const document = parsedMarkup(html.replace(UNKNOWN_INLINE, 'span'))
  const whole = new Manuscript()
  whole.title = document.querySelector('title')?.textContent ?? ''
  readBlocks(document.querySelector('body') ?? document.documentElement, whole)

  const found = new Readability(document as never, {
    serializer: (node) => node as unknown as MarkupNode,
  }).parse()
  const article = new Manuscript()
  article.title = found?.title || whole.title
  article.author = found?.byline ?? ''
  if (found?.content) readBlocks(found.content, article)

  const isArticle = article.end > 0 && article.end < whole.end * MOSTLY
  const icon = address ? iconOf(html, address) : undefined
  return { ...(isArticle ? article : whole).found('html'), ...(icon && { icon }) }
}
