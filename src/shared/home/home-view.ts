/*
 * Builds everything Home draws from one input, reading no clock of its own: each date and greeting
 * follows from `now`. `homeView` first settles the totals, then decides whether this is a first
 * run, and that choice shapes the rest. A first run gets the setup steps and suggestions;
 * otherwise the person gets totals, the habit grid and perhaps a next thing to do. The small
 * functions below each supply one part of the view.
 */
import type { CalendarEvent } from '@ravvel/contract/calendar'
import type { CoreTimeSaved } from '@ravvel/contract/core-module'
import { type HomeSummaryResponse, hasHomeActivity } from '@ravvel/contract/home'
import { localeTag, t } from '../i18n'
import type { HabitGrid, HomeSetup, HomeTotal, HomeView } from '../records/home'
import { calendarGrid } from './calendar-grid'
import { formatNumber, HOUR, MINUTE, pulseLine, savedFigure, sinceLine } from './durations'
import { type CurrentListenItem, homeResume, milestoneReached, nextThing } from './next-thing'
import { formatListenOutcome, formatNotesOutcome, homeEmptyAlsoItems } from './outcomes'

/** Home without the meeting's details, which the pages need only to start notes of it. */
export type HomeViewWithoutMeeting = Omit<HomeView, 'nextMeeting'>

export interface HomeViewInput {
  /**
   * Milliseconds since the epoch; hours and weekdays are read from it in the computer's own time
   * zone.
   */
  now: number
  /** The signed-in person's. */
  name: string | null
  email: string | null
  hotkey: string
  saved: CoreTimeSaved
  summary: HomeSummaryResponse
  /** How many dictations History holds. */
  historyCount: number
  wordsInLibrary: number
  hasPhone: boolean
  milestoneSeen: number
  readyNote: { id: string; title: string } | null
  meeting: CalendarEvent | null
  begun: CurrentListenItem[]
}

/** Turns what is known of the person's work into what Home draws. */
export function homeView(input: HomeViewInput): HomeViewWithoutMeeting {
  const { now, saved, summary, historyCount, hasPhone } = input
  const { timeSaved, stats, notes, listen } = summary
  const totalMs = timeSaved.all.totalMs
  // If neither source knows a start, this stays null and `saved` is left out of the view, even
  // when there is a figure to show.
  const sinceMs = timeSaved.sinceMs ?? saved.sinceMs ?? null
  const add = (field: 'dictations' | 'words') =>
    saved.days.reduce((sum, day) => sum + Math.max(0, day[field]), 0)
  // Takes the largest count instead of adding them: 120, 90 and 130 give 130, not 340.
  const dictations = Math.max(summary.dictationCount, stats.all.dictationCount, add('dictations'))
  const words = Math.max(stats.all.words, summary.dictationWords, add('words'))
  // Any one sign is enough, so a person whose counts are all zero but who has entries in History
  // isn't treated as new.
  const dictated = dictations > 0 || saved.totalMs > 0 || historyCount > 0
  const isFirstRun = !dictated && !hasHomeActivity(summary)
  const next = isFirstRun ? null : nextThing({ ...input, totalSavedMs: totalMs })
  const figure = savedFigure(totalMs)
  return {
    greeting: greeting(now, firstName(input.name, input.email)),
    date: new Intl.DateTimeFormat(localeTag(), { weekday: 'long', month: 'long', day: 'numeric' }).format(
      now,
    ),
    hotkey: input.hotkey,
    next,
    resume: homeResume(input.begun, now),
    saved:
      figure && sinceMs !== null
        ? { ...figure, since: sinceLine(sinceMs, now), pulse: pulseLine(timeSaved.week.totalMs) }
        : null,
    timeSaved: { ...timeSaved, sinceMs },
    stats,
    historyCount,
    preferredRange: summary.preferredRange,
    notesOutcome: formatNotesOutcome(notes),
    listenOutcome: formatListenOutcome(listen),
    totals: isFirstRun ? [] : totalsOf(words, notes.meetingCount, listen.listenedMs),
    grid: isFirstRun ? null : habitGrid(saved, now),
    weekday: new Date(now).getDay(),
    also: isFirstRun ? homeEmptyAlsoItems() : [],
    setup: isFirstRun ? setupOf(hasPhone) : [],
    milestone: next?.kind === 'milestone' ? milestoneReached(totalMs) : null,
    dictated,
    words,
    step: homeStep({
      dictated,
      listened: listen.savedCount > 0 || listen.articleCount > 0 || listen.listenedMs > 0,
      met: notes.meetingCount > 0,
    }),
  }
}

