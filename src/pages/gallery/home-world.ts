/*
 * Answers the home and insights requests of the page with made-up data for one of two people:
 * somebody with months of use, or somebody on the first day. The page's query picks the person
 * once, and the data is then built anew from the current time on each request, so meetings, dates
 * and calendars fit the moment of asking. The days of both calendars come from one fixed formula
 * without chance. The first-day data starts as a copy of the busy data and overrides it. The
 * chosen time range is the one thing remembered between requests.
 */
import type { HomeTimeRange } from '@ravvel/contract/home'
import { DAY_MS, MINUTE_MS, makeBreakdown, makeWindowStats } from '@ravvel/contract/home-counting'
import type { HomeView, InsightsView } from '../../shared/records/home'
import type { Answers } from './fake-bridge'

/**
 * The least number of words for levels 1 to 4; fewer than the first is level 0.
 */
const LEVELS = [1, 100, 500, 1500]

/** Much on workdays, little at weekends, and a holiday four weeks ago. */
function wordsOn(date: Date, daysAgo: number): number {
  // Days 27 to 35 are empty, since both ends of the comparison are left out.
  if (daysAgo > 26 && daysAgo < 36) return 0
  // Sunday is 0 and Saturday is 6, the two weekdays that 6 divides without a remainder.
  const isWeekend = date.getDay() % 6 === 0
  // The remainder runs from 0 to 10 and jumps about from day to day, yet is the same at each call.
  // Today gives 37 % 11 = 4, so 760 words on a workday and 48 at a weekend. Ten days ago gives 407
  // % 11 = 0, a day without words.
  return (((daysAgo + 1) * 37) % 11) * (isWeekend ? 12 : 190)
}

/** The weeks up to this one, from Sunday to Sunday; `dayOf` gets a negative number for days still to come. */
function weeksBack<Day>(count: number, dayOf: (date: Date, daysAgo: number) => Day) {
  // Midnight in local time, so that the dates made from it are the starts of their days, which the
  // insights calendar hands on as timestamps.
  const today = new Date()
  today.setHours(0, 0, 0, 0)
  return Array.from({ length: count }, (_, week) => {
    let month: string | undefined
    const days = Array.from({ length: 7 }, (_, day) => {
      // The last week holds today. With 27 weeks on a Wednesday (3), the first cell is 26 * 7 + 3
      // - 0 = 185 days ago and the last is 0 + 3 - 6 = -3, three days ahead.
      const daysAgo = (count - 1 - week) * 7 + today.getDay() - day
      const date = new Date(today)
      // Counting in calendar days keeps midnight where clocks change, which subtracting
      // milliseconds would not; setDate also rolls over into earlier months and years.
      date.setDate(date.getDate() - daysAgo)
      // A week is labelled when it contains the first of a month, and not while that day is still
      // to come. A week holds at most one such day, so nothing is overwritten.
      if (date.getDate() === 1 && daysAgo >= 0) month = date.toLocaleDateString('en', { month: 'short' })
      return dayOf(date, daysAgo)
    })
    // Without a label the key is left out altogether, as spreading undefined adds nothing.
    return { ...(month && { month }), days }
  })
}

/**
 * Counts the limits that are reached: 760 words pass 1, 100 and 500, which is level 3.
 */
const levelOf = (words: number) => LEVELS.filter((least) => words >= least).length

/**
 * BigInt throws on a fraction, so the product has to be a whole number of milliseconds.
 */
const minutes = (count: number) => BigInt(count * MINUTE_MS)
/**
 * The three minute counts go in the order dictation, listening, notes; they have the same type, so
 * a swap would go unnoticed by the compiler.
 */
const saved = (dictation: number, listen: number, notes: number) =>
  makeBreakdown(minutes(dictation), minutes(listen), minutes(notes))
/**
 * Words and talked time become bigints here, while dictations and active days stay plain numbers.
 */
const said = (dictations: number, words: number, talked: number, activeDays: number) =>
  makeWindowStats(dictations, BigInt(words), minutes(talked), activeDays)

/**
 * Several facts are written down more than once and have to change together: 61,250 words and 1842
 * dictations appear as numbers and as text. In the grid, today's week 26 is the last index of the
 * 27 weeks, so a different number of weeks needs a different index. Days to come are null there,
 * unlike level 0 for a day without words.
 */
