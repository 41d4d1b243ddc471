import type { TranscriptLine } from '@ravvel/contract/notes'
import { isQuestion, type Sentence, sentencesIn } from './sentences'

const FILLERS = "(?:oh|uh|um|ah|well|please|it['’]s|that['’]s(?: wrong)?)"
/** How people take something back, or say it in another way. */
const SLIPS =
  "(?:no(?=[^\\w ]| (?:no|sorry|wait|actually|make)\\b)|(?:I['’]m )?sorry|excuse me|oops|my (?:bad|mistake)|wait|hang on|hold on|forget (?:it|that)|actually|I meant?|or rather|rather|make (?:it|that)|scratch that|correction|on second thoughts?|^or|^but|^not|(?<=, )not)"
const SLIP = new RegExp(`\\b${SLIPS}\\b`, 'gi')
const FILLER = new RegExp(`\\b${FILLERS}\\b`, 'gi')
const TAKES_BACK = new RegExp(`^(?:${FILLERS}\\W+)*${SLIPS}\\b`, 'i')
/** Whatever has one of these says something of its own. */
const CLAUSE =
  /\b(?:I|you|he|she|we|they|it|this|that|there|wh\w+|how|let|thanks?|no|not|am|is|was|are|were|has|have|had|will|can|could|should|must|come|look|a (?:minute|second))\b|n['’]t\b|['’](?:s|re|ve|ll|d|m)\b/i
const MOST_WORDS = 6

export const takesBack = (text: string): boolean => TAKES_BACK.test(text)

/** What is left of a sentence without the words that take something back, if it has any. */
const meantBy = (text: string): string | null => {
  const meant = text.replace(SLIP, '')
  return meant === text ? null : meant.replace(FILLER, '').replace(/^\W+|\W+$/g, '')
}

/** "No, sorry, Wednesday." says nothing without what it corrects. */
function corrects(text: string): boolean {
  const meant = meantBy(text)
  return !!meant && !CLAUSE.test(meant) && !text.endsWith('?') && meant.split(/\s+/).length <= MOST_WORDS
}

/** Whose voice it was, nobody can tell: they own no task. */
export const UNKNOWN = 'Somebody'

/** Whether a name is the transcript's own for a voice that nobody has named. */
export const isUnnamed = (speaker: string): boolean =>
  speaker === UNKNOWN || /^(?:Them|Speaker \d+)$/.test(speaker)

/** What was said, sentence by sentence. Who takes something back does so in the same one, for whoever reads it. */
export function spokenIn<Source>(
  transcript: TranscriptLine[],
  sourceOf: (line: TranscriptLine) => Source,
): Sentence<Source>[] {
  const said: Sentence<Source>[] = []
  for (const line of transcript)
    for (const text of sentencesIn(line.text)) {
      const speaker = line.label === 'Them' ? UNKNOWN : (line.label ?? line.speaker)
      const last = said.at(-1)
      const both = last?.speaker === speaker && meantBy(last.text) === '' ? `${last.text} ${text}` : ''
      // "No. Wednesday."
      const next = corrects(both) ? `${said.pop()!.text} ${text}` : text
      const before = corrected(said, speaker)
      if (before && corrects(next)) before.text += ` ${next}`
      else said.push({ text: next, speaker, source: sourceOf(line) })
    }
  return said
}

/** What somebody said last; another one may have nodded since. */
function corrected<S extends Sentence>(said: S[], speaker: string): S | undefined {
  const last = said.at(-1)
  if (!last || last.speaker === speaker) return last
  const before = said.at(-2)
  return before?.speaker === speaker && !isQuestion(last) ? before : undefined
}
