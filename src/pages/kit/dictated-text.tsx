/*
 * Turns dictated plain text into paragraphs and lists, and draws them as HTML. The parser tests
 * each line against a table of markers and yields blocks in the order of the text; the component
 * then maps them to `p`, `ul` or `ol`. Words go in as React children, so markup in them shows as
 * it was typed.
 */
import './dictated-text.css'
import { Fragment } from 'react'

export type DictatedBlock =
  { kind: 'paragraph'; lines: string[] } | { kind: 'bullets' | 'checklist' | 'numbers'; items: string[] }

const MARKERS: Array<[kind: 'bullets' | 'checklist' | 'numbers', marker: RegExp]> = [
  ['bullets', /^• /],
  ['checklist', /^- \[ \] /],
  ['numbers', /^\d+\. /],
]

/** Finds the paragraphs and lists in a dictated text. A list goes on across blank lines. */
export function parseDictatedBlocks(text: string): DictatedBlock[] {
  const blocks: DictatedBlock[] = []
  for (const section of text.split(/\n{2,}/)) {
    // Starts anew after blank lines, so plain text there opens another paragraph; lists look at
    // the last block instead.
    let paragraph: string[] | null = null
    for (const line of section.split('\n')) {
      const [kind, marker] = MARKERS.find(([, start]) => start.test(line)) ?? []
      const last = blocks.at(-1)
      if (kind && marker) {
        // A typed number goes with its marker: items are counted by the `ol`, from 1.
        const item = line.replace(marker, '')
        if (last?.kind === kind) last.items.push(item)
        else blocks.push({ kind, items: [item] })
        paragraph = null
      } else if (paragraph) {
        paragraph.push(line)
      } else if (line) {
        // The block holds this same array, so lines pushed later land in it.
        paragraph = [line]
        blocks.push({ kind: 'paragraph', lines: paragraph })
      }
    }
  }
  return blocks
}

/** A dictated text as the person would see it in a letter. */
export function DictatedMailBody({ text }: { text: string }) {
  return (
    <div className="dictated">
      {parseDictatedBlocks(text).map((block, place) =>
        block.kind === 'paragraph' ? (
          <p key={place} dir="auto">
            {block.lines.map((line, row) => (
              <Fragment key={row}>
                {row > 0 && <br />}
                {line}
              </Fragment>
            ))}
          </p>
        ) : (
          <DictatedList key={place} kind={block.kind} items={block.items} />
        ),
      )}
    </div>
  )
}

function DictatedList({ kind, items }: { kind: string; items: string[] }) {
  const List = kind === 'numbers' ? 'ol' : 'ul'
  return (
    <List dir="auto" data-checklist={kind === 'checklist' || undefined}>
      {items.map((item, place) => (
        <li key={place} dir="auto">
          {item}
        </li>
      ))}
    </List>
  )
}