function busyHome(now: number): HomeView {
  // The start is counted from `now`, so the "in 5 min" below holds whenever the page asks.
  const meeting = { id: 'c-1', title: 'Spring exhibition', startsAt: now + 5 * MINUTE_MS }
  return {
    greeting: 'Good morning, Mira',
    date: new Date(now).toLocaleDateString('en', { weekday: 'long', month: 'long', day: 'numeric' }),
    hotkey: 'right ⌥',
    next: {
      kind: 'meeting',
      title: meeting.title,
      now: 'in 5 min',
      fact: '10:30 AM',
      action: 'Start notes',
      urgent: true,
      to: 'meeting',
    },
    nextMeeting: {
      ...meeting,
      endsAt: meeting.startsAt + 45 * MINUTE_MS,
      calendarColor: '#3f7d58',
      description: null,
      location: 'North Studio',
      meetingUrl: 'https://meet.example.com/spring',
      htmlLink: null,
      attendees: [{ name: 'Priya Raman', email: 'priya@example.com' }, { name: 'Jonas Weber' }],
    },
    resume: {
      id: 'l-0',
      title: 'Why rivers bend',
      left: '5 min left',
      updatedAt: now - 20 * MINUTE_MS,
      progress: 0.4,
    },
    saved: {
      n: '25',
      unit: 'hours saved',
      kind: 'hours',
      since: 'since October 2025',
      pulse: '1 hr 10 min of it in the last 7 days',
    },
    timeSaved: {
      week: saved(38, 12, 20),
      month: saved(151, 44, 65),
      all: saved(1104, 190, 262),
      sinceMs: now - 160 * DAY_MS,
      typingWpm: 40,
      listenRate: 1.2,
    },
    stats: {
      week: said(64, 2410, 19, 6),
      month: said(291, 9830, 78, 19),
      all: said(1842, 61_250, 486, 104),
      currentStreakDays: 4,
      longestStreakDays: 17,
    },
    historyCount: 1842,
    preferredRange: 'week',
    notesOutcome: {
      line: '12 meetings',
      meta: '9 h 34 min written up for you',
      combined: '12 meetings · 9 h 34 min written up for you',
      hasContent: true,
    },
    listenOutcome: {
      line: '5 h 10 min listened',
      meta: '23 articles',
      combined: '5 h 10 min listened · 23 articles',
      hasContent: true,
    },
    totals: [
      { to: 'history', value: '61,250', word: 'words dictated' },
      { to: 'notes', value: '12', word: 'meeting notes' },
      { to: 'listen', value: '5 h', word: 'listened' },
    ],
    grid: {
      streak: '4-day streak',
      weeks: weeksBack(27, (date, ago) => (ago < 0 ? null : levelOf(wordsOn(date, ago)))),
      today: { week: 26, day: new Date(now).getDay() },
    },
    weekday: new Date(now).getDay(),
    also: [],
    setup: [],
    milestone: null,
    dictated: true,
    words: 61_250,
    step: null,
  }
}

/**
 * What isn't overridden here comes from the busy home: greeting, date, hotkey, weekday and
 * milestone. A field newly added there shows up on the first day too, unless it is emptied here.
 */
function newHome(now: number): HomeView {
  // Breakdowns of zero, not null, because `timeSaved` and `stats` keep their shape on a first day
  // while `saved` and `grid` become null.
  const nothing = { week: saved(0, 0, 0), month: saved(0, 0, 0), all: saved(0, 0, 0) }
  const silence = { week: said(0, 0, 0, 0), month: said(0, 0, 0, 0), all: said(0, 0, 0, 0) }
  // The combined text is the line alone; the hint in `meta` is left out of it.
  const empty = (line: string, meta: string) => ({ line, meta, combined: line, hasContent: false })
  return {
    ...busyHome(now),
    next: null,
    nextMeeting: null,
    resume: null,
    saved: null,
    timeSaved: { ...nothing, sinceMs: null, typingWpm: 40, listenRate: 1 },
    stats: { ...silence, currentStreakDays: 0, longestStreakDays: 0 },
    historyCount: 0,
    preferredRange: 'all',
    notesOutcome: empty('No meeting notes yet', 'Record your next meeting'),
    listenOutcome: empty('Nothing listened yet', 'Add an article to hear it'),
    totals: [],
    grid: null,
    also: [
      {
        id: 'notes',
        title: 'Take notes in a meeting',
        detail: 'It records with no bot and writes the notes up',
      },
      { id: 'listen', title: 'Listen to an article', detail: 'Paste a link and hear it read aloud' },
      {
        id: 'dictionary',
        title: 'Build your dictionary',
        detail: 'Add names, jargon, and terms Ravvel should always spell right',
      },
    ],
    setup: [
      {
        to: 'names',
        title: 'Build your dictionary',
        fact: 'Add custom words, names, jargon, acronyms, emails, and technical terms',
      },
    ],
    dictated: false,
    words: 0,
    step: 'dictate',
  }
}

