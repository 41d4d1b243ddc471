import type { CalendarAttendee } from '@ravvel/contract/calendar'
import type { HomeStatsWindows, HomeTimeRange, HomeTimeSavedWindows } from '@ravvel/contract/home'
import type { NoteCalendarEvent } from './calendar'

// Texts come translated and numbers in texts formatted: pages show them as they are.

/** The one timely thing at the top of Home. */
export interface NextThing {
  kind: 'meeting' | 'notes' | 'milestone' | 'names'
  title: string
  /** How soon a meeting starts: "in 5 min" or "now"; absent for the others. */
  now?: string
  /** A meeting's time of day, or a line about the thing; absent for a milestone. */
  fact?: string
  /** The button's text. */
  action: string
  /** True for a meeting alone. */
  urgent: boolean
  /** Where the button leads: recording the meeting, the note `id`, History, or the dictionary. */
  to: 'meeting' | 'note' | 'history' | 'words'
  /** The note's id, for `notes` alone. */
  id?: string
}

/** The next meeting, as a new note takes it over. */
export interface HomeMeeting extends NoteCalendarEvent {
  id: string
  startsAt: number
  endsAt: number
  /** Only names are known of the people in some calendars. */
  attendees: CalendarAttendee[]
}

/** The Listen item to go on with. */
export interface HomeResume {
  id: string
  title: string
  /** The time left: "12 min left". */
  left: string
  /** When it was last played. */
  updatedAt: number
  /** From 0 to 1. */
  progress: number
}

/** A time saved, in large: `n` is the figure, `unit` the words after it ("2 hr 39 min" and "saved"). */
export interface SavedFigure {
  n: string
  unit: string
  kind: 'minutes' | 'mixed' | 'hours'
}

/** What came of notes or of listening. */
export interface HomeOutcome {
  line: string
  meta: string
  /** Both in one line, or `line` alone. */
  combined: string
  /** False while there is nothing yet, and the texts invite to begin. */
  hasContent: boolean
}

export interface HomeTotal {
  to: 'history' | 'notes' | 'listen'
  value: string
  /** What `value` counts: "words dictated". */
  word: string
}

interface HabitWeek {
  /** The short name of a month that begins in this week; absent otherwise. */
  month?: string
  /** Seven days from Sunday on, each with its activity from 0 to 4; null for a day still to come. */
  days: (number | null)[]
}

export interface HabitGrid {
  /** "4-day streak", or an invitation to start one. */
  streak: string
  /** 27 weeks, the oldest first. */
  weeks: HabitWeek[]
  /** Where today is: an index into `weeks`, and one into its `days`. */
  today: { week: number; day: number }
}

/** What else there is to begin with, on a Home without any activity. */
export interface HomeAlso {
  id: 'notes' | 'listen' | 'dictionary'
  title: string
  detail: string
}

export interface HomeSetup {
  to: 'names' | 'phone'
  title: string
  fact: string
}

/** All that Home draws. Without any activity, `grid` and `next` are null and `totals` is empty. */
export interface HomeView {
  greeting: string
  date: string
  /** The dictation key's label. */
  hotkey: string
  next: NextThing | null
  /** Comes with a `next` that is a meeting; null otherwise. */
  nextMeeting: HomeMeeting | null
  resume: HomeResume | null
  /** Null below a minute. `since`: "since March". `pulse`: the last 7 days' share, null below a minute. */
  saved: (SavedFigure & { since: string; pulse: string | null }) | null
  timeSaved: HomeTimeSavedWindows
  stats: HomeStatsWindows
  /** How many dictations History holds; what was deleted still counts as said and as time saved. */
  historyCount: number
  /** The range that the person chose last, on any device. */
  preferredRange: HomeTimeRange
  notesOutcome: HomeOutcome
  listenOutcome: HomeOutcome
  /** Words dictated, meeting notes and time listened, in this order. */
  totals: HomeTotal[]
  grid: HabitGrid | null
  /** Today's; 0 is Sunday. */
  weekday: number
  /** Empty once there is any activity, like `setup`. */
  also: HomeAlso[]
  setup: HomeSetup[]
  /** The hours of the milestone that `next` shows; null when it shows none. */
  milestone: number | null
  /** Whether the person has ever dictated. */
  dictated: boolean
  /** All words ever dictated. */
  words: number
  /** What to try next, of the three products; null once all were tried. */
  step: 'dictate' | 'listen' | 'meeting' | null
}

export type InsightsCategoryId = 'ai' | 'work' | 'email' | 'personal' | 'docs' | 'other'

/** What the person dictates for: a kind of application. */
export interface InsightsCategory {
  id: InsightsCategoryId
  label: string
  /** Dictations. */
  count: number
  /** Whole percent, at least 1; all categories add up to 100. */
  pct: number
}

interface HeatmapDay {
  /** Activity from 0 to 4. */
  level: number
  /** A day still to come. */
  future: boolean
  words: number
  /** Its midnight on this computer. */
  dayStartMs: number
  today: boolean
}

export interface HeatmapWeek {
  /** The short name of a month that begins in this week; absent otherwise. */
  month?: string
  /** Seven days from Sunday on. */
  days: HeatmapDay[]
}

/** The figures behind Home's panels and the cards to share. */
export interface InsightsView {
  /** Speaking speed in words a minute, from 20 to 260; 0 while it isn't known, like the next three. */
  wpm: number
  /** How many times faster than typing, with one decimal. */
  speedMultiple: number
  /** "Top 3%"; null without a speed. */
  topPercentile: string | null
  /** From 0.12 to 1. */
  gaugeRatio: number
  /** All words ever dictated. */
  totalWords: number
  /** What so many words would fill: "You’ve written a short story!" */
  milestoneText: string
  /** Whole percentages of the dictations, which add up to 100. */
  desktopSharePct: number
  mobileSharePct: number
  hasPhone: boolean
  /** Null below a minute. `compact`: the same time in a short form. `pulse`: the last 7 days' share. */
  saved: (SavedFigure & { compact: string; pulse: string | null }) | null
  totalDictationMs: number
  /** The same time in short: "2 hr 15 min"; null below half a second. */
  totalDictationLabel: string | null
  /** Words in the dictionary. */
  dictionaryCount: number
  dictationCount: number
  /** The most used first; without those that were never used. */
  categories: InsightsCategory[]
  totalAppsUsed: number
  streakDays: number
  longestStreakDays: number
  activeDays: number
  /** 18 weeks, the oldest first. */
  weeks: HeatmapWeek[]
}
