/**
 * What other programs put on the clipboard, as the tags that the editor reads. They say with styles what is bold, and
 * the policy of our pages empties those.
 */
export function plainTags(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // What was copied in a note needs nothing.
  if (body.querySelector('[data-pm-slice]')) return html
  makeLists(body)
  for (const table of body.querySelectorAll('table')) makeLines(table)
  for (const element of body.querySelectorAll<HTMLElement>('[style]')) makeMarks(element)
  return body.innerHTML
}

/** Editors of program text and terminals only colour it: their plain text has everything. */
export function isColouredText(html: string): boolean {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const [only, ...more] = body.children
  if (!only || more.length) return false
  const style = only.getAttribute('style') ?? ''
  const keepsLines = only.tagName === 'PRE' || /white-space:\s*pre\s*(;|$)/i.test(style)
  return keepsLines && /mono|consolas|courier|menlo/i.test(style)
}

const styleOf = (element: Element, name: string) =>
  new RegExp(`(?:^|;)\\s*${name}\\s*:\\s*([^;]+)`, 'i').exec(element.getAttribute('style') ?? '')?.[1]?.trim()

function makeMarks(element: HTMLElement): void {
  const weight = styleOf(element, 'font-weight')
  const slant = styleOf(element, 'font-style')
  const isHeading = element.closest('h1, h2, h3, h4, h5, h6') !== null
  // One program wraps all that it copies in a <b> that isn't bold.
  const isPlain =
    (element.matches('b, strong') && /^(normal|lighter|[1-5]00)$/i.test(weight ?? '')) ||
    (element.matches('i, em') && /^normal$/i.test(slant ?? ''))
  const marks = [
    /^(bold|bolder|[6-9]00)$/i.test(weight ?? '') && !isHeading && !element.closest('b, strong') && 'strong',
    /^(italic|oblique)/i.test(slant ?? '') && !element.closest('i, em') && 'em',
    /line-through/i.test(element.getAttribute('style')!) && !element.closest('s, del, strike') && 's',
  ]
  element.removeAttribute('style')
  for (const tag of marks) {
    if (!tag) continue
    const mark = element.ownerDocument.createElement(tag)
    mark.append(...element.childNodes)
    element.append(mark)
  }
  if (isPlain) element.replaceWith(...element.childNodes)
}

const LAYOUT = 'table, ul, ol, h1, h2, h3, pre, blockquote'

/** Notes have no tables: each row becomes a line, its cells apart by tabs. Those that only lay out a page stay. */
function makeLines(table: HTMLTableElement): void {
  const rows = [...table.rows]
  const isColumn = rows.every(({ cells }) => cells.length < 2)
  if (!table.textContent?.trim() || table.querySelector(isColumn ? `${LAYOUT}, p, div` : LAYOUT)) return
  const text = table.ownerDocument.createElement('p')
  text.dataset.tabs = ''
  for (const [row, { cells }] of rows.entries()) {
    if (row) text.append(table.ownerDocument.createElement('br'))
    for (const [place, cell] of [...cells].entries()) {
      if (place) text.append('\t')
      const words = wordsIn(cell, isColumn)
      // A line can't begin with a tab.
      text.append(...(words.length || place || isColumn ? words : ['\u00a0']))
    }
  }
  table.replaceWith(text)
}

/** What stands in a cell: on one line, unless nothing stands beside it. */
function wordsIn(cell: HTMLElement, keepsLines: boolean): Node[] {
  const texts = cell.ownerDocument.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    text.data = text.data.replace(/\s+/g, ' ')
  }
  if (!keepsLines) for (const br of cell.querySelectorAll('br')) br.replaceWith(' ')
  const blocks = cell.querySelectorAll('p, div')
  for (const block of blocks) block.replaceWith(...block.childNodes, ' ')
  cell.normalize()
  const ends = [cell.firstChild, cell.lastChild].filter((it) => it instanceof Text)
  for (const end of ends) end.data = end === cell.firstChild ? end.data.trimStart() : end.data.trimEnd()
  return cell.textContent?.trim() ? [...cell.childNodes] : []
}

const LIST_LEVEL = /mso-list:\s*l\d+\s+level(\d+)/i

/** One word processor writes lists as paragraphs, with their bullets and numbers as text. */
function makeLists(body: HTMLElement): void {
  const items = [...body.querySelectorAll<HTMLElement>('[style*="mso-list"]')].filter((it) =>
    LIST_LEVEL.test(it.getAttribute('style')!),
  )
  /** The lists that are open, from the outside in. */
  let open: Array<{ level: number; list: HTMLElement }> = []
  let last: Element | null = null
  for (const item of items) {
    const level = Number(LIST_LEVEL.exec(item.getAttribute('style')!)![1])
    const sign = item.querySelector('[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i]')
    const number = /^\W?(\d+|[a-z]{1,5})[.)]/i.exec(sign?.textContent?.trim() ?? '')?.[1]
    sign?.remove()
    if (!last || item.previousElementSibling !== last) open = []
    const kind = number ? 'OL' : 'UL'
    open = open.filter((it) => it.level < level || (it.level === level && it.list.tagName === kind))
    if (open.at(-1)?.level !== level) {
      const list = body.ownerDocument.createElement(kind)
      if (Number(number) > 1) list.setAttribute('start', number!)
      const around = open.at(-1)?.list.lastElementChild
      if (around) around.append(list)
      else item.before(list)
      open.push({ level, list })
    }
    const entry = body.ownerDocument.createElement('li')
    open.at(-1)!.list.append(entry)
    last = open[0]!.list
    entry.append(item)
    item.removeAttribute('style')
  }
}
