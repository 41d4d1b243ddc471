import { type Span, spansIn } from '../answers/sentences'
import { isFarewell, isGreeting } from './letter'
import { BEGINS_TASK, itemsIn } from './lists'
import { capital } from './rules'

/** A farewell has few lines under it: a name, a firm, a number. */
const SIGNATURE_LINES = 5
const NAME = /^\p{Lu}[\p{L}.'’-]*(?: \p{Lu}[\p{L}.'’-]*){0,2}$/u

/** The sentences of a text without the greeting and the signature around them. */
export function bodyOf(text: string): Span[] {
  const spans = spansIn(text)
  const read = (at: number) => text.slice(spans[at]?.start, spans[at]?.end)
  const before = (at: number) => text.slice(spans[at - 1]!.end, spans[at]!.start)
  const last = spans.length - 1
  const first = last > 0 && before(1).includes('\n') && isGreeting(read(0)) ? 1 : 0
  let end = spans.length
  for (let at = last; at > first && at > last - SIGNATURE_LINES && before(at).includes('\n'); at--)
    if (isFarewell(read(at))) end = at
  const isNamed = last > first && /\n\s*\n/.test(before(last)) && NAME.test(read(last))
  // "Eggs" at the end of a list is no name.
  if (end > last && isNamed && /[.?!]$/.test(read(last - 1))) end = last
  return spans.slice(first, end)
}

/** Writes sentences anew, and the blanks between them; whatever else there is stays. */
export function rewritten(
  text: string,
  spans: Span[],
  sentence: (it: string, index: number) => string,
  gap = (blank: string): string => blank,
): string {
  const parts = spans.map(({ start, end }, index) => {
    const next = spans[index + 1]
    const after = next ? gap(text.slice(end, next.start)) : text.slice(end)
    return sentence(text.slice(start, end), index) + after
  })
  return text.slice(0, spans[0]?.start) + parts.join('')
}

const asItIs = (sentence: string): string => sentence

/** "10 a.m." and "etc." keep their dots. */
const withoutStop = (sentence: string): string => sentence.replace(/(?<!\.\p{L}?|\betc)\.(?=["”’)]?$)/u, '')

export const withoutStops = (text: string): string => rewritten(text, spansIn(text), withoutStop)

export const withCapitalStarts = (text: string): string =>
  rewritten(text, spansIn(text), (sentence) =>
    sentence.replace(/^(\P{L}*)(.+)/u, (_, mark: string, words: string) => mark + capital(words)),
  ).replace(/(?<![\p{L}\p{N}.'’-])i(?=[ ,'’])/gu, 'I')

export const inOneParagraph = (text: string): string =>
  HAS_POINTS.test(text) ? text : rewritten(text, bodyOf(text), asItIs, (blank) => blank && ' ')

/** Each sentence in a paragraph of its own. */
export const inParagraphs = (text: string): string =>
  HAS_POINTS.test(text)
    ? text
    : rewritten(text, bodyOf(text), asItIs, (blank) => (/\n\s*\n/.test(blank) ? blank : '\n\n'))

/** Without one of its sentences, the last of which is number -1; a text that has only one keeps it. */
export function withoutSentence(text: string, which: number): string {
  const body = bodyOf(text)
  const sentence = body.at(which)
  if (body.length < 2 || !sentence) return text
  const [before, next] = [body[body.indexOf(sentence) - 1], body[body.indexOf(sentence) + 1]]
  const [mark, number] = POINT.exec(text.slice(sentence.start, sentence.end)) ?? []
  // "1. Call Tom. He waits." keeps its number, "1. Call Tom. 2. Write." doesn't.
  if (mark && next && !/\n|\d[.)] $/.test(text.slice(sentence.end, next.start + mark.length)))
    return text.slice(0, sentence.start + mark.length) + text.slice(next.start)
  const [start, end] = before ? [before.end, sentence.end] : [sentence.start, next!.start]
  return text.slice(0, start) + (number ? movedUp(text.slice(end), Number(number)) : text.slice(end))
}

const POINT = /^(\d{1,2})[.)] /

/** Counts the points anew that followed a deleted one. */
function movedUp(text: string, deleted: number): string {
  let next = deleted + 1
  return text.replace(/^\d{1,2}(?=[.)] )/gm, (number) => {
    next = Number(number) === next ? next + 1 : Number.NaN
    return next ? `${next - 2}` : number
  })
}

const HAS_POINTS = /^[^\S\n]*(?:[•*-]|\d{1,2}[.)]) \S/m

/** Makes a list of a text: of its sentences, or of what one sentence counts up. */
export function listed(text: string, isNumbered: boolean): string {
  if (HAS_POINTS.test(text))
    return isNumbered ? numbered(text) : text.replace(/^([^\S\n]*)\d{1,2}[.)] /gm, '$1• ')
  const [first, ...others] = bodyOf(text).filter(({ end }) => text[end - 1] !== ':')
  if (!first) return text
  const mark = (point: string, index: number) =>
    `${isNumbered ? `${index + 1}.` : '•'} ${capital(withoutStop(point))}`
  if (others.length === 0) return countedUp(text, first, mark)
  return rewritten(text, [first, ...others], mark, (blank) => (blank.includes('\n') ? blank : '\n'))
}

/** "To do: …", "We need …" */
const ANNOUNCED =
  /^(?:[^:]+: |(?:(?:i|we|you) (?:also |still )?(?:need|want|have)|(?:please )?(?:buy|get|bring|pack|order)) (?!to\b))/i

function countedUp(
  text: string,
  { start, end }: Span,
  mark: (point: string, index: number) => string,
): string {
  const sentence = withoutStop(text.slice(start, end))
  const lead = ANNOUNCED.exec(sentence)?.[0] ?? ''
  const items = itemsIn(sentence.slice(lead.length))
  // "Tom and Anna are late" counts nothing up.
  const areShort = items.every((it) => it.split(' ').length <= 2)
  const isList = lead.includes(':') || areShort || items.every((it) => BEGINS_TASK.test(it))
  if (items.length < 2 || !isList) return text
  const title = lead && `${lead.replace(/:? $/, ':')}\n`
  return text.slice(0, start) + title + items.map(mark).join('\n') + text.slice(end)
}

/** Numbers the points that are there, each list anew. */
export function numbered(text: string): string {
  let number = 0
  return text
    .split('\n')
    .map((line) => {
      const point = /^(\s*)(?:[•*-]|\d{1,2}[.)]) (?:\[[ xX]\] )?(?=\S)/.exec(line)
      number = point ? number + 1 : 0
      return point ? `${point[1]}${number}. ${line.slice(point[0].length)}` : line
    })
    .join('\n')
}
