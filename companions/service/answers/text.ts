import type { ListenAskAnswer, ListenAskRequest } from '@ravvel/contract/listen-books'
import { answer, summary } from './answer'
import { type Sentence, type Span, spansIn } from './sentences'

/** Answers a question about a text that is read, or sums it up, with the passages that this rests on. */
export function askText({ text, offset = 0, title = null, question }: AskText): ListenAskAnswer {
  const reading = { title, sentences: passagesIn(text, offset), published: true }
  const { answer: words, sources } = question ? answer(question, [reading]) : summary(reading)
  return {
    answer: words,
    sources: sources.map(({ text: quote, source }) => ({ ...source, quote })),
    kind: question ? 'answer' : 'summary',
  }
}

type AskText = Pick<ListenAskRequest, 'text' | 'offset' | 'question'> & { title?: string | null }

const passagesIn = (text: string, offset: number): Sentence<Span>[] =>
  spansIn(text).map(({ start, end }) => ({
    text: text.slice(start, end),
    source: { start: offset + start, end: offset + end },
  }))
