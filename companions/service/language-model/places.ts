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

/** What shares less with a question than that, next to the best, has hardly to do with it. */
const RELATED = 0.5

/**
 * What a question is answered from, in its order: all, where there is room. Otherwise what the rules would answer with
 * comes first, then what has to do with the question, then the write-ups, and then what says most.
 */
export function placesFor<S extends Sentence>(
  question: string | undefined,
  readings: Reading<S>[],
  room: number,
): S[] {
  const all = readings.flatMap(({ sentences }) => sentences)
  const whole = all.reduce((sum, it) => sum + tokensOf(it), 0)
  if (whole <= room) return all
  const byRules: Answer<S>[] = question ? [answer(question, readings)] : readings.map(summary)
  const weights = question ? weighed(question, all) : new Map<S, number>()
  const best = [...weights.values()].reduce((a, b) => Math.max(a, b), 0)
  const related = all
    .filter((it) => best > 0 && weights.get(it)! >= RELATED * best)
    .sort((a, b) => weights.get(b)! - weights.get(a)!)
  const written = readings.flatMap(({ written = [] }) => written)
  const count = (room / whole) * (all.length / readings.length)
  const telling = readings.flatMap(({ sentences }) => mostTelling(sentences, Math.ceil(count)))
  const chosen = new Set<S>()
  let left = room
  for (const it of [...byRules.flatMap(({ sources }) => sources), ...related, ...written, ...telling]) {
    if (chosen.has(it) || tokensOf(it) > left) continue
    chosen.add(it)
    left -= tokensOf(it)
  }
  return readings
    .flatMap(({ sentences, written = [] }) => [...written, ...sentences])
    .filter((it) => chosen.has(it))
}
