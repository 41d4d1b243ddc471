/*
 * Checks how long a voice print is kept, by searching the service's data file and its log for the
 * print's encoded bytes. A played voicePrints gives the same numbers for each sound, so there is
 * one known text to look for. The tests share one service, so each has to end with no print left,
 * or the next would find the old one.
 */
import { readFileSync } from 'node:fs'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import type { VoicePrints } from '../speech/voice-prints'
import { Meetings } from './testing'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

const numbers = Float32Array.of(0.1234, 0.5678, 0.9012)
/**
 * Encoded just as keepPrints stores it: the raw bytes of the 32-bit numbers in base64.
 */
const kept = Buffer.from(numbers.buffer).toString('base64')
const voicePrints = { of: async () => ({ numbers, spokenMs: 2000 }), close() {} } as unknown as VoicePrints

const NOTE = { kind: 'meeting', title: '', body_text: '' }

let meetings: Meetings
let anna: Someone

beforeAll(async () => {
  meetings = await Meetings.start({ voicePrints })
  await later(0)
})
afterAll(() => meetings.service.close())

/** Whether a print stands anywhere in the service's file, or in the log beside it. */
const isKept = () =>
  ['', '-wal'].some((part) => readFileSync(meetings.service.dataFile + part).includes(kept))

it('a voice print is in no export, no answer and no note', async () => {
  const { id } = await meetings.written(anna, ['> I will send the report tomorrow.'])
  expect(isKept()).toBe(true)
  for (const call of ['GET /v1/me/export', `GET /v1/notes/${id}`])
    expect(JSON.stringify(await anna.call(call))).not.toMatch(/print|[A-Za-z0-9+/]{16}=/)
  await anna.call(`DELETE /v1/notes/${id}`)
})

it.each<[string, (id: string) => unknown]>([
  ['its note is deleted', (id) => anna.call(`DELETE /v1/notes/${id}`)],
  [
    'another device has deleted its note',
    (id) => meetings.push(anna, 'note', id, { ...NOTE, deleted_at: meetings.service.now() }),
  ],
  ['its recording can’t be resumed any more', () => later(30 * MINUTE)],
])('a voice print goes when %s', async (_, happen) => {
  const { id } = await meetings.written(anna, ['> I will send the report tomorrow.'])
  // The write-up has cut the time to 30 minutes, so the print still stands after 29. In the last
  // case another 30 make 59.
  await later(29 * MINUTE)
  expect(isKept()).toBe(true)
  await happen(id)
  expect(isKept()).toBe(false)
})

it('a voice print waits for the rest of a recording, but not for ever', async () => {
  // Recorded but never written up, so the full seven days apply: kept after 6, gone after 6 + 1.
  await meetings.record(anna, ['> I will send the report tomorrow.'])
  await later(6 * DAY)
  expect(isKept()).toBe(true)
  await later(DAY)
  expect(isKept()).toBe(false)
})

/** The service looks for what is due at its start, too. */
async function later(ms: number): Promise<void> {
  // The clock has to move before the restart, or the look at the start would find nothing new due.
  // Anna is replaced by a new sign-in.
  meetings.service.pass(ms)
  await meetings.service.restart()
  anna = await meetings.service.signIn('anna@example.com')
}
