import { isQuestion, type Sentence, wordsIn } from '../answers/sentences'
import { isUnnamed } from '../answers/spoken'

/** Somebody speaks of what they do themselves, as far as a word of its own tells it. */
const IS_OWN =
  /(?<!\p{L})(?:I|I['’](?:ll|m|d)|ich|ik|je|j['’]\p{L}+|yo|voy|me encargo|io|vado|eu|vou|ja)(?!\p{L})|私|僕|我|제가|내가/iu
/** "Me parece bien" */
const NOD = 3

const isNod = ({ text }: Sentence): boolean => wordsIn(text).length <= NOD

/** Who takes on what these lines tell: whoever says so, or else whoever speaks last. */
function takerOf(said: Sentence[]): { speaker?: string; isSure: boolean } {
  const own = said.findLast(
    (it, at) =>
      IS_OWN.test(it.text) &&
      !isQuestion(it) &&
      said.slice(at + 1).every((later) => later.speaker === it.speaker || isNod(later)),
  )
  if (own) return { speaker: own.speaker, isSure: true }
  const last = said.at(-1)
  return { speaker: last && !isQuestion(last) ? last.speaker : undefined, isSure: false }
}

/** Whether a task is somebody's, by the lines that it rests on. Who isn't there has to be named in them. */
export function isTheirs(owner: string, said: Sentence[], isHere = true): boolean {
  const { speaker, isSure } = takerOf(said)
  if (speaker === owner) return true
  const others = said.filter((it) => it.speaker !== owner)
  const isCalled = others.some(({ text }) => text.toLowerCase().includes(owner.toLowerCase()))
  const isNamed = speaker !== undefined && !isUnnamed(speaker)
  // Nobody else has answered: it is whoever was asked.
  const isAsked = isHere && speaker === undefined && !said.some((it) => it.speaker === owner)
  return (isCalled && !(isSure && isNamed)) || (isAsked && !isSure)
}
