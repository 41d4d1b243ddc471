import { isRule, startsBlock } from './blocks'
import {
  type Block,
  type Doc,
  type Inline,
  type Item,
  isList,
  isSafeHref,
  type List,
  type Mark,
  sameMark,
  type TextNode,
} from './document'
import { JOINS_ADDRESS, parseInline, SPECIAL } from './inline'

/** Markdown by the block or item that it was written for; they must never change afterwards. */
export type Written = WeakMap<Block | Item, string>

/** Writes a document, or one block, so that reading it gives the same document again. */
export function docToMarkdown(doc: Doc | Block, written: Written = new WeakMap()): string {
  return joined(doc.type === 'doc' ? doc.content : [doc], written)
}

/** An address, without the marks of the sentence around it. */
const ADDRESS = /(https?:\/\/[^\s<>]*[^\s<>.,;:!?)'"])/i

/** Writes a line of plain text so that reading it gives the same words; addresses stay links. */
export function textToMarkdown(line: string): string {
  const content = line.split(ADDRESS).map((text, place): TextNode => {
    const isAddress = place % 2 === 1
    return { type: 'text', text, ...(isAddress && { marks: [{ type: 'link', attrs: { href: text } }] }) }
  })
  return docToMarkdown({ type: 'paragraph', content: content.filter(({ text }) => text) })
}

function joined(blocks: Block[], written: Written, inItem = false): string {
  const texts = blocks.map((block) => once(block, written, () => blockMarkdown(block, written)))
  while (texts.at(-1) === '') texts.pop()
  return texts
    .map((text, index) => {
      if (!index) return text
      const afterText = blocks[index - 1]!.type === 'paragraph' && texts[index - 1] !== ''
      return (isClose(blocks[index - 1]!, blocks[index]!, afterText, inItem) ? '\n' : '\n\n') + text
    })
    .join('')
}

function once<Node extends Block | Item>(node: Node, written: Written, write: () => string): string {
  let text = written.get(node)
  if (text === undefined) {
    text = write()
    written.set(node, text)
  }
  return text
}

/** Whether a block follows the one before it without a blank line between them. */
function isClose(before: Block, block: Block, afterText: boolean, inItem: boolean): boolean {
  if (isList(block)) return afterText || (isList(before) && before.type !== block.type)
  return inItem && afterText && block.type !== 'paragraph' && block.type !== 'horizontalRule'
}

function blockMarkdown(block: Block, written: Written): string {
  switch (block.type) {
    case 'paragraph':
      return splitLines(block.content)
        .map((line) => lineMarkdown(line, asText))
        .join('\n')
    case 'heading': {
      const text = splitLines(block.content)
        .map((line) => lineMarkdown(line))
        .join(' ')
      return `${'#'.repeat(Math.min(3, Math.max(1, block.attrs.level)))} ${text}`.trimEnd()
    }
    case 'codeBlock':
      return codeMarkdown(block.content?.map((node) => node.text).join('') ?? '', block.attrs.language)
    case 'horizontalRule':
      return '---'
    case 'blockquote':
      return joined(block.content, written).replace(/^.*$/gm, (line) => (line ? `> ${line}` : '>'))
    default:
      return listMarkdown(block, written)
  }
}

function codeMarkdown(text: string, language: string | null): string {
  const runs = [...text.matchAll(/^ {0,3}(`{3,})/gm)].map(([, run = '']) => run.length)
  const fence = '`'.repeat(Math.max(2, ...runs) + 1)
  const info = language && !/[\s`]/.test(language) ? language : ''
  return `${fence}${info}\n${text && `${text}\n`}${fence}`
}

function listMarkdown(list: List, written: Written): string {
  const first = list.type === 'orderedList' ? (list.attrs.start ?? 1) : 0
  return list.content
    .map((item, index) => {
      const text = once(item, written, () => joined(item.content, written, true))
      const marker = list.type === 'orderedList' ? `${first + index}. ` : '- '
      const indent = ' '.repeat(marker.length)
      const box = item.type === 'taskItem' ? `[${item.attrs.checked ? 'x' : ' '}] ` : ''
      const [start = '', ...further] = text.split('\n')
      // A box or dashes that were typed as text must not become anything else beside the list's own sign.
      const isText =
        list.type === 'bulletList' && (/^\[[ xX]\](\s|$)/.test(start) || isRule(`${marker}${start}`))
      const line = `${marker}${box}${isText ? '\\' : ''}${start}`
      return [line.trimEnd(), ...further.map((it) => it && indent + it)].join('\n')
    })
    .join('\n')
}

function splitLines(nodes: Inline[] = []): TextNode[][] {
  const lines: TextNode[][] = [[]]
  for (const node of nodes) {
    if (node.type === 'hardBreak') lines.push([])
    else lines.at(-1)!.push(node)
  }
  return lines
}

/** A paragraph's line that would be read as something else gets a backslash where that looks least odd. */
function asText(line: string): string {
  const text = line.replace(/^[ \t]+/, '')
  if (!startsBlock(text)) return text
  return /^\d/.test(text) ? text.replace(/^\d+/, '$&\\') : `\\${text}`
}

interface Style {
  escape: boolean
  /** Whether an address that is its own label stands without brackets. */
  bare: boolean
  bold: string
  italic: string
}

/** From what people would write themselves to what is needed where marks touch one another. */
const STYLES: Style[] = [
  { escape: false, bare: true, bold: '**', italic: '*' },
  { escape: true, bare: true, bold: '**', italic: '*' },
  { escape: true, bare: false, bold: '**', italic: '*' },
  { escape: true, bare: false, bold: '**', italic: '_' },
  { escape: true, bare: false, bold: '__', italic: '*' },
]

function lineMarkdown(nodes: TextNode[], finish = (line: string) => line): string {
  if (nodes.every((node) => !node.marks?.length && !SPECIAL.test(node.text))) {
    return finish(nodes.map((node) => node.text).join(''))
  }
  const wanted = meaning(nodes)
  for (const style of STYLES) {
    const line = finish(inlineMarkdown(nodes, style))
    if (meaning(parseInline(line)) === wanted) return line
  }
  // "a*b***c**d" can't be told apart in Markdown. The words count more than their look.
  const plain = nodes.map((node) => ({
    ...node,
    marks: node.marks?.filter(({ type }) => type !== 'bold' && type !== 'italic'),
  }))
  return finish(inlineMarkdown(plain, STYLES[2]!))
}

/** The same for two lines that say and look the same. A mark on white space can't be seen. */
function meaning(nodes: TextNode[]): string {
  const targets: string[] = []
  let look = ''
  let before = ''
  for (const { text, marks } of nodes) {
    const words = text.replace(/\s+/g, '')
    if (!words) continue
    const names = marksOf(marks).map((mark) => {
      if (mark.type !== 'link') return mark.type
      const target = targetOf(mark.attrs.href)
      if (targets.at(-1) !== target) targets.push(target)
      return `link ${targets.length}`
    })
    const name = names.sort().join()
    look += name === before ? words : `\n${name}\n${words}`
    before = name
  }
  const text = nodes.map((node) => node.text).join('')
  return [text.trimStart(), look, ...targets].join('\n')
}

/** The marks that Markdown can give a text: code stands alone, and only safe places are linked. */
function marksOf(marks: Mark[] = []): Mark[] {
  const code = marks.find((mark) => mark.type === 'code')
  return code ? [code] : marks.filter((mark) => mark.type !== 'link' || isSafeHref(mark.attrs.href))
}

const TARGET_SIGNS: Record<string, string> = { '(': '%28', ')': '%29' }

const targetOf = (href: string) => href.trim().replace(/[\s()]/g, (char) => TARGET_SIGNS[char] ?? '%20')

const ORDER = ['link', 'bold', 'italic', 'strike'] as const

function inlineMarkdown(nodes: TextNode[], style: Style): string {
  let line = ''
  let at = 0
  while (at < nodes.length) {
    const node = nodes[at]!
    const widest = widestMark(nodes, at, style)
    if (!widest) {
      line += isCode(node) ? codeSpan(node.text) : style.escape ? escaped(node.text) : node.text
      at++
      continue
    }
    const { mark, end } = widest
    const inside = nodes
      .slice(at, end)
      .map((it) => ({ ...it, marks: it.marks?.filter(({ type }) => type !== mark.type) }))
    line +=
      mark.type === 'link'
        ? linkMarkdown(inside, mark.attrs.href, line, style)
        : emphasis(inside, mark, style)
    at = end
  }
  return line
}

const isCode = (node: TextNode) => !!node.marks?.some((mark) => mark.type === 'code')

/** Of the marks that begin here, the one that reaches furthest; an address without brackets is always innermost. */
function widestMark(nodes: TextNode[], at: number, { bare }: Style): { mark: Mark; end: number } | null {
  let widest: { mark: Mark; end: number } | null = null
  const { text, marks } = nodes[at]!
  for (const type of ORDER) {
    const mark = marksOf(marks).find((it) => it.type === type)
    if (!mark || (mark.type === 'link' && bare && text === mark.attrs.href && marks!.length > 1)) continue
    let end = at + 1
    while (end < nodes.length && marksOf(nodes[end]!.marks).some((it) => sameMark(it, mark))) end++
    if (!widest || end > widest.end) widest = { mark, end }
  }
  return widest
}

function linkMarkdown(inside: TextNode[], href: string, before: string, style: Style): string {
  const [only, ...more] = inside
  const isBare = style.bare && !more.length && !only!.marks?.length && only!.text === href
  if (isBare && !JOINS_ADDRESS.test(before) && parseInline(href)[0]?.text === href) return href
  return `[${inlineMarkdown(inside, style)}](${targetOf(href)})`
}

/** Marks never touch white space from the inside: they wouldn't count there. */
function emphasis(inside: TextNode[], { type }: Mark, style: Style): string {
  const text = inlineMarkdown(inside, style)
  const words = text.trim()
  if (!words) return text
  const sign = type === 'bold' ? style.bold : type === 'italic' ? style.italic : '~~'
  const start = text.length - text.trimStart().length
  return `${text.slice(0, start)}${sign}${words}${sign}${text.slice(start + words.length)}`
}

function codeSpan(text: string): string {
  const runs = [...text.matchAll(/`+/g)].map(([run]) => run.length)
  const ticks = '`'.repeat(Math.max(0, ...runs) + 1)
  const needsSpace = /^`|`$/.test(text) || (/^ .* $/s.test(text) && text.trim())
  const space = needsSpace ? ' ' : ''
  return `${ticks}${space}${text}${space}${ticks}`
}

/** An address that was typed as text gets its backslash at the colon. */
const escaped = (text: string) => text.replace(/[\\`*_~[\]]|(?<=https?):(?=\/\/)/gi, '\\$&')
