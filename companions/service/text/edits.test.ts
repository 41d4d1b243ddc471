/*
 * Pins down what `edited` answers to a spoken instruction, in one table for each kind of outcome:
 * the text changes and the reason is null, the instruction isn't understood, or it is understood
 * but changes nothing. The last two must return the text exactly as it was and differ only in how
 * the reason begins. Together they hold the rule that an instruction is carried out completely or
 * not at all. The rows share one sample mail, from which many expected results are derived by
 * replacing just the part that should change.
 */
import { expect, it } from 'vitest'
import { edited } from './edits'

/**
 * The stops in "10 a.m." and "Dr." end no sentence, and neither the greeting nor the closing
 * counts as one. So the first sentence is "We meet at 10 a.m. in the big room." and the last is
 * the one about the slides, which takes its blank line along. "really" is the one word that
 * shortening drops here.
 */
const MAIL =
  'Hi Tom,\n\nWe meet at 10 a.m. in the big room. Bring Dr. Jones.\n\nThe slides are really late.\n\nBest regards,\nAnna'

// Several rows come in pairs that differ in one decision. "Change Tom to Tim and make it shorter"
// is two steps, because a verb follows "and", while "salt and pepper" stays one replacement.
// "Warmer and shorter" is done in the order of `CHANGES`, not in the order spoken, so shortening
// comes first.
it.each([
  ['Delete the last sentence.', MAIL, MAIL.replace('\n\nThe slides are really late.', '')],
  [
    'Can you remove the first sentence, please?',
    MAIL,
    MAIL.replace('We meet at 10 a.m. in the big room. ', ''),
  ],
  [
    'Delete the last sentence.',
    'I am late. Wait.\n\nThanks and best regards,\nTom',
    'I am late.\n\nThanks and best regards,\nTom',
  ],
  ['delete the last sentence', 'see you at nine. bring cups', 'see you at nine.'],
  ['Make it shorter.', MAIL, MAIL.replace('really ', '')],
  ['Shorten this a little, please.', 'I think that we really should go.', 'We should go.'],
  ['Put it in one paragraph.', MAIL, MAIL.replace('Jones.\n\n', 'Jones. ')],
  ['Replace Tom with Tim, please.', MAIL, MAIL.replace('Tom', 'Tim')],
  ['Change Tom to Tim and make it shorter.', MAIL, MAIL.replace('Tom', 'Tim').replace('really ', '')],
  ['Change 10 a.m. to 11 a.m.', 'At 10 a.m. in town.', 'At 11 a.m. in town.'],
  ['Um, turn this list into a numbered list.', '• Milk\n• Eggs', '1. Milk\n2. Eggs'],
  ['Replace milk with salt and pepper.', 'Buy milk.', 'Buy salt and pepper.'],
  ['Replaced Friday with Monday.', 'See you on Friday.', 'See you on Monday.'],
  ['replace monday with friday', 'See you on Monday. Monday is fine.', 'See you on Friday. Friday is fine.'],
  ['Write my brother instead of Tom.', 'Tom called. I saw Tom.', 'My brother called. I saw my brother.'],
  ['make this warmer and shorter', 'Hello Tom. I will really not be late.', 'Hi Tom. I won’t be late.'],
  ['Please make this a bit more formal.', 'Hi Tom, I can’t.', 'Hello Tom, I cannot.'],
  [
    'Make it a numbered list.',
    'Hi Tom,\n\nWe meet at 10 a.m. in town. Bring cups.\n\nThanks,\nAnna',
    'Hi Tom,\n\n1. We meet at 10 a.m. in town\n2. Bring cups\n\nThanks,\nAnna',
  ],
  ['numbered list', 'Buy:\n• Milk\n• Eggs', 'Buy:\n1. Milk\n2. Eggs'],
  ['Turn this into a list.', 'Milk, bread and eggs.', '• Milk\n• Bread\n• Eggs'],
  ['Turn this into bullet points.', 'We need milk and eggs.', 'We need:\n• Milk\n• Eggs'],
  ['Clean it up.', 'It  is late.', 'It is late.'],
  ['Fix the capitals.', 'we meet at 10 a.m. in town. i’m late.', 'We meet at 10 a.m. in town. I’m late.'],
  ['Remove the exclamation marks.', 'Hi Tom!\n\nReally?! Great!! a != b', 'Hi Tom,\n\nReally? Great. a != b'],
  ['Change twenty dollars to thirty dollars.', 'It is $20, not $20.50.', 'It is $30, not $20.50.'],
  ['Change two thirty to three thirty.', 'We meet at 2:30.', 'We meet at 3:30.'],
  ['Change 2:30 to 3:30.', 'We meet at 2:30.', 'We meet at 3:30.'],
  ['Replace one eighty with two hundred.', 'I weigh one eighty.', 'I weigh 200.'],
  ['Remove the second sentence.', 'One is here. Two is late. Three waits.', 'One is here. Three waits.'],
  ['Delete the word blue.', 'The blue car is blue. Blue is nice.', 'The car is. Is nice.'],
  ['Remove the name Anna, please.', 'Tom, Anna, Eva came. Thanks, Anna!', 'Tom, Eva came. Thanks!'],
  ['Add a comma after Paris.', 'In Paris we met.', 'In Paris, we met.'],
  ['Add a full stop after the word Paris.', 'I like Paris we met there.', 'I like Paris. We met there.'],
  ['Replace Anna with Maria.', 'Ask Anna: anna@a.org, a.org/anna.', 'Ask Maria: anna@a.org, a.org/anna.'],
  ['Change a.org to b.org.', 'Ask anna@a.org.', 'Ask anna@b.org.'],
  ['Replace Anna with Eva.', 'Ask anna@a.org.', 'Ask Eva@a.org.'],
  ['Delete the name Anna.', 'Ask Anna at anna@a.org.', 'Ask at anna@a.org.'],
  ['Add a comma after Anna.', 'Hi Anna see anna@a.org.', 'Hi Anna, see anna@a.org.'],
  [
    'Change May to June.',
    'May I come in May? May is fine, I may.',
    'May I come in June? June is fine, I may.',
  ],
  ['Replace mark with Tom.', 'Mark is late. Please mark it.', 'Tom is late. Please mark it.'],
  ['Change May to could.', 'I may be late.', 'I could be late.'],
  ['Replace apple with banana.', 'An apple, or an old apple.', 'A banana, or an old banana.'],
  ['Replace French with Italian.', 'We need a French hour.', 'We need an Italian hour.'],
  ['Replace Madrid with Alicante.', 'Voy a Madrid.', 'Voy a Alicante.'],
  ['Delete the word old.', 'It is an old house.', 'It is a house.'],
  ['Delete the word however.', 'However, it is late.', 'It is late.'],
  ['Replace can with could.', 'I can go, and Tom can’t.', 'I could go, and Tom can’t.'],
  ['Replace anna@a.org with maria@a.org.', 'Ask anna@a.org.', 'Ask maria@a.org.'],
  ['Delete the second sentence.', '1. Call Tom\n2. Write\n3. Eat\n\n1. Go', '1. Call Tom\n2. Eat\n\n1. Go'],
  ['Delete the first sentence.', '1. Call Tom.\n2. Write.', '1. Write.'],
  ['Delete the first sentence.', '1. Call Tom. He waits.\n2. Write.', '1. He waits.\n2. Write.'],
  ['Change it to upper case.', 'See https://a.org/b now.', 'SEE https://a.org/b NOW.'],
])('%s', (instruction, text, result) => {
  // A row starts with the instruction, `edited` takes the text first. Both are strings, so the
  // type checker wouldn't notice if they were swapped.
  const answer = edited(text, instruction)
  // Either form of apostrophe is accepted from the code, but the expected texts have to be written
  // with the curly one. Comparing the whole answer also makes sure that no reason is given.
  expect({ ...answer, text: answer.text.replaceAll("'", '’') }).toEqual({ text: result, reason: null })
})

