/** What an answer is made of. Answers have a lighter Markdown than notes: no links, no nesting. */
export type ChatBlock =
  | { kind: 'code'; lang: string; code: string }
  | { kind: 'heading'; text: string }
  | { kind: 'bullets' | 'numbers'; items: string[] }
  | { kind: 'paragraph'; lines: string[] }

const FENCE = /^\s*```([\w+-]*)\s*$/
const FENCE_END = /^\s*```\s*$/
const HEADING = /^\s*#{1,4}\s+(\S.*)$/
const LISTS = {
  bullets: /^\s*[-*•]\s+(\S.*)$/,
  numbers: /^\s*\d+[.)]\s+(\S.*)$/,
} as const

export function parseChatMarkdown(text: string): ChatBlock[] {
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  const blocks: ChatBlock[] = []
  let at = 0
  /** The next lines for which `read` answers something. */
  const takeWhile = (read: (line: string) => string | undefined): string[] => {
    const taken: string[] = []
    for (; at < lines.length; at++) {
      const found = read(lines[at]!)
      if (found === undefined) break
      taken.push(found)
    }
    return taken
  }

  while (at < lines.length) {
    const line = lines[at]!
    const list = (['bullets', 'numbers'] as const).find((kind) => LISTS[kind].test(line))
    if (list) {
      blocks.push({ kind: list, items: takeWhile((it) => LISTS[list].exec(it)?.[1]?.trim()) })
      continue
    }
    // Each of the others uses up its first line, whatever that is, so that no answer holds the page up.
    at++
    const lang = FENCE.exec(line)?.[1]
    const heading = HEADING.exec(line)?.[1]?.trim()
    if (lang !== undefined) {
      const code = takeWhile((it) => (FENCE_END.test(it) ? undefined : it)).join('\n')
      at++
      blocks.push({ kind: 'code', lang, code })
    } else if (heading) blocks.push({ kind: 'heading', text: heading })
    else if (line.trim()) {
      const more = takeWhile((it) => (startsBlock(it) ? undefined : it))
      blocks.push({ kind: 'paragraph', lines: [line, ...more] })
    }
  }
  return blocks
}

const STARTS = [/^\s*$/, /^\s*```/, HEADING, LISTS.bullets, LISTS.numbers]
const startsBlock = (line: string) => STARTS.some((pattern) => pattern.test(line))
