/*
 * Checks the pure helpers for listening with fixed inputs and hand-worked results: source labels,
 * section lookup, download sizes and playback rates. Each test stands alone; they share only the
 * book id, which must stay lower-case hex to be recognised.
 */
import { expect, test } from 'vitest'
import { listenBookOf, listenSourceOf } from './listen'
import { listenSectionAt } from './listen-books'
import { formatDownloadMegabytes, listenDownloadBytes, listenDownloadEstimate } from './listen-downloads'
import { bufferedPlaybackRate, warmAheadCount } from './listen-playback'

const book = '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'

// The old "tovik:" prefix is rewritten before matching, so both schemes give the same labels. With
// a port, "example.com:" parses as a scheme with an empty host, so the whole value is the label.
test.each([
  [null, 'text', 'Pasted text'],
  ['', 'text', 'Pasted text'],
  ['tovik:note/voice/1', 'note', 'Voice note'],
  ['ravvel:note/1', 'note', 'Meeting note'],
  ['ravvel:pdf/1', 'pdf', 'PDF'],
  [`ravvel:book/azw3/${book}`, 'book', 'Kindle book'],
  [`tovik:book/docx/${book}`, 'document', 'Word document'],
  [`ravvel:book/pdf/${book}`, 'pdf', 'PDF'],
  ['https://example.com/Paper.PDF?page=2', 'pdf', 'PDF'],
  ['https://www.example.com/post', 'article', 'example.com'],
  ['example.com/post', 'article', 'example.com/post'],
  ['example.com:8080/post', 'article', 'example.com:8080/post'],
])('knows what %j is', (stored, kind, source) => {
  expect(listenSourceOf(stored)).toEqual({ kind, source })
})

test('reads a stored book only in its exact form', () => {
  expect(listenBookOf(`ravvel:book/epub/${book}`)).toEqual({ format: 'epub', id: book })
  expect(listenBookOf(`ravvel:book/epub/${book.toUpperCase()}`)).toBeNull()
  // "zip" fits the pattern but isn't a listed format.
  expect(listenBookOf(`ravvel:book/zip/${book}`)).toBeNull()
  expect(listenBookOf(null)).toBeNull()
})

test('finds the section that holds a place in a book', () => {
  const sections = [{ start: 0 }, { start: 100 }, { start: 250 }]
  expect([0, 99, 100, 249, 250, 9999].map((offset) => listenSectionAt(sections, offset))).toEqual([
    0, 0, 1, 1, 2, 2,
  ])
  // No sections: the search loop never runs.
  expect(listenSectionAt([], 5)).toBe(0)
})

test('estimates what a download takes', () => {
  expect(listenDownloadBytes(165)).toBe(366_600)
  // A rate of 0 counts as 1: 60 s × 6000 + 40.
  expect(listenDownloadBytes(1, 0)).toBe(360_040)
  expect(listenDownloadEstimate([{ words: 165 }, { words: 0 }])).toEqual({ items: 2, bytes: 366_600 })
  // One byte is raised to 0.1, while 999,999 rounds up to 1.
  const sizes = [0, 1, 450_000, 999_999, 1_500_000, 140_200_000]
  expect(sizes.map(formatDownloadMegabytes)).toEqual(['0', '0.1', '0.5', '1', '2', '140'])
})

test('plays no faster than the audio arrives', () => {
  expect([2, 2.5, 3.5].map(warmAheadCount)).toEqual([1, 2, 3])
  // 1.25 + 0.5 × 0.3 = 1.4.
  expect(bufferedPlaybackRate(2, 0.3, false)).toBe(1.4)
  expect(bufferedPlaybackRate(2, 5, false)).toBe(2)
  // The wanted rate comes back unrounded once the buffer allows more.
  expect(bufferedPlaybackRate(1.33, 5, false)).toBe(1.33)
  expect(bufferedPlaybackRate(3, 0, true)).toBe(3)
  expect(bufferedPlaybackRate(1.2, 0, false)).toBe(1.2)
})
