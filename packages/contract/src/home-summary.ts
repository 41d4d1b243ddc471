/*
 * Adds up single dictation, note and listening records into the Home summary. computeHomeSummary
 * turns each counted record's time into a local day number, picks the tallies whose window holds
 * that day, and adds exact big integers to them; the tallies then become clamped ordinary numbers
 * in the response. The streaks come from the distinct days of the all-time tally, so they are
 * worked out after the dictations are counted. The typing speed is settled once at the start and
 * serves both dictations and meeting notes.
 */
import { type HomeSummaryResponse, HomeTimeRange, parseHomeTimeRange } from './home'
import {
  clampSafeNumber,
  effectiveListenRatePct,
  effectiveTypingWpm,
  estimateListenMs,
  listenTimeSavedMs,
  localDayNumber,
  MINUTE_MS,
  makeBreakdown,
  makeWindowStats,
  meetingNotesTimeSavedMs,
  toNonNegBigInt,
} from './home-counting'

/** What Home counts. `deleted` items are gone, but the time that a dictation once saved stays saved. */
export interface HomeSummaryInput {
  nowMs: number
  /** Positive east of UTC. */
  utcOffsetMinutes?: number
  measuredTypingWpm?: number
  /** 1 is the normal speed. */
  listenRate?: number
  preferredRange?: string
  dictations: {
    createdAt: number
    wordCount?: number
    durationMs?: number
    /**
     * A usable value, 0 included, is taken as it is; otherwise the saving is worked out from words
     * and duration.
     */
    savedMs?: number
    deleted?: boolean
  }[]
  /** `atMs` dates the note. */
  notes: {
    kind: string
    writtenWords?: number
    durationMs?: number
    atMs: number
    /**
     * Affects sinceMs alone; the window still goes by atMs.
     */
    startedAtMs?: number
    deleted?: boolean
  }[]
  listenItems: { wordsListened?: number; listeningMs?: number; atMs: number; deleted?: boolean }[]
}

/** The time that typing the words would have taken beyond saying them. */
export function dictationTimeSavedMs(words: unknown, talkingMs: unknown, measuredWpm?: unknown): number {
  // The speed is a whole number of at least 5, so BigInt accepts it and the division can't meet
  // zero.
  const typing = (toNonNegBigInt(words) * BigInt(MINUTE_MS)) / BigInt(effectiveTypingWpm(measuredWpm))
  return clampSafeNumber(typing - toNonNegBigInt(talkingMs))
}

/** The words heard of a text. Length and position count in UTF-16 units. */
export function wordsListenedForItem(item: {
  wordCount: number
  bodyUtf16Length: number
  positionChars: number
  finished: boolean
}): number {
  const words = toNonNegBigInt(item.wordCount)
  // Comes before the length check, so a finished item with an empty body still counts its words.
  if (item.finished) return clampSafeNumber(words)
  const length = toNonNegBigInt(item.bodyUtf16Length)
  const position = toNonNegBigInt(item.positionChars)
  if (length === 0n) return 0
  // Multiplies before dividing, since big integers drop the remainder: 1000 * 2500 / 5000 is 500,
  // but 1000 / 5000 first would give 0.
  return clampSafeNumber(position >= length ? words : (words * position) / length)
}

/** Days in a row. The current row lasts until the end of the day after its last. */
export function computeStreaks(days: Iterable<number>, today: number): { current: number; longest: number } {
  let longest = 0
  let current = 0
  let row = 0
  // NaN equals no day, so the first day starts a row of 1.
  let previous = Number.NaN
  // Sorts a copy by number; the default sort compares as text and would put 10 before 9. The days
  // must be distinct, because a repeated day starts the row again at 1.
  for (const day of [...days].sort((a, b) => a - b)) {
    row = day === previous + 1 ? row + 1 : 1
    previous = day
    longest = Math.max(longest, row)
    // Today comes after yesterday in this order, so its longer row replaces yesterday's. Later
    // days may lengthen longest but leave current alone.
    if (day === today || day === today - 1) current = row
  }
  return { current, longest }
}

const WINDOWS = HomeTimeRange.options
const LENGTH: Record<HomeTimeRange, number> = { week: 7, month: 30, all: Number.POSITIVE_INFINITY }

/** What one window adds up to. */
class Tally {
  dictation = 0n
  listen = 0n
  notes = 0n
  dictations = 0
  words = 0n
  talkingMs = 0n
  readonly days = new Set<number>()
}

