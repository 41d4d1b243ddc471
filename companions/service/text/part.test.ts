/*
 * Checks how asPart fits a dictation to the text on both sides of the cursor. The first table
 * lists sentences that have to lose their capital, their end mark or both; its language only
 * decides whether the English rules apply. The second, always English, lists dictations that have
 * to stay whole.
 */
import { expect, it } from 'vitest'
import { asPart } from './part'

// In German, "Das" becomes small because "das" also stands in the text around it, while "Graue"
// has no such proof and keeps its capital.
it.each([
  ['en', 'The house is ', 'Very.', ' old.', 'very'],
  ['en', 'We meet on ', 'Wednesday.', ' in Paris.', 'Wednesday'],
  ['en', 'I saw ', 'Priya.', ' today.', 'Priya'],
  ['en', 'We met in ', 'New York.', ' in May.', 'New York'],
  ['en', 'I like ', 'Apples.', '.', 'apples'],
  ['en', 'Hi ', 'Tom.', ', are you there?', 'Tom'],
  ['en', 'Hey can you ', 'Send me the file.', ' today?', 'send me the file'],
  ['en', 'I think that ', 'Tomorrow?', ' I will come.', 'tomorrow'],
  ['en', 'We need ', 'About.', ' 60 chairs.', 'about'],
  ['en', 'Bring cups, plates, ', 'Forks, etc.', ' and come.', 'forks, etc.'],
  ['de', 'Das Haus ', 'Das alt ist.', ', das gehört Anna.', 'das alt ist'],
  ['de', 'Das alte, ', 'Graue.', ' Haus ist schön.', 'Graue'],
  ['zh', '这栋房子', '很。', '旧。', '很'],
])(
  'makes a dictation part of the sentence around it (%s): "%s[%s]%s"',
  (language, beforeText, said, afterText, part) => {
    expect(asPart(said, { beforeText, afterText }, language === 'en')).toBe(part)
  },
)

// A row stays whole when nothing follows the cursor, when a stop or a line break comes before it,
// or when two sentences were said.
it.each([
  ['It is late. ', 'Very late.', ' See you.'],
  ['Hi Tom, ', 'Thanks for the report.', ' I will read it.'],
  ['The house is ', 'Very old.', undefined],
  ['The house is old ', 'Very old.', ' See you soon.'],
  ['The house is old\n', 'Very.', 'old'],
  ['The house is ', 'Very. Really.', ' old.'],
])('leaves a sentence of its own whole: "%s[%s]%s"', (beforeText, said, afterText) => {
  expect(asPart(said, { beforeText, afterText }, true)).toBe(said)
})
