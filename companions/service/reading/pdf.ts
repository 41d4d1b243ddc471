import { readFile, rm } from 'node:fs/promises'
import { refuse } from '../refusal'
import { BETWEEN, type Found, Manuscript } from './manuscript'
import { parsedFragment } from './markup'
import { type Entry, isTitle, type Line, withoutUnread } from './pdf-unread'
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
  const outline = await outlineOf(path)
  const starts = readPages(table.out.toString(), outline, book)
  const { text: whole } = book.found('pdf')
  for (const { title, page, depth } of outline) {
    const start = starts.get(page)
    if (start === undefined) continue
    // The outline names the page alone, on which several chapters may begin.
    book.chapter(title, depth, headingIn(whole, title, start, starts.get(page + 1)) ?? start)
  }
  if (firstPage === 1) book.cover = await coverOf(path)
  return { ...book.found('pdf'), pagesLeft: pages - lastPage }
}

const LINE = '4'
const WORD = '5'

/** Where the heading with a title stands, its number included. */
function headingIn(text: string, title: string, from: number, to = text.length): number | undefined {
  let number: number | undefined
  for (let at = from; at < to; ) {
    const end = text.indexOf(BETWEEN, at)
    const paragraph = text.slice(at, end < 0 ? undefined : end)
    if (isTitle(paragraph, title)) return number ?? at
    number = /^\d+(\.\d+)+\.?$/.test(paragraph) ? at : undefined
    at = end < 0 ? to : end + BETWEEN.length
  }
  // Some programs run a heading into its paragraph.
  const at = text.indexOf(title, from)
  const [before = ''] = /\d+(\.\d+)+\.? $/.exec(text.slice(from, at)) ?? []
  return at >= 0 && at < to ? at - before.length : undefined
}

/** The program's table, with a row for each page, block, line and word. */
function linesIn(table: string): Line[] {
  const lines: Line[] = []
  for (const row of table.split('\n')) {
    const [level, page, flow, block, , , left, top, width, height, , word] = row.split('\t')
    const right = Number(left) + Number(width)
    if (level === LINE)
      lines.push({
        ...{ page: Number(page), block: `${page} ${flow} ${block}`, text: '' },
        ...{ left: Number(left), right, top: Number(top), height: Number(height) },
      })
    else if (level === WORD) lines.at(-1)!.text += `${word} `
  }
  return lines
}

/** Adds the pages' paragraphs, and answers where the first of each page begins. */
function readPages(table: string, outline: readonly Entry[], book: Manuscript): Map<number, number> {
  const starts = new Map<number, number>()
  let paragraph = ''
  for (const lines of paragraphsOf(withoutUnread(linesIn(table), outline))) {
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

/** Chinese and Japanese, with their signs, know no blanks between words. */
const NO_BLANKS = '[\\p{scx=Han}\\p{scx=Hiragana}\\p{scx=Katakana}\\uff01-\\uff65]'
const ENDS_WITHOUT_BLANK = new RegExp(`${NO_BLANKS}$`, 'u')
const BEGINS_WITHOUT_BLANK = new RegExp(`^${NO_BLANKS}`, 'u')

/** A word that was broken at the end of its line is whole again. */
function joined(text: string, added: string): string {
  const line = added.trim()
  if (/\p{L}-$/u.test(text) && /^\p{Ll}/u.test(line)) return text.slice(0, -1) + line
  return ENDS_WITHOUT_BLANK.test(text) && BEGINS_WITHOUT_BLANK.test(line) ? text + line : `${text} ${line}`
}

/** The outline of the whole file comes with any of its pages. */
async function outlineOf(path: string): Promise<Entry[]> {
  const { out } = await run('pdftohtml', ['-xml', '-i', '-nodrm', '-stdout', '-l', '1', path], POPPLER)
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
