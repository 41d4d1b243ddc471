/*
 * Checks what ReadAloud sends to the player and what it shows as title, view and toast, with no
 * ReadAlong attached. Tests replace selection, speak or keep to steer a reading; the stubs look
 * these up when called, so a change counts from the next start. Commands collect in sent, and
 * report answers them as the player would.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { BarReadCommand, BarReadReport } from '../../shared/records/bar'
import { HelperError } from '../helper/manager'
import { ReadAloud } from './aloud'

const CHUNKS = [
  { id: 'a', chars: 60, seconds: 4 },
  { id: 'b', chars: 140, seconds: 10 },
]

let selection: Promise<{ text: string }>
let speak: () => Promise<{ chunks: typeof CHUNKS; voice: string }>
let keep: () => Promise<() => void>
let sent: BarReadCommand[]
let reader: ReadAloud
const ops = () => sent.map(({ op }) => op)
/**
 * Takes the latest start, because each reading has its own id and report speaks for the current
 * one unless told otherwise.
 */
const run = () => sent.findLast((it) => it.op === 'start') as BarReadCommand & { op: 'start' }
const report = (change: Partial<BarReadReport> = {}) => {
  const playing = { index: 0, at: 0, duration: null, playing: true, status: 'playing', done: false } as const
  reader.report({ id: run().id, ...playing, ...change })
}

beforeEach(() => {
  vi.useFakeTimers()
  selection = Promise.resolve({ text: ' The tide\ncomes in. ' })
  speak = async () => ({ chunks: CHUNKS, voice: 'ada' })
  keep = async () => () => {}
  sent = []
  reader = new ReadAloud({
    helper: { call: (() => selection) as never },
    along: null,
    speak: () => speak(),
    // Differs from the voice that speak answers with; the start command must carry the answered
    // one, 'ada'.
    voice: () => 'claire',
    speed: () => 1,
    send: (command) => sent.push(command),
    onChange() {},
    sentence: () => 'No network.',
    keepLongText: () => keep(),
    log() {},
  })
})

it('shows at once that it reads, then what and for how long', async () => {
  const started = reader.start()
  expect(reader.view).toMatchObject({ status: 'loading', left: '…', progress: 0 })
  await started
  expect(run()).toMatchObject({ chunks: CHUNKS, voice: 'ada', rate: 1 })
  expect([reader.title, reader.view]).toMatchObject(['The tide', { status: 'loading', left: '0:14' }])
  // Progress goes by characters: 60 of the first chunk and half of the second's 140 make 130 of
  // 200, or 0.65. The time left is the other half of 10 seconds.
  report({ index: 1, at: 5, duration: 10 })
  expect(reader.view).toMatchObject({ playing: true, left: '0:05', progress: 0.65 })
  report({ done: true })
  expect([reader.view, reader.toast]).toEqual([null, null])
})

it.each([
  ['a password', () => (selection = refused('secureField')), 'Ravvel doesn’t read password fields'],
  [
    'what the program doesn’t tell',
    () => (selection = refused('timeout')),
    'Couldn’t read the selected text',
  ],
  ['blanks', () => (selection = Promise.resolve({ text: ' \n ' })), 'Select the text to read first'],
  ['signs', () => (speak = async () => ({ chunks: [], voice: '' })), 'Nothing to read here'],
  ['without the service', () => (speak = () => Promise.reject(new Error('503'))), 'No network'],
])('says why it doesn’t read %s', async (_, befall, text) => {
  // Has to run here, after beforeEach, which would otherwise put the defaults back.
  befall()
  await reader.start()
  expect([reader.active, reader.toast?.text, sent]).toEqual([false, text, []])
  vi.advanceTimersByTime(5000)
  expect(reader.toast).toBeNull()
})

const refused = (code: string): Promise<never> => {
  const refusal = Promise.reject(new HelperError(code, code))
  // Keeps the rejection from counting as unhandled before the reader awaits it; the returned
  // promise still rejects.
  refusal.catch(() => {})
  return refusal
}

it('can be paused before there is sound, and stopped before anybody knows what is selected', async () => {
  const started = reader.start()
  reader.toggle()
  expect(reader.view).toMatchObject({ status: 'paused' })
  await started
  expect(ops()).toEqual(['start', 'pause'])
  reader.toggle()
  expect(ops().at(-1)).toBe('resume')
  // A media key.
  report({ playing: false, status: 'paused' })
  reader.toggle()
  expect(ops().at(-1)).toBe('resume')

  reader.stop()
  selection = refused('timeout')
  const late = reader.start()
  reader.stop()
  await late
  // The two resumes in a row are the toggles before and after the media key's pause. The second
  // reading was stopped before it sent a start, so it adds no command, and its late refusal raises
  // no toast.
  expect([ops(), reader.toast]).toEqual([['start', 'pause', 'resume', 'resume', 'stop'], null])
})

it('jumps across chunks from where the last jump led, by their real lengths once these are known', async () => {
  await reader.start()
  // The first chunk turns out to last 5 seconds, not 4. So 3 + 10 = 13 is 8 seconds into the
  // second, and 10 back is 3 again. The next jump is held at 0, and the last one a quarter of a
  // second before the end.
  report({ at: 3, duration: 5 })
  reader.skip(10)
  reader.skip(-10)
  reader.skip(-10)
  reader.skip(60)
  expect(sent.slice(1)).toEqual([
    { op: 'seek', index: 1, at: 8 },
    { op: 'seek', index: 0, at: 3 },
    { op: 'seek', index: 0, at: 0 },
    { op: 'seek', index: 1, at: 9.75 },
  ])
})

it('hears nothing more of a reading that another one has replaced', async () => {
  await reader.start()
  const before = run().id
  let loaded = (_: object) => {}
  // Nothing is awaited before loaded is called below, so play must call its loader at once for the
  // resolver to be in place.
  const playing = reader.play('example.com', () => new Promise((resolve) => (loaded = resolve as never)))
  report({ id: before, error: 'Late.' })
  expect([ops(), reader.title, reader.toast]).toEqual([['start', 'stop'], 'example.com', null])
  loaded({ title: 'Tides', voice: 'ada', chunks: CHUNKS })
  await playing
  expect([reader.title, run().id === before]).toEqual(['Tides', false])
  report({ error: 'The voice is gone.' })
  expect([reader.active, reader.toast?.text]).toEqual([false, 'The voice is gone'])
})

it('takes a text as long as a book to Listen, but opens it only for who still waits', async () => {
  const opened = vi.fn()
  selection = Promise.resolve({ text: 'x'.repeat(120_001) })
  keep = async () => opened
  await reader.start()
  expect([opened.mock.calls.length, reader.active]).toEqual([1, false])

  let kept = (_: () => void) => {}
  keep = () => new Promise((resolve) => (kept = resolve))
  const long = reader.start()
  // Lets the long reading get as far as keepLongText, so that kept holds its resolver before the
  // next start takes over.
  await vi.advanceTimersByTimeAsync(0)
  selection = Promise.resolve({ text: 'x'.repeat(120_000) })
  await reader.start()
  kept(opened)
  await long
  // The one call is still that of the first half. A text of 120,000 characters is read aloud; one
  // character more goes to keepLongText.
  expect([opened.mock.calls.length, reader.active, ops()]).toEqual([1, true, ['start']])
})
