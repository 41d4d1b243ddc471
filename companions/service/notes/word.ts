/*
 * Turns a note's Markdown into a Word document, for the export route and for the separate process
 * that the route uses for long notes. Both ways end in wordFile, which parses the Markdown into
 * blocks, has a Writer turn each into paragraphs and packs them into a file. The Writer also
 * collects a numbering definition for each numbered list, and the document needs these besides the
 * paragraphs.
 */
import { ExportNoteRequest } from '@ravvel/contract/notes'
import { type Block, type Inline, type Item, isSafeHref, markdownToDoc } from '@ravvel/markdown'
import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  HeadingLevel,
  type IParagraphOptions,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  TextRun,
} from 'docx'
import { Refusal } from '../refusal'
import { bytes } from '../router'
import type { Area } from '../service'
import { LimitedWork, work } from '../worker'

const WORD = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
const HEADINGS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
]
/** Word knows nine levels of lists. */
const LEVELS = 9

/** The argument with which this program becomes a process that writes a document. */
export const WRITE_WORD = '--write-word'

/** The life of such a process. */
export const writeWord = (): void =>
  work<ExportNoteRequest, Buffer>(({ title, markdown }) => wordFile(title, markdown))

/** So much is written in a moment; a longer note would keep everybody waiting who dictates. */
const SHORT = 20_000
const LIMITS = { memoryMb: 1024, timeMs: 120_000 }
const tooLong = () => new Refusal('payload_too_large', 'This note is too long for a Word document')

/** A note as a Word document. */
export const word: Area = ({ route, onClose }) => {
  // Made once for the service and closed with it, so that no process is left behind.
  const writer = new LimitedWork<ExportNoteRequest, Buffer>(WRITE_WORD, tooLong, LIMITS)
  onClose(() => writer.close())
  route('POST /v1/export/note.docx', { body: ExportNoteRequest }, async ({ body }) => {
    // Trimmed before it is compared with the first heading; a title of spaces alone becomes empty
    // and gets no paragraph.
    const note = { ...body, title: body.title.trim() }
    const isShort = note.markdown.length < SHORT
    return bytes(await (isShort ? wordFile(note.title, note.markdown) : writer.ask(note)), WORD)
  })
}

export function wordFile(title: string, markdown: string): Promise<Buffer> {
  const { content } = markdownToDoc(withoutControls(markdown))
  const [first] = content
  // A note that begins with '# Plan' and is titled 'Plan' would otherwise show its title twice.
  const named = first?.type === 'heading' && textOf(first.content) === title
  const heading =
    title && !named ? [new Paragraph({ text: withoutControls(title), heading: HeadingLevel.TITLE })] : []
  const writer = new Writer()
  // Has to run before the Document is made: `writer.lists` is filled while the blocks are written,
  // and paragraphs refer to its entries by name.
  const children = [...heading, ...content.flatMap((block) => writer.block(block))]
  return Packer.toBuffer(
    new Document({
      title: title || undefined,
      creator: 'Ravvel',
      styles: {
        default: { document: { run: { font: 'Calibri', size: 22 }, paragraph: { spacing: { after: 120 } } } },
      },
      numbering: { config: writer.lists },
      sections: [{ children }],
    }),
  )
}

/** XML has no place for these. */
const withoutControls = (text: string): string =>
  text
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, '')
    .replace(/\p{Surrogate}/gu, '\ufffd')

/**
 * Anything but text, such as a hard break, counts as one space, so a heading over two lines can
 * still equal a title.
 */
const textOf = (content: Inline[] = []): string =>
  content.map((it) => (it.type === 'text' ? it.text : ' ')).join('')

class Writer {
  /** Each numbered list counts by itself. */
  readonly lists: { reference: string; levels: ReturnType<typeof numbersFrom> }[] = []

