/*
 * Pins down how dictations are grouped into days, how their source is named and how the preview of
 * a row is cut.
 */
import { expect, test } from 'vitest'
import type { HistoryItem, HistorySources } from '../../../shared/records/history'
import { groupHistoryByDay, historyRowPreview, historySourceLabel } from './rows'

const item = (id: string, createdAt: Date, more: Partial<HistoryItem> = {}): HistoryItem => ({
  id,
  formatted: 'Hello',
  raw: 'hello',
  durationMs: 1000,
  createdAt: createdAt.getTime(),
  ...more,
})

test('the dictations of one day form one card under its heading', () => {
  // Months count from 0, so 5 is June. The last two lie a minute apart on either side of local
  // midnight: the calendar day separates them, not the gap.
  const rows = groupHistoryByDay([
    item('c', new Date(2026, 5, 2, 9)),
    item('b', new Date(2026, 5, 2, 0, 0)),
    item('a', new Date(2026, 5, 1, 23, 59)),
  ])
  expect(rows.map((row) => (row.kind === 'group' ? 'day' : [row.item.id, row.top, row.bottom]))).toEqual([
    'day',
    ['c', true, false],
    ['b', false, true],
    'day',
    ['a', true, true],
  ])
  // Two headings and three rows, with no key used twice.
  expect(new Set(rows.map((row) => row.key)).size).toBe(5)
})

/**
 * This device is missing from kinds on purpose of the test: its label has to come from thisKind.
 */
const sources: HistorySources = {
  thisDeviceId: 'me',
  thisKind: 'mac',
  kinds: { phone: 'iphone', box: 'linux' },
}

// An unlisted id and a missing one share a fallback, while without sources the application stands
// alone.
test.each<[string | undefined, HistorySources | null, string]>([
  ['me', sources, 'This Mac · Notes'],
  ['phone', sources, 'iPhone · Notes'],
  ['box', sources, 'Linux PC · Notes'],
  ['unknown', sources, 'Another device · Notes'],
  [undefined, sources, 'Another device · Notes'],
  ['imported:typeless', sources, 'Typeless · Notes'],
  ['me', null, 'Notes'],
])('a dictation from device %s', (deviceId, known, label) => {
  expect(historySourceLabel(item('x', new Date(), { appName: 'Notes', deviceId }), known)).toBe(label)
})

test('a preview has three lines with something on them', () => {
  // The blank line doesn't use up one of the three, so just "four" is cut.
  expect(historyRowPreview('Hi  Jo,\r\n\r\n  two \nthree\nfour')).toBe('Hi Jo,\ntwo\nthree')
})
