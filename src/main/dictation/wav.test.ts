/*
 * Runs the functions that salvage, slice and search recordings against real WAV files, and
 * `piecesOf` on plain numbers. The file tests share one path, so they write it anew with
 * `writeWav` before they patch samples at 44 + ms * 32.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { writeWav } from './testing/rig'
import { piecesOf } from './uploads'
import { pauseBefore, salvage, sliceWav } from './wav'

const dir = mkdtempSync(join(tmpdir(), 'ravvel-wav-'))
const path = join(dir, 'a.wav')
afterAll(() => rmSync(dir, { recursive: true }))

it('cuts a part out of a recording, to its end at most', async () => {
  writeWav(path, 1000)
  const bytes = readFileSync(path)
  bytes.writeInt16LE(1234, 44 + 700 * 32)
  writeFileSync(path, bytes)
  const slice = readFileSync(await sliceWav(path, 700, 5000))
  // From 700 ms only 300 ms are left, so the slice holds 300 * 32 = 9600 bytes and its header says
  // so, not the 4300 ms asked for.
  expect([slice.readUInt32LE(4), slice.readUInt32LE(40), slice.length]).toEqual([36 + 9600, 9600, 9644])
  expect(slice.readInt16LE(44)).toBe(1234)
})

it('reads the length of a recording whose header was never finished', async () => {
  writeWav(path, 1500)
  expect(await salvage(path)).toBe(1500)
  expect(readFileSync(path).readUInt32LE(40)).toBe(48_000)
  writeWav(path, 0)
  expect(await salvage(path)).toBeNull()
  expect(await salvage(join(dir, 'none.wav'))).toBeNull()
})

it('finds the last pause before a moment', async () => {
  writeWav(path, 20_000)
  const bytes = readFileSync(path)
  const speak = (fromMs: number, toMs: number) => {
    for (let at = 44 + fromMs * 32; at < 44 + toMs * 32; at += 2) bytes.writeInt16LE(3000, at)
  }
  speak(0, 13_000)
  speak(13_400, 20_000)
  writeFileSync(path, bytes)
  // The search starts at 10_000 in steps of 200 ms. Steps 15 and 16 are silent; the last one's
  // middle is 10_000 + 16.5 * 200.
  expect(await pauseBefore(path, 20_000)).toBe(13_300)
  expect(await pauseBefore(path, 12_000)).toBe(12_000)
})

// 400_000 is passed over because 530_000 still lies within 270_000 of the cut at 265_000. The last
// row is exactly 270_000 long, so it stays whole.
it.each([
  [
    'at the last cut that fits',
    0,
    600_000,
    [100_000, 265_000, 400_000, 530_000],
    [265_000, 530_000, 600_000],
  ],
  ['at the limit without one', 0, 600_000, [], [270_000, 540_000, 600_000]],
  ['not at all when it is short', 5000, 275_000, [100_000], [275_000]],
])('cuts %s', (_, from, to, cuts, ends) => {
  const pieces = piecesOf(from, to, cuts)
  expect(pieces.map(([, end]) => end)).toEqual(ends)
  expect(pieces[0]![0]).toBe(from)
})
