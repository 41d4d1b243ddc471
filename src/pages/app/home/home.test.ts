/*
 * Checks the rules behind Home's cards as plain functions, without rendering any component. Small
 * builders supply a complete view with quiet defaults, and each case overrides just the fields it
 * is about, so a new required field needs adding in one place. The last test goes a longer way: it
 * paints the path of the code into pixels and has a separate library read the link back.
 */
import { makeBreakdown, makeWindowStats } from '@ravvel/contract/home-counting'
import jsQR from 'jsqr'
import { expect, it } from 'vitest'
import type { HomeView, NextThing } from '../../../shared/records/home'
import { layoutOf } from './layout'
import { DOWNLOAD_LINK, mobileCompanionState } from './mobile-companion'
import { qrPath } from './qr-path'
import { dismissResume, isResumeDismissed } from './resume-dismissals'
import { statisticsOf } from './statistics'
import { effectiveTimeRange, mainSource, shownTimeRanges } from './time-saved'

const MINUTE = 60_000
/**
 * Takes minutes and hands over milliseconds as BigInt, which throws on a fraction, so each product
 * must come out whole.
 */
const saved = (dictation: number, listen = 0, notes = 0) =>
  makeBreakdown(BigInt(dictation * MINUTE), BigInt(listen * MINUTE), BigInt(notes * MINUTE))
/**
 * The three ranges hold dictation only, so differences between them come from a single source.
 */
const timeSaved = (week: number, month: number, all: number) => ({
  week: saved(week),
  month: saved(month),
  all: saved(all),
  sinceMs: 1,
  typingWpm: 40,
  listenRate: 1,
})
const nothing = makeWindowStats(0, 0n, 0n, 0)
const stats = { week: nothing, month: nothing, all: nothing, currentStreakDays: 0, longestStreakDays: 0 }
const outcome = { line: '', meta: '', combined: '', hasContent: false }
/**
 * Only the kind is filled in; the cast holds because layoutOf itself reads no other field of the
 * next thing.
 */
const next = (kind: NextThing['kind']) => ({ kind }) as NextThing

/**
 * Five minutes saved in each range and one active day make both the saved and the activity panel
 * eligible, so a case has to override them to see them go.
 */
const home = (change: Partial<HomeView>): HomeView => ({
  greeting: '',
  date: '',
  hotkey: '',
  next: null,
  nextMeeting: null,
  resume: null,
  saved: null,
  timeSaved: timeSaved(5, 5, 5),
  stats,
  historyCount: 0,
  preferredRange: 'all',
  notesOutcome: outcome,
  listenOutcome: outcome,
  totals: [],
  grid: { streak: '', weeks: [{ days: [1, 0, 0, 0, 0, 0, 0] }], today: { week: 0, day: 0 } },
  weekday: 0,
  also: [],
  setup: [],
  milestone: null,
  dictated: true,
  words: 10,
  step: null,
  ...change,
})
const layout = (change: Partial<HomeView>, hasPermissionNotice = false) =>
  layoutOf(home(change), null, { hasPermissionNotice, practiceText: '' })

it('leads a person on from dictating to listening, without covering what is due now', () => {
  // Names is not timely, so the step takes the top as a row. The row already leads to listening,
  // which is why the listen tile goes.
  expect(layout({ step: 'listen', next: next('names') })).toMatchObject({
    top: 'step',
    stepCard: null,
    listenTile: false,
    savedPanel: true,
    activityPanel: true,
  })
  // Here notes is timely and takes the top from the step. The step then shows nowhere, so the tile
  // stays as the way to listening; a permission notice has the same effect below.
  expect(layout({ step: 'listen', next: next('notes') })).toMatchObject({ top: 'next', listenTile: true })
  expect(layout({ step: 'listen' }, true)).toMatchObject({ top: 'permission', listenTile: true })
  // With nothing saved the step becomes a card instead of a row, which frees the top for names.
  expect(layout({ step: 'listen', next: next('names'), timeSaved: timeSaved(0, 0, 0) })).toMatchObject({
    top: 'next',
    stepCard: 'listen',
    listenTile: false,
    savedPanel: false,
  })
  // Dictating keeps names away from the top and turns the saved time from a panel into a tile.
  expect(layout({ step: 'dictate', next: next('names') })).toMatchObject({
    top: null,
    stepCard: 'dictate',
    savedTile: true,
    savedPanel: false,
    activityPanel: false,
  })
  expect(layout({ grid: null, step: 'dictate' }).firstRun).toBe(true)
})

