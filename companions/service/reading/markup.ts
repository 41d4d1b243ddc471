import { DOMParser } from 'linkedom'
import { refuse } from '../refusal'
import type { Manuscript } from './manuscript'

/** What we use of a document's nodes. */
export interface MarkupNode {
  nodeName: string
  nodeType: number
  data?: string
  textContent: string
  firstChild: MarkupNode | null
  nextSibling: MarkupNode | null
  parentNode: MarkupNode | null
  previousElementSibling: MarkupNode | null
  childNodes: Iterable<MarkupNode>
  getAttribute(name: string): string | null
  closest(selector: string): MarkupNode | null
  querySelector(selector: string): MarkupNode | null
  querySelectorAll(selector: string): Iterable<MarkupNode>
  remove(): void
}

export interface MarkupDocument extends MarkupNode {
  documentElement: MarkupNode
}

export const TEXT = 3
const ELEMENT = 1

/** No page that a person wrote goes so deep, and libraries for pages take minutes over one that does. */
const DEEPEST = 2000

export function parsedMarkup(markup: string, type: 'text/html' | 'text/xml' = 'text/html'): MarkupDocument {
  const document = new DOMParser().parseFromString(markup, type) as unknown as MarkupDocument
  let depth = 0
  for (const { node, leaving } of walk(document.documentElement ?? document)) {
    if (node.nodeType === ELEMENT) depth += leaving ? -1 : 1
    if (depth > DEEPEST)
      refuse('unsupported_format', 'This page is nested too deeply to be read.', { reason: 'not_readable' })
  }
  return document
}

/** What a library made of a document: elements without a page around them. */
export const parsedFragment = (html: string): MarkupNode =>
  parsedMarkup(`<html><body>${html.replace(/<\?[^>]*>/g, '')}</body></html>`).documentElement

/** A page with hardly a word beside its links is a table of contents, which is to be looked at. */
export function isContents(html: string): boolean {
  const links = html.match(/<a\b[^>]*>[\s\S]*?<\/a>/gi) ?? []
  if (links.length < 2) return false
  const body = /<body[\s\S]*/i.exec(html)?.[0] ?? html
  const rest = links.reduce((text, link) => text.replace(link, ''), body)
  return rest.replace(/<[^>]*>/g, '').replace(/\s+/g, ' ').length < 40
}

/** Enters and leaves every node in order, however deep they are. */
export function* walk(
  root: MarkupNode,
): Generator<{ node: MarkupNode; leaving: boolean }, void, boolean | undefined> {
  let node = root
  let leaving = false
  for (;;) {
    const pass = yield { node, leaving }
    if (!leaving && !pass && node.firstChild) node = node.firstChild
    else if (!leaving) leaving = true
    else if (node === root) return
    else if (node.nextSibling) {
      node = node.nextSibling
      leaving = false
    } else node = node.parentNode!
  }
}

export const inline = new Set(
  'a abbr acronym b bdi bdo big cite code data del dfn em font i ins kbd label mark q ruby rb s samp small span strike strong sub sup time tt u var wbr text:span text:a text:s text:tab text:bookmark text:bookmark-start text:bookmark-end text:soft-page-break'.split(
    ' ',
  ),
)
/** What is seen and not read, or not even seen. */
export const silent = new Set(
  'head script style noscript template svg math iframe object audio video canvas button select textarea rt rp text:note office:annotation text:tracked-changes text:table-of-content office:forms draw:frame'.split(
    ' ',
  ),
)
/** They stand for a blank. */
const blank = new Set(['br', 'text:s', 'text:tab', 'text:line-break', 'td', 'th'])

/** Reads a document block by block; its text in one piece would run paragraphs together. */
export function readBlocks(
  root: MarkupNode,
  manuscript: Manuscript,
  /** Called where an element with an id begins. */
  onId?: (id: string) => void,
): void {
  let line = ''
  const flush = () => {
    manuscript.add(line)
    line = ''
  }
  const nodes = walk(root)
  for (let step = nodes.next(); !step.done; ) {
    const { node, leaving } = step.value
    const name = node.nodeName.toLowerCase()
    const pass = silent.has(name)
    if (node.nodeType === TEXT) line += leaving ? '' : (node.data ?? '')
    else if (blank.has(name)) line += ' '
    else if (node.nodeType === ELEMENT && !pass && !inline.has(name)) flush()
    if (!leaving && node.nodeType === ELEMENT && !pass) {
      const id = onId && (node.getAttribute('id') ?? node.getAttribute('name'))
      if (id) onId?.(id)
      const depth = depthOf(node, name)
      if (depth !== null && node.textContent.trim()) manuscript.heading(node.textContent, depth)
    }
    step = nodes.next(pass)
  }
  flush()
}

function depthOf(node: MarkupNode, name: string): number | null {
  const [, level] = /^h([1-3])$/.exec(name) ?? []
  const outline = name === 'text:h' ? (node.getAttribute('text:outline-level') ?? '1') : level
  return outline && Number(outline) <= 3 ? Number(outline) - 1 : null
}
