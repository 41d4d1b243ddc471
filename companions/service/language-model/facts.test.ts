/*
 * Holds `madeUpIn` to both of its duties: to stay silent where a text tells the same as its source
 * in other words, and to name what the source doesn't hold. The rows of both tables run from the
 * text to the source. They cross languages, spellings and ways to write a number, since a check
 * that is too strict would throw away good answers.
 */
import { beforeAll, expect, it } from 'vitest'
import { madeUpIn } from './facts'
import { learnLanguages } from './languages'

// `languageOf` has no tables before this, and each call of `madeUpIn` begins with it.
beforeAll(learnLanguages)

it.each([
  ['We need 40 chairs at 15:00.', 'forty chairs, at three p.m.'],
  ['It costs 8,000 euros and 40k a year.', 'eight thousand, forty thousand a year'],
  ['In 1990, on the 21st.', 'nineteen ninety, the twenty-first'],
  ['Das kostet 23 Euro, um 10:30 Uhr.', 'dreiundzwanzig Euro, um halb elf'],
  ['Il y a 97 places.', 'quatre-vingt-dix-sept places'],
  ['Cuesta 531 euros.', 'quinientos treinta y un euros'],
  ['Sono 28 persone.', 'ventotto persone'],
  ['Przyjdzie 23 gości.', 'dwadzieścia trzy osoby'],
  ['会議は3時、35人です。', '三時、三十五人'],
  ['Wir treffen uns um 2:45 Uhr.', 'at a quarter to three'],
  ['Lunch is at 11:30.', '昼休みは十一時半です。'],
  ['See you on Thursday or Friday.', 'see u thurs or fri'],
  ['Wir sehen uns am Montag im Mai.', 'See you on Monday in May.'],
  ['1. Milk\n2. Eggs\n3. Bread', 'milk, eggs and bread'],
  ['Spotkanie z Tomkiem w środę.', 'W środę przychodzi Tomek.'],
  ['Czy mógłby Pan przysłać fakturę?', 'przyślij fakturę'],
  ['Gentile Signora, La ringrazio.', 'grazie'],
  ['Am Mittwoch in Frankfurt.', 'am Mitwoch in Frankfrut'],
  ['Quick Update: mark the date. Will you come?', 'come and mark the date'],
  ['Dear Anna, may I come? Unfortunately, I can’t.', 'anna, can i come'],
])('finds in “%s” nothing that “%s” doesn’t tell', (text, source) => {
  expect(madeUpIn(text, source)).toEqual([])
})

// The whole list is compared, so a second, wrong finding fails as well. Many rows are near misses:
// "halb elf" is 10:30, which passes above, and 11:30 must not.
it.each([
  ['I want to go to Rome at 6.', 'I want to go to Rome at 7.', '6'],
  ['We need 14 chairs.', 'forty chairs', '14'],
  ['We need fifteen chairs.', '50 chairs', 'fifteen'],
  ['Wir treffen uns um 11:30 Uhr.', 'um halb elf', '11:30'],
  ['Es kommen zwölf Leute.', 'Es kommen zwei Leute.', 'zwölf'],
  ['Nos vemos el jueves en casa.', 'Nos vemos el martes en casa.', 'jueves'],
  ['The launch is in April.', 'Der Start ist im August.', 'April'],
  ['See you on Thursday.', 'See you on Tuesday.', 'Thursday'],
  ['I will ask Petra about it.', 'I will ask Ines about it.', 'Petra'],
  ['We meet with Mark.', 'We meet with Tom.', 'Mark'],
  ['Tim sends the offer.', 'Tom sends the offer.', 'Tim'],
  ['Lukas schickt das Angebot.', 'Jonas schickt das Angebot.', 'Lukas'],
  ['On a rendez-vous avec Hugo à Lyon.', 'On a rendez-vous avec Hugo à Nice.', 'Lyon'],
  ['山田さんに送ります。', '田中さんに送ります。', '山田'],
])('finds what “%s” has made of “%s”', (text, source, word) => {
  expect(madeUpIn(text, source)).toEqual([word])
})

// Number words without spaces can be split in many ways, so a careless search would take far
// longer with each word more. The "x" keeps the source from ending with a number word.
it('reads a text of nothing but number words in no time', () => {
  const started = performance.now()
  madeUpIn('quatre-vingt'.repeat(500), `${'dix-sept'.repeat(700)}x`)
  expect(performance.now() - started).toBeLessThan(2000)
})
