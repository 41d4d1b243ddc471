/*
 * Runs the sending and writing up of notes against a fake service, a fake clock and a database of
 * the real `Store`. A test sets how the service behaves, records chunks through the rig, stops,
 * and waits for the note to reach a state. Chunk n is heard as "word n", so the transcript shows
 * what arrived and in which order. Waiting moves the fake clock, which sets off retries. `rig` is
 * new for each test, so refusals and logged calls don't carry over.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { Store } from '../../../companions/core'
import { until } from '../dictation/testing/until'
import { HOME, NotesRig, refused } from './testing/rig'

let rig: NotesRig

beforeEach(() => {
  rig = new NotesRig(Store)
})
afterEach(() => rig.close())

/** A recording whose first write-up has begun; `answer` lets the service finish it. */
async function beingWritten() {
  // Replaced only when the service calls `beforeWriteUp`, so it may be handed out only after
  // "enhancing" was told: the fake service calls the hook right after that line.
  let answer = () => {}
  rig.service.beforeWriteUp = () =>
    new Promise((resolve) => {
      answer = resolve
    })
  const id = await rig.record(1)
  await rig.meeting.stop()
  await until(() => rig.told.some(({ phase }) => phase === 'enhancing'))
  // Holds back the first write-up alone; a later one gets its answer at once.
  rig.service.beforeWriteUp = async () => {}
  return { id, answer }
}

describe('a write-up', () => {
  it('takes another shape that is asked for while the first is on its way', async () => {
    const { id, answer } = await beingWritten()
    // Not awaited yet: it joins the run that still waits for the first answer, so awaiting before
    // `answer()` would never end.
    const asked = rig.uploads.enhance(id, 'sales')
    answer()
    expect(await asked).toEqual({ ok: true, id })
    expect(rig.store.get(id)).toMatchObject({ status: 'done', template: 'sales' })
    // The first write-up was aborted, so its late answer tells nothing.
    expect(rig.told.filter(({ done }) => done)).toHaveLength(1)
    await until(() => !rig.hasRecording(id))
  })

  it('leaves ticked what it lists again', async () => {
    rig.service.toDo = ['call Ana', 'send the texts']
    const id = await rig.record(1)
    await rig.meeting.stop()
    await rig.until(id)
    // Index 1 is "send the texts". Ticks are carried over by text, so it becomes index 0 in the
    // next list, and "call Ben" stays open.
    rig.store.update(id, (note) => ({ ...note, ticked: [1] }))
    rig.service.toDo = ['send the texts', 'call Ben']
    await rig.uploads.enhance(id, 'general')
    expect(rig.store.get(id)?.ticked).toEqual([0])
  })

  it('that fails on request leaves the note as it was, and says why', async () => {
    const id = await rig.record(1)
    await rig.meeting.stop()
    const before = await rig.until(id)
    rig.service.refuse = { enhance: refused(500) }
    expect(await rig.uploads.enhance(id, 'standup')).toEqual({
      ok: false,
      message: 'Something went wrong on our side. Try again.',
    })
    expect(rig.store.get(id)).toEqual(before)
    expect(rig.told.at(-1)).toMatchObject({
      done: true,
      lines: before.enhancedLines,
      error: expect.any(String),
    })
  })

  // The last column counts the calls of `enhance`. A 409 for missing chunks is retried six times,
  // after 2, 4, 8, 16, 32 and 60 seconds; the seventh refusal ends it.
  it.each([
    ['a refusal for good', refused(400), 1],
    ['chunks that never arrive', refused(409, 'missing_chunks', 'not received: 7'), 7],
  ])('ends as failed after %s', async (_name, refusal, asked) => {
    rig.service.refuse = { enhance: refusal }
    const id = await rig.record(1)
    await rig.meeting.stop()
    expect((await rig.until(id, 'failed')).problem).toBeTruthy()
    expect(rig.service.calls.filter((call) => call === 'enhance')).toHaveLength(asked)
    rig.service.refuse = {}
    rig.uploads.retry(id)
    expect(await rig.saidIn(id)).toBe('word 0')
  })

  it('is nothing to a note that is being recorded again', async () => {
    rig.meeting.handleActiveAppsActive()
    const id = await rig.record(1)
    // Nobody calls `stop()`: the silence has to end the recording, or there is nothing to resume.
    rig.clock.pass(13 * 60_000)
    let answer = () => {}
    rig.service.beforeWriteUp = () =>
      new Promise((resolve) => {
        answer = resolve
      })
    await until(() => rig.told.some(({ phase }) => phase === 'enhancing'))
    expect(await rig.meeting.resumeAfterAutoStop(id)).toEqual({ ok: true, id })
    // This answer belongs to a note that was "writing"; taking it in would set "done" and empty
    // the chunks of a running recording.
    answer()
    await rig.speak()
    expect(rig.store.get(id)?.status).toBe('recording')
  })
})

