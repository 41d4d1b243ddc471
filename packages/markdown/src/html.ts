/*
 * Writes the document tree as one HTML string. Blocks that contain blocks call blocksHtml again
 * for their content, and text ends up in inlineHtml, which escapes it before wrapping it in tags.
 * The interactive flag is handed down through the block functions and matters only to the boxes of
 * task items.
 */
import { markdownToDoc } from './blocks'
import { type Block, type Doc, type Inline, type Item, isSafeHref, type Mark } from './document'

export interface HtmlOptions {
  /** Whether boxes can be ticked. */
  interactive?: boolean
}

/** Texts come from other people and from outside: everything is escaped that isn't written here. */
export function docToHtml(doc: Doc, { interactive = true }: HtmlOptions = {}): string {
  return blocksHtml(doc.content, interactive)
}

export const markdownToHtml = (markdown: string | null | undefined, options?: HtmlOptions) =>
  docToHtml(markdownToDoc(markdown), options)

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/**
 * All signs are replaced in one pass, so the "&" of an entity just written isn't escaped again.
 * Quotes are included because the result also goes into attributes.
 */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (char) => ENTITIES[char]!)

const blocksHtml = (blocks: Block[], interactive: boolean) =>
  blocks.map((block) => blockHtml(block, interactive)).join('')

function blockHtml(block: Block, interactive: boolean): string {
  switch (block.type) {
    case 'paragraph':
      return `<p>${inlineHtml(block.content)}</p>`
    case 'heading': {
      // Documents needn't come from the parser, so the level is forced into 1 to 3: 2.9 becomes 2,
      // 7 becomes 3, and 0 or NaN becomes 1.
      const level = Math.min(3, Math.max(1, Math.trunc(block.attrs.level) || 1))
      return `<h${level}>${inlineHtml(block.content)}</h${level}>`
    }
    case 'codeBlock': {
      const { language } = block.attrs
      const name = language ? ` class="language-${escapeHtml(language)}"` : ''
      return `<pre><code${name}>${inlineHtml(block.content)}</code></pre>`
    }
    case 'horizontalRule':
      return '<hr>'
    case 'blockquote':
      return `<blockquote dir="auto">${blocksHtml(block.content, interactive)}</blockquote>`
    case 'bulletList':
      return `<ul dir="auto">${itemsHtml(block.content, interactive)}</ul>`
    case 'orderedList': {
      // Math.trunc yields a number whatever it is given, so the value can stand in the attribute
      // unescaped.
      const start = Math.trunc(block.attrs.start)
      return `<ol dir="auto"${start === 1 ? '' : ` start="${start}"`}>${itemsHtml(block.content, interactive)}</ol>`
    }
    case 'taskList':
      return `<ul dir="auto" data-type="taskList">${itemsHtml(block.content, interactive)}</ul>`
  }
}

const itemsHtml = (items: Item[], interactive: boolean) =>
  items.map((item) => itemHtml(item, interactive)).join('')

function itemHtml(item: Item, interactive: boolean): string {
  const inside = blocksHtml(item.content, interactive)
  if (item.type === 'listItem') return `<li>${inside}</li>`
  const { checked } = item.attrs
  const state = `${checked ? ' checked="checked"' : ''}${interactive ? '' : ' disabled'}`
  const box = `<label><input type="checkbox"${state}><span></span></label>`
  // The double negation writes "true" or "false" even where the attribute is undefined.
  return `<li data-type="taskItem" data-checked="${!!checked}">${box}<div>${inside}</div></li>`
}

/** From the inside out. */
const WRAPPED: Array<[Mark['type'], string]> = [
  ['code', 'code'],
  ['strike', 's'],
  ['italic', 'em'],
  ['bold', 'strong'],
]

function inlineHtml(nodes: Inline[] = []): string {
  return nodes
    .map((node) => {
      if (node.type === 'hardBreak') return '<br>'
      const { marks } = node
      let html = escapeHtml(node.text)
      if (!marks) return html
      // The order of the tags comes from WRAPPED, not from the marks: bold and italic give a
      // strong around an em whichever was set first.
      for (const [type, tag] of WRAPPED) {
        if (marks.some((mark) => mark.type === type)) html = `<${tag}>${html}</${tag}>`
      }
      // The link goes around all other tags. The address is trimmed because isSafeHref ignores
      // surrounding blanks too, and they shouldn't reach the attribute.
      const href = marks.find((mark) => mark.type === 'link')?.attrs.href.trim() ?? ''
      // Text without a link leaves here, and so does text whose address has a scheme that isn't
      // allowed: it keeps its words and loses only the link.
      if (!isSafeHref(href)) return html
      return `<a href="${escapeHtml(href)}" target="_blank" rel="noopener noreferrer nofollow">${html}</a>`
    })
    .join('')
}