it('shows a range only when it tells something else than the next larger one', () => {
  // Week and month both hold 12 minutes, so week drops out; month differs from the 185 of all and
  // stays.
  const shown = shownTimeRanges(timeSaved(12, 12, 185))
  expect(shown).toEqual(['month', 'all'])
  // A range that isn't shown gives way to a larger one that is, and in the last case below to a
  // smaller one when nothing larger is left.
  expect(effectiveTimeRange('week', shown)).toBe('month')
  expect(shownTimeRanges(timeSaved(0, 0, 1))).toEqual(['all'])
  expect(effectiveTimeRange('all', ['week'])).toBe('week')
})

// The third row matters most: one minute of dictation goes before five of listening. Without
// dictation the larger of the other two leads, and alone is true only when no second source has
// time.
it.each([
  [saved(0, 5, 2), 'listen', false],
  [saved(0, 5, 0), 'listen', true],
  [saved(1, 5, 2), 'dictation', false],
  [saved(0, 2, 5), 'notes', false],
])('the tile of the time saved leads to its source', (breakdown, source, alone) => {
  expect(mainSource(breakdown)).toEqual({ source, alone })
})

it('takes the speed from measured windows, and never below a tenth of typing', () => {
  const measured = (wpm: number) => ({ ...stats, all: { ...nothing, wpm, durationMs: 500, words: 9 } })
  // 140 words a minute against 40 typed gives 3.5, and half a second of talking still reads as a
  // full second.
  expect(statisticsOf(home({ stats: measured(140) }), null, 'all')).toMatchObject({
    multiple: 3.5,
    percentile: 'Top 0.5%',
    talking: '1 sec',
  })
  // 1 / 40 would be 0.025, which is raised to 0.1.
  expect(statisticsOf(home({ stats: measured(1) }), null, 'all').multiple).toBe(0.1)
  expect(statisticsOf(home({}), null, 'all')).toMatchObject({ speed: 0, talking: null, words: 10 })
})

it('offers a dismissed text again once it was played on', () => {
  const resume = (id: string, updatedAt: number) => ({ id, updatedAt, title: '', left: '', progress: 0 })
  let dismissals = dismissResume({}, resume('a', 5))
  // A dismissal holds for the text as it stood at 5; the same id updated at 6 is offered again.
  expect(isResumeDismissed(dismissals, resume('a', 5))).toBe(true)
  expect(isResumeDismissed(dismissals, resume('a', 6))).toBe(false)
  // Fifty later dismissals push the first one out, so the record can't grow without end. The exact
  // limit is not pinned down here.
  for (let n = 0; n < 50; n++) dismissals = dismissResume(dismissals, resume(`b${n}`, 10 + n))
  expect(dismissals.a).toBeUndefined()
})

// Owning the mobile application or having dismissed the card outweighs a sent link, and the
// address comes back trimmed.
it.each([
  [{ signedIn: true, hasMobile: false, dismissed: false, sentTo: null }, { kind: 'card' }],
  [
    { signedIn: true, hasMobile: false, dismissed: false, sentTo: ' a@b.c ' },
    { kind: 'sent', email: 'a@b.c' },
  ],
  [{ signedIn: true, hasMobile: true, dismissed: false, sentTo: 'a@b.c' }, { kind: 'none' }],
  [{ signedIn: true, hasMobile: false, dismissed: true, sentTo: 'a@b.c' }, { kind: 'none' }],
])('%j shows %j of the mobile application', (facts, state) => {
  expect(mobileCompanionState(facts)).toEqual(state)
})

it('draws a code that a reader reads back, and none for a link that is too long', () => {
  const read = (link: string) => {
    const { total, path } = qrPath(link)!
    const scale = 4
    // Four extra modules leave a light margin of two on each side, matching the + 2 in the pixel
    // position below.
    const side = (total + 4) * scale
    const pixels = new Uint8ClampedArray(side * side * 4).fill(255)
    // Expects each dark module as its own stroke of width one; a path that joined neighbours into
    // h2 would not match and the code would lose modules.
    for (const [, x, y] of path.matchAll(/M(\d+),(\d+)h1/g)) {
      for (let dy = 0; dy < scale; dy++)
        for (let dx = 0; dx < scale; dx++) {
          // Module 0,0 starts at pixel 8,8: two modules of margin, each four pixels wide.
          const at = ((Number(y) + 2) * scale + dy) * side + (Number(x) + 2) * scale + dx
          // Four bytes make a pixel; only red, green and blue go to 0, and alpha keeps its 255.
          pixels.fill(0, at * 4, at * 4 + 3)
        }
    }
    return jsQR(pixels, side, side)?.data
  }
  // Marks the limit from both sides: 106 characters still read back, and 107 give null.
  for (const link of [DOWNLOAD_LINK, 'x'.repeat(106)]) expect(read(link)).toBe(link)
  expect(qrPath('x'.repeat(107))).toBeNull()
})
