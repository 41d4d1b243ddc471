/*
 * Checks which announcements become lists and which sentences with a colon or a number stay as
 * they are. English goes through asEnglishList, which also tries announcements said without a
 * colon; other languages go straight to asList with their own task words.
 */
import { expect, it } from 'vitest'
import { asEnglishList, asList } from './lists'

// The third column leaves out the announcing line. Tasks get a box, "First, … second, …" gets
// numbers, and points come only when the number said fits: "three winners" with three names.
it.each([
  ['en', 'To do: book a room, tell Anna what I need.', '- [ ] Book a room\n- [ ] Tell Anna what I need'],
  [
    'en',
    'Here’s my to do list: ask Tom, Anna, and Ben about Friday, and call Eva.',
    '- [ ] Ask Tom, Anna, and Ben about Friday\n- [ ] Call Eva',
  ],
  [
    'en',
    'To do: invite Anna, Ben, and the neighbours, and call Eva.',
    '- [ ] Invite Anna, Ben, and the neighbours\n- [ ] Call Eva',
  ],
  ['en', 'Here is what we have to do: call Tom and write to Anna.', '- [ ] Call Tom\n- [ ] Write to Anna'],
  ['en', 'The three winners: Tom, Anna, and Ben.', '• Tom\n• Anna\n• Ben'],
  ['de', 'Heute noch zu tun: Brot kaufen, Anna anrufen.', '- [ ] Brot kaufen\n- [ ] Anna anrufen'],
  ['en', 'To do: Call Tom. Write to Anna.', '- [ ] Call Tom\n- [ ] Write to Anna'],
  ['en', 'Please:\nFirst, wash it. Second, boil it. See you.', '1. Wash it\n2. Boil it\n\nSee you.'],
  ['en', 'What is missing? First, milk. Second, eggs.', '1. Milk\n2. Eggs'],
  ['it', 'Da fare: chiamare Anna, pagare i fornitori.', '- [ ] Chiamare Anna\n- [ ] Pagare i fornitori'],
  ['fr', 'À faire : appeler Anne, payer le loyer.', '- [ ] Appeler Anne\n- [ ] Payer le loyer'],
  [
    'pl',
    'Do zrobienia: kupić chleb, na który czeka Ania, i czytać.',
    '- [ ] Kupić chleb, na który czeka Ania\n- [ ] Czytać',
  ],
  ['ja', 'やること：牛乳を買う、電話する。では、また。', '- [ ] 牛乳を買う\n- [ ] 電話する\n\nでは、また。'],
])('lists the tasks of a text in "%s": %s', (language, said, tasks) => {
  const list = language === 'en' ? asEnglishList(said) : asList(said, language)
  // The announcement ends at the first colon or question mark and must come back unchanged above
  // the list.
  expect(list).toBe(`${/^.*?[:：?]/.exec(said)}\n${tasks}`)
})

it.each([
  ['en', 'The three things you should bring are a towel, a hat and some water.'],
  ['en', 'The two points you make are good, add them to the list.'],
  ['en', 'You know what to do: call me, and I’ll come.'],
  ['en', 'There is nothing to do: the shop is closed, and Anna is away.'],
  ['en', 'To do: ask Tom, Anna, and Ben about Friday.'],
  ['en', 'My tasks are done: I’m free, and I can come.'],
  ['nl', 'Je weet wat je te doen staat: bel me, en ik kom.'],
  ['de', 'Du weißt, was zu tun ist: ruf an, und ich komme.'],
  ['es', 'Hola a todos: mañana no hay reunión, nos vemos el lunes.'],
  ['pl', 'Wyślij to do Anny: ona czeka, a Tomek nie.'],
  ['pt', 'Isto é fácil para fazer: ovos, leite e farinha.'],
])('leaves a sentence in "%s" as it was said: %s', (language, said) => {
  // "The two points you make are good, add them" gets a colon on trial; with one item after it no
  // list results, so the text as said must return.
  expect(language === 'en' ? asEnglishList(said) : asList(said, language)).toBe(said)
})
