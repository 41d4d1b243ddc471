/*
 * Checks how two changed versions of a note's row merge against the row that both started from.
 * Each test varies a copy of one base row, passes both copies through `mergeRows`, and compares
 * the columns together with the unpacked transcript.
 */
import { expect, test } from 'vitest'
import { mergeRows } from './merging'

/**
 * The order matters, because `ticked` holds positions in `actionItems`: 0 is the call, 1 the
 * texts.
 */
const WRITE_UP = { actionItems: [{ text: 'call Ana' }, { text: 'send the texts' }] }
const line = (voice: string, label: string) => ({ voice, label, text: 'Hello.' })
const BEFORE = {
  typed: 'Budget',
  lines: [line('s1', 'Speaker 1'), line('s2', 'Speaker 2')],
  speakers: [
    { id: 's1', name: null },
    { id: 's2', name: null },
  ],
  writeup: WRITE_UP,
  ticked: [],
}

/** A meeting's row, as the application writes it. */
const row = (hlc: string, change: object = {}, columns: object = {}) => ({
  hlc,
  updated_at: 1,
  title: 'Weekly',
  folder_id: null,
  body_text: 'Weekly\n\n- [ ] call Ana',
  transcript: JSON.stringify({ v: 1, ...BEFORE, ...change }),
  ...columns,
})
/**
 * The earlier version is the unchanged `row('1')`, so only what a test overrides counts as a
 * change.
 */
const merged = (ours: ReturnType<typeof row>, theirs: ReturnType<typeof row>) => {
  const { transcript, ...columns } = mergeRows('note', row('1'), ours, theirs)
  return { ...columns, ...JSON.parse(String(transcript)) }
}

test('each voice keeps the name that either side gave it, and each task its tick', () => {
  // All three versions have two lines and two speakers, so entries merge by position; at index 0
  // only this side differs from before.
  const ours = row('3', {
    lines: [line('s1', 'Ben'), BEFORE.lines[1]],
    speakers: [{ id: 's1', name: 'Ben' }, BEFORE.speakers[1]],
    ticked: [0],
  })
  const theirs = row('2', {
    lines: [BEFORE.lines[0], line('s2', 'Ada')],
    speakers: [BEFORE.speakers[0], { id: 's2', name: 'Ada' }],
    ticked: [1],
  })
  expect(merged(ours, theirs)).toMatchObject({
    lines: [{ label: 'Ben' }, { label: 'Ada' }],
    speakers: [{ name: 'Ben' }, { name: 'Ada' }],
    ticked: [0, 1],
  })
})

test('a new write-up brings its own ticks and text, under the title that the other side gave', () => {
  const ours = row('3', { ticked: [1] }, { title: 'Friday', body_text: 'Friday\n\n- [ ] call Ana' })
  // Despite the earlier stamp, this side's write-up counts, since the other left it unchanged. Its
  // empty `ticked` comes along, as position 1 has no task in the new list.
  const theirs = row(
    '2',
    { writeup: { actionItems: [{ text: 'send the texts' }] }, template: 'sales' },
    { folder_id: 'f1', body_text: 'Weekly\n\n- [ ] send the texts' },
  )
  expect(merged(ours, theirs)).toMatchObject({
    title: 'Friday',
    folder_id: 'f1',
    body_text: 'Friday\n\n- [ ] send the texts',
    template: 'sales',
    ticked: [],
  })
})

test('where both changed a column, the later change counts', () => {
  // Both titles differ from 'Weekly', so the stamps decide.
  const named = (hlc: string, title: string) => row(hlc, {}, { title })
  expect(merged(named('2', 'Ours'), named('3', 'Theirs'))).toMatchObject({ title: 'Theirs' })
  expect(merged(named('3', 'Ours'), named('2', 'Theirs'))).toMatchObject({ title: 'Ours' })
})
