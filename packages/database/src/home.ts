/*
 * Turns the stored dictations, notes and listen items of one scope into the figures that Home
 * shows. Both calls begin with `daysOf`, which first brings the stored day sums to the caller's
 * UTC offset, so even these reads can write to the database. Dictations come ready summed, while
 * notes and listen items are read row by row and become savings with a local day number. Days and
 * savings thus pass through the same window filters. Sums stay bigint until they are clamped or
 * handed to the shared counting functions.
 */
import type { HomeRequest, Scope } from '@ravvel/contract/core-module'
import { HOME_TIME_RANGE_SETTING_KEY, parseHomeTimeRange } from '@ravvel/contract/home'
import {
  clampSafeNumber,
  DAY_MS,
  effectiveListenRatePct,
  effectiveTypingWpm,
  estimateListenMs,
  listenTimeSavedMs,
  localDayNumber,
  MINUTE_MS,
  makeBreakdown,
  makeWindowStats,
  meetingNotesTimeSavedMs,
} from '@ravvel/contract/home-counting'
import { computeStreaks, wordsListenedForItem } from '@ravvel/contract/home-summary'
import type { DataFile } from './file'
import { PLACES_PER_MS, QUARTER_HOUR_MS, REFILL_DAYS } from './schema'

interface Day {
  day: number
  dictations: number
  words: number
  durationMs: number
  savedMs: number
}

/** Something that saved time once: a meeting that was written up, or a text that was heard. */
interface Saving {
  /**
   * A local day number like `Day.day`, so that `lastDays` can filter both. `since` is a moment in
   * milliseconds and only feeds the summary's earliest date.
   */
  day: number
  savedMs: number
  since: number
}

/** How many words a day needs for each activity level above 0. */
const LEVELS = [1, 100, 500, 1500]

