/*
 * Tests Home through its public methods with faked dependencies: the store has no counted figures,
 * so Home must count the plain History, and the service answers only the paths that a test names.
 * Where timing matters, a test starts a view, polls until the request has gone out, changes
 * something and only then releases the answer. Home's clock is a number that tests move by hand,
 * but the waiting time inside Remembered is real.
 */
import { expect, it, vi } from 'vitest'
import type { AccountView } from '../../shared/records/account'
import type { HistoryItem } from '../../shared/records/history'
import type { LocalNote } from '../../shared/records/notes'
import { summaryOf } from './counting'
import { decodeStoredRange, Home, type HomeDeps } from './home'
import { Remembered } from './remembered'

const MINUTE = 60_000

/** A Home without the core module, whose service answers what the test gives it. */
function openHome(answers: Record<string, () => Promise<unknown>> = {}) {
  // The fakes read this object at each call, so a test can change the person, the notes or the
  // time after Home is built. The date is made in local time, which keeps it nine in the morning
  // in any time zone.
  const state = {
    now: new Date(2026, 5, 17, 9).getTime(),
    person: 'amy' as string | null,
    settings: { milestoneSeen: 0, notesSeenAt: 0, readRate: 1 },
    stored: new Map<string, string>(),
    notes: [] as Partial<LocalNote>[],
    asked: [] as string[],
  }
  // A hundred words in 20 seconds make the 300 words a minute that the first test expects.
  const said: HistoryItem = {
    id: '1',
    formatted: 'word '.repeat(100),
    raw: '',
    durationMs: 20_000,
    createdAt: state.now - MINUTE,
  }
  const home = new Home({
    now: () => state.now,
    store: {
      // Null from these three is what sends Home to the plain History.
      timeSaved: () => null,
      homeSummary: () => null,
      sumDictations: () => null,
      wordCount: () => 1,
      // Hands out the same object each time, so changing said changes the History that Home
      // counts.
      list: async (limit: number) => [said].slice(0, limit),
      getSetting: async (key: string) => state.stored.get(key) ?? null,
      setSetting: async (key: string, value: string) => void state.stored.set(key, value),
    },
    settings: {
      get: () => state.settings,
      remember: (patch: object) => Object.assign(state.settings, patch),
    },
    account: () =>
      ({
        status: state.person ? 'signedIn' : 'signedOut',
        personId: state.person,
        name: state.person,
        email: null,
        workspace: { id: 'w' },
        hasMobileDevice: false,
      }) as AccountView,
    service: {
      async json({ path }: { path: string }) {
        // The query is cut off, so tests name and count requests by bare path. The path is noted
        // before the failure, which lets a test see requests that got no answer.
        const name = path.split('?')[0]!
        state.asked.push(name)
        if (!answers[name]) throw new Error('unreachable')
        return answers[name]()
      },
    },
    hotkey: () => 'right Alt',
    notes: () => state.notes,
    begun: async () => [],
    pokeSync() {},
  } as unknown as HomeDeps)
  return { home, state, said }
}

it('counts the plain History when neither the core module nor the service can', async () => {
  const { home } = openHome()
  expect(await home.view()).toMatchObject({
    greeting: 'Good morning, amy',
    words: 100,
    dictated: true,
    saved: { n: '2', pulse: '2 min of it in the last 7 days' },
    stats: { week: { wpm: 300 }, currentStreakDays: 1 },
    step: 'listen',
  })
  expect(await home.insights()).toMatchObject({ wpm: 260, totalWords: 100, streakDays: 1 })
})

it('counts in History what it holds, not what the service still remembers', async () => {
  // Taken 21 times, this gives the service a count of 21 against the single dictation in History.
  const deleted = { id: '', formatted: 'Gone', raw: '', durationMs: 0, createdAt: 0 }
  const summary = summaryOf(Array(21).fill(deleted), [], 1, 0)
  const { home, said } = openHome({ '/v1/home/summary': async () => summary })
  // Two words in 20 seconds save no time, so the service is not behind on time saved and its
  // summary is used. historyCount still comes from the local count.
  Object.assign(said, { formatted: 'Hello there.', durationMs: 20_000 })
  expect(await home.view()).toMatchObject({ stats: { all: { dictationCount: 21 } }, historyCount: 1 })
})

it('counts a dictation that saved no time before the service has heard of it', async () => {
  // Both sides have saved 0 ms, so only the dictation counts, 0 against 1, show that the service
  // is behind.
  const { home, said } = openHome({ '/v1/home/summary': async () => summaryOf([], [], 1, 0) })
  Object.assign(said, { formatted: 'Hello there.', durationMs: 20_000 })
  expect(await home.view()).toMatchObject({
    timeSaved: { all: { totalMs: 0 } },
    stats: { all: { dictationCount: 1 } },
  })
})

