/*
 * Turns Markdown into the editor's document tree, line by line. parseBlocks skips blank lines and
 * hands the first line of each block to blockAt, whose readers return the block together with the
 * index of the line after it. Quotes and list items strip their own prefix and send what remains
 * back through parseBlocks one level deeper, so depth grows only inside those two. Text within
 * lines is left to the inline parser.
 */
import type { Block, Doc, Item, List } from './document'
import { inlineLines, parseInline } from './inline'

/** Nobody nests this deep. What goes deeper stays text, so that no document can exhaust whoever shows it. */
const DEEPEST = 100

/**
 * A cheap filter ahead of the patterns below. Any character with which one of them can begin after
 * its indent must be listed here, or such lines are read as plain text.
 */
const MAY_START_BLOCK = /^[ \t]*[#>`~*_+\-\d]/
const HEADING = /^ {0,3}(#{1,6})(?:[ \t]+(.*))?$/s
// A run is taken whole: without the look ahead, a long one that is no fence would be tried at every length.
const FENCE = /^( {0,3})(`{3,}(?!`)|~{3,}(?!~)) *([^\s`]*)[ \t]*$/
/**
 * The back reference asks for the same sign at least three times: "- - -" is a rule, "-*-" is not.
 */
const RULE = /^ {0,3}([-*_])[ \t]*(?:\1[ \t]*){2,}$/
const QUOTE = /^ {0,3}>[ \t]?(.*)$/s
const ITEM = /^[ \t]*([-*+]|(\d{1,9})[.)])(?:[ \t]+(.*))?$/s
const BOX = /^\[([ xX])\](?:[ \t]+|$)/

export function markdownToDoc(markdown: string | null | undefined): Doc {
  const lines = (markdown ?? '').replace(/\r\n?/g, '\n').split('\n')
  return { type: 'doc', content: orEmpty(parseBlocks(lines, 0)) }
}

/** Whether a line standing by itself is something else than text. */
export const startsBlock = (line: string) =>
  MAY_START_BLOCK.test(line) && [HEADING, FENCE, RULE, QUOTE, ITEM].some((pattern) => pattern.test(line))

/** Whether a line by itself draws a line across the page. */
export const isRule = (line: string) => RULE.test(line)

const isBlank = (line: string) => !/[^ \t]/.test(line)

/**
 * A document or quote without any content still gets one empty paragraph.
 */
const orEmpty = (blocks: Block[]): Block[] => (blocks.length ? blocks : [{ type: 'paragraph' }])

/** What was read, and the line after it. */
interface Read {
  block: Block
  next: number
}

function parseBlocks(lines: string[], depth: number): Block[] {
  const blocks: Block[] = []
  let at = 0
  while (true) {
    const start = at
    while (at < lines.length && isBlank(lines[at]!)) at++
    if (at >= lines.length) return blocks
    const blanks = at - start
    // After a block, one blank line only separates; each further two stand for an empty paragraph.
    // Three blank lines give floor((3 - 1) / 2) = 1, two give 0. At the start there is nothing to
    // separate, so two already give 1. Blank lines at the end have returned above and add nothing.
    const empty = Math.floor((blocks.length ? Math.max(0, blanks - 1) : blanks) / 2)
    for (let count = 0; count < empty; count++) blocks.push({ type: 'paragraph' })

    const { block, next } = blockAt(lines, at, depth)
    blocks.push(block)
    at = next
  }
}

function blockAt(lines: string[], at: number, depth: number): Read {
  const line = lines[at]!
  if (!MAY_START_BLOCK.test(line)) return paragraphAt(lines, at, depth)

  const fence = FENCE.exec(line)
  if (fence) return codeAt(lines, at, fence)
  if (RULE.test(line)) return { block: { type: 'horizontalRule' }, next: at + 1 }
  const heading = HEADING.exec(line)
  if (heading) {
    const attrs = { level: Math.min(3, heading[1]!.length) }
    const content = parseInline(heading[2] ?? '')
    const block: Block = content.length ? { type: 'heading', attrs, content } : { type: 'heading', attrs }
    return { block, next: at + 1 }
  }
  // At the limit, quote and list signs stay text. Headings, fences and rules are still read there,
  // since they hold no further blocks.
  if (depth < DEEPEST) {
    if (QUOTE.test(line)) return quoteAt(lines, at, depth)
    const item = itemOf(line)
    if (item) return listAt(lines, at, item, depth)
  }
  return paragraphAt(lines, at, depth)
}

function paragraphAt(lines: string[], at: number, depth: number): Read {
  // The first line is taken untested, so parseBlocks moves on even when a line such as "#Plan"
  // passed the filter but fitted no pattern.
  let next = at + 1
  while (next < lines.length && !isBlank(lines[next]!) && !endsParagraph(lines[next]!, depth)) next++
  const texts = lines.slice(at, next).map((line) => line.replace(/^[ \t]+/, ''))
  return { block: { type: 'paragraph', content: inlineLines(texts) }, next }
}

/**
 * This has to agree with blockAt: at the deepest level a quote or list sign is text, so it must
 * not end the paragraph there either.
 */
const endsParagraph = (line: string, depth: number) =>
  startsBlock(line) && (depth < DEEPEST || [HEADING, FENCE, RULE].some((pattern) => pattern.test(line)))

function codeAt(lines: string[], at: number, [, indent = '', fence = '', language]: string[]): Read {
  // The closing run needs the sign of the opening one, at least its length, and nothing but blanks
  // after it. So "```" inside a "~~~" block is content.
  const closes = (line: string) => {
    const run = /^ {0,3}(`+|~+)[ \t]*$/.exec(line)?.[1]
    return run?.[0] === fence[0] && run!.length >= fence.length
  }
  let end = at + 1
  // A fence that is never closed takes all remaining lines. The next index then lies one past the
  // end, which parseBlocks accepts.
  while (end < lines.length && !closes(lines[end]!)) end++
  const body = lines.slice(at + 1, end).map((line) => outdented(line, indent.length))
  const text = body.join('\n')
  const attrs = { language: language || null }
  return {
    block: text
      ? { type: 'codeBlock', attrs, content: [{ type: 'text', text }] }
      : { type: 'codeBlock', attrs },
    next: end + 1,
  }
}

function quoteAt(lines: string[], at: number, depth: number): Read {
  const inside: string[] = []
  let next = at
  // Each line must bring its own ">"; one without it ends the quote, even in the middle of a
  // paragraph.
  for (let quote = QUOTE.exec(lines[next]!); quote; quote = QUOTE.exec(lines[next] ?? '')) {
    inside.push(quote[1]!)
    next++
  }
  return { block: { type: 'blockquote', content: orEmpty(parseBlocks(inside, depth + 1)) }, next }
}

interface ItemLine {
  kind: List['type']
  indent: number
  /** The column in which the item's text begins. */
  column: number
  number: number
  checked: boolean
  text: string
}

function itemOf(line: string): ItemLine | null {
  // A rule such as "- - -" also fits ITEM. Turning it down here lets it end a list instead of
  // becoming an item.
  const found = MAY_START_BLOCK.test(line) && !RULE.test(line) && ITEM.exec(line)
  if (!found) return null
  const [, marker = '', digits, text = ''] = found
  const indent = indentOf(line)
  const box = digits ? null : BOX.exec(text)
  return {
    kind: digits ? 'orderedList' : box ? 'taskList' : 'bulletList',
    indent,
    column: indent + marker.length + 1,
    number: digits ? Number(digits) : 1,
    checked: !!box && box[1] !== ' ',
    text: box ? text.slice(box[0].length) : text,
  }
}

function listAt(lines: string[], at: number, first: ItemLine, depth: number): Read {
  // Only the first number is kept, as the list's start: "2024." followed by "7)" makes a list that
  // counts on from 2024.
  const { kind, indent, number: start } = first
  const items: Item[] = []
  let next = at
  let item: ItemLine | null = first
  while (item?.kind === kind && item.indent === indent) {
    const end = itemEnd(lines, next + 1, indent)
    const content = itemBlocks(item, lines.slice(next + 1, end), depth)
    const { checked } = item
    items.push(
      kind === 'taskList' ? { type: 'taskItem', attrs: { checked }, content } : { type: 'listItem', content },
    )
    next = end
    // Blank lines behind an item don't belong to it, so itemOf gets one here and returns null.
    // That is why "- one", a blank line and "- two" make two lists.
    item = itemOf(lines[next] ?? '')
  }
  const block: List =
    kind === 'orderedList' ? { type: kind, attrs: { start }, content: items } : { type: kind, content: items }
  return { block, next }
}

/** An item goes on while lines are indented more than its list, and over blank lines before such a line. */
function itemEnd(lines: string[], from: number, indent: number): number {
  let end = from
  for (let at = from; at < lines.length; at++) {
    if (isBlank(lines[at]!)) continue
    if (indentOf(lines[at]!) <= indent) break
    end = at + 1
  }
  return end
}

function itemBlocks({ text, column }: ItemLine, further: string[], depth: number): Block[] {
  // The item's lines may be indented less than its text. Removing the smallest indent found, and
  // never more than the text's column, keeps nesting intact: under "- one" the column is 2, and
  // lines indented by 1 and 3 end up at 0 and 2.
  let least = column
  for (const line of further) if (!isBlank(line)) least = Math.min(least, indentOf(line))
  const blocks = parseBlocks([text, ...further.map((line) => outdented(line, least))], depth + 1)
  // Item text such as "# a" is itself read as a block, so an empty paragraph goes first to keep
  // the rule stated for Item.
  return blocks[0]?.type === 'paragraph' ? blocks : [{ type: 'paragraph' }, ...blocks]
}

const afterChar = (column: number, char: string) => (char === '\t' ? column + 4 - (column % 4) : column + 1)

/** How many columns a line is indented; a tab reaches to the next multiple of four. */
function indentOf(line: string): number {
  let column = 0
  for (let at = 0; line[at] === ' ' || line[at] === '\t'; at++) column = afterChar(column, line[at]!)
  return column
}

function outdented(line: string, columns: number): string {
  let column = 0
  let at = 0
  // A tab is removed whole even if it reaches past the wanted column: taking 2 columns from a line
  // that begins with a tab removes all 4.
  while (column < columns && (line[at] === ' ' || line[at] === '\t')) column = afterChar(column, line[at++]!)
  return line.slice(at)
}
