/*
 * Checks the listening helpers together: the library's rows and their search, durations and
 * speeds, links and voice ids, and the way from chunk details to a place in the sound and the time
 * left. Everything runs on plain values, with expected texts in English.
 */
import type { ListenListRow } from '@ravvel/contract/core-module'
import { expect, it } from 'vitest'
import { parseChunkMeta } from './chunk-meta'
import { isValidVoiceId } from './ids'
import { extractWebHost, looksLikeLink } from './links'
import { seekTo } from './place'
import { progressOf, secondsLeft } from './reading'
import { listenRows, rowOf } from './rows'
import { clock, durationWord, nextSpeed } from './times'

/**
 * Months count from 0, so this is May 6. Noon keeps that date in time zones less than twelve hours
 * from UTC.
 */
const DAY = Date.UTC(2026, 4, 6, 12)
/**
 * With the default 165 words a minute, 1650 words take 10 minutes, so position 4500 of 9000 leaves
 * 5.
 */
const item = (id: string, over: Partial<ListenListRow> = {}): ListenListRow => ({
  id,
  title: `Title ${id}`,
  originalTitle: null,
  sourceUrl: null,
  wordCount: 1650,
  bodyLength: 9000,
  positionChars: 0,
  finishedAt: null,
  createdAt: DAY,
  updatedAt: DAY,
  ...over,
})

it('lists what was played last first, then the newest', () => {
  // "begun" was created last but sorts by its update time, behind "playing". "heard" is finished
  // whatever its position says.
  const rows = listenRows([
    item('heard', { finishedAt: 1, positionChars: 9000 }),
    item('old'),
    item('new', { createdAt: DAY + 1 }),
    item('begun', { positionChars: 1, createdAt: DAY + 9 }),
    item('playing', { positionChars: 1, updatedAt: DAY + 5 }),
  ])
  expect(rows.map(({ id }) => id)).toEqual(['playing', 'begun', 'new', 'old', 'heard'])
})

it('finds items by title, by the title they came with, by website and by kind', () => {
  const items = [
    item('a', { title: 'Tides', originalTitle: 'Café notes' }),
    item('b', { sourceUrl: 'https://www.harbour.example/post' }),
    item('c', { sourceUrl: 'ravvel:book/docx/3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11' }),
  ]
  const found = (query: string) => listenRows(items, { query }).map(({ id }) => id)
  // "pasted" finds the item without a source, through its label.
  expect(['cafe', 'HARBOUR', 'pasted', 'whale'].map(found)).toEqual([['a'], ['b'], ['a'], []])
  // People never see how we note where a file is.
  expect(['example/post', 'word', 'book', 'ravvel', '3f1c'].map(found)).toEqual([['b'], ['c'], [], [], []])
})

it('says where an item is from, and how much of it is left', () => {
  const row = (over: Partial<ListenListRow>, options = {}) => rowOf(item('a', over), options)
  expect(row({ sourceUrl: 'https://www.harbour.example/post', positionChars: 4500 })).toMatchObject({
    kind: 'article',
    from: 'harbour.example · May 6',
    host: 'harbour.example',
    at: 50,
    left: '5 min left',
  })
  const sourceUrl = 'tovik:book/epub/3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'
  // The item itself holds its first pages alone.
  expect(row({ sourceUrl, positionChars: 250 })).toMatchObject({ at: null, left: '' })
  // The book's own totals replace the item's: 250 of 1000 characters is 25%, and three quarters of
  // 120 minutes is 1 h 30 min.
  const book = { bookId: 'b', chars: 1000, minutes: 120, cover: true }
  expect(row({ sourceUrl, positionChars: 250 }, { book })).toMatchObject({
    sourceUrl: sourceUrl.replace('tovik', 'ravvel'),
    from: 'EPUB · May 6',
    at: 25,
    left: '1 h 30 min left',
    cover: true,
  })
})

// Only totals from 60 minutes up are split into hours, so 59.5 rounds to "60 min".
it.each([
  [0.2, '1 min'],
  [59.4, '59 min'],
  [59.5, '60 min'],
  [61, '1 h 1 min'],
  [119.7, '2 h'],
  [120, '2 h'],
])('%s minutes read %s', (minutes, text) => {
  expect(durationWord(minutes)).toBe(text)
})

// The steps run 5, 0.5, 0.8 and back to 1. An unlisted speed is found at -1, and the step after
// that is the first entry, 1.
it.each([
  [5, 0.5],
  [0.8, 1],
  [1.1, 1],
])('reads at %s and then at %s', (speed, next) => {
  expect(nextSpeed(speed)).toBe(next)
})

it.each([
  [492, '8:12'],
  [59.2, '1:00'],
  [-3, '0:00'],
])('%s seconds read %s', (seconds, text) => {
  expect(clock(seconds)).toBe(text)
})

it.each([
  ['example.com', true, 'example.com'],
  [' HTTPS://www.Example.com/a?b=c ', true, 'example.com'],
  ['example.com:8080/paper.PDF', true, null],
  ['www.localhost', true, null],
  ['http://127.0.0.1/', true, null],
  ['Hello. World', false, null],
  ['ravvel:note/1', false, null],
  ['', false, null],
])('%j is a link: %s, of the website %s', (text, isLink, host) => {
  expect([looksLikeLink(text), extractWebHost(text)]).toEqual([isLink, host])
})

it('finds the place in the sound that belongs to a place in the text', () => {
  const chunks = [
    { start: 5, end: 10 },
    { start: 10, end: 30 },
  ]
  // Position 15 lies 5 into a chunk of 20, hence 0.25. Places outside the text are held to its
  // start or end.
  expect([0, 5, 15, 99].map((at) => seekTo(chunks, at))).toEqual([
    { index: 0, fraction: 0 },
    { index: 0, fraction: 0 },
    { index: 1, fraction: 0.25 },
    { index: 1, fraction: 1 },
  ])
  expect(seekTo([], 7)).toEqual({ index: 0, fraction: 0 })
})

it('knows how long a reading takes, from what the service says or from its length alone', () => {
  const exact = parseChunkMeta(
    '[{"id":"a","chars":31,"seconds":2},{"id":"b","chars":0,"seconds":-1},{}]',
    [],
    99,
  )
  expect(exact).toEqual([
    { id: 'a', chars: 31, seconds: 2 },
    { id: 'b', chars: 1, seconds: 0 },
  ])
  // An entry lacking fields is dropped, which leaves no list and brings in the estimate: 140
  // first, then (450 - 140) / 2 = 155 each.
  const guessed = parseChunkMeta('[{"id":"a"}]', ['a', 'b', 'c'], 450)
  expect(guessed.map(({ chars }) => chars)).toEqual([140, 155, 155])
  const heard = { index: 1, at: 5, duration: 10 }
  // 5 seconds remain of the current chunk and 155 / 15.5 = 10 follow; at double speed that makes
  // 7.5.
  expect(secondsLeft(guessed, heard, 2)).toBe(7.5)
  expect(progressOf(guessed, heard)).toBeCloseTo((140 + 77.5) / 450)
  expect(secondsLeft(guessed, { ...heard, index: 3 }, 1)).toBe(0)
})

// Blanks around an id are trimmed first; then 2 to 40 characters are allowed, so "x" and 41
// letters both fail.
it('takes no voice id that could lead elsewhere', () => {
  expect(['claire', ' b2_c ', 'x', '../x', 'a/b', 'a'.repeat(41), 7].map(isValidVoiceId)).toEqual([
    true,
    true,
    ...Array(5).fill(false),
  ])
})
