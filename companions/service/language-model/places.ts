import { type Answer, answer, type Reading, summary } from '../answers/answer'
import { mostTelling, type Sentence, wordsIn } from '../answers/sentences'
import { tokensOf } from './sources'

/** Words alike for "gehen" and "gehst", in any language with an alphabet. */
const beginningsOf = (text: string): Set<string> => new Set(wordsIn(text).map((word) => word.slice(0, 5)))

/** How much each sentence has to do with a question: words count that few others share, in it or beside it. */
function weighed<S extends Sentence>(question: string, sentences: S[]): Map<S, number> {
  const asked = [...beginningsOf(question)]
  const words = sentences.map(({ text }) => beginningsOf(text))
  const rareness = asked.map((word) => {
    const count = words.filter((it) => it.has(word)).length
    return count > 0 ? Math.log(sentences.length / count) : 0
  })
  const own = words.map((it) => asked.reduce((sum, word, at) => sum + (it.has(word) ? rareness[at]! : 0), 0))
  const beside = (at: number) => Math.max(own[at - 1] ?? 0, own[at + 1] ?? 0, (own[at + 2] ?? 0) / 2)
  return new Map(sentences.map((it, at) => [it, own[at]! + beside(at) / 2]))
}

/** What the rules would answer with comes first, then what has to do with the question, and then what says most. */
export function placesFor<S extends Sentence>(
  question: string | undefined,
  readings: Reading<S>[],
  room: number,
): S[] {
  const all = readings.flatMap(({ sentences }) => sentences)
  const cost = new Map(all.map((it) => [it, tokensOf(it)]))
  const sum = (sentences: S[]) => sentences.reduce((sum, it) => sum + cost.get(it)!, 0)
  if (sum(all) <= room) return all
  const byRules: Answer<S>[] = question ? [answer(question, readings)] : readings.map(summary)
  const weights = question ? weighed(question, all) : new Map<S, number>()
  const related = all.filter((it) => weights.get(it)).sort((a, b) => weights.get(b)! - weights.get(a)!)
  const count = (room / sum(all)) * (all.length / readings.length)
  const telling = readings.flatMap(({ sentences }) => mostTelling(sentences, Math.ceil(count)))
  const chosen = new Set<S>()
  let left = room
  for (const it of [...byRules.flatMap(({ sources }) => sources), ...related, ...telling]) {
    const needs = cost.get(it) ?? Number.POSITIVE_INFINITY
    if (chosen.has(it) || needs > left) continue
    chosen.add(it)
    left -= needs
  }
  return all.filter((it) => chosen.has(it))
}
