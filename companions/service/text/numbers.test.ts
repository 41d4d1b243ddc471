/*
 * Holds withDigits to whole sentences. The first table pairs spoken numbers with the digits, signs
 * and times expected for them; the second lists wording that has to come back unchanged.
 */
import { expect, it } from 'vitest'
import { withDigits } from './numbers'

// "Fourteenth" turns into digits while "ten minutes" in the same sentence stays, since a number up
// to ten without a measure keeps its word.
it.each([
  ['we met at two thirty in nineteen ninety nine', 'we met at 2:30 in 1999'],
  ['twenty five people paid three hundred dollars', '25 people paid $300'],
  [
    'I need twenty one-page letters for thirty to forty dollars.',
    'I need 20 one-page letters for $30 to $40.',
  ],
  ['on the fourteenth of march, ten minutes late', 'on the 14th of march, ten minutes late'],
  ['Thirty-five people came at eight forty-five.', '35 people came at 8:45.'],
  [
    'It takes ten to fifteen minutes and costs five dollars and fifty cents.',
    'It takes 10 to 15 minutes and costs $5.50.',
  ],
  [
    'At three p. M. on Friday, or at nine p m. Or at six a. M..',
    'At 3 pm on Friday, or at 9 pm. Or at 6 am.',
  ],
])('writes the numbers of "%s" as people do', (text, digits) => {
  expect(withDigits(text)).toBe(digits)
})

// "Five five five" is no single number: numberIn gives null for it, and the words stay. The same
// holds for "two and four".
it.each([
  'We live at two twenty-one Baker Street.',
  'Take a thirty-second break at ten to twelve.',
  'It is twelve point five, or two million three hundred.',
  'In the nineteen eighties, Twelve Angry Men was old. See Twelfth Night.',
  'Call five five five, one two three.',
  'After nine eleven, it was open between two and four.',
])('leaves "%s" as it was said', (text) => {
  expect(withDigits(text)).toBe(text)
})
