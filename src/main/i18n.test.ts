/*
 * Checks which language wireUiLanguage settles on and when it tells the windows, with the
 * computer's languages, the override and the pages' question all faked.
 */
import type { UiLocale } from '@ravvel/i18n'
import { afterEach, expect, test, vi } from 'vitest'
import { setLocale, t } from '../shared/i18n'
import { wireUiLanguage } from './i18n'

// The locale is shared by the whole module, so one test's language would otherwise reach the next.
afterEach(() => setLocale('en'))

function wired(computer: { languages?: string[]; override?: string } = {}) {
  let pagesAsk: () => UiLocale = () => 'en'
  const tellWindows = vi.fn()
  const applyUiLanguage = wireUiLanguage({
    preferredLanguages: () => {
      // Missing languages make the call throw, unlike an empty list; both cases must end at the
      // application's nl-BE, shown as nl.
      if (!computer.languages) throw new Error('not on this platform')
      return computer.languages
    },
    applicationLocale: () => 'nl-BE',
    override: computer.override,
    textsOf: (locale) => ({ 'common.save': `Save in ${locale}` }),
    answerPages: (answer) => {
      pagesAsk = answer
    },
    tellWindows,
  })
  // Looks up pagesAsk when called, so it uses the function that answerPages handed over and not
  // the first "en".
  return { applyUiLanguage, tellWindows, pagesAsk: () => pagesAsk() }
}

// An empty override leaves the stored choice in force, but an unknown one, such as xx, leads to
// the computer's language and not to the stored ja.
test.each([
  { stored: 'system', languages: ['sv-SE', 'de-DE'], shown: 'de' },
  { stored: undefined, languages: [], shown: 'nl' },
  { stored: 'system', languages: undefined, shown: 'nl' },
  { stored: 'ja', languages: ['fr-FR'], shown: 'ja' },
  { stored: 'ja', languages: ['fr-FR'], override: '', shown: 'ja' },
  { stored: 'ja', languages: ['fr-FR'], override: 'en-XA', shown: 'en-XA' },
  { stored: 'ja', languages: ['fr-FR'], override: 'en-xa', shown: 'fr' },
  { stored: 'ja', languages: ['fr-FR'], override: 'pt-PT', shown: 'pt-BR' },
  { stored: 'ja', languages: ['fr-FR'], override: 'xx', shown: 'fr' },
])('$stored on a computer in $languages with the override $override shows $shown', (computer) => {
  const { applyUiLanguage, pagesAsk } = wired(computer)
  expect(applyUiLanguage(computer.stored)).toBe(computer.shown)
  expect(pagesAsk()).toBe(computer.shown)
})

test('windows hear of a change when its texts are here, and of nothing else', () => {
  const { applyUiLanguage, tellWindows } = wired({ languages: ['ko-KR'] })
  // Translating inside the call proves that the new texts are in place before windows hear of
  // them.
  tellWindows.mockImplementation(() => t('common.save'))
  applyUiLanguage('system')
  // The system choice already gave ko, so this changes nothing and must not be told.
  applyUiLanguage('ko')
  expect(tellWindows.mock.calls).toEqual([['ko']])
  expect(tellWindows).toHaveReturnedWith('Save in ko')
})
