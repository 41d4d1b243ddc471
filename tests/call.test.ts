/*
 * Speaks a scripted call of two people with flite, lays each side on a lane of its own, sends the
 * lanes to a speaking service in chunks, and expects the finished transcript to equal the script.
 * It runs once with a silent echo and once with the other side's voice leaking into the
 * microphone's lane. Both cases share one service and one folder, but each signs in anew and makes
 * its own note.
 */
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Session } from '@ravvel/contract/account'
import { CHUNK_START_HEADER, type Meeting, type Speaker } from '@ravvel/contract/notes'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { readSpeech } from '../companions/helper/audio/wav'
import { missingPrograms } from '../companions/helper/testing'
import { wav } from '../companions/service/notes/testing'
import { SpeakingService } from './service'

/** Who speaks, after how many seconds, and what. */
const CALL: [Speaker, number, string][] = [
  ['Them', 0.5, 'Good morning, we can begin.'],
  ['You', 0.3, 'Will you send me the numbers?'],
  ['Them', 0.3, 'We will send you the numbers today.'],
  ['You', 6, 'We decided to meet on Friday.'],
]
const CHUNK = 12 * SAMPLE_RATE
/** How late and how loud the loudspeaker is heard by the microphone. */
const [ECHO_LATER, ECHO] = [0.1 * SAMPLE_RATE, 0.3]

describe.skipIf(missingPrograms().length > 0)('a call', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-call-'))
  let service: SpeakingService
  beforeAll(async () => {
    service = await SpeakingService.start()
  })
  afterAll(async () => {
    // Runs even when the service failed to start, so it may be undefined here.
    await service?.close()
    rmSync(folder, { recursive: true })
  })

  it.each([
    ['headphones', 0],
    ['a loudspeaker', ECHO],
  ])('through %s has every turn once, in order', async (_name, echo) => {
    const session = await service.ask('POST /test/sign-in', { email: 'ada@example.com' })
    const { accessToken } = (await session.json()) as Session
    const headers = { authorization: `Bearer ${accessToken}` }
    const id = randomUUID()
    await service.ask('POST /v1/notes', { id, startedAt: Date.now() }, headers)
    const [you, them] = lanes(echo)
    // The lanes hold 24 seconds, so this gives [0, CHUNK]; the second chunk is sent with a start
    // of 12000 ms.
    const starts = Array.from({ length: Math.ceil(you.length / CHUNK) }, (_, index) => index * CHUNK)
    for (const [index, at] of starts.entries())
      await fetch(`${service.address}/v1/notes/${id}/chunks/${index}`, {
        method: 'PUT',
        headers: { ...headers, [CHUNK_START_HEADER]: String((at * 1000) / SAMPLE_RATE) },
        body: new Uint8Array(wav(you.subarray(at, at + CHUNK), them.subarray(at, at + CHUNK))),
      })
    const body = { chunkCount: starts.length, typedNotes: '', endedAt: Date.now() }
    const done = (await (await service.ask(`POST /v1/notes/${id}/finish`, body, headers)).json()) as Meeting
    const turns = done.transcript.map(({ speaker, text }) => [speaker, text])
    // Compares the whole list in order, so a turn that the echo doubles, drops or splits makes it
    // fail.
    expect(turns).toEqual(CALL.map(([speaker, , text]) => [speaker, text]))
  })

  function lanes(echo: number): [you: Int16Array, them: Int16Array] {
    // `set` throws a RangeError when speech or echo would pass the end of these 24 seconds, so a
    // longer CALL needs longer lanes.
    const all = [new Int16Array(2 * CHUNK), new Int16Array(2 * CHUNK)] as const
    let at = 0
    for (const [speaker, pause, text] of CALL) {
      const file = join(folder, 'words.wav')
      execFileSync('flite', ['-voice', speaker === 'You' ? 'awb' : 'slt', '-t', text, file])
      const said = readSpeech(file)
      at += pause * SAMPLE_RATE
      all[speaker === 'You' ? 0 : 1].set(said, at)
      // `set` replaces samples instead of mixing them. The echo ends 0.1 s after the words, so the
      // pause before a following turn of "You" must not be shorter, or that turn would cut the
      // echo off.
      if (speaker === 'Them')
        all[0].set(
          said.map((it) => it * echo),
          at + ECHO_LATER,
        )
      at += said.length
    }
    return [...all]
  }
})
