import { diffComm, diffIndices } from 'node-diff3'

/*
 * Two people, or one at two computers, have changed the same thing. Nothing that either wrote is lost: of what was there
 * before, both must still have it; of what is new, everything stays.
 */

export function mergeLists<T extends string | number>(
  before: readonly T[],
  ours: readonly T[],
  theirs: readonly T[],
): T[] {
  const mine = changesOf(before, ours)
  const others = changesOf(before, theirs)
  return Array.from({ length: before.length + 1 }, (_, at) => {
    const added = diffComm(mine.added.get(at) ?? [], others.added.get(at) ?? []).flatMap(
      ({ common, buffer1 = [], buffer2 = [] }) => common ?? [...buffer1, ...buffer2],
    )
    const isKept = at < before.length && !mine.removed.has(at) && !others.removed.has(at)
    return isKept ? [...added, before[at]!] : added
  }).flat()
}

/** What is new by its place among what was there, and what of that is gone. */
function changesOf<T>(before: readonly T[], after: readonly T[]) {
  const added = new Map<number, T[]>()
  const removed = new Set<number>()
  for (const { buffer1, buffer2Content } of diffIndices(before, after)) {
    const [at, count] = buffer1
    added.set(at, buffer2Content)
    for (let gone = at; gone < at + count; gone++) removed.add(gone)
  }
  return { added, removed }
}

/** Merges texts by their paragraphs, and lists by their lines. A paragraph that both changed is there in both forms. */
export function mergeTexts(before: string, ours: string, theirs: string): string {
  if (ours === theirs || theirs === before) return ours
  if (ours === before) return theirs
  const texts = [before, theirs, ours].map(partsOf)
  const [old, other, mine] = texts.map((parts) => parts.map(({ text }) => text))
  const breaks = new Map(texts.flat().map(({ after, gap, text }) => [`${after}\0${text}`, gap]))
  let last = ''
  const merged = mergeLists(old!, mine!, other!).map((text) => {
    const isInList = LIST_LINE.test(last) && LIST_LINE.test(text)
    const gap = breaks.get(`${last}\0${text}`) ?? (isInList ? '\n' : '\n\n')
    const isFirst = last === ''
    last = text
    return isFirst ? text : gap + text
  })
  return merged.join('')
}

interface Part {
  /** The part before it, and the line breaks between them. */
  after: string
  gap: string
  text: string
}

/** Line breaks, then a line, or a block of code as a whole. */
const PART = /(\n*)((`{3,}|~{3,})[\s\S]*?\n\3(?=\n|$)|[^\n]+)/g
const LIST_LINE = /^\s*([-*+]|\d+[.)])\s/

function partsOf(text: string): Part[] {
  let after = ''
  return [...text.matchAll(PART)].map(([, gap = '', part = '']) => {
    const found = { after, gap, text: part }
    after = part
    return found
  })
}