export function homeCalls(file: DataFile) {
  const { db } = file

  return {
    timeSaved(scope: Scope, { nowMs, utcOffsetMinutes, gridDays }: HomeRequest) {
      const days = daysOf(scope, utcOffsetMinutes)
      const today = localDayNumber(nowMs, utcOffsetMinutes)
      const byNumber = new Map(days.map((day) => [day.day, day]))
      return {
        totalMs: clampSafeNumber(sum(days, 'savedMs')),
        sinceMs: firstDictation(scope),
        last7DaysMs: clampSafeNumber(sum(days.filter(lastDays(7, today)), 'savedMs')),
        streakDays: streaks(days, today).currentStreakDays,
        days: Array.from({ length: gridDays }, (_, index) => {
          // Oldest day first, today last: with today 100 and `gridDays` 3, the numbers are 98, 99
          // and 100. Days without a stored row get zeros.
          const number = today - gridDays + 1 + index
          const { dictations, words, savedMs } = byNumber.get(number) ?? {
            dictations: 0,
            words: 0,
            savedMs: 0,
          }
          // The day's local midnight as a UTC moment: at an offset of 120 minutes it lies two
          // hours before UTC midnight. The level counts the thresholds reached, so 99 words give 1
          // and 100 give 2.
          return {
            dayStartMs: number * DAY_MS - utcOffsetMinutes * MINUTE_MS,
            dictations,
            words,
            savedMs,
            level: LEVELS.filter((least) => words >= least).length,
          }
        }),
      }
    },

    homeSummary(scope: Scope, { nowMs, utcOffsetMinutes }: Omit<HomeRequest, 'gridDays'>) {
      const days = daysOf(scope, utcOffsetMinutes)
      const today = localDayNumber(nowMs, utcOffsetMinutes)
      const listenRatePct = effectiveListenRatePct(stored(scope, 'listen_rate'))
      const notes = notesOf(scope, utcOffsetMinutes)
      // The setting is a percentage, the estimate takes a factor: 150 becomes 1.5.
      const listen = listenOf(scope, utcOffsetMinutes, listenRatePct / 100)

      // `allTime` has no upper end either: it also counts days after today, which the other two
      // leave out.
      const windows = { week: lastDays(7, today), month: lastDays(30, today), allTime: () => true }
      const saved = perWindow(windows, (within) =>
        makeBreakdown(
          sum(days.filter(within), 'savedMs'),
          sum(listen.savings.filter(within), 'savedMs'),
          sum(notes.savings.filter(within), 'savedMs'),
        ),
      )
      const stats = perWindow(windows, (within) => {
        const inside = days.filter(within)
        return makeWindowStats(
          clampSafeNumber(sum(inside, 'dictations')),
          sum(inside, 'words'),
          sum(inside, 'durationMs'),
          inside.filter(isActive).length,
        )
      })
      // A missing first dictation becomes 0 here, which the filter below drops, so that it can't
      // pass for the earliest moment.
      const beginnings = [
        firstDictation(scope) ?? 0,
        ...[...notes.savings, ...listen.savings].map(({ since }) => since),
      ]
      // With nothing left, the result stays infinite and is answered as null. Reducing in pairs
      // also avoids spreading a long list into the arguments of `Math.min`.
      const since = beginnings
        .filter((time) => time > 0)
        .reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY)
      return {
        ...saved,
        sinceMs: Number.isFinite(since) ? since : null,
        typingWpm: effectiveTypingWpm(undefined),
        listenRatePct,
        notes: notes.summary,
        listen: listen.summary,
        stats: { ...stats, ...streaks(days, today) },
        preferredRange: parseHomeTimeRange(String(stored(scope, HOME_TIME_RANGE_SETTING_KEY) ?? '')),
        dictationCount: stats.allTime.dictationCount,
        dictationWords: stats.allTime.words,
        dictationDurationMs: stats.allTime.durationMs,
      }
    },
  }

  function daysOf(scope: Scope, utcOffsetMinutes: number): Day[] {
    // Day sums are kept for offsets in whole quarter hours: 330 minutes are 22 quarters.
    const quarters = Math.round((utcOffsetMinutes * MINUTE_MS) / QUARTER_HOUR_MS)
    const kept = db.get<{ quarters: number }>(
      'SELECT utc_offset_quarters AS quarters FROM home_zone',
    )?.quarters
    // The offset is stored once for the whole file, not per scope. Day sums hold only for that
    // offset, so both change within one write; callers that alternate between offsets cause a
    // refill each time.
    if (kept !== quarters) {
      db.write(() => {
        db.run('UPDATE home_zone SET utc_offset_quarters = ?', quarters)
        db.script(REFILL_DAYS)
      })
    }
    // The tuple's order must match the column list. The rows come in no promised order, hence the
    // sort.
    return rowsOf<[number, number, number, number, number]>(
      scope,
      'dictation_sums',
      "span = 'day'",
      'number, dictations, words, duration_ms, saved_ms',
    )
      .map(([day, dictations, words, durationMs, savedMs]) => ({
        day,
        dictations,
        words,
        durationMs,
        savedMs,
      }))
      .sort((a, b) => a.day - b.day)
  }

  /** One text with all rows crosses from SQLite several times as fast as thousands of rows. */
  function rowsOf<T extends unknown[]>(scope: Scope, table: string, condition: string, columns: string): T[] {
    // Table, condition and columns become part of the SQL itself, so callers pass fixed text; only
    // the scope is bound. Without matching rows the aggregate still answers one row, holding an
    // empty array.
    const found = db.get<{ rows: string }>(
      `SELECT json_group_array(json_array(${columns})) AS rows FROM ${table}
       WHERE workspace_id = ? AND owner_id = ? AND ${condition}`,
      scope.workspaceId,
      scope.ownerId,
    )
    return JSON.parse(found?.rows ?? '[]')
  }

  function firstDictation(scope: Scope): number | null {
    const first = db.get<{ quarter: number | null }>(
      `SELECT min(number) AS quarter FROM dictation_sums
       WHERE workspace_id = ? AND owner_id = ? AND span = 'quarter' AND (dictations > 0 OR saved_ms > 0)`,
      scope.workspaceId,
      scope.ownerId,
    )?.quarter
    // `min` over no rows answers a row with null, not no row.
    if (first === null || first === undefined) return null
    // The sums know only the quarter hour. A place is the creation time multiplied by
    // `PLACES_PER_MS`, so the search starts at that quarter's first place and takes the next row
    // of the scope.
    const row = db.get<{ created_at: number }>(
      'SELECT created_at FROM dictation WHERE place >= ? AND workspace_id = ? AND owner_id = ? ORDER BY place LIMIT 1',
      first * QUARTER_HOUR_MS * PLACES_PER_MS,
      scope.workspaceId,
      scope.ownerId,
    )
    return row?.created_at ?? null
  }

  function notesOf(scope: Scope, utcOffsetMinutes: number) {
    // A meeting counts for the day it ended, or else started, while `since` takes its start: one
    // that runs past midnight belongs to the later day.
    const notes = rowsOf<[kind: string, words: number, started: number, ended: number | null, at: number]>(
      scope,
      'note',
      'deleted_at IS NULL',
      `kind, written_words, coalesce(started_at, created_at), ended_at,
       coalesce(ended_at, started_at, updated_at)`,
    ).map(([kind, words, started, ended, at]) => ({ kind, words, started, ended, at }))
    const meetings = notes.filter(({ kind }) => kind === 'meeting')
    // A meeting without an end lasts 0, and so does one that ends before it starts.
    const durations = meetings.map(({ started, ended }) => Math.max(0, (ended ?? started) - started))
    return {
      summary: {
        meetingCount: meetings.length,
        meetingDurationMs: durations.reduce((a, b) => a + b, 0),
        writtenWords: clampSafeNumber(sum(meetings, 'words')),
        quickNoteCount: notes.length - meetings.length,
      },
      savings: meetings.map(
        ({ words, started, at }): Saving => ({
          day: localDayNumber(at, utcOffsetMinutes),
          savedMs: meetingNotesTimeSavedMs(words),
          since: started,
        }),
      ),
    }
  }

  function listenOf(scope: Scope, utcOffsetMinutes: number, rate: number) {
    // The first four columns are the arguments of `wordsHeard`, in order. A book's own figures go
    // before the general ones. An unfinished item is dated by its last update, so its saving can
    // move to another day.
    const items = rowsOf<[...heard: Parameters<typeof wordsHeard>, at: number]>(
      scope,
      'listen_item',
      'deleted_at IS NULL',
      `coalesce(book_words, word_count), coalesce(book_chars, body_length), position_chars, finished_at,
       coalesce(finished_at, updated_at)`,
    ).map(([words, length, position, finished, at]) => ({
      heard: wordsHeard(words, length, position, finished),
      at,
    }))
    // Items not yet begun count in `savedCount` alone.
    const heard = items
      .filter((item) => item.heard > 0)
      .map((item) => ({ ...item, listenedMs: estimateListenMs(item.heard, rate) }))
    return {
      summary: {
        listenedMs: clampSafeNumber(sum(heard, 'listenedMs')),
        wordsListened: clampSafeNumber(sum(heard, 'heard')),
        articleCount: heard.length,
        savedCount: items.length,
      },
      savings: heard.map(
        (item): Saving => ({
          day: localDayNumber(item.at, utcOffsetMinutes),
          savedMs: listenTimeSavedMs(item.heard, item.listenedMs),
          since: item.at,
        }),
      ),
    }
  }

  /** An account setting's value, which is JSON or, from older versions, bare text. */
  function stored(scope: Scope, key: string): unknown {
    // The comparison gives 0 for a row without a device, so the account-wide value comes before a
    // device's own.
    const value = db.get<{ value: string }>(
      'SELECT value FROM setting WHERE deleted_at IS NULL AND owner_id = ? AND key = ? ORDER BY device_id IS NOT NULL',
      scope.ownerId,
      key,
    )?.value
    try {
      // Bare text that happens to be valid JSON comes back parsed: "150" becomes a number.
      return value === undefined ? undefined : JSON.parse(value)
    } catch {
      return value
    }
  }
}

