import { type Sentence, subjectsOf } from './sentences'

/** The title of a talk without one. */
export const UNTITLED = 'Meeting notes'

/** "The new website" with nothing behind it that it could belong to: a thing, and neither a deed nor a quality. */
const THING =
  /\b(?:the|our|your|my|this|these|an?) (?:\p{Ll}+ )?(?<thing>\p{L}{4,})(?=[,.?!]|$| (?:is|isn['’]t|are|aren['’]t|was|were|will|has|have|can|could|should|costs?|needs?|for|of|in|on|at|to|and|or|with|from|by|before|after|until|yet|too|again|today|tomorrow|tonight|then|now|next|because|if|when|that|so|but)\b)/giu

/** Things that every talk has. */
const ANYWHERE = new Set(
  `afternoon beginning case check course couple date days evening fact first goal guys hour hours idea issue kind last
  list minute minutes moment month months morning number numbers other others part people person place point points
  problem problems question questions quarter reason rest same second side start story team topic week weekend weeks
  whole word words world year years`.split(/\s+/),
)

/** A topic is named so often, and in a long talk again and again. */
const LEAST = 3
const EVERY = 50

/** The one or two things that these sentences come back to more than the rest of their text does, if there are any. */
export function topicOf(sentences: Sentence[], all: Sentence[] = sentences): string {
  const here = thingsIn(sentences)
  const everywhere = all === sentences ? here : thingsIn(all)
  const weigh = (stem: string) => here.get(stem)!.length ** 2 / everywhere.get(stem)!.length
  return [...here]
    .filter(([, { length }]) => length >= Math.max(LEAST, sentences.length / EVERY))
    .sort(([a], [b]) => weigh(b) - weigh(a))
    .slice(0, 2)
    .map(([, words]) => words[0])
    .join(' and ')
}

/** Each thing with its words, once for every sentence that names it. */
function thingsIn(sentences: Sentence[]): Map<string, string[]> {
  const things = new Map<string, string[]>()
  for (const { text } of sentences) {
    const found = [...text.matchAll(THING)].map((it) => it.groups!.thing!).filter((it) => !ANYWHERE.has(it))
    const named = new Map(found.map((word) => [subjectsOf(word)[0], word]))
    for (const [stem, word] of named) if (stem) things.set(stem, [...(things.get(stem) ?? []), word])
  }
  return things
}
