import { type Inline, isSafeHref, type Mark, sameMarks, type TextNode } from './document'

/** The inline nodes of one line. */
export function parseInline(line: string): TextNode[] {
  if (!line) return []
  if (line.search(SPECIAL) < 0) return [{ type: 'text', text: line }]
  const nodes: TextNode[] = []
  new LineReader(line).read({ from: 0, to: line.length, marks: [] }, nodes)
  return nodes
}

/** Several lines, with a hard break between each two. */
export function inlineLines(lines: string[]): Inline[] {
  return lines.flatMap((line, index): Inline[] =>
    index ? [{ type: 'hardBreak' }, ...parseInline(line)] : parseInline(line),
  )
}

/** Part of a line, and what already holds for it. */
interface Span {
  from: number
  to: number
  marks: Mark[]
}

interface Link {
  labelEnd: number
  href: string
  end: number
}

type Emphasis = { type: 'bold' | 'italic' | 'strike' }

/** Where something else than text may begin. */
export const SPECIAL = /[\\`*_~[]|https?:\/\//i
const ESCAPABLE = new Set('\\`*_{}[]()#+-.!>~|<"\'&:')
const WHITE = /\s/
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
/** Goes on with "__init__.py", "__pycache__/" and "__init__(", whose underscores are their own. */
const IN_NAME = /^(?:[/(]|\.[\p{L}\p{N}])/u
/** What an address can't follow directly: it would be part of a longer word or address. */
export const JOINS_ADDRESS = /[\p{L}\p{N}/@._-]$/u

const EMPHASES: Record<string, Array<{ length: number; mark: Emphasis }>> = {
  '*': [
    { length: 2, mark: { type: 'bold' } },
    { length: 1, mark: { type: 'italic' } },
  ],
  '~': [{ length: 2, mark: { type: 'strike' } }],
}
EMPHASES._ = EMPHASES['*']!

/**
 * Reads one line from left to right. Whatever a mark needs to know about the rest of the line is looked up once
 * for all of them, so that a line full of marks which never close costs no more than any other.
 */
class LineReader {
  #special = new RegExp(SPECIAL, 'gi')
  #stop = /[\\`*_~[]/g
  #nextWhite: (at: number) => number
  #nextAddressEnd: (at: number) => number
  #ticks?: Map<number, number[]>
  #partners?: Map<number, number>

  constructor(private text: string) {
    this.#nextWhite = finder(text, /\s/g)
    this.#nextAddressEnd = finder(text, /[\s<>]/g)
  }

  read({ from, to, marks }: Span, nodes: TextNode[]): void {
    const { text } = this
    const inLink = marks.some((mark) => mark.type === 'link')
    const unclosed = new Set<string>()
    let at = from
    let written = from
    const writeUpTo = (end: number) => add(nodes, text.slice(written, end), marks)

    while (at < to) {
      this.#special.lastIndex = at
      at = this.#special.exec(text)?.index ?? to
      if (at >= to) break
      const char = text[at]!
      if (char === '\\') {
        const escapes = at + 1 < to && ESCAPABLE.has(text[at + 1]!)
        if (escapes) {
          writeUpTo(at)
          written = at + 1
        }
        at += escapes ? 2 : 1
        continue
      }
      if (char === '`') {
        const length = this.#run(at, to)
        const end = this.#codeEnd(at + length, length, to)
        if (end) {
          writeUpTo(at)
          // The editor can't hold both on one text, and an address matters more than a look.
          add(nodes, codeText(text.slice(at + length, end - length)), inLink ? marks : [{ type: 'code' }])
          written = end
        }
        at = end ?? at + length
        continue
      }
      if (char === '[') {
        const link = inLink ? null : this.#linkAt(at, to)
        if (link) {
          writeUpTo(at)
          const mark: Mark = { type: 'link', attrs: { href: link.href } }
          this.read({ from: at + 1, to: link.labelEnd, marks: [...marks, mark] }, nodes)
          written = link.end
        }
        at = link?.end ?? at + 1
        continue
      }
      if (char === 'h' || char === 'H') {
        const href = inLink || (at > from && JOINS_ADDRESS.test(text[at - 1]!)) ? '' : this.#addressAt(at, to)
        if (href) {
          writeUpTo(at)
          add(nodes, href, [...marks, { type: 'link', attrs: { href } }])
          written = at + href.length
        }
        at += href.length || 1
        continue
      }
      const run = this.#run(at, to)
      const insideWord = char === '_' && at > from && LETTER_OR_DIGIT.test(text[at - 1]!)
      const pair = insideWord ? null : this.#emphasisAt(at, run, { from, to, marks }, inLink, unclosed)
      if (pair) {
        writeUpTo(at)
        const { length, mark, end } = pair
        this.read({ from: at + length, to: end - length, marks: [...marks, mark] }, nodes)
        written = end
      }
      at = pair?.end ?? at + run
    }
    writeUpTo(to)
  }

  #run(at: number, to: number): number {
    let end = at + 1
    while (end < to && this.text[end] === this.text[at]) end++
    return end - at
  }

  #emphasisAt(at: number, run: number, { to, marks }: Span, inLink: boolean, unclosed: Set<string>) {
    const char = this.text[at]!
    for (const { length, mark } of EMPHASES[char]!) {
      if (run < length || marks.some((it) => it.type === mark.type)) continue
      const from = at + length
      // What found no end from here to the right finds none further right, either.
      if (from >= to || WHITE.test(this.text[from]!) || unclosed.has(char + length)) continue
      const end = this.#emphasisEnd(at + run, { char, length, to, inLink })
      if (end) return { length, mark, end }
      unclosed.add(char + length)
    }
    return null
  }

  #emphasisEnd(
    from: number,
    { char, length, to, inLink }: { char: string; length: number; to: number; inLink: boolean },
  ): number | null {
    const { text } = this
    let at = from
    while (at < to) {
      this.#stop.lastIndex = at
      at = this.#stop.exec(text)?.index ?? to
      if (at >= to) return null
      const found = text[at]
      if (found === '\\') at += 2
      else if (found === '[') at = (inLink ? null : this.#linkAt(at, to)?.end) ?? at + 1
      else {
        const run = this.#run(at, to)
        const end = at + run
        if (found === '`') at = this.#codeEnd(end, run, to) ?? end
        else if (found !== char) at = end
        else {
          const fits = run >= length && !(length === 1 && run === 2)
          const insideWord =
            char === '_' &&
            end < to &&
            (LETTER_OR_DIGIT.test(text[end]!) || (length === 2 && IN_NAME.test(text.slice(end, end + 2))))
          if (fits && !insideWord && !WHITE.test(text[at - 1]!)) return end
          at = end
        }
      }
    }
    return null
  }

  /** A code span ends with the next run of exactly as many backticks. */
  #codeEnd(from: number, length: number, to: number): number | null {
    this.#ticks ??= tickRuns(this.text)
    const starts = this.#ticks.get(length) ?? []
    let low = 0
    let high = starts.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (starts[middle]! < from) low = middle + 1
      else high = middle
    }
    const end = (starts[low] ?? to) + length
    return end <= to ? end : null
  }

  #linkAt(at: number, to: number): Link | null {
    this.#partners ??= bracketPartners(this.text)
    const labelEnd = this.#partners.get(at)
    if (labelEnd === undefined || this.text[labelEnd + 1] !== '(') return null
    const close = this.#partners.get(labelEnd + 1)
    if (close === undefined || close >= to) return null
    const target = this.text.slice(labelEnd + 2, close)
    const start = close - target.trimStart().length
    const href = target.trim()
    if (!isSafeHref(href) || this.#nextWhite(start) < start + href.length) return null
    return { labelEnd, href, end: close + 1 }
  }

  /** The address that stands here without any brackets, less the marks that belong to the sentence around it. */
  #addressAt(at: number, to: number): string {
    const whole = this.text.slice(at, Math.min(to, this.#nextAddressEnd(at)))
    let spare = whole.split(')').length - whole.split('(').length
    let end = whole.length
    while (end > 0) {
      const last = whole[end - 1]!
      if (last === ')' && spare > 0) spare--
      else if (!'.,;:!?\'"*_~'.includes(last)) break
      end--
    }
    const address = whole.slice(0, end)
    return /^https?:\/\/\/*[^/]/i.test(address) ? address : ''
  }
}

function add(nodes: TextNode[], text: string, marks: Mark[]): void {
  if (!text) return
  const last = nodes.at(-1)
  if (last && sameMarks(last.marks, marks)) last.text += text
  else nodes.push(marks.length ? { type: 'text', text, marks } : { type: 'text', text })
}

/** One space at each end only keeps backticks apart. */
const codeText = (text: string) =>
  text.length > 2 && text.startsWith(' ') && text.endsWith(' ') && text.trim() ? text.slice(1, -1) : text

/** Finds the next match from a place on, and remembers it for every place before it. */
function finder(text: string, pattern: RegExp): (at: number) => number {
  let from = 0
  let found = -1
  return (at) => {
    if (at < from || at > found) {
      pattern.lastIndex = at
      found = pattern.exec(text)?.index ?? text.length
      from = at
    }
    return found
  }
}

/** Where runs of backticks start, by their length. */
function tickRuns(text: string): Map<number, number[]> {
  const runs = new Map<number, number[]>()
  for (const { 0: run, index } of text.matchAll(/`+/g)) {
    const starts = runs.get(run.length)
    if (starts) starts.push(index)
    else runs.set(run.length, [index])
  }
  return runs
}

/** Each opening bracket with the one that closes it. A backslash takes square brackets out, but belongs to addresses. */
function bracketPartners(text: string): Map<number, number> {
  const partners = new Map<number, number>()
  const square: number[] = []
  const round: number[] = []
  for (const { 0: found, index } of text.matchAll(/\\[\\[\]]|[[\]()]/g)) {
    if (found === '[') square.push(index)
    else if (found === '(') round.push(index)
    else if (found === ']' && square.length) partners.set(square.pop()!, index)
    else if (found === ')' && round.length) partners.set(round.pop()!, index)
  }
  return partners
}