it('tells of notes that were written up, not of those that the person typed', async () => {
  const { home, state } = openHome()
  const note: Partial<LocalNote> = { status: 'done', updatedAt: state.now, transcript: [], typed: '' }
  const writeup = { title: 'Plans', sections: [], decisions: [], actionItems: [], people: [], model: '' }
  // The voice note ended later, but has no writeup, so the meeting is the one to tell of.
  state.notes = [
    { ...note, id: 'm', kind: 'meeting', title: 'Plans', endedAt: state.now - MINUTE, writeup },
    { ...note, id: 'q', kind: 'voice', title: 'Milk', endedAt: state.now, writeup: null },
  ]
  expect((await home.view()).next).toMatchObject({ kind: 'notes', id: 'm' })
  // Equal to the meeting's end, which already counts as seen because the comparison is strict.
  state.settings.notesSeenAt = state.now - MINUTE
  expect((await home.view()).next).toBeNull()
})

it('shows nobody the meeting of the person before them, even when its answer was on the way', async () => {
  // Does nothing until Home asks and the real resolver takes its place, hence the polling before
  // each use.
  let answer = (_event: unknown) => {}
  const event = { id: 'm', title: 'Plans', startsAt: 0, endsAt: 0, allDay: false, attendees: ['Ben'] }
  const { home, state } = openHome({
    '/v1/calendar/next': () =>
      new Promise((resolve) => {
        answer = (found) => resolve({ event: found })
      }),
  })
  const meeting = { ...event, startsAt: state.now + 5 * MINUTE, endsAt: state.now + 35 * MINUTE }
  const amys = home.view()
  await expect.poll(() => state.asked).toContain('/v1/calendar/next')
  // Forgetting while the request is out raises the epoch, so the answer that follows is neither
  // kept nor shown.
  home.forgetMeeting()
  answer(meeting)
  expect((await amys).nextMeeting).toBeNull()

  const again = home.view()
  // A second request shows that the dropped answer was not remembered.
  await expect.poll(() => state.asked.filter((path) => path === '/v1/calendar/next')).toHaveLength(2)
  answer(meeting)
  expect((await again).nextMeeting).toMatchObject({ title: 'Plans', attendees: [{ name: 'Ben' }] })

  // Nothing is forgotten by hand this time: the kept meeting belongs to amy, so asking for ben
  // sends a third request.
  state.person = 'ben'
  const bens = home.view()
  await expect.poll(() => state.asked.filter((path) => path === '/v1/calendar/next')).toHaveLength(3)
  answer(null)
  expect((await bens).nextMeeting).toBeNull()
})

it('waits once for a silent service, and takes its late answer', async () => {
  let now = 0
  // keepMs is measured on the fake clock, while waitMs is five real milliseconds.
  const figures = new Remembered<string>({ keepMs: 30, waitMs: 5, now: () => now })
  let answer = (_value: string) => {}
  const ask = vi.fn(() => new Promise<string>((resolve) => (answer = resolve)))
  expect(await figures.get('amy', ask)).toBeNull()
  // The first call gave up and kept null, so this one returns that null without asking again.
  expect(await figures.get('amy', ask)).toBeNull()
  answer('late')
  await expect.poll(() => figures.get('amy', ask)).toBe('late')
  expect(ask).toHaveBeenCalledTimes(1)
  // An answer holds for less than 30 ms, so at exactly 30 it has run out and the service is asked
  // anew.
  now = 30
  void figures.get('amy', ask)
  expect(ask).toHaveBeenCalledTimes(2)
})

it('keeps a range that is picked while the service still tells of the one before', async () => {
  let answer = () => {}
  const summary = { ...summaryOf([], [], 1, 0), preferredRange: 'week' }
  const { home, state } = openHome({
    '/v1/home/summary': () =>
      new Promise((resolve) => {
        answer = () => resolve(summary)
      }),
  })
  const view = home.view()
  await expect.poll(() => state.asked).toContain('/v1/home/summary')
  // Picked after the request went out, so it must win over the "week" in the answer.
  await home.setTimeRange('month')
  answer()
  expect((await view).preferredRange).toBe('month')
  // After 20 seconds the pick itself no longer counts, as it holds for 15, but the summary is
  // still kept, as it holds for 30. The month must therefore have been written into that summary.
  state.now += 20_000
  expect((await home.view()).preferredRange).toBe('month')
})

it('keeps a picked range, here and for the other devices', async () => {
  const { home, state } = openHome()
  expect(await home.setTimeRange('30d')).toBe('month')
  expect((await home.view()).preferredRange).toBe('month')
  // The pick has run out and the service gives no summary, so the range now comes from the stored
  // setting.
  state.now += MINUTE
  expect((await home.view()).preferredRange).toBe('month')
  expect(state.asked).toContain('/v1/home/time-range')
  expect([...state.stored.values()]).toEqual(['"month"'])
})

// Text that is not JSON, such as 30d, is read as it stands. 5 is valid JSON but no string, so its
// text is tried and ends at "all". Empty text gives null, which lets Home try its next source.
it.each([
  ['"month"', 'month'],
  ['30d', 'month'],
  ['5', 'all'],
  ['', null],
])('a stored range of %j means %s', (stored, range) => {
  expect(decodeStoredRange(stored)).toBe(range)
})