  /**
   * `depth` counts the lists and quotes around the block, and `options` carries the indent that a
   * surrounding item or quote gives to it.
   */
  block(block: Block, options: IParagraphOptions = {}, depth = 0): Paragraph[] {
    switch (block.type) {
      case 'paragraph':
        return [new Paragraph({ ...options, children: this.inline(block.content) })]
      case 'heading':
        // Levels beyond the fourth fall back to the fourth heading style.
        return [
          new Paragraph({
            ...options,
            heading: HEADINGS[block.attrs.level - 1] ?? HEADINGS[3],
            children: this.inline(block.content),
          }),
        ]
      case 'codeBlock':
        // One paragraph for each line, as a line feed inside a run is no line break in Word. No
        // space after them keeps the lines together.
        return textOf(block.content)
          .split('\n')
          .map((text) => new Paragraph({ ...options, spacing: { after: 0 }, children: [code(text)] }))
      case 'horizontalRule':
        return [
          new Paragraph({
            border: { bottom: { style: BorderStyle.SINGLE, size: 6, color: 'BBBBBB', space: 1 } },
          }),
        ]
      case 'blockquote':
        // Each quote indents by another 480, up to nine steps: depth 0 gives 480, and from depth 8
        // on it stays at 4320.
        return block.content.flatMap((it) =>
          this.block(it, { indent: { left: 480 * Math.min(depth + 1, LEVELS) } }, depth + 1),
        )
      default:
        return this.list(block, depth)
    }
  }

  private list(list: Extract<Block, { type: `${string}List` }>, depth: number): Paragraph[] {
    // Levels run from 0 to 8, so deeper lists share the last one.
    const level = Math.min(depth, LEVELS - 1)
    if (list.type !== 'orderedList')
      return list.content.flatMap((item) =>
        this.item(item, list.type === 'taskList' ? {} : { bullet: { level } }, depth),
      )
    // A new reference for each list, 'numbers-0', then 'numbers-1'; with a shared one, a second
    // list would go on counting from the first.
    const reference = `numbers-${this.lists.length}`
    this.lists.push({ reference, levels: numbersFrom(list.attrs.start) })
    return list.content.flatMap((item) => this.item(item, { numbering: { reference, level } }, depth))
  }

  private item(item: Item, mark: IParagraphOptions, depth: number): Paragraph[] {
    const [first, ...rest] = item.content
    const indent = { left: 480 * Math.min(depth + 1, LEVELS) }
    const box = item.type === 'taskItem' ? [new TextRun(item.attrs.checked ? '☒ ' : '☐ ')] : []
    const content = first?.type === 'paragraph' ? first.content : []
    const options = item.type === 'taskItem' ? { indent } : mark
    // Only the first paragraph carries the mark. The other blocks of the item get just the indent,
    // or each would count as a further item.
    return [
      new Paragraph({ ...options, children: [...box, ...this.inline(content)] }),
      ...rest.flatMap((block) => this.block(block, { indent }, depth + 1)),
    ]
  }

  private inline(content: Inline[] = []): ParagraphChild[] {
    return content.map((it) => {
      if (it.type === 'hardBreak') return new TextRun({ break: 1 })
      const marks = it.marks ?? []
      const has = (type: string) => marks.some((mark) => mark.type === type)
      const link = marks.find((mark) => mark.type === 'link')
      const run = new TextRun({
        text: it.text,
        bold: has('bold'),
        italics: has('italic'),
        strike: has('strike'),
        ...(has('code') && { font: 'Consolas' }),
        ...(link && { style: 'Hyperlink' }),
      })
      // When isSafeHref refuses the address, the text is still written, but without a link.
      return link && isSafeHref(link.attrs.href)
        ? new ExternalHyperlink({ link: link.attrs.href, children: [run] })
        : run
    })
  }
}

const code = (text: string) => new TextRun({ text, font: 'Consolas', size: 20 })

/**
 * `%1.` stands for the number at level 0, `%2.` for that at level 1. All nine levels get the same
 * start, since a list uses only the level of its own depth and a nested one brings its own
 * definition.
 */
const numbersFrom = (start: number) =>
  Array.from({ length: LEVELS }, (_, level) => ({
    level,
    format: LevelFormat.DECIMAL,
    text: `%${level + 1}.`,
    alignment: AlignmentType.START,
    start,
    style: { paragraph: { indent: { left: 480 * (level + 1), hanging: 360 } } },
  }))
