/*
 * Pins down the pure rules behind the library pages with tables of inputs and exact results: the
 * order of entries, the one-line preview, the reading of snippet imports and the preview of
 * writing styles. Nothing is rendered and no bridge is called. One table reads the translation
 * catalogs themselves, so a reworded import hint that the parser no longer recognises fails here.
 */
import { expect, it } from 'vitest'
import type { StyleKind, StyleOptions, StyleTone } from '../../../shared/records/library'
import { type Entry, type Sort, shortened, sorted } from './list-rules'
import { parseSnippetImport } from './snippet-import'
import { applyStylePreview, PRESETS } from './style-preview'

// “alpha” and Beta share createdAt 1, so the 'newest' row also checks the tie: gamma comes first
// with 2, then the other two in alphabetical order.
it.each<[Sort, string]>([
  ['az', '“alpha” Beta gamma'],
  ['za', 'gamma Beta “alpha”'],
  ['newest', 'gamma “alpha” Beta'],
])('sorts %s without minding quotes and capitals', (sort, order) => {
  // The cast lets an entry carry just the two fields that sorting reads.
  const entry = (text: string, createdAt: number) =>
    ({ text, createdAt }) as unknown as Entry & { text: string }
  const items = [entry('Beta', 1), entry('“alpha”', 1), entry('gamma', 2)]
  expect(
    sorted(items, sort, ({ text }) => text)
      .map(({ text }) => text)
      .join(' '),
  ).toBe(order)
})

// In the last row the blanks stand at 5, 11 and so on up to 59 and 65. The cut falls at 59, and
// the comma left at the end goes before the ellipsis is added.
it.each([
  ['a\n b', 'a b'],
  [`${'x'.repeat(70)}`, `${'x'.repeat(64)}…`],
  [`${'word, '.repeat(20)}`, `${'word, '.repeat(9)}word…`],
])('shortens %j for a row', (text, line) => {
  expect(shortened(text)).toBe(line)
})

// The row with the byte order mark covers several rules at once: its header is skipped, a line
// break inside quotes survives, BYE loses to the earlier bye, and a record without an expansion is
// dropped. The row after the semicolon one shows that column names count as a header in the first
// record alone.
it.each([
  ['my calendar -> cal.example.com', false, [['my calendar', 'cal.example.com']]],
  ['sign off\tBest, Sam', false, [['sign off', 'Best, Sam']]],
  [
    'phrase,expansion\n“home”,"12 Market Street, Portland",x',
    false,
    [['home', '12 Market Street, Portland']],
  ],
  ['\uFEFFPhrase,Text\r\nbye,"Best,\nSam"\r\nBYE,again\r\nonly', true, [['bye', 'Best,\nSam']]],
  ['Phrase;Text\r\nbye;Best, Sam', true, [['bye', 'Best, Sam']]],
  [
    'a,b\nphrase,text',
    true,
    [
      ['a', 'b'],
      ['phrase', 'text'],
    ],
  ],
  [`long,${'x'.repeat(10_001)}`, true, []],
])('finds the snippets in %j (CSV: %s)', (text, isCsv, pairs) => {
  const found = parseSnippetImport(text, isCsv)
  expect(found.map(({ phrase, expansion }) => [phrase, expansion])).toEqual(pairs)
})

it.each([
  ['de', 'Phrase,Text'],
  ['es', 'frase,texto'],
  ['fr', 'phrase,texte'],
  ['it', 'frase,testo'],
  ['ja', 'フレーズ,テキスト'],
  ['ko', '문구,텍스트'],
  ['nl', 'zin,tekst'],
  ['pl', 'fraza,tekst'],
  ['pt-BR', 'frase,texto'],
  ['zh-Hans', '短语,文本'],
  ['zh-Hant', '短語,文字'],
])('takes the columns that the hint names in %s for no snippet', async (code, columns) => {
  const { default: texts } = await import(`../../../shared/i18n/catalog/${code}/library.json`)
  // The hint must name these columns literally, because people copy them from there into their
  // files.
  expect(texts['library.snippets.import.hint']).toContain(columns)
  expect(parseSnippetImport(columns, true)).toEqual([])
})

// `picked` overrides the preset of the tone and `change` overrides the formatting, so a row names
// just what differs from the defaults.
it.each<[string, StyleKind, StyleTone, StyleOptions, object, string]>([
  ['hey, late. can we start', 'messaging', 'casual', { capitals: 'on' }, {}, 'Hey, late. Can we start 🙂'],
  ['late. can we start', 'messaging', 'casual', { punctuation: 'full' }, {}, 'late. can we start? 🙂'],
  [
    'Hi Dana,\n\nsent it\n\nSam',
    'email',
    'casual',
    { punctuation: 'full' },
    {},
    'Hi Dana,\n\nsent it.\n\nSam',
  ],
  ['Plan\n• It moved.\n• Done.', 'docs', 'formal', {}, { finalPeriod: false }, 'Plan\n• It moved\n• Done'],
  ['少し遅れる 今度でいい', 'messaging', 'casual', { punctuation: 'full' }, {}, '少し遅れる 今度でいい？ 🙂'],
  ['Wait...', 'email', 'neutral', {}, { finalPeriod: false }, 'Wait...'],
  ['A\n• b\n• c\nD\n• e', 'email', 'neutral', {}, { lists: 'numbers' }, 'A\n1. b\n2. c\nD\n1. e'],
  ['Ask NASA if I can. Thanks.', 'email', 'neutral', { capitals: 'off' }, {}, 'ask NASA if i can. thanks.'],
])('shows %j (%s, %s) with %j and %j', (sample, kind, tone, picked, change, shown) => {
  const formatting = { finalPeriod: true, lists: 'bullets' as const, ...change }
  const options = { ...PRESETS[tone], ...picked }
  expect(applyStylePreview(sample, { kind, tone, options, formatting })).toBe(shown)
})
