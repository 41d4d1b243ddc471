/*
 * Checks how asWished shapes one fixed English message by wishes in plain words. The first table
 * names a passage that must then appear, the second lists wishes that must change nothing. The
 * rest turns to other languages, where changes meant for English are held back, and to the
 * examples that the application itself shows.
 */
import { readFileSync } from 'node:fs'
import { LOCALES } from '@ravvel/i18n'
import { expect, it } from 'vitest'
import { EN } from '../../../src/shared/i18n/catalog'
import { asWished } from './wishes'

/**
 * Offers a greeting, "very", an exclamation mark, a short form and a list to change, and "a.m.",
 * whose dots must outlast "No full stops".
 */
const TEXT =
  'Hello Anna,\n\nI am very late! We don’t meet at 10 a.m. in town.\n\nPlease bring:\n• Cups\n• The cake'

it.each([
  ['friendly and short, no exclamation marks', 'Hi Anna,\n\nI’m late. We don’t meet'],
  ['Tone: friendly\n- no exclamation points\n- British spelling', 'Hi Anna,\n\nI’m very late. We don’t'],
  ['British spelling, numbered lists, short paragraphs', '1. Cups\n2. The cake'],
  ['warm but brief, no contractions, sign off with “Best, Sam”', 'Hi Anna,\n\nI am late! We do not meet'],
  ['all lowercase, short lines, no sign-off', 'hello anna,\n\ni am very late!'],
  ['I’d like my emails to sound a bit more professional, please.', 'We do not meet at 10 a.m. in town.'],
  ['Polite and to the point', 'I am late! We do not meet'],
  ['Never be stiff, keep it short', 'I am late! We don’t meet'],
  ['No full stops', 'I am very late! We don’t meet at 10 a.m. in town\n'],
  ['Please never use exclamation marks!', 'I am very late. We'],
])('writes as its person wished: %s', (wishes, part) => {
  expect(asWished(TEXT, wishes).replaceAll("'", '’')).toContain(part)
})

// One known word isn't enough. "Formal. Only with customers." stays one sentence, as no sentence
// ends before "only", and that limit then discards "formal" too. In "Avoid slang, all caps", the
// denial carries over to "all caps", which has no verb of its own.
it.each([
  'Don’t use bullet points.',
  'Never use all caps.',
  'Don’t write in lowercase',
  'Not too casual',
  'Less formal',
  'I don’t want it to sound formal. Do not be friendly.',
  'Don’t be formal and short',
  'Avoid slang, all caps, and long sentences',
  'No slang, all caps or emojis',
  'Write like I talk. Don’t make it too formal.',
  'Friendly but professional',
  'Friendly tone, but formal greeting',
  'lowercase but keep names capitalized',
  'Formal, contractions are fine',
  'Formal when I write to my boss, otherwise casual',
  'If the mail goes to customers, be formal.',
  'For clients: formal. For friends: casual.',
  'Formal. Only with customers.',
  'Be formal, unless it’s Anna',
  'Customers:\n- formal\n- no contractions',
  'My boss gets formal emails',
  'Formal? Not sure yet.',
  'Don’t use all capitals',
  'I like it when people are friendly and short',
  'Only use capital letters for names',
  'Short sentences. One paragraph per idea.',
  'Make lists when I list things',
  'Split long texts into paragraphs',
  'Replace “late” with “early”',
  'Delete the last sentence if it is just thanks',
  'Fix typos but don’t change my wording',
  'keep my exact words, wrap commands in backticks',
  'alles kleingeschrieben, außer Namen',
  'Keine Ausrufezeichen bei Kunden',
])('leaves a text alone where it doesn’t understand all: %s', (wishes) => {
  expect(asWished(TEXT, wishes)).toBe(TEXT)
})

it('makes no English of other languages', () => {
  expect(asWished('Hi Anna, bis morgen!', 'formal, no exclamation marks', false)).toBe('Hi Anna, bis morgen.')
  expect(asWished('¡Hola Ana!\n\n¡Ven ya!', 'no exclamation marks', false)).toBe('Hola Ana,\n\nVen ya.')
  expect(asWished('Super ! Viens.', 'sans points d’exclamation', false)).toBe('Super. Viens.')
  // A small letter follows the mark, so it ends no sentence and stays.
  expect(asWished('Tape ! et un mot.', 'sans points d’exclamation', false)).toBe('Tape ! et un mot.')
})

const catalogs = new URL('../../../src/shared/i18n/catalog/', import.meta.url)
const EXAMPLES = /^library\.style\.instructions\.placeholder\./
const withoutLead = (example: string) =>
  example.replace(/^(?:e\.g\.|z\. B\.|p\. ej\.,|ex\.\s?:|es\.|bijv\.|np\.|예:|例：|例如：)\s*/, '')

it.each(LOCALES.filter((code) => code !== 'en'))(
  'does what the application gives as examples in %s',
  (code) => {
    const texts = JSON.parse(readFileSync(new URL(`${code}/library.json`, catalogs), 'utf8'))
    const keys = Object.keys(texts).filter((key) => EXAMPLES.test(key))
    // Without this, renamed keys would leave two empty lists, which are equal, and the test would
    // pass without trying anything.
    expect(keys).toHaveLength(5)
    const shaped = (all: Record<string, string>) =>
      keys.map((key) => [key, asWished(TEXT, withoutLead(all[key]!), false)])
    // Both sides use the same keys and leave out changes for English, so a translated example must
    // do exactly what its English wording does.
    expect(shaped(texts)).toEqual(shaped(EN))
  },
)