/** The person's first name, or what their address begins with; null for an address like "3@example.com". */
export function firstName(name: string | null, email: string | null): string | null {
  // A name of blanks only trims to an empty string, which is falsy, so the address is tried next.
  const first = name?.trim().split(/\s+/)[0]
  if (first) return first
  // Cuts at the first dot, plus, underscore, hyphen or digit: "sam_lee42" before the @ gives
  // "Sam". One that starts with such a character leaves nothing, hence null.
  const begin = (email ?? '').split('@')[0]!.split(/[.+_\-\d]/)[0]!
  return begin ? begin[0]!.toUpperCase() + begin.slice(1) : null
}

function greeting(now: number, name: string | null): string {
  // Morning runs from midnight to 11:59, afternoon from 12:00 to 17:59, evening after that.
  const hour = new Date(now).getHours()
  const time = hour < 12 ? 'morning' : hour < 18 ? 'afternoon' : 'evening'
  return name ? t(`home.greeting.${time}Name`, { name }) : t(`home.greeting.${time}`)
}

/** The first of the three products that the person hasn't tried. */
function homeStep(tried: { dictated: boolean; listened: boolean; met: boolean }): HomeView['step'] {
  if (!tried.dictated) return 'dictate'
  if (!tried.listened) return 'listen'
  return tried.met ? null : 'meeting'
}

/**
 * Rounds down and drops the rest: 90 minutes show as 1 hour, and less than a minute as 0 minutes.
 */
const listenedLine = (ms: number): string =>
  ms >= HOUR
    ? t('home.duration.hours', { hours: Math.floor(ms / HOUR) })
    : t('home.duration.minutes', { minutes: Math.floor(ms / MINUTE) })

const totalsOf = (words: number, meetings: number, listenedMs: number): HomeTotal[] => [
  { to: 'history', value: formatNumber(words), word: t('home.totals.wordsDictated', { count: words }) },
  { to: 'notes', value: formatNumber(meetings), word: t('home.totals.meetingNotes', { count: meetings }) },
  { to: 'listen', value: listenedLine(listenedMs), word: t('home.totals.listened') },
]

const setupOf = (hasPhone: boolean): HomeSetup[] => [
  { to: 'names', title: t('home.setup.dictionary.title'), fact: t('home.setup.dictionary.fact') },
  ...(hasPhone
    ? []
    : [{ to: 'phone' as const, title: t('home.setup.phone.title'), fact: t('home.setup.phone.fact') }]),
]

const HABIT_WEEKS = 27

/**
 * Relies on `days` running from oldest to newest without gaps and ending today: `ago` 0 reads the
 * last entry, `ago` 3 the fourth from the end. Days before the list begins count as level 0, while
 * days still to come are null, so the two can be told apart.
 */
export function habitGrid({ days, streakDays }: CoreTimeSaved, now: number): HabitGrid {
  return {
    streak: streakDays > 0 ? t('home.habit.streak', { count: streakDays }) : t('home.habit.startStreak'),
    weeks: calendarGrid(HABIT_WEEKS, now, ({ ago }) => (ago < 0 ? null : (days.at(-1 - ago)?.level ?? 0))),
    today: { week: HABIT_WEEKS - 1, day: new Date(now).getDay() },
  }
}
