import { t } from '../i18n'

/** What the speed buttons go through. */
const SPEEDS: readonly number[] = [1, 1.2, 1.5, 2, 2.5, 3, 3.5, 4, 4.5, 5, 0.5, 0.8]

/** An unusual speed goes back to 1. */
export function nextSpeed(speed: number): number {
  const at = SPEEDS.findIndex((known) => Math.abs(known - speed) < 0.01)
  return SPEEDS[(at + 1) % SPEEDS.length]!
}

export function minutesWord(minutes: number, left = false): string {
  const rounded = Math.max(1, Math.round(minutes))
  return t(left ? 'listen.duration.minutesLeft' : 'listen.duration.minutes', { minutes: rounded })
}

/** "12 min" or "2 h 5 min", with "left" when it is what remains. */
export function durationWord(minutes: number, left = false): string {
  if (minutes < 60) return minutesWord(minutes, left)
  // The total is rounded first: 119.7 minutes are two hours, and never "1 h 60 min".
  const total = Math.round(minutes)
  const hours = Math.floor(total / 60)
  const rest = total % 60
  if (rest === 0) return t(left ? 'listen.duration.hoursLeft' : 'listen.duration.hours', { hours })
  const key = left ? 'listen.duration.hoursMinutesLeft' : 'listen.duration.hoursMinutes'
  return t(key, { hours, minutes: rest })
}

/** "8:12" */
export function clock(seconds: number): string {
  const whole = Math.max(0, Math.ceil(seconds))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}
