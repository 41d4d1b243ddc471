import { readFile, rm } from 'node:fs/promises'
import { refuse } from '../refusal'
import { type Found, type Heading, Manuscript } from './manuscript'
import { parsedFragment } from './markup'
import { run } from './programs'

const POPPLER = 'poppler-utils'

/** Pages that are read in one go, so that listening begins before a long PDF is read to its end. */
const PAGES_AT_ONCE = 200

/** What programs write there by themselves. */
const NO_TITLE = /^(?:microsoft |untitled|print)|\.\w{2,4}$/i

/** Reads a run of a PDF's pages: the first ones, or from so many before the end. */
export async function readPdf(path: string, pagesLeft?: number): Promise<Found> {
  const facts = await run('pdfinfo', ['-enc', 'UTF-8', path], POPPLER)
  if (/incorrect password/i.test(facts.problems))
    refuse('unsupported_format', 'This PDF is protected with a password.', { reason: 'drm' })
  const fact = (name: string) =>
    new RegExp(`^${name}: +(.*)$`, 'm').exec(facts.out.toString())?.[1]?.trim() ?? ''
  const pages = Number(fact('Pages'))
  if (facts.code !== 0 || !pages)
    refuse('unsupported_format', 'This PDF is damaged.', { reason: 'not_readable' })

  const firstPage = pagesLeft ? pages - pagesLeft + 1 : 1
  const lastPage = Math.min(pages, firstPage + PAGES_AT_ONCE - 1)
  const range = ['-f', String(firstPage), '-l', String(lastPage)]
  const table = await run('pdftotext', ['-tsv', '-enc', 'UTF-8', ...range, path, '-'], POPPLER)
  const book = new Manuscript()
  book.title = NO_TITLE.test(fact('Title')) ? '' : fact('Title')
  book.author = fact('Author')
  const starts = readPages(table.out.toString(), book)
  const { text: whole } = book.found('pdf')
  for (const { title, page, depth } of await outlineOf(path)) {
    const start = starts.get(page)
    if (start === undefined) continue
    // The outline names the page alone, on which several chapters may begin.
    const heading = whole.indexOf(title, start)
    const isThere = heading >= 0 && heading < (starts.get(page + 1) ?? whole.length)
    book.chapter(title, depth, isThere ? heading : start)
  }
  if (firstPage === 1) book.cover = await coverOf(path)
  return { ...book.found('pdf'), pagesLeft: pages - lastPage }
}

interface Line {
  page: number
  /** Lines that stand together share it. */
  block: string
  left: number
  right: number
  height: number
  text: string
}

const LINE = '4'
const WORD = '5'

/** The program's table, with a row for each page, block, line and word. */
function linesIn(table: string): Line[] {
  const lines: Line[] = []
  for (const row of table.split('\n')) {
    const [level, page, flow, block, , , left, , width, height, , word] = row.split('\t')
    const right = Number(left) + Number(width)
    if (level === LINE)
      lines.push({
        ...{ page: Number(page), block: `${page} ${flow} ${block}`, text: '' },
        ...{ left: Number(left), right, height: Number(height) },
      })
    else if (level === WORD) lines.at(-1)!.text += `${word} `
  }
  return lines
}

/** Adds the pages' paragraphs, and answers where the first of each page begins. */
function readPages(table: string, book: Manuscript): Map<number, number> {
  const starts = new Map<number, number>()
  let paragraph = ''
  for (const lines of paragraphsOf(withoutRepeated(linesIn(table)))) {
    const next = lines.map(({ text }) => text.trim()).reduce(joined)
    // A paragraph goes on in the next block, or on the next page, when it has not come to its end.
    if (/[\p{L},;-]$/u.test(paragraph) && /^\p{Ll}/u.test(next)) {
      paragraph = joined(paragraph, next)
      continue
    }
    book.add(paragraph)
    paragraph = next
    const { page } = lines[0]!
    if (!starts.has(page)) starts.set(page, book.end)
  }
  book.add(paragraph)
  return starts
}

/** So much of the width is left free by a line that ends its paragraph. */
const FREE = 0.2

/** Blocks, which hold several paragraphs when only an indented or a short line tells them apart. */
function* paragraphsOf(lines: Line[]): Generator<Line[]> {
  let paragraph: Line[] = []
  for (const [at, line] of lines.entries()) {
    const before = paragraph.at(-1)
    if (before) {
      const block = lines.slice(Math.max(0, at - 5), at + 5).filter((it) => it.block === line.block)
      const left = Math.min(...block.map((it) => it.left))
      const right = Math.max(...block.map((it) => it.right))
      const isIndented = line.left > left + line.height / 2 && before.left < line.left
      const isShort = right - before.right > (right - left) * FREE && !/^\p{Ll}/u.test(line.text)
      if (line.block !== before.block || isIndented || isShort) {
        yield paragraph
        paragraph = []
      }
    }
    paragraph.push(line)
  }
  if (paragraph.length > 0) yield paragraph
}

/** A word that was broken at the end of its line is whole again. */
const joined = (text: string, line: string): string =>
  /\p{L}-$/u.test(text) && /^\s*\p{Ll}/u.test(line)
    ? text.slice(0, -1) + line.trimStart()
    : `${text} ${line.trim()}`

const shapeOf = (line: string): string => line.trim().replace(/\d+/g, '0')

/** Leaves out headers, footers and page numbers: lines by themselves that stand first or last on many pages. */
function withoutRepeated(lines: Line[]): Line[] {
  const pages = groupedBy(lines, ({ page }) => page)
  const blocks = groupedBy(lines, ({ block }) => block)
  const edges = [...pages.values()]
    .flatMap((page) => [...new Set([...page.slice(0, 2), ...page.slice(-2)])])
    .filter(({ block }) => blocks.get(block)!.length === 1)
  const shapes = groupedBy(edges, ({ text }) => shapeOf(text))
  const many = Math.max(3, pages.size / 4)
  const repeated = new Set(
    [...shapes.values()].filter((group) => groupedBy(group, ({ page }) => page).size >= many).flat(),
  )
  return lines.filter((line) => !repeated.has(line))
}

function groupedBy<Key>(lines: Line[], keyOf: (line: Line) => Key): Map<Key, Line[]> {
  const groups = new Map<Key, Line[]>()
  for (const line of lines) {
    const group = groups.get(keyOf(line))
    if (group) group.push(line)
    else groups.set(keyOf(line), [line])
  }
  return groups
}

interface Entry extends Omit<Heading, 'start'> {
  page: number
}

/** The outline of the whole file comes with any of its pages. */
async function outlineOf(path: string): Promise<Entry[]> {
  const { out } = await run('pdftohtml', ['-xml', '-i', '-stdout', '-l', '1', path], POPPLER)
  const [outline] = /<outline>[\s\S]*<\/outline>/.exec(out.toString()) ?? []
  const entries: Entry[] = []
  let depth = -1
  for (const [tag, page, title] of (outline ?? '').matchAll(
    /<\/?outline>|<item page="(\d+)">(.*?)<\/item>/g,
  )) {
    if (page) entries.push({ title: parsedFragment(title!).textContent, page: Number(page), depth })
    else depth += tag.startsWith('</') ? -1 : 1
  }
  return entries
}

async function coverOf(path: string) {
  const to = `${path}-cover`
  const size = ['-f', '1', '-singlefile', '-scale-to', '600']
  const { code } = await run('pdftoppm', ['-jpeg', ...size, path, to], POPPLER)
  if (code !== 0) return undefined
  const bytes = await readFile(`${to}.jpg`)
  await rm(`${to}.jpg`)
  return bytes
}
