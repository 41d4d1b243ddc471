/*
 * Turns a text and an optional question into an answer whose sources point back into the text. The
 * text is first cut into sentences that know their place; these go to answer or summary, and the
 * passages that come back are reshaped for the contract.
 */
import type { ListenAskAnswer, ListenAskRequest } from '@ravvel/contract/listen-books'
import { type Answer, answer, type Reading, summary } from './answer'
import { type Sentence, type Span, spansIn } from './sentences'

type AskText = Pick<ListenAskRequest, 'text' | 'offset' | 'question'> & { title?: string | null }

/** Answers a question about a text that is read, or sums it up, with the passages that this rests on. */
export const askText = (asked: AskText): ListenAskAnswer => {
  const reading = textReading(asked)
  return textAnswer(asked, asked.question ? answer(asked.question, [reading]) : summary(reading))
}

/**
 * Spans count from the start of this text, sources from the start of the whole: with an offset of
 * 100, a sentence at 5 to 20 is cut out at 5 to 20 but reported at 105 to 120.
 */
export const textReading = ({ text, offset = 0, title = null }: AskText): Reading<Sentence<Span>> => ({
  title,
  sentences: spansIn(text).map(({ start, end }) => ({
    text: text.slice(start, end),
    source: { start: offset + start, end: offset + end },
  })),
  published: true,
})

export const textAnswer = (
  { question }: AskText,
  { answer, sources }: Answer<Sentence<Span>>,
): ListenAskAnswer => ({
  answer,
  sources: sources.map(({ text: quote, source }) => ({ ...source, quote })),
  kind: question ? 'answer' : 'summary',
})
