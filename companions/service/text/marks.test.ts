/*
 * Runs each sentence through phrasesOf and then format, and compares the whole resulting string.
 * The first table holds sentences where words such as "period" or "new line" are ordinary speech,
 * or where a doubled word is meant, so the output has to equal the input. The second pairs a
 * dictation with the text it stands for. As both stages run, a row can also depend on steps beyond
 * the spoken marks, such as the stop that ends "What we need is time".
 */
import { expect, it } from 'vitest'
import { format, phrasesOf } from './format'

const written = (said: string) => format(phrasesOf(said))

// Each row holds an exception that a wider pattern would break. "A sudden full stop" keeps its
// words because "a" and one more word stand before them, while "your help full stop." in the other
// table becomes a mark.
it.each([
  'The day-to-day work has some one-time costs.',
  'Any one of you can come, every one of them. No job is for any one man or any one company.',
  'At any one moment, every one degree counts.',
  'I told you you were right. Check in in the morning.',
  'Uh-huh, that works.',
  'Change the last bullet point on slide four.',
  'There is a big question mark over the budget.',
  'She launched a brand-new line of shoes, a brand new line.',
  'It is a whole new line of work. There is a new bullet point in the draft.',
  'This bullet point is short. Add another comma.',
  'New line.',
  'github.com is down, ask sam@example.com.',
  'Wait.. is that true?',
  'My quote unquote friend was late. She missed her period.',
  'Send comma-separated lists to https://example.org/url.',
  'There is no notice period. In which waiting period?',
  'There was no cooling-off period, no trial period, and no warranty period.',
  'Is there a minimum rental period? Payments are due after the grace period.',
  'She is on probation period. I have maths in second period, and he in third period.',
  'There’s a five day review period. It’s peak period, so book now.',
  'Nike’s new line looks great. Chapter two’s next paragraph is long.',
  'We are hiring new line managers. Please add new line items to the invoice.',
  'How many open quotes do we have?',
  'We close quotes after a month.',
  'The train came to a sudden full stop.',
])('leaves "%s" as it was said', (said) => {
  expect(written(said)).toBe(said)
})

// The commas around "new line" go with it: a break drops the commas before it, takes in those
// after it, and gives the next word a capital, hence "at last\nEggs."
it.each([
  ['Any one can come, every one is here.', 'Anyone can come, everyone is here.'],
  ['She is in her ninety s.. The nineteen ninety s.', 'She is in her nineties. The nineteen nineties.'],
  ['He said open quote I am late close quote. Then he left.', 'He said “I am late”. Then he left.'],
  ['Hello. New line.', 'Hello.'],
  ['First of all,, thank you.. Wait...', 'First of all, thank you. Wait...'],
  ['Dear Tom comma new line', 'Dear Tom,'],
  ['Comma.', ','],
  ['What we need is time', 'What we need is time.'],
  ['Thanks for your help full stop.', 'Thanks for your help.'],
  [
    'Thanks for the mail period new paragraph milk next bullet point eggs',
    'Thanks for the mail.\n\nMilk\n• Eggs',
  ],
  ['Milk comma bread, at last, new line, eggs.', 'Milk, bread, at last\nEggs.'],
])('takes "%s" for what it means', (said, text) => {
  expect(written(said)).toBe(text)
})
