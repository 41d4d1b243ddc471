/*
 * Fixes how a dictated text gets its final form. Tables of input and result cover the snippets and
 * the style options each on their own; the last group runs both through `forDictation`, where
 * their order matters. The snippets are shared by both parts, and several of them compete for the
 * same words.
 */
import { describe, expect, it, test } from 'vitest'
import type { StyleOptions, StyleRow } from '../../shared/records/library'
import { applyPicked, expandSnippets, forDictation } from './apply'

const snippet = (phrase: string, expansion: string, visibility: 'private' | 'shared' = 'private') => ({
  phrase,
  expansion,
  visibility,
})

/**
 * "my address at work" has 18 characters and is tried before "my address" with 10; of the two
 * equal phrases, the private one wins over the shared one. The signs in "US$& $1 $$" would mean
 * something in a replacement string, so they show that the text goes in as it is. "?!" has nothing
 * that can be spoken and so matches nothing.
 */
const SNIPPETS = [
  snippet('my address', 'Elm Street 4'),
  snippet('my address at work', 'Dock 7'),
  snippet('my address', 'Head Office', 'shared'),
  snippet('e mail sig', '-- Ana'),
  snippet('follow-up note', 'Thanks for your time.'),
  snippet('price', 'US$& $1 $$'),
  snippet('नाम', 'Asha'),
  snippet('地址', '北京'),
  snippet('c++ (new)', 'C++26'),
  snippet("that's all", 'Bye'),
  snippet('?!', 'never'),
  snippet('can you send', 'Can you send me the report?'),
  snippet('clause twelve', 'Rent is due.'),
  snippet('kind regards', 'Kind regards,\nAna Ruiz'),
  snippet('acme corp', 'ACME Corp'),
]

// A phrase that is the whole text takes its punctuation along: "My address?" loses the question
// mark. Within a sentence, the stop stays unless the saved text ends in one or closes a letter.
// "e, mail sig" stays, since just blanks and hyphens may stand between the words of a phrase, and
// so does 地址 between other letters. "Kind regards, Ana Ruiz." already has all of the saved text
// and isn't doubled.
test.each([
  ['Here is my address at work.', 'Here is Dock 7.'],
  ['My address, and MY  ADDRESS.', 'Elm Street 4, and Elm Street 4.'],
  ['My address?', 'Elm Street 4'],
  ['So that’s all, thanks', 'So Bye, thanks'],
  ['Add the E-mail  sig here', 'Add the -- Ana here'],
  ['Add the e, mail sig', 'Add the e, mail sig'],
  [
    'Send a follow up note, then a Follow-up Note',
    'Send a Thanks for your time., then a Thanks for your time.',
  ],
  ['The price is right, the prices are not', 'The US$& $1 $$ is right, the prices are not'],
  ['मेरा नाम यह है, नामों की सूची', 'मेरा Asha यह है, नामों की सूची'],
  ['我的地址在', '我的地址在'],
  ['地址。', '北京'],
  ['地址', '北京'],
  ['Use C++ (new) today', 'Use C++26 today'],
  ['…', '…'],
  ['As in clause 12, please', 'As in Rent is due., please'],
  ['Thanks for your help. Kind regards.', 'Thanks for your help. Kind regards,\nAna Ruiz'],
  ['Thanks for your help.\n\nKind regards,', 'Thanks for your help.\n\nKind regards,\nAna Ruiz'],
  ['Thanks. Kind regards, Ana Ruiz.', 'Thanks. Kind regards, Ana Ruiz.'],
  ['I work at acme corp.', 'I work at ACME Corp.'],
])('expands the snippets of "%s"', (text, expanded) => {
  expect(expandSnippets(text, SNIPPETS)).toBe(expanded)
})

