import * as z from 'zod'
import { type Sentence, wordsIn } from '../answers/sentences'
import { madeUpIn } from './facts'
import { tokensIn } from './language-model'

/** A line that something rests on, with a few of its words: a wrong number doesn't fit them. */
const Source = z.object({ line: z.number(), words: z.string() })
export const Sources = z.array(Source)

const LISTED: Partial<Record<NonNullable<Sentence['sorted']>, string>> = {
  decision: 'Decided: ',
  task: 'To do: ',
}
const shown = ({ text, sorted }: Sentence): string => `${(sorted && LISTED[sorted]) ?? ''}${text}`

type TitleOf<S> = (sentence: S) => string | null | undefined
const untitled = () => undefined

/** Sentences as a model reads them, each with its number, under whoever said them and what they stand in. */
export function numbered<S extends Sentence>(sentences: S[], titleOf: TitleOf<S> = untitled): string {
  const lines = sentences.flatMap((sentence, at) => {
    const before = sentences[at - 1]
    const title = titleOf(sentence)
    const isElsewhere = title && !(before && titleOf(before) === title)
    const { speaker } = sentence
    return [
      ...(isElsewhere ? [`# ${title}`] : []),
      ...(speaker && (isElsewhere || speaker !== before?.speaker) ? [`${speaker}:`] : []),
      `${at + 1} ${shown(sentence)}`,
    ]
  })
  return lines.map((line) => line.replace(/\s+/g, ' ')).join('\n')
}

/** Its number, and who says it. */
const LINE_TOKENS = 4
export const tokensOf = ({ text }: { text: string }): number => tokensIn(text) + LINE_TOKENS

/** Small models like to repeat themselves. */
export const eachOnce = <T extends { text: string }>(points: T[]): T[] => [
  ...new Map(points.map((point) => [point.text, point])).values(),
]

/** So many of the copied words have to stand in their line. */
const ENOUGH = 0.8

function holds(sentence: Sentence, words: string): boolean {
  const [line, copied] = [wordsIn(shown(sentence)), wordsIn(words)]
  if (copied.length === 0) return false
  if (` ${line.join(' ')} `.includes(` ${copied.join(' ')} `)) return true
  return copied.length > 2 && copied.filter((word) => line.includes(word)).length >= ENOUGH * copied.length
}

/** "The 27th" is one of June where somebody has just spoken of June. */
const CONTEXT = 2

/** The sentences that a point rests on; none when one of them isn't there, or the point says what they don't. */
export function sourcesOf<S extends Sentence>(
  { text, sources }: { text: string; sources: z.infer<typeof Sources> },
  sentences: S[],
  titleOf: TitleOf<S> = untitled,
): S[] {
  const found = sources.flatMap(({ line, words }) => {
    const sentence = sentences[line - 1]
    return sentence && holds(sentence, words) ? [sentence] : []
  })
  if (found.length < sources.length) return []
  const told = [
    ...found.flatMap((it) => [titleOf(it) ?? '', it.speaker ?? '', it.text]),
    ...sources.flatMap(({ line }) =>
      sentences.slice(Math.max(0, line - 1 - CONTEXT), line).map(({ text }) => text),
    ),
  ]
  return madeUpIn(text, told.join('\n')).length > 0 ? [] : [...new Set(found)]
}
