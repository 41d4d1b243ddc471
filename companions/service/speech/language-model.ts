/** The longest sequence of words that is counted. */
const ORDER = 3
/** What each sequence that was seen gives up, for those that weren't. */
const DISCOUNT = 0.5

type Words = string[]

/** A language model of sentences, a line each, in the ARPA format. */
export function languageModel(text: string): string {
  const seen = new Map<string, number>()
  /** How often a beginning went on, and in how many ways. */
  const begun = new Map<string, { times: number; ways: number }>()
  for (const line of text.trim().split('\n')) {
    const words = ['<s>', ...line.split(' '), '</s>']
    for (let length = 1; length <= ORDER; length++) {
      for (let at = 0; at + length <= words.length; at++) {
        const sequence = words.slice(at, at + length)
        const [key, beginning] = [sequence.join(' '), sequence.slice(0, -1).join(' ')]
        const times = seen.get(key) ?? 0
        const before = begun.get(beginning) ?? { times: 0, ways: 0 }
        seen.set(key, times + 1)
        begun.set(beginning, { times: before.times + 1, ways: before.ways + (times === 0 ? 1 : 0) })
      }
    }
  }

  const probability = (words: Words): number => {
    if (words.length === 0) return 1 / seen.size
    const beginning = words.slice(0, -1).join(' ')
    const times = seen.get(words.join(' ')) ?? 0
    return (
      Math.max(0, times - DISCOUNT) / begun.get(beginning)!.times +
      rest(beginning) * probability(words.slice(1))
    )
  }
  const rest = (beginning: string): number => {
    const { times, ways } = begun.get(beginning) ?? { times: 1, ways: 1 / DISCOUNT }
    return (DISCOUNT * ways) / times
  }

  const sections = Array.from({ length: ORDER }, (_, index) =>
    [...seen.keys()].filter((key) => key.split(' ').length === index + 1),
  )
  const counts = sections.map((keys, index) => `ngram ${index + 1}=${keys.length}`)
  const lists = sections.flatMap((keys, index) => [
    `\n\\${index + 1}-grams:`,
    ...keys.map((key) => {
      const line = `${log(probability(key.split(' ')))}\t${key}`
      return index + 1 < ORDER ? `${line}\t${log(rest(key))}` : line
    }),
  ])
  return ['\\data\\', ...counts, ...lists, '\n\\end\\', ''].join('\n')
}

const log = (value: number): string => Math.log10(value).toFixed(4)