// Before punctuation, just the blank after the emoji counts: "job 🎉!" closes up to "job!", while
// "va 👍 ?" keeps one blank. A text of nothing but emoji stays. For capitals, "Dr." and "3." don't
// end a sentence, so "Smith" and "Mai" keep theirs.
test.each<[StyleOptions, string, string]>([
  [{ emoji: 'leftOut' }, 'Great job 🎉!', 'Great job!'],
  [{ emoji: 'leftOut' }, 'Done 🎉🎉\nNext 👩🏽‍💻 step 🇩🇪 🏴󠁧󠁢󠁥󠁮󠁧󠁿', 'Done\nNext step'],
  [{ emoji: 'leftOut' }, '🎉 Hi👋 all\n• ❤️ Ana', 'Hi all\n• Ana'],
  [
    { emoji: 'leftOut' },
    'Acme™ report: ☎ 5, the .env  file. Ça va ?',
    'Acme™ report: ☎ 5, the .env  file. Ça va ?',
  ],
  [{ emoji: 'leftOut' }, 'Ça va 👍 ? Oui', 'Ça va ? Oui'],
  [{ emoji: 'leftOut' }, '👍', '👍'],
  [{ capitals: 'off' }, 'Thanks. See you', 'thanks. see you'],
  [{ capitals: 'off' }, 'Hola. ¿Vienes?', 'hola. ¿vienes?'],
  [{ capitals: 'off' }, "I'm here. OK then. I think L'été", "I'm here. OK then. I think L'été"],
  [{ capitals: 'off' }, "• Élan\n• L'été\n\n1. A dog", "• élan\n• l'été\n\n1. a dog"],
  [{ capitals: 'off' }, 'Ask Dr. Smith. On 3. Mai', 'ask Dr. Smith. on 3. Mai'],
  [
    { capitals: 'on' },
    'at 5 p.m. on Monday, z. B. ein Kuchen. ok',
    'At 5 p.m. on Monday, z. B. ein Kuchen. Ok',
  ],
  [{ capitals: 'on' }, 'thanks. see you\n- [ ] élan\niPhone', 'Thanks. See you\n- [ ] Élan\niPhone'],
  [
    { punctuation: 'light' },
    'Done.\nNext step. \r\n好。\nWait...\nReally?',
    'Done\nNext step \r\n好\nWait...\nReally?',
  ],
])('applies %o', (picked, text, styled) => {
  expect(applyPicked(text, picked)).toBe(styled)
})

// The tone alone brings this about, without any picked option; a picked 'full' outranks it. The
// stop of "p.m." belongs to the abbreviation and stays.
test('leaves out the last stops of a casual text of any kind, unless its person wants them', () => {
  const casual = { kind: 'email', tone: 'casual' } as const
  const said = 'I’ll send it. See you at 5 p.m.\n\nBest.'
  expect(applyPicked(said, {}, undefined, casual)).toBe('I’ll send it. See you at 5 p.m.\n\nBest')
  expect(applyPicked(said, { punctuation: 'full' }, undefined, casual)).toBe(said)
})

// Any line without a point sets the count back to 0, so the blank line makes "c" number 1 again.
test('numbers each list anew', () => {
  const text = '• a\n• b\n\n• c\nd'
  expect(applyPicked(text, {}, { finalPeriod: true, lists: 'numbers' })).toBe('1. a\n2. b\n\n1. c\nd')
})

describe('a dictation', () => {
  // Without `set`, the row would count as not saved and be passed over.
  const messaging: StyleRow = { kind: 'messaging', tone: 'casual', picked: { capitals: 'off' }, set: true }
  const library = {
    words: ['Ravvel'],
    styles: [messaging],
    snippets: SNIPPETS,
    proposed: new Set(['can you send', 'my address']),
    styleFormatting: { finalPeriod: true, lists: 'bullets' as const },
  }
  const slack = forDictation(library, { name: 'Slack' })

  it('takes the style of the application', () => {
    expect(slack.style).toEqual({ kind: 'messaging', tone: 'casual' })
    // The style comes first: "send my address" has lost its capital and stop before the address
    // goes in, which keeps its own capitals.
    expect(slack.finish('Send my address.', false)).toBe('send Elm Street 4')
  })

  it('gets saved texts as they were saved', () => {
    const snippets = [snippet('my title', 'Ana Ruiz, Ph.D.\nAcme 🎉')]
    const picked = { capitals: 'off', emoji: 'leftOut' } as const
    const styles = [{ ...messaging, picked }]
    const { finish } = forDictation({ ...library, snippets, styles }, { name: 'Slack' })
    // If the snippet went in before the style, its emoji would be taken out with the spoken one.
    expect(finish('Use my title. 🎉', false)).toBe('use Ana Ruiz, Ph.D.\nAcme 🎉')
  })

  it('goes on in its own words where we had proposed its beginning as the phrase of a snippet', () => {
    // Both phrases in `proposed` were suggested, but just this one begins its own expansion, so it
    // is left alone within a sentence. Said as the whole text, it still expands.
    expect(slack.finish('Can you send me the bill?', false)).toBe('can you send me the bill?')
    expect(slack.finish('Can you send?', false)).toBe('Can you send me the report?')
  })

  it('gets only its snippets when the service applied a style of the person', () => {
    // With true, the picked options are skipped: the capital and the stop stay despite the casual
    // tone.
    expect(slack.finish('Send my address.', true)).toBe('Send Elm Street 4.')
  })

  it('leaves the style to the service where the person saved none', () => {
    const other = forDictation(library, null)
    expect(other.style).toBeNull()
    // No saved style means no picked options, and `finalPeriod` is true, so the stop stays.
    expect(other.finish('Send it.', false)).toBe('Send it.')
  })
})
