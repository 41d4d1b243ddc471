import type { HomeWindowStats, TimeSavedBreakdown } from './home'

/*
 * Every device shows the same figures, so each counts by these rules. Sums are exact: they stay big integers,
 * divisions drop the remainder, and only a finished figure becomes an ordinary number again.
 */

export const MINUTE_MS = 60_000
export const DAY_MS = 86_400_000

/** The largest integer that an ordinary number holds exactly; no figure exceeds it. */
export const MAX_SAFE_BIG = BigInt(Number.MAX_SAFE_INTEGER)

const MINUTE = BigInt(MINUTE_MS)
/** How fast people type of whom nobody knows it better. */
export const DEFAULT_TYPING_WPM = 40
const SILENT_READING_WPM = 238n
const LISTENING_WPM = 170n
const MAX_UTC_OFFSET_MINUTES = 840

/** A count from anything: 0 for what isn't one. */
export function toNonNegBigInt(value: unknown): bigint {
  if (typeof value === 'bigint') return value > 0n ? value : 0n
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return 0n
  return value >= Number.MAX_SAFE_INTEGER ? MAX_SAFE_BIG : BigInt(Math.floor(value))
}

export function clampSafeNumber(value: bigint): number {
  if (value <= 0n) return 0
  return value >= MAX_SAFE_BIG ? Number.MAX_SAFE_INTEGER : Number(value)
}

/** The measured typing speed; an implausible one gives way to the usual speed. */
export function effectiveTypingWpm(measured: unknown): number {
  const wpm = typeof measured === 'number' ? Math.floor(measured) : Number.NaN
  return wpm >= 5 && wpm <= 300 ? wpm : DEFAULT_TYPING_WPM
}

/** A playback rate in percent, kept within what the player offers. */
export function effectiveListenRatePct(rate: unknown): number {
  if (typeof rate !== 'number' || !Number.isFinite(rate) || rate <= 0) return 100
  return Math.min(300, Math.max(80, Math.round(rate * 100)))
}

/** The time saved by hearing words instead of reading them silently. */
export function listenTimeSavedMs(wordsListened: unknown, listenedMs: unknown): number {
  const reading = (toNonNegBigInt(wordsListened) * MINUTE) / SILENT_READING_WPM
  return clampSafeNumber(reading - toNonNegBigInt(listenedMs))
}

/** How long words take to hear, for an item that didn't count its time. */
export function estimateListenMs(wordsListened: unknown, rate: unknown): number {
  const percent = BigInt(effectiveListenRatePct(rate))
  return clampSafeNumber((toNonNegBigInt(wordsListened) * MINUTE * 100n) / (LISTENING_WPM * percent))
}

/** The time that typing the written-up words would have taken. */
export function meetingNotesTimeSavedMs(writtenWords: unknown, measuredTypingWpm?: unknown): number {
  const typing = BigInt(effectiveTypingWpm(measuredTypingWpm))
  return clampSafeNumber((toNonNegBigInt(writtenWords) * MINUTE) / typing)
}

/** The number of the local day that holds a moment; the offset is positive east of UTC. */
export function localDayNumber(time: number, utcOffsetMinutes?: unknown): number {
  const given = typeof utcOffsetMinutes === 'number' ? Math.trunc(utcOffsetMinutes) || 0 : 0
  const offset = Math.min(MAX_UTC_OFFSET_MINUTES, Math.max(-MAX_UTC_OFFSET_MINUTES, given))
  return Math.floor((time + offset * MINUTE_MS) / DAY_MS)
}

export function makeBreakdown(dictation: bigint, listen: bigint, notes: bigint): TimeSavedBreakdown {
  return {
    totalMs: clampSafeNumber(dictation + listen + notes),
    dictationMs: clampSafeNumber(dictation),
    listenMs: clampSafeNumber(listen),
    notesMs: clampSafeNumber(notes),
  }
}

/** Words a minute, to the nearest whole number. */
export function computeWpm(words: bigint, talkingMs: bigint): number {
  if (words <= 0n || talkingMs <= 0n) return 0
  return clampSafeNumber((words * MINUTE + talkingMs / 2n) / talkingMs)
}

export function makeWindowStats(
  dictationCount: number,
  words: bigint,
  talkingMs: bigint,
  activeDays: number,
): HomeWindowStats {
  return {
    dictationCount: Math.max(0, dictationCount),
    words: clampSafeNumber(words),
    durationMs: clampSafeNumber(talkingMs),
    wpm: computeWpm(words, talkingMs),
    activeDays: Math.max(0, activeDays),
  }
}

/** One letter or number, in any script. */
export const ALNUM_CHAR_RE = /^[\p{L}\p{N}]$/u

/** Ideographs, kana and Hangul: scripts whose written words aren't told apart by spaces alone. */
export function isCjkCodePoint(codePoint: number): boolean {
  return CJK_RANGES.some(([first, last]) => codePoint >= first && codePoint <= last)
}

const CJK_RANGES = [
  [0x3040, 0x30ff],
  [0x3400, 0x4dbf],
  [0x4e00, 0x9fff],
  [0xac00, 0xd7af],
  [0xf900, 0xfaff],
] as const