// Tom, Anna and the slides do occur in the mail, so these rows fail at understanding and not for
// want of a match. "Delete Tom" is refused because only "the word", "the name" or "the phrase"
// makes clear that no more than the wording is meant. One part that isn't understood, such as
// "translate it", spoils the whole instruction.
it.each([
  'Make it less formal.',
  'Don’t make it shorter.',
  'Not so formal.',
  'Is this too formal?',
  'He said make it shorter.',
  'Make the first sentence shorter.',
  'Make it shorter and translate it.',
  'Make it shorter, but not too formal.',
  'Replace Tom with Tim, and Anna with Eva.',
  'Replace Tom with Tim and translate it.',
  'Replace Tom with Tim because he left.',
  'Change Tom to somebody different.',
  'Change the slides to Friday.',
  'Delete Tom.',
  'Delete everything.',
  'Fix the grammar.',
  'Write a friendly answer.',
  'Teh.',
])('leaves a text alone and says so: %s', (instruction) => {
  expect(edited(MAIL, instruction)).toEqual({ text: MAIL, reason: expect.stringMatching(/^I only know/) })
})

// Bob isn't in the mail, so even the shortening that would have worked is dropped. "Friendly but
// professional" cancels itself out and leaves no step at all, which must not pass for "Nothing
// needed". That answer is kept for steps that are exact, such as lower case for a text that is
// already small.
it.each([
  ['Delete the last sentence.', 'Hi Tom,\n\nOnly this.\n\nThanks,\nAnna', /^I found nothing/],
  ['Delete the last sentence.', 'Hola, Ana,\n\nYa voy.\n\nSaludos,\nLuis', /^I found nothing/],
  ['Replace Bob with Tim and make it shorter.', MAIL, /^I found nothing/],
  ['Make it friendly but professional.', MAIL, /^I found nothing/],
  ['Make it a list.', 'Tom and Anna are late.', /^I found nothing/],
  ['Add a comma after Paris.', 'Paris or Paris?', /^I found nothing/],
  ['Shorter.', 'I think so. It’s not just a really old car. Thank you very much.', /^I found nothing/],
  ['Clean it up.', 'if (a) {\n  return  b\n}', /^I found nothing/],
  ['All lowercase, please.', 'see you', /^Nothing needed/],
])('says why nothing changed: %s', (instruction, text, reason) => {
  expect(edited(text, instruction)).toEqual({ text, reason: expect.stringMatching(reason) })
})
