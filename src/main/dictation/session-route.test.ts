/*
 * Checks where the text of a dictation in 7 s segments comes from when its session succeeds, falls
 * silent, can't open, fills up or is cancelled. Each test begins with `speakSegments`, which sets
 * the shared `rig` and `api`, then ends the recording with its own events and polls until the
 * history holds one entry. A numbered sentence in the field came through the session, and "Hello
 * there" through a one-shot upload.
 */
import { readdirSync } from 'node:fs'
import { afterEach, expect, it, vi } from 'vitest'
import { FakeSessionApi } from '../service/fakes'
import { createRig, type Rig } from './testing/rig'
import { until } from './testing/until'

let rig: Rig
let api: FakeSessionApi
afterEach(() => rig.dispose())

const sentence = (number: number) => `This is sentence ${number} of the dictation.`

/**
 * It runs on the joined text, so the stops between sentences stay and just the last one goes; the
 * first test adds that one back before it compares.
 */
const light = (text: string) => text.replace(/\.$/, '')

/** Speaks three segments of 7 s each. */
function speakSegments(fault: Partial<FakeSessionApi> = {}): void {
  api = Object.assign(new FakeSessionApi(0), fault)
  rig = createRig(() => ({
    sessions: () => api,
    tuning: { segmentFormat: 'wav' },
    library: async () => ({ words: [], style: null, finish: light, endsSaved: () => false }),
  }))
  rig.helper.emit('gesture', { kind: 'pressStart' })
  rig.helper.emit('gesture', { kind: 'holdStart' })
  rig.helper.heardMs = 21_000
  close(0)
}

function close(index: number, final = false): void {
  const path = `${rig.recordingsDir}/seg-${index}.wav`
  rig.helper.emit('segment', {
    index,
    path,
    final,
    seconds: 7,
    format: 'wav',
    startMs: index * 7000,
    bytes: 9,
  })
}

function finish(): void {
  close(1)
  close(2, true)
  rig.helper.emit('gesture', { kind: 'holdEnd' })
}

/** The service has the first segment. */
async function firstSegmentArrived(): Promise<void> {
  // The spy records no earlier call, so this has to run straight after `speakSegments`, before the
  // segment goes out.
  const putSegment = vi.spyOn(api, 'putSegment')
  await until(() => putSegment.mock.settledResults.some(({ type }) => type === 'fulfilled'))
}

it('takes the text of the segments that went out while the person spoke', async () => {
  speakSegments()
  finish()
  await until(() => rig.history.length === 1)
  expect(`${rig.helper.field}.`).toBe([1, 2, 3].map(sentence).join(' '))
  expect(rig.reports).toMatchObject([{ route: 'session', segments: 3 }])
  expect(rig.service.inputs).toEqual([])
  await until(() => readdirSync(rig.recordingsDir).join() === 'd1.wav')
})

it('uploads what a silent session has not confirmed', async () => {
  speakSegments({ failFrom: 1 })
  await firstSegmentArrived()
  finish()
  await until(() => {
    // Time moves at each poll because the deadline's timer is set some promises after the key is
    // let go; one early jump would leave that timer waiting.
    rig.clock.pass(1000)
    return rig.history.length === 1
  })
  expect(rig.helper.field).toBe(`${sentence(1)} Hello there`)
  // One segment is confirmed, so the upload begins at the second one's `startMs`: 21,000 - 7000 =
  // 14,000.
  expect(rig.service.inputs).toMatchObject([{ durationMs: 14_000 }])
  expect(rig.reports).toMatchObject([
    { route: 'fallback', fallback: expect.stringContaining('no answer 10 s') },
  ])
})

it('uploads the whole recording when no session could be opened', async () => {
  speakSegments({ down: true })
  const start = vi.spyOn(api, 'start')
  await until(() => start.mock.settledResults.some(({ type }) => type === 'rejected'))
  finish()
  await until(() => rig.history.length === 1)
  expect(rig.service.inputs).toMatchObject([{ durationMs: 21_000 }])
})

it('uploads what a full session did not take', async () => {
  speakSegments({ limitAfter: 1 })
  await firstSegmentArrived()
  close(1)
  // No `holdEnd` is emitted here: the dictation has to end by itself once the session takes no
  // more.
  await until(() => rig.history.length === 1)
  expect(rig.helper.field).toBe(`${sentence(1)} Hello there`)
})

it('opens nothing more after Cancel; Undo sends the whole recording', async () => {
  speakSegments()
  close(1)
  rig.helper.emit('escape')
  close(2, true)
  rig.controller.act('undo')
  await until(() => rig.history.length === 1)
  expect(rig.helper.field).toBe('Hello there')
  expect(rig.service.inputs).toMatchObject([{ durationMs: 21_000 }])
  await until(() => readdirSync(rig.recordingsDir).join() === 'd1.wav')
})
