/*
 * Supplies the Home and insights records that hold while there is nothing to count. Home is built
 * by a function, since it takes the hotkey and reads the weekday at each call, while the insights
 * are one constant. The zero figures inside Home are shared objects, so changing one in place
 * would change it for week, month and all, and in other views too.
 */
import { makeBreakdown, makeWindowStats } from '@ravvel/contract/home-counting'
import type { HomeView, InsightsView } from '../../shared/records/home'

const NOTHING_SAVED = makeBreakdown(0n, 0n, 0n)
const NOTHING_SAID = makeWindowStats(0, 0n, 0n, 0)
const NO_OUTCOME = { line: '', meta: '', combined: '', hasContent: false }

/** Home while nothing is counted. */
export const emptyHome = (hotkey: string): HomeView => ({
  greeting: '',
  date: '',
  hotkey,
  next: null,
  nextMeeting: null,
  resume: null,
  saved: null,
  timeSaved: {
    week: NOTHING_SAVED,
    month: NOTHING_SAVED,
    all: NOTHING_SAVED,
    sinceMs: null,
    typingWpm: 40,
    listenRate: 1,
  },
  stats: {
    week: NOTHING_SAID,
    month: NOTHING_SAID,
    all: NOTHING_SAID,
    currentStreakDays: 0,
    longestStreakDays: 0,
  },
  preferredRange: 'all',
  notesOutcome: NO_OUTCOME,
  listenOutcome: NO_OUTCOME,
  totals: [],
  grid: null,
  weekday: new Date().getDay(),
  also: [],
  setup: [],
  milestone: null,
  dictated: false,
  words: 0,
  step: 'dictate',
})

/**
 * Without a phone the desktop takes the whole share, so the two percentages still add up to 100.
 */
export const EMPTY_INSIGHTS: InsightsView = {
  wpm: 0,
  speedMultiple: 0,
  topPercentile: null,
  gaugeRatio: 0,
  totalWords: 0,
  milestoneText: '',
  desktopSharePct: 100,
  mobileSharePct: 0,
  hasPhone: false,
  saved: null,
  totalDictationMs: 0,
  totalDictationLabel: null,
  dictionaryCount: 0,
  dictationCount: 0,
  categories: [],
  totalAppsUsed: 0,
  streakDays: 0,
  longestStreakDays: 0,
  activeDays: 0,
  weeks: [],
}
