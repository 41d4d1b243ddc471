export type Rule = [pattern: RegExp, replacement: string]

export const apply = (rules: Rule[], text: string): string =>
  rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text)

/** "The period of the war", "my first house": after one of these words the next is no mark, nor an item's number. */
export const DETERMINERS = 'a|an|the|another|every|my|your|his|its|our|their'

export const notNamed = (said: RegExp): RegExp =>
  new RegExp(`(?<!\\b(?:${DETERMINERS}) ?)${said.source}`, said.flags)

/** "anna@example.com", "https://example.com/anna", "report.pdf" */
export const ADDRESS = /@|:\/\/|\p{L}\.\p{Ll}{2}/u

/** "iPhone" and "github.com" begin small everywhere. */
export const capital = (text: string): string =>
  /^\p{Ll}+(?:\p{Lu}|[\w.-]*@|\.\p{L}{2}|:\/)/u.test(text)
    ? text
    : text.charAt(0).toUpperCase() + text.slice(1)

/** Starts every sentence with a capital. */
export const withCapitals = (text: string): string =>
  text
    .replace(
      /((?:^|\n)(?:• |\d+\. )?|[.?!]\s+)(“?)(\p{Ll})(?!\p{Ll}*\p{Lu})/gu,
      (_, before, quote, letter) => before + quote + letter.toUpperCase(),
    )
    .replace(/\bi\b(?=$|[ ,.?!'’])/g, 'I')

/** "What a day", "What we need is time" */
const QUESTION =
  /^((hi|hello|hey) \S+ )?((and |but |so )?((?:what|where|who|whose|which|why|how)(?! (?:an?|i|you|he|she|it|we|they)\b)|when (?:is|are|was|were|do|does|did|can|could|will|would|should|has|have))\b|(can|could|will|would|do|does|did|is|are|am|was|were|have|has|should|shall|may) (i|you|he|she|it|we|they|this|that|there|anyone|somebody|the|your|my)\b)/

/** Whether a sentence without a mark asks something. */
export const isQuestion = (sentence: string): boolean => QUESTION.test(sentence.toLowerCase())