it('another person’s note isn’t sent', async () => {
  rig.service.down = true
  const id = await rig.record(1)
  await rig.meeting.stop()
  await rig.until(id, 'writing')
  rig.person = { personId: 'ben', workspaceId: 'w1' }
  rig.service.down = false
  await rig.uploads.pump(id)
  // Looks at uploads only, because a failed `create` is logged as a call too.
  expect(rig.service.calls.filter((call) => call.startsWith('upload'))).toEqual([])
})

it.each([
  ['nothing', true],
  ['all but the write-up', false],
])('goes on from the person’s own workspace when they leave another after %s', async (_what, isDown) => {
  // The service refuses before the account tells why, so the note must keep waiting where it is.
  rig.isAccountRead = false
  rig.service.down = isDown
  const id = await rig.record(2)
  if (!isDown) await until(() => rig.store.get(id)!.chunks.every(({ uploaded }) => uploaded))
  const { workspaceId } = rig.store.update(id, (note) => ({ ...note, folderId: 'of the team' }))!
  rig.service.left.add(workspaceId)
  rig.service.down = false
  await rig.meeting.stop()
  for (let tries = 0; tries < 10; tries++) {
    // The longest wait between tries is 60 seconds, so each turn reaches the next try.
    rig.clock.pass(60_000)
    await rig.uploads.pump(id)
  }
  expect(rig.store.get(id)).toMatchObject({ status: 'writing', workspaceId })

  rig.isAccountRead = true
  expect(await rig.saidIn(id)).toBe('word 0 word 1')
  expect(rig.store.get(id)).toMatchObject({ workspaceId: HOME, folderId: null })
})

it('sound that the service can’t use costs nothing but itself, and is kept for another try', async () => {
  // Refuses one file only: after three tries chunk 1 is left out and its file stays.
  rig.service.refuse = { 'upload m1.wav': refused(400) }
  const id = await rig.record(3)
  await rig.meeting.stop()
  expect(await rig.saidIn(id)).toBe('word 0 word 2')
  expect(rig.uploads.hasLeftOut(rig.store.get(id)!)).toBe(true)

  rig.service.refuse = {}
  // The finished note has no chunks listed any more, so the file is found in the folder again and
  // sent under its old index, which puts "word 1" back in the middle.
  rig.uploads.retry(id)
  expect(await rig.saidIn(id)).toBe('word 0 word 1 word 2')
  await until(() => !rig.hasRecording(id))
  expect(rig.uploads.hasLeftOut(rig.store.get(id)!)).toBe(false)
})

it('sound that is kept for another try goes when the note is deleted on another computer', async () => {
  rig.service.refuse = { 'upload m0.wav': refused(400) }
  const id = await rig.record(2)
  await rig.meeting.stop()
  await rig.until(id)
  await rig.uploads.removeDeleted()
  // `removeDeleted` only starts the removal; `removed` completes once the folders are gone.
  await rig.uploads.removed
  expect(rig.hasRecording(id)).toBe(true)
  rig.core.deleteNote(id)
  await rig.uploads.removeDeleted()
  await rig.uploads.removed
  expect(rig.hasRecording(id)).toBe(false)
})

it('a note that waits here goes when it is deleted on another computer, but not while it is moved or recorded', async () => {
  rig.service.down = true
  const id = await rig.record(1)
  await rig.meeting.stop()
  await rig.until(id, 'writing')
  const { getNote } = rig.core
  // A row that can't be read is no proof of deletion, so the note has to stay.
  rig.core.getNote = () => {
    throw new Error('not found')
  }
  rig.store.takeIn()
  expect(rig.store.get(id)?.status).toBe('writing')

  rig.core.getNote = getNote
  const running = await rig.record(1)
  for (const deleted of [id, running]) rig.core.deleteNote(deleted)
  rig.store.takeIn()
  await rig.uploads.removeDeleted()
  await rig.uploads.removed
  expect(rig.store.pending.map((note) => note.id)).toEqual([running])
  expect([id, running].map(rig.hasRecording)).toEqual([false, true])
})

it('nothing recorded and nothing said is no reason to ask the service', async () => {
  const id = await rig.record(0, 'voice')
  await rig.meeting.stop()
  await rig.until(id)
  // Registration comes before the check for an empty recording, hence the one call.
  expect(rig.service.calls).toEqual(['create'])
})