/** Home's figures from the single records, for a device whose store can't count them. */
export function computeHomeSummary(input: HomeSummaryInput): HomeSummaryResponse {
  const { nowMs, utcOffsetMinutes, listenRate: rate } = input
  const typingWpm = effectiveTypingWpm(input.measuredTypingWpm)
  const today = localDayNumber(nowMs, utcOffsetMinutes)
  const tallies: Record<HomeTimeRange, Tally> = { week: new Tally(), month: new Tally(), all: new Tally() }
  // With today at 100, the week takes days 94 to 100 and the month 71 to 100. Later days reach
  // only the all-time tally.
  const talliesOf = (day: number) =>
    WINDOWS.filter((window) => window === 'all' || (day <= today && day > today - LENGTH[window])).map(
      (window) => tallies[window],
    )
  const dayOf = (time: number) => localDayNumber(time, utcOffsetMinutes)

  let sinceMs: number | null = null
  const track = (time: number) => {
    // Skips zero, negative and non-finite times, which would otherwise become or spoil the
    // earliest moment.
    if (time > 0 && Number.isFinite(time)) sinceMs = Math.min(sinceMs ?? time, Math.floor(time))
  }

  for (const { createdAt, wordCount, durationMs, savedMs, deleted } of input.dictations) {
    const saved = isCount(savedMs) ? savedMs : dictationTimeSavedMs(wordCount, durationMs, typingWpm)
    const day = dayOf(createdAt)
    track(createdAt)
    for (const tally of talliesOf(day)) {
      tally.dictation += toNonNegBigInt(saved)
      // From here on a deleted dictation adds nothing: its saving has been counted, but its words
      // and active day are not.
      if (deleted) continue
      tally.dictations++
      tally.words += toNonNegBigInt(wordCount)
      tally.talkingMs += toNonNegBigInt(durationMs)
      tally.days.add(day)
    }
  }

  const notes = input.notes.filter(({ deleted }) => !deleted)
  const meetings = notes.filter(({ kind }) => kind === 'meeting')
  for (const { writtenWords, atMs, startedAtMs } of meetings) {
    const saved = BigInt(meetingNotesTimeSavedMs(writtenWords, typingWpm))
    for (const tally of talliesOf(dayOf(atMs))) tally.notes += saved
    track(startedAtMs ?? atMs)
  }

  const items = input.listenItems.filter(({ deleted }) => !deleted)
  // An item counts as heard from one whole word on. A listeningMs of 0 passes as measured, so only
  // a missing, negative or non-finite time is estimated.
  const heard = items
    .filter(({ wordsListened }) => toNonNegBigInt(wordsListened) > 0n)
    .map((item) => ({
      ...item,
      listenedMs: isCount(item.listeningMs) ? item.listeningMs : estimateListenMs(item.wordsListened, rate),
    }))
  for (const { wordsListened, listenedMs, atMs } of heard) {
    const saved = BigInt(listenTimeSavedMs(wordsListened, listenedMs))
    for (const tally of talliesOf(dayOf(atMs))) tally.listen += saved
    track(atMs)
  }

  const perWindow = <T>(figures: (tally: Tally) => T) => ({
    week: figures(tallies.week),
    month: figures(tallies.month),
    all: figures(tallies.all),
  })
  const stats = perWindow((it) => makeWindowStats(it.dictations, it.words, it.talkingMs, it.days.size))
  const { current, longest } = computeStreaks(tallies.all.days, today)
  return {
    timeSaved: {
      ...perWindow((it) => makeBreakdown(it.dictation, it.listen, it.notes)),
      sinceMs,
      typingWpm,
      listenRate: effectiveListenRatePct(rate) / 100,
    },
    notes: {
      meetingCount: meetings.length,
      meetingDurationMs: total(meetings, 'durationMs'),
      writtenWords: total(meetings, 'writtenWords'),
      quickNoteCount: notes.length - meetings.length,
    },
    listen: {
      listenedMs: total(heard, 'listenedMs'),
      wordsListened: total(heard, 'wordsListened'),
      articleCount: heard.length,
      savedCount: items.length,
    },
    stats: { ...stats, currentStreakDays: current, longestStreakDays: longest },
    preferredRange: parseHomeTimeRange(input.preferredRange),
    dictationCount: stats.all.dictationCount,
    dictationWords: stats.all.words,
    dictationDurationMs: stats.all.durationMs,
    computedAt: Math.floor(nowMs),
  }
}

/**
 * NaN fails as well, since no comparison with it holds.
 */
const isCount = (value: number | undefined): value is number =>
  value !== undefined && value >= 0 && Number.isFinite(value)

/**
 * Missing or unusable values add 0, and fractions are dropped item by item before the sum.
 */
const total = <K extends string>(items: { [name in K]?: number }[], field: K): number =>
  clampSafeNumber(items.reduce((sum, item) => sum + toNonNegBigInt(item[field]), 0n))
