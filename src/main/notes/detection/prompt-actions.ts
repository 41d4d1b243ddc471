/*
 * Turns a press on the meeting prompt into calls on the hooks, and builds the sample meeting that
 * the settings show. A sample is marked twice, by the prefix of its key and by `isPreview`, and
 * takes the same path as a real meeting until those marks hold back the dismissal, the link and
 * the recording.
 */
import { t } from '../../../shared/i18n'
import type { DetectedMeeting, PromptAction } from '../../../shared/records/meeting'
import { type DetectorCalendarEvent, isUpcoming } from './calendar-events'

/** What the buttons of the meeting prompt can bring about. */
export interface PromptHooks {
  /** The key of the meeting that the prompt shows. */
  shown(): string | null
  hide(): void
  dismiss(key: string): void
  silence(bundleId: string): void
  openSettings(): void
  openNotes(): void
  openLink(url: string): void
  startNotes(meeting: DetectedMeeting): void
}

export const isSample = ({ key }: Pick<DetectedMeeting, 'key'>): boolean => key.startsWith('preview:')

export function dispatchPromptAction(action: PromptAction, hooks: PromptHooks): void {
  const { kind } = action
  // Actions that carry a meeting are known by its key, the others by their own, which may be
  // missing; opening the settings concerns no meeting.
  const key = kind === 'open-settings' ? undefined : 'meeting' in action ? action.meeting.key : action.key
  // A late dismissal of one meeting leaves the card alone when it already shows another. Hiding
  // comes before dismiss(), which may bring up the next meeting: hiding afterwards would take that
  // one down.
  if (kind !== 'dismiss' || !key || key === hooks.shown()) hooks.hide()
  if (kind === 'silence-app') hooks.silence(action.bundleId)
  // Joining or starting notes counts as dismissing too, so that the same meeting isn't offered
  // again right away.
  if (key && !isSample({ key })) hooks.dismiss(key)
  if (kind === 'open-settings') hooks.openSettings()
  if ('meeting' in action) begin(action, hooks)
}

/** A sample opens no call and records nothing. */
function begin({ kind, meeting }: Extract<PromptAction, { meeting: DetectedMeeting }>, hooks: PromptHooks) {
  const isReal = !meeting.isPreview && !isSample(meeting)
  if (isReal && kind !== 'open-only' && meeting.meetingUrl) hooks.openLink(meeting.meetingUrl)
  // For a sample, 'join-only' therefore does nothing beyond hiding the card.
  if (kind === 'join-only') return
  if (isReal) hooks.startNotes(meeting)
  else hooks.openNotes()
}

const HALF_HOUR_MS = 30 * 60_000
const SKY = '#0ea5e9'
/** Those of the sample's description. */
const SAMPLE_ORG = 'Fernhill'
const SAMPLE_PEOPLE = ['Priya Raman', 'Tom Ellis']

/** What the settings show to let people see the prompt: their own next meeting, or one that is made up. */
export function buildPreviewMeeting(
  upcoming: readonly DetectorCalendarEvent[],
  now: number,
): DetectedMeeting {
  // The first match is taken, so the order of the list decides which meeting is next.
  const next = upcoming.find((event) => isUpcoming(event, now))
  const sample = { source: 'calendar', detectedAt: now, isImpromptu: false, isPreview: true } as const
  if (next) {
    return {
      ...sample,
      key: `preview:${next.title}:${next.startsAt}`,
      title: next.title,
      appName: t('notes.detect.calendar'),
      platform: next.meetingPlatform || 'zoom',
      calendarEventId: next.id ?? null,
      startsAt: next.startsAt,
      endsAt: next.endsAt,
      calendarColor: next.calendarColor || SKY,
      meetingUrl: next.meetingUrl ?? null,
      htmlLink: next.htmlLink ?? null,
      description: next.description ?? null,
      location: next.location ?? null,
      attendees: next.attendees,
      attendeeDetails: next.attendeeDetails,
      meetingId: next.meetingId ?? null,
    }
  }
  // Rounds up to a half hour: 10:10 gives 10:30 to 11:00, while 10:30 sharp stays. It counts in
  // UTC, so in a zone that is 45 minutes off, the sample starts at a quarter to or past.
  const startsAt = Math.ceil(now / HALF_HOUR_MS) * HALF_HOUR_MS
  return {
    ...sample,
    key: `preview:sample:${now}`,
    title: t('notes.prompt.preview.title'),
    appName: 'Zoom',
    platform: 'zoom',
    startsAt,
    endsAt: startsAt + HALF_HOUR_MS,
    calendarColor: SKY,
    meetingUrl: 'https://zoom.us/j/10000000000',
    meetingId: '10000000000',
    description: t('notes.prompt.preview.description'),
    attendees: SAMPLE_PEOPLE,
    attendeeDetails: SAMPLE_PEOPLE.map((name) => ({ name, org: SAMPLE_ORG })),
  }
}
