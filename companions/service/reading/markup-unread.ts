import { inline, type MarkupNode, silent, TEXT, walk } from './markup'

/** Where links into the same text lead: a book's pages are files. */
export const WITHIN = { page: /^#/, book: /^(?!\w+:\/\/|mailto:)./ }

/**
 * Takes out what is seen in a text and not read aloud: marks of notes, links beside headings that change a paragraph,
 * and tables of contents.
 */
export function removeUnread(root: MarkupNode, within: RegExp): void {
  for (const link of [...root.querySelectorAll('a')])
    if (isNoteMark(link) || isEdit(link)) withBrackets(link).remove()
  for (const block of contentsIn(root, within)) block.remove()
}

const WORD = /[\p{L}\p{N}]/u
const hasWords = ({ textContent }: MarkupNode): boolean => WORD.test(textContent)
const linkOf = (link: MarkupNode): string => link.getAttribute('href') ?? ''

/** A raised link to a place in the text, or one that a book calls so. The way back from a note is a sign alone. */
function isNoteMark(link: MarkupNode): boolean {
  if (/noteref/.test(`${link.getAttribute('epub:type')} ${link.getAttribute('role')}`)) return true
  if (!/^[^:]*#|^(?:filepos|kindle):/.test(linkOf(link))) return false
  const text = link.textContent.trim()
  const isRaised = link.closest('sup') !== null || link.querySelector('sup')?.textContent.trim() === text
  return text !== '' && (isRaised || !hasWords(link))
}

const HEADING = /^h[1-6]$/i

/** It stands in a heading that has other words, or right after one. */
function isEdit(link: MarkupNode): boolean {
  if (!/[/?&=]edit(?![\w-])/.test(linkOf(link))) return false
  const heading = link.closest('h1, h2, h3, h4, h5, h6')
  if (heading) return heading.textContent.trim() !== link.textContent.trim()
  let whole = link
  while (isInline(whole.parentNode)) whole = whole.parentNode!
  return HEADING.test(whole.previousElementSibling?.nodeName ?? '')
}

const isInline = (node: MarkupNode | null): boolean => inline.has(node?.nodeName.toLowerCase() ?? '')

/** A link with the parts of its line around it that hold no other words. */
function withBrackets(link: MarkupNode): MarkupNode {
  let whole = link
  while (isInline(whole.parentNode) && isAlone(whole)) whole = whole.parentNode!
  return whole
}

function isAlone(node: MarkupNode): boolean {
  for (const other of node.parentNode!.childNodes) if (other !== node && hasWords(other)) return false
  return true
}

/** Fewer links in a row are part of the text. */
const FEWEST_ENTRIES = 3
/** A longer link is a paragraph that leads somewhere. */
const LONGEST_ENTRY = 200

/** What is known of an element while its contents are being looked at. */
interface Seen {
  links: number
  /** There are words that lead nowhere. */
  hasText: boolean
  /** The last blocks in a row that hold links alone, and how many. */
  run: MarkupNode[]
  runLinks: number
}

const nothing = (): Seen => ({ links: 0, hasText: false, run: [], runLinks: 0 })

/** Blocks in a row with nothing but links into the text: lists, or paragraphs. */
function contentsIn(root: MarkupNode, within: RegExp): MarkupNode[] {
  const contents: MarkupNode[] = []
  const endRun = (seen: Seen) => {
    if (seen.runLinks >= FEWEST_ENTRIES) contents.push(...seen.run)
    Object.assign(seen, { run: [], runLinks: 0 })
  }
  const outer = [nothing()]
  const nodes = walk(root)
  for (let step = nodes.next(); !step.done; ) {
    const { node, leaving } = step.value
    const name = node.nodeName.toLowerCase()
    const pass = silent.has(name)
    if (node.nodeType === TEXT) {
      if (!leaving && hasWords(node)) {
        endRun(outer.at(-1)!)
        outer.at(-1)!.hasText = true
      }
    } else if (!leaving) outer.push(nothing())
    else {
      const seen = outer.pop()!
      const parent = outer.at(-1)!
      const isEntry = name === 'a' && within.test(linkOf(node)) && node.textContent.length <= LONGEST_ENTRY
      if (isEntry && seen.hasText) Object.assign(seen, { links: 1, hasText: false })
      parent.links += seen.links
      if (seen.hasText || (seen.links > 0 && HEADING.test(name))) {
        endRun(seen)
        endRun(parent)
        parent.hasText = true
      } else if (seen.links > 0 && !inline.has(name)) {
        parent.run.push(node)
        parent.runLinks += seen.links
      }
    }
    step = nodes.next(pass)
  }
  endRun(outer[0]!)
  return contents
}
