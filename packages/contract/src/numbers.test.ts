/*
 * Runs whole sentences through `withDigits` and compares the complete result, so one wrong number
 * anywhere in a sentence fails its case. The first table holds phrases whose reading is clear
 * enough to rewrite; the second holds look-alikes that must come back untouched. A pattern
 * loosened for the first table can therefore break the second.
 */
import { expect, it } from 'vitest'
import { withDigits } from './numbers'

// The replacements build on one another: "ten to fifteen" first becomes "ten to 15", and only the
// digits after "to" let the range step write 10. Likewise "5 dollars" must become "$5" before "and
// 50 cents" can join it as "$5.50".
it.each([
  ['we met at two thirty in nineteen ninety nine', 'we met at 2:30 in 1999'],
  ['twenty five people paid three hundred dollars, all three per cent', '25 people paid $300, all 3%'],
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
  ['Twenty fifteen-year-olds waited until twelve o’ five.', 'Twenty 15-year-olds waited until 12:05.'],
  [
    'See you at three p.m. Please ask. Or at four p.m. Friday, five p.m. Eastern time. At six p.m. Central Park closes.',
    'See you at 3 pm. Please ask. Or at 4 pm Friday, 5 pm Eastern time. At 6 pm. Central Park closes.',
  ],
  [
    'Move it from two thirty to three thirty. Push the call to four thirty. I moved here in twenty-fifteen.',
    'Move it from 2:30 to 3:30. Push the call to 4:30. I moved here in 2015.',
  ],
  [
    'On March fifteenth, nineteen ninety-nine, around two thirty p.m.',
    'On March 15th, 1999, around 2:30 pm.',
  ],
])('writes the numbers of "%s" as people do', (text, digits) => {
  expect(withDigits(text)).toBe(digits)
})

// "Thirty-second" stays because no "of" follows "second", and "nineteen" stays because "eighties"
// comes after it.
it.each([
  'We live at two twenty-one Baker Street.',
  'Take a thirty-second break at ten to twelve.',
  'It is twelve point five, or two million three hundred.',
  'In the nineteen eighties, Twelve Angry Men was old. See Twelfth Night.',
  'Call five five five, one two three.',
  'We need 2 PM candidates by Friday.',
  'After nine eleven, it was open between two and four.',
  'It costs nineteen ninety-nine, at a price of nineteen fifty, or nineteen euros fifty.',
  'I weigh around one eighty. Turn it to three fifty. It was at seven ninety.',
  'In the nineteen hundreds, two thousand, three hundred dollars were much for two or three hundred people.',
  'It weighs between one twenty and one forty pounds, said two fifteen year old girls, by two fifteen year old boys.',
  'Read for twenty twenty-five minutes. It is twelve oh five. It costs nineteen, ninety nine.',
])('leaves "%s" as it was said', (text) => {
  expect(withDigits(text)).toBe(text)
})