function wordsHeard(words: number, length: number, position: number, finished: number | null): number {
  return wordsListenedForItem({
    wordCount: words,
    bodyUtf16Length: length,
    positionChars: position,
    finished: finished !== null,
  })
}

function isActive(day: Day): boolean {
  return day.dictations > 0
}

function lastDays(count: number, today: number) {
  // Today counts as one of the days: 7 days up to day 100 are 94 to 100.
  return ({ day }: { day: number }) => day > today - count && day <= today
}

function perWindow<W extends Record<string, (item: { day: number }) => boolean>, T>(
  windows: W,
  figures: (within: (item: { day: number }) => boolean) => T,
): { [name in keyof W]: T } {
  return Object.fromEntries(Object.entries(windows).map(([name, within]) => [name, figures(within)])) as {
    [name in keyof W]: T
  }
}

/** Exact, however large it gets; ordinary numbers do most of the work, since big ones take ten times as long. */
function sum<K extends string>(items: Record<K, number>[], field: K): bigint {
  let total = 0n
  let part = 0
  for (const item of items) {
    // Each value is floored by itself, since `BigInt` throws on a fraction.
    const value = Math.floor(item[field])
    // Before `part` would leave the exact range, it moves into `total`: at 9007199254740991,
    // adding 1 empties it first, and it goes on from 1.
    if (!Number.isSafeInteger(part + value)) {
      total += BigInt(part)
      part = 0
    }
    part += value
  }
  return total + BigInt(part)
}

/** Days in a row with a dictation. */
function streaks(days: Day[], today: number): { currentStreakDays: number; longestStreakDays: number } {
  // Filtering keeps the ascending order from `daysOf`; a stored day without dictations doesn't
  // count as active.
  const { current, longest } = computeStreaks(
    days.filter(isActive).map(({ day }) => day),
    today,
  )
  return { currentStreakDays: current, longestStreakDays: longest }
}
