/*
 * Checks which words the dictionary learns from a correction, first with correctedTerms alone,
 * then through the HTTP routes of a running test service. The table passes text before and after
 * an edit straight to the function, so it needs no database or language detection. The second test
 * goes through sign-in, extraction and the list of learned ids, where the words already known and
 * the detected language count too.
 */
import { expect, test } from 'vitest'
import { TestService } from './accounts/testing'
import { correctedTerms } from './dictionary'

// Each row holds the pasted text, the edited text and the terms expected in the order of the
// edited text. "Jon" to "John" is learned because one letter of four differs, and at most half
// may; "Tuesday" for "Monday" isn't, as days are ordinary words.
test.each([
  ['meet Jon at 5', 'meet John at 5', ['John']],
  ['we use ravel for it. the rest', 'We use Ravvel for it. The rest', ['Ravvel']],
  ['ask Mr. Johnson about it', 'ask Mr. Jonsson about it', ['Jonsson']],
  ['open i phone and pie torch', 'open iPhone and PyTorch', ['iPhone', 'PyTorch']],
  ['see you on Monday', 'see you on Tuesday with Ana', []],
  ['we meet', 'we met', []],
  ['it’s on Tuesday in June, i think', 'it’s on Thursday in July, I think', []],
  ['see ravvel on friday, in the api', 'see Ravvel on Friday, in the API', ['Ravvel']],
  ['ask the teams about chapter two', 'ask the Teams about Chapter two', []],
  [
    'we should bring the color samples to the center before friday.',
    'Hello Tom, the office is closed. Please ask Carla for the keys.',
    [],
  ],
])('"%s" corrected to "%s" teaches %j', (pasted, edited, terms) => {
  // Without the third argument the text doesn't count as German, so a capital inside a sentence is
  // enough, while a sentence's first word needs one after its first letter: "We" teaches nothing.
  expect(correctedTerms(pasted, edited)).toEqual(terms)
})

test('a learned word belongs to the person, and isn’t learned again', async () => {
  const service = await TestService.start()
  const ada = await service.signIn('ada@example.com')
  // The defaults teach "John"; each later call changes only what it is about.
  const teach = (existingWords: string[] = [], pasted = 'meet Jon', edited = 'meet John') =>
    ada.call<{ added: Array<{ id: string; term: string }> }>('POST /v1/dictionary/extract', {
      signal: 'post_paste_edit',
      pasted,
      edited,
      existingWords,
    })
  const { added } = await teach()
  expect(added).toEqual([{ id: expect.any(String), term: 'John' }])
  expect(await ada.call('GET /v1/dictionary/auto')).toEqual({ ids: [added[0]!.id] })
  // The route compares with the words sent along and with dismissed terms, not with its own table
  // of learned words, so this call has to name the word itself. Case doesn't matter: "john" keeps
  // "John" out.
  expect(await teach(['john'])).toEqual({ added: [] })
  // In German each noun has a capital.
  const german = ['Die anderen Zeiten stehen auf git hub.', 'Die anderen Seiten stehen auf GitHub.'] as const
  // "Seiten" differs from "Zeiten" by one letter and has a capital, so only the detected German
  // keeps it from being special. "GitHub" has a capital inside, and with three of six letters
  // differing from "git" it is just similar enough.
  expect((await teach([], ...german)).added).toMatchObject([{ term: 'GitHub' }])
  await service.close()
})
