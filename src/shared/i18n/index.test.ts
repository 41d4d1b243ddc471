import { afterEach, expect, test, vi } from 'vitest'
import { getLocale, localeTag, type MessageKey, onLocaleChange, setLocale, t, tParts } from '.'

// The language is state of the module, so a test that leaves another one would change the texts of
// the next.
afterEach(() => setLocale('en'))

test('a wrong key, a forgotten argument or one too many does not compile', () => {
  const chosenLater: MessageKey = 'common.save'
  // The condition is always true, yet the type stays a union of both keys, so `t` wants `word` and
  // `count`.
  const either = Math.random() < 2 ? 'bar.learned.one' : 'bar.learned.many'
  t(chosenLater)
  t(either, { word: 'Ravvel', count: 2 })
  t('home.team.start.title', { count: 2, domain: 'example.com' })
  // @ts-expect-error
  expect(t('common.nothing')).toBe('common.nothing')
  // @ts-expect-error
  expect(t('bar.learned.one')).toBe('Added “{word}” to your dictionary')
  // @ts-expect-error
  t('home.team.start.title', { domain: 'example.com' })
  // @ts-expect-error
  t('library.dictionary.import.previewWithDuplicates', { count: 2 })
  // @ts-expect-error
  t('bar.learned.one', { word: 'Ravvel', count: 1 })
  // @ts-expect-error
  tParts('setup.signIn.code.sentTo', { address: 'you@example.com' })
})

test('a change of language reaches every listener once, before setLocale returns', () => {
  // Reading a text inside the listener proves that the new translator is in place before listeners
  // run.
  const heard = vi.fn(() => expect(t('appmenu.edit')).toBe('[Éðíţ ~]'))
  const stop = onLocaleChange(heard)
  setLocale('en')
  expect(heard).not.toHaveBeenCalled()
  setLocale('en-XA')
  expect(heard.mock.calls).toEqual([['en-XA']])
  expect([getLocale(), localeTag(), localeTag('pt-BR')]).toEqual(['en-XA', 'en', 'pt-BR'])
  stop()
  setLocale('en')
  expect(heard).toHaveBeenCalledOnce()
})

test('an element takes its place inside a sentence', () => {
  const word = { bold: 'Ravvel' }
  expect(tParts('bar.learned.one', { word })).toEqual(['Added “', word, '” to your dictionary'])
})
