import { type MessageKey, t } from '../../../shared/i18n'

/** When playing is to stop: at the end of a book's chapter, or at a time; `label` is the choice that set it. */
export type SleepSetting = null | 'chapter' | { until: number; label: string }

export const SLEEP_CHOICES: ReadonlyArray<[text: MessageKey, minutes: number | 'chapter']> = [
  ['listen.book.sleep.min15', 15],
  ['listen.book.sleep.min30', 30],
  ['listen.book.sleep.min45', 45],
  ['listen.book.sleep.hour1', 60],
  ['listen.book.sleep.chapter', 'chapter'],
]

export function sleepAfter(minutes: number | 'chapter', text: MessageKey): SleepSetting {
  return minutes === 'chapter' ? minutes : { until: Date.now() + minutes * 60_000, label: t(text) }
}

/** A minute that has begun counts as a whole one; null when no time is set. */
export function sleepMinutes(sleep: SleepSetting): number | null {
  if (sleep === null || sleep === 'chapter') return null
  return Math.max(1, Math.ceil((sleep.until - Date.now()) / 60_000))
}