/**
 * A function and not a constant, so that the weeks are counted from the day of the request. The
 * numbers agree with each other: the category counts add up to the 1842 dictations and their
 * shares to 100, and 61,250 words in 486 minutes are 126 a minute.
 */
const busyInsights = (): InsightsView => ({
  wpm: 126,
  speedMultiple: 3.2,
  topPercentile: 'Top 0.5%',
  gaugeRatio: 0.79,
  totalWords: 61_250,
  milestoneText: "You've written a full novel!",
  desktopSharePct: 82,
  mobileSharePct: 18,
  hasPhone: true,
  saved: {
    n: '18',
    unit: 'hours saved',
    kind: 'hours',
    compact: '18 hrs',
    pulse: '38 min of it in the last 7 days',
  },
  totalDictationMs: 486 * MINUTE_MS,
  totalDictationLabel: '8 hr 6 min',
  dictionaryCount: 34,
  dictationCount: 1842,
  categories: [
    { id: 'work', label: 'Work Messages', count: 700, pct: 38 },
    { id: 'ai', label: 'AI Prompts', count: 516, pct: 28 },
    { id: 'email', label: 'Emails', count: 313, pct: 17 },
    { id: 'docs', label: 'Documents', count: 203, pct: 11 },
    { id: 'personal', label: 'Personal Messages', count: 92, pct: 5 },
    { id: 'other', label: 'Other Tasks', count: 18, pct: 1 },
  ],
  totalAppsUsed: 14,
  streakDays: 4,
  longestStreakDays: 17,
  activeDays: 104,
  weeks: weeksBack(18, (date, ago) => {
    // Days to come must not reach the formula: a remainder keeps its sign in JavaScript, so two
    // days ahead would give -37 % 11 = -4 and a negative number of words.
    const words = ago < 0 ? 0 : wordsOn(date, ago)
    return { level: levelOf(words), future: ago < 0, words, dayStartMs: date.getTime(), today: ago === 0 }
  }),
})

/**
 * Of the busy fields only `hasPhone` is kept; the calendar has the same 18 weeks, with level 0
 * throughout.
 */
const newInsights = (): InsightsView => ({
  ...busyInsights(),
  wpm: 0,
  speedMultiple: 0,
  topPercentile: null,
  gaugeRatio: 0,
  totalWords: 0,
  milestoneText: 'Dictate your first thought to start',
  desktopSharePct: 100,
  mobileSharePct: 0,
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
  weeks: weeksBack(18, (date, ago) => ({
    level: 0,
    future: ago < 0,
    words: 0,
    dayStartMs: date.getTime(),
    today: ago === 0,
  })),
})

/** Somebody who has used it for months; `?home=new` is a first day. */
export function homeAnswers(wish: URLSearchParams): Answers {
  const isNew = wish.get('home') === 'new'
  // Lives as long as this set of answers, so a choice outlasts later requests but not a reload.
  let range: HomeTimeRange | undefined
  return {
    homeGet() {
      // The time is read at each request, not when the answers are made.
      const home = (isNew ? newHome : busyHome)(Date.now())
      // A choice made on the page wins; before that it is "week" for the busy person and "all" for
      // the new one.
      return { ...home, preferredRange: range ?? home.preferredRange }
    },
    homeSetTimeRange(chosen) {
      range = chosen
      return chosen
    },
    insightsGet: isNew ? newInsights : busyInsights,
    // The three image answers report success and do nothing else.
    insightsCopyImage: () => ({ ok: true }),
    insightsSaveImage: () => ({ ok: true, saved: true }),
    insightsShareSocial: () => ({ ok: true, copied: true }),
  }
}
