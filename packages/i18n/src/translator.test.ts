/*
 * Checks how language tags are matched and negotiated, how a translator falls back to English,
 * what the pseudo-locale looks like and how durations read. The tests share no state, and each
 * table puts its cases side by side.
 */
import { expect, test } from 'vitest'
import { formatDuration } from './format'
import { matchLocale, negotiateLocale, resolveLocale } from './negotiate'
import { pseudoLocalize } from './pseudo'
import { createTranslator } from './translator'

// The last row holds tags that must match nothing, the pseudo-locale's among them.
test.each([
  ['zh-Hans', ['zh-hans', 'zh-CN', 'zh-Hans-TW', 'zh', 'zh-SG']],
  ['zh-Hant', ['zh_TW', 'zh-HK', 'zh-MO', 'zh-Hant-CN']],
  ['pt-BR', ['pt-br', 'pt-PT', 'pt']],
  ['de', ['de-AT']],
  ['ja', ['ja_JP']],
  ['fr', [' FR ']],
  ['en', ['en-US']],
  [undefined, ['en-XA', 'EN-xa', 'sv-SE', 'nb', '', undefined, 'system']],
])('%s is meant by %j', (locale, tags) => {
  expect(tags.map(matchLocale)).toEqual(tags.map(() => locale))
})

test('the first language that we have wins, and English when there is none', () => {
  expect(negotiateLocale(['sv-SE', 'de-CH', 'fr-FR'])).toBe('de')
  expect(negotiateLocale(['sv-SE'])).toBe('en')
  expect(resolveLocale('PT-br', ['fr-FR'])).toBe('pt-BR')
  expect(resolveLocale('xx', ['fr-FR'])).toBe('fr')
  expect(resolveLocale('system', ['zh-TW'])).toBe('zh-Hant')
})

test('English stands in for a missing text, in the numbers and plurals of the language', () => {
  const days = '{count, plural, one {# day} other {# days}}'
  const catalogs = { en: { days, save: 'Save' }, pl: { save: 'Zapisz' } }
  const polish = createTranslator(catalogs, 'pl')
  // The English pattern is formatted by Polish rules, hence the decimal comma in "1234,5".
  expect([polish.t('save'), polish.t('days', { count: 1234.5 })]).toEqual(['Zapisz', '1234,5 days'])
  // Plain objects inherit "constructor", so this key shows that only a catalog's own entries
  // count.
  expect([polish.t('no.such.key'), polish.t('constructor'), polish.has('days')]).toEqual([
    'no.such.key',
    'constructor',
    true,
  ])
  const pseudo = createTranslator(catalogs, 'en-XA')
  expect([pseudo.t('save'), pseudo.t('no.such.key')]).toEqual(['[Šáṽé ~]', 'no.such.key'])
})

test.each([
  ['Settings', '[Šéţţíñĝš ~~~]'],
  ['Edit', '[Éðíţ ~]'],
  ['', '[ ~]'],
  ['日本 42…', '[日本 42… ~~]'],
  ['-'.repeat(90), `[${'-'.repeat(90)} ${'~'.repeat(31)}]`],
])('the pseudo-locale shows %s as %s', (text, shown) => {
  expect(pseudoLocalize(text)).toBe(shown)
})

// At most two units are shown, and a zero is dropped: 7325 is 2 hr, 2 min and 5 sec, of which the
// seconds go, while 3601 keeps only its hour.
test.each([
  [-5, '0 sec'],
  [45, '45 sec'],
  [60, '1 min'],
  [90, '1 min 30 sec'],
  [3601, '1 hr'],
  [7325, '2 hr 2 min'],
])('%d seconds read as %s', (seconds, text) => {
  expect(formatDuration('en', seconds)).toBe(text)
})
