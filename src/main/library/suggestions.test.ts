/*
 * Feeds short made-up dictations to detectRepeatedSnippets and compares the suggestions, each
 * flattened to a string of kind, count, phrase and text. The cases cover what is recognised, what
 * is left out, and the order and limit of the answer.
 */
import { expect, test } from 'vitest'
import { detectRepeatedSnippets } from './suggestions'

/**
 * The empty raw text makes no difference while there is a formatted one. The position serves as
 * id, so each text is a dictation of its own.
 */
const dictations = (...texts: string[]) =>
  texts.map((text, index) => ({ id: String(index), formatted: text, raw: '' }))

const suggest = (
  texts: string[],
  snippets: Array<{ phrase: string; expansion: string }> = [],
  dismissed?: Set<string>,
) =>
  detectRepeatedSnippets(dictations(...texts), snippets, dismissed).map(
    ({ kind, count, phrase, expansion }) => `${kind} ${count} ${phrase}: ${expansion}`,
  )

const address = 'ana.ruiz@example.com'

test.each([
  [
    'an address in three dictations',
    [`Mail ${address}.`, `To ${address}`, address],
    [`email 3 my email: ${address}`],
  ],
  ['an address that one dictation repeats', [`${address} ${address} ${address}`, address, 'x'], []],
  [
    'a link, whatever ends its sentence',
    ['See https://cal.com/ana.', 'https://cal.com/ana now', 'cal.com/ana, https://cal.com/ana'],
    ['link 3 my calendar: https://cal.com/ana'],
  ],
  [
    'a sign-off with its name',
    ['One.\n\nBest,\nAna Ruiz', 'Two, too.\nBest,\nAna Ruiz ', 'Best,\nAna Ruiz'],
    ['signoff 3 sign off: Best,\nAna Ruiz'],
  ],
  ['a short sign-off', ['a\nThanks!', 'b\nThanks!', 'c\nThanks!'], []],
  ['a sentence', Array(3).fill("I don't know, sorry!"), ["phrase 3 i don't know: I don't know, sorry!"]],
  ['a sentence in Hindi', Array(3).fill('मेरा नाम आशा है।'), ['phrase 3 मेरा नाम आशा: मेरा नाम आशा है।']],
])('suggests %s', (_name, texts, suggestions) => {
  expect(suggest(texts)).toEqual(suggestions)
})

test('what the person has or has refused isn’t suggested, and no phrase twice', () => {
  // Of the four addresses only d is left: a is a snippet's text in other capitals, b is a
  // snippet's phrase, c was refused. 'My email' is in use, so d gets number 2. The whole line is a
  // repeated phrase too, but it contains d and is dropped.
  const texts = Array(3).fill('a@example.com b@example.com c@example.com d@example.com')
  const snippets = [
    { phrase: 'My email', expansion: 'A@example.com' },
    { phrase: 'b@example.com', expansion: 'else' },
  ]
  expect(suggest(texts, snippets, new Set(['c@example.com']))).toEqual(['email 3 my email 2: d@example.com'])
})

test('the five most frequent come first, and none that is part of another', () => {
  const links = ['aaaa', 'bb', 'ccc', 'dd', 'eeeee', 'ffffff'].map((path) => `https://example.com/${path}`)
  const text = links.join(' ')
  // The last link is in five texts and leads. The other links and the address are in three each;
  // links go before addresses and shorter before longer, so 'eeeee' comes sixth and, like the
  // address, falls out.
  const found = suggest([text, text, text, `${links[5]} and ${address}`, `${links[5]}, ${address}`, address])
  expect(found).toEqual([
    `link 5 my link: ${links[5]}`,
    `link 3 my link 2: ${links[1]}`,
    `link 3 my link 3: ${links[3]}`,
    `link 3 my link 4: ${links[2]}`,
    `link 3 my link 5: ${links[0]}`,
  ])
})
