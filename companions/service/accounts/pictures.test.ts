/*
 * Builds JPEGs by hand around a generated picture and checks that `withoutNotes` leaves exactly
 * one short note, the side that is up.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withoutNotes } from './pictures'

/**
 * The length counts its own two bytes but not the marker, so "At home" gives 9. It is written in
 * one byte, so a text may have 253 characters at most.
 */
const segment = (marker: number, text: string) =>
  Buffer.concat([Buffer.from([0xff, marker, 0, text.length + 2]), Buffer.from(text, 'latin1')])

/** Notes with one entry: which side is up. */
const LITTLE = 'II*\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0'
const BIG = 'MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0'

test('a photo without its notes is the same picture, with the same side up', () => {
  const file = join(mkdtempSync(join(tmpdir(), 'ravvel-picture-')), 'a.jpg')
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=200x100', '-frames:v', '1', file])
  const [start, rest] = [readFileSync(file).subarray(0, 2), readFileSync(file).subarray(2)]
  const upright = Buffer.concat([start, segment(0xe1, `Exif\0\0${BIG}`), rest])
  for (const notes of [LITTLE, BIG]) {
    const place = [
      segment(0xe1, `Exif\0\0${notes}At home`),
      segment(0xe1, 'http: At home'),
      segment(0xed, 'At home'),
    ]
    // The second picture stands behind the first one's end and must vanish. Both byte orders give
    // the same big-endian note.
    const photo = Buffer.concat([start, ...place, rest, start, ...place, rest])
    expect(withoutNotes(photo).equals(upright)).toBe(true)
  }
  expect(withoutNotes(Buffer.concat([start, segment(0xe1, 'Exif\0\0II*\0'), rest])).includes(rest)).toBe(true)
})
