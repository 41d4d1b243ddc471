import type { CalendarEvent } from '@ravvel/contract/calendar'
import { localeTag, t } from '../i18n'
import { durationWord } from '../listen/times'
import type { HomeResume, NextThing } from '../records/home'
import { HOUR, MINUTE } from './durations'

/** A working week of saved time. */
const WEEK_HOURS = 40
const SOON_MS = 15 * MINUTE

/** The largest milestone that the saved time has reached, in hours; 0 below the first. */
export function milestoneReached(totalMs: number): number {
  const hours = totalMs / HOUR
  if (hours < WEEK_HOURS) return hours >= 10 ? 10 : 0
  return Math.floor(hours / WEEK_HOURS) * WEEK_HOURS
}

const milestoneTitle = (hours: number): string =>
  hours < WEEK_HOURS
    ? t('home.next.milestone.tenHours')
    : t('home.next.milestone.weeks', { count: hours / WEEK_HOURS })

const clock = (time: number): string =>
  new Intl.DateTimeFormat(localeTag(), { hour: 'numeric', minute: '2-digit' }).format(time)

export interface NextThingFacts {
  now: number
  meeting: CalendarEvent | null
  /** The newest note that was written up since the person last looked. */
  readyNote: { id: string; title: string } | null
  totalSavedMs: number
  milestoneSeen: number
  wordsInLibrary: number
}

/** The one timely thing: a meeting comes before fresh notes, these before a milestone and an empty dictionary. */
export function nextThing(facts: NextThingFacts): NextThing | null {
  const { now, meeting, readyNote, totalSavedMs, milestoneSeen, wordsInLibrary } = facts
  if (meeting && meeting.startsAt - now <= SOON_MS && meeting.endsAt > now) {
    const minutes = Math.round((meeting.startsAt - now) / MINUTE)
    return {
      kind: 'meeting',
      title: meeting.title,
      now: minutes > 0 ? t('home.next.meeting.inMinutes', { minutes }) : t('home.next.meeting.now'),
      fact: clock(meeting.startsAt),
      action: t('home.next.meeting.action'),
      urgent: true,
      to: 'meeting',
    }
  }
  if (readyNote) {
    return {
      kind: 'notes',
      title: readyNote.title,
      fact: t('home.next.notes.fact'),
      action: t('home.next.notes.action'),
      urgent: false,
      to: 'note',
      id: readyNote.id,
    }
  }
  const milestone = milestoneReached(totalSavedMs)
  if (milestone > milestoneSeen) {
    return {
      kind: 'milestone',
      title: milestoneTitle(milestone),
      action: t('home.next.milestone.action'),
      urgent: false,
      to: 'history',
    }
  }
  if (wordsInLibrary > 0) return null
  return {
    kind: 'names',
    title: t('home.next.dictionary.title'),
    fact: t('home.next.dictionary.fact'),
    action: t('home.next.dictionary.action'),
    urgent: false,
    to: 'words',
  }
}

/** An unfinished Listen item; `leftMinutes` at the normal speed. */
export interface CurrentListenItem {
  id: string
  title: string
  leftMinutes: number
  updatedAt: number
  progress: number
}

const LEAST_LEFT_MINUTES = 0.25
const RECENT_MS = 2 * HOUR
/** Another device's clock may be ahead. */
const AHEAD_MS = 5 * MINUTE

/** What was listened to a moment ago can be gone on with. `begun`: the last played first. */
export function homeResume(begun: readonly CurrentListenItem[], now: number): HomeResume | null {
  const current = begun.find(({ leftMinutes, updatedAt }) => {
    const ago = now - updatedAt
    return leftMinutes >= LEAST_LEFT_MINUTES && updatedAt > 0 && ago >= -AHEAD_MS && ago < RECENT_MS
  })
  if (!current) return null
  const { id, title, updatedAt, progress } = current
  const minutes = Math.round(current.leftMinutes)
  return { id, title, left: leftText(minutes), updatedAt, progress }
}

function leftText(minutes: number): string {
  if (minutes < 1) return t('home.resume.underMinuteLeft')
  return minutes < 60 ? t('home.resume.minutesLeft', { minutes }) : durationWord(minutes, true)
}
