import type { ListenFileFormat } from '@ravvel/contract/listen'

/** Where a chapter begins in the text. */
export interface Heading {
  title: string
  start: number
  depth: number
}

/** What a file or a page has to be read: its text, with a blank line between paragraphs. */
export interface Found {
  format: ListenFileFormat
  title: string
  author: string
  text: string
  headings: Heading[]
  /** A picture as the file holds it. */
  cover?: Uint8Array
  /** The site's icon, for a page. */
  icon?: string
  /** How many pages of a long PDF are still unread. */
  pagesLeft?: number
}

/** Paragraphs. */
export const BETWEEN = '\n\n'
const DEEPEST = 2

/** Gathers a text paragraph by paragraph. */
export class Manuscript {
  title = ''
  author = ''
  cover?: Uint8Array
  private readonly paragraphs: string[] = []
  private readonly headings: Heading[] = []
  private readonly contents: Heading[] = []
  /** Where the next paragraph will begin. */
  end = 0

  add(text: string): void {
    const paragraph = inOneLine(text)
    if (!paragraph) return
    this.paragraphs.push(paragraph)
    this.end += paragraph.length + BETWEEN.length
  }

  /** A heading stands here. */
  heading(title: string, depth: number): void {
    this.headings.push({ title: inOneLine(title), start: this.end, depth })
  }

  /** An entry of the table of contents leads to a place. */
  chapter(title: string, depth: number, start: number): void {
    this.contents.push({ title: inOneLine(title), start, depth })
  }

  get hasContents(): boolean {
    return this.contents.length > 0
  }

  found(format: ListenFileFormat): Found {
    const { author, cover } = this
    const text = this.paragraphs.join(BETWEEN)
    // Many tables of contents have one entry, "Start", that no person wrote.
    const chapters = this.contents.length > 1 || this.headings.length === 0 ? this.contents : this.headings
    const headings = inOrder(chapters, text.length)
    const title = inOneLine(this.title) || (headings[0]?.start === 0 ? headings[0].title : '')
    return { format, title, author, text, headings, ...(cover && { cover }) }
  }
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** By their places, the highest of them at the top; of two at one place the first stands for both. */
function inOrder(headings: Heading[], length: number): Heading[] {
  const top = headings.reduce((least, { depth }) => Math.min(least, depth), Number.POSITIVE_INFINITY)
  return headings
    .filter(({ start }) => start < length)
    .sort((a, b) => a.start - b.start)
    .filter((heading, at, all) => heading.start !== all[at - 1]?.start)
    .map((heading) => ({ ...heading, depth: Math.min(DEEPEST, heading.depth - top) }))
}
