/** A line of a PDF's page, as it stands there. */
export interface Line {
  page: number
  /** Lines that stand together share it. */
  block: string
  left: number
  right: number
  top: number
  height: number
  text: string
}

/** An entry of the file's own outline. */
export interface Entry {
  title: string
  page: number
  depth: number
}

/** What stands side by side on a page, from left to right. */
interface Row {
  lines: Line[]
  text: string
  /** It shares no block with another row. */
  isAlone: boolean
}

type Pages = ReadonlyMap<number, Row[]>

/** Leaves out what nobody reads aloud: headers, footers, page numbers and tables of contents. */
export function withoutUnread(lines: Line[], outline: readonly Entry[]): Line[] {
  const blocks = groupedBy(lines, ({ block }) => block)
  const rowsOf = (page: Line[]) =>
    sideBySide(page).map((row) => ({
      lines: row,
      text: row.map(({ text }) => text.trim()).join(' '),
      isAlone: row.every(({ block }) => blocks.get(block)!.every((line) => row.includes(line))),
    }))
  const pages = new Map([...groupedBy(lines, ({ page }) => page)].map(([page, all]) => [page, rowsOf(all)]))
  const margins = new Set([...marginsIn(pages, outline)])
  const unread = new Set([...margins].flatMap((row) => row.lines))
  const titles = new Set(outline.map(({ title }) => wordsOf(title).join(' ')))
  let goesOn = false
  for (const page of pages.values()) {
    const rows = page.filter((row) => !margins.has(row))
    const contents = contentsIn(rows, titles, goesOn)
    goesOn = contents.length > 0 && contents.at(-1) === rows.at(-1)
    for (const line of contents.flatMap((row) => row.lines)) unread.add(line)
  }
  const read = lines.filter((line) => !unread.has(line))
  // A menu looks like a table of contents, too.
  return read.length > 0 ? read : lines
}

function sideBySide(lines: Line[]): Line[][] {
  const rows: Line[][] = []
  for (const line of lines.toSorted((a, b) => a.top - b.top)) {
    const [first] = rows.at(-1) ?? []
    if (first && line.top < first.top + first.height / 2) rows.at(-1)!.push(line)
    else rows.push([line])
  }
  return rows.map((row) => row.toSorted((a, b) => a.left - b.left))
}

/** The left and the right pages of a book may have headers of their own. */
const NEIGHBOURS = [-2, -1, 1, 2]

/** So much higher than the usual line is a heading, and no header. */
const HEADING = 1.3

/** First and last rows of their pages that stand on a neighbouring page, too, or name a chapter. */
function* marginsIn(pages: Pages, outline: readonly Entry[]): Generator<Row> {
  const usual = medianOf([...pages.values()].flat().map(heightOf))
  for (const [page, rows] of pages)
    for (const edge of [0, -1]) {
      const row = rows.at(edge)
      if (!row?.isAlone || heightOf(row) > usual * HEADING) continue
      const { words, number } = numbered(row.text)
      const isRepeated = NEIGHBOURS.some((distance) => {
        const others = pages.get(page + distance) ?? []
        if (!words)
          return [others.at(0), others.at(-1)].some(
            (it) => it && numbered(it.text).number === number + distance,
          )
        const other = others.at(edge)
        return other?.isAlone && numbered(other.text).words === words
      })
      if (isRepeated || namesChapter(row, page, outline)) yield row
    }
}

const heightOf = ({ lines }: Row): number => Math.max(...lines.map(({ height }) => height))

const medianOf = (numbers: number[]): number => numbers.toSorted((a, b) => a - b)[numbers.length >> 1]!

/** On the page where a chapter begins, its title is its heading. The chapter and its section may stand side by side. */
function namesChapter({ lines, text }: Row, page: number, outline: readonly Entry[]): boolean {
  const namedBy = (part: string) => outline.filter(({ title }) => isTitle(part, title))
  const isElsewhere = (chapter: Entry) => chapter.page !== page
  if (namedBy(text).some(isElsewhere)) return true
  const named = lines.length > 1 ? lines.map((line) => namedBy(line.text)) : []
  return named.every((chapters) => chapters.length > 0) && named.flat().some(isElsewhere)
}

/** A number may stand before a title, and a word such as "Chapter"; dots stand for what had no room. */
export function isTitle(text: string, title: string): boolean {
  const [words, whole] = [wordsOf(text), wordsOf(title)]
  return [0, 1].some((more) => {
    const wanted = /…\s*$/.test(text) ? whole.slice(0, Math.max(0, words.length - more)) : whole
    const isSame = words.length === wanted.length + more && wanted.every((it, at) => it === words[at + more])
    return wanted.length > 0 && isSame
  })
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/\p{L}+/gu) ?? []

const ROMAN: Record<string, number> = { i: 1, v: 5, x: 10, l: 50, c: 100 }

/** A row's page number, which stands first or last, and its other words, whose own numbers may count as well. */
function numbered(text: string): { words: string; number: number } {
  const found = /^(?:\d+|[ivxlc]+)(?= |$)|(?<= )(?:\d+|[ivxlc]+)$/i.exec(text)
  if (!found) return { words: text.replace(/\d+/g, '0'), number: 0 }
  const [number] = found
  const words = (text.slice(0, found.index) + text.slice(found.index + number.length)).trim()
  const digits = [...number.toLowerCase()].map((it) => ROMAN[it] ?? 0)
  const roman = digits.reduce((sum, it, at) => sum + (it < (digits[at + 1] ?? 0) ? -it : it), 0)
  return { words: words.replace(/\d+/g, '0'), number: Number(number) || roman }
}

const LEADER = /(?:\. ?){4,}\s*(?:\d+|[ivxlc]+)$/i
/** On a page with other text, fewer lines with page numbers are no table of contents, unless it began before. */
const FEWEST_ENTRIES = 3
/** Long titles take more lines than the one with the number; text among a few numbers is no table of contents. */
const ENTRIES_SHARE = 1 / 3
/** Only its title stands beside a table of contents that has its page for itself. */
const LONGEST_TITLE = 30

/** The entries of a table of contents or an index, with what stands between them and its title. */
function contentsIn(rows: Row[], titles: ReadonlySet<string>, goesOn: boolean): Row[] {
  const entries = rows.filter(
    ({ lines, text }) =>
      LEADER.test(text) || (lines.length > 1 && / \d+$/.test(text) && titles.has(wordsOf(text).join(' '))),
  )
  if (entries.length < (goesOn ? 1 : FEWEST_ENTRIES)) return []
  const first = goesOn ? 0 : rows.indexOf(entries[0]!)
  const table = rows.slice(first, rows.indexOf(entries.at(-1)!) + 1)
  const numbers = entries.map(({ text }) => numbered(text.replace(/^.* /, '')).number)
  const isInOrder = numbers.every((it, at) => it >= (numbers[at - 1] ?? 0))
  if (entries.length < table.length * (isInOrder ? ENTRIES_SHARE : 1 / 2)) return []
  const rest = rows.filter((row) => !table.includes(row) && numbered(row.text).words)
  const hasTitleAlone = rest.length <= 1 && rest.every(({ text }) => text.length <= LONGEST_TITLE)
  return hasTitleAlone ? rows : table
}

function groupedBy<Item, Key>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const group = groups.get(keyOf(item))
    if (group) group.push(item)
    else groups.set(keyOf(item), [item])
  }
  return groups
}
