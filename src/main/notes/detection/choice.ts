import type { HelperCall } from '@ravvel/contract/helper'
import { t } from '../../../shared/i18n'
import type { DetectedMeeting } from '../../../shared/records/meeting'
import {
  type CallTimes,
  type DetectorCalendarEvent,
  eventKey,
  eventTrackId,
  isEligibleScheduledEvent,
  matchEventForApp,
} from './calendar-events'
import { extractMeetingIdentity } from './meeting-links'

/** Just under a minute, so that the offer stands when calendars send their own reminder. */
const PRE_MEETING_LEAD_MS = 58_000
const PRE_MEETING_EXPIRY_MS = 240_000
const IMPROMPTU_AUTO_DISMISS_MS = 20_000
/** Some applications open the microphone for a moment without a call. */
const IMPROMPTU_DELAY_MS = 2000

/** Everything on which the choice depends. */
export interface Situation extends CallTimes {
  /** In the order in which the helper reports them. */
  calls: HelperCall[]
  /** In the order of their start. */
  events: DetectorCalendarEvent[]
  /** The key of the meeting that is offered now. */
  offered: string | null
  isDismissed(key: string): boolean
  /** `joined`: calls that stand in the calendar. `autoDetected`: the others; whoever wants those wants both. */
  wants: { scheduled: boolean; joined: boolean; autoDetected: boolean }
  silenced: readonly string[]
  /** The call that is being recorded; null while nothing is. `endsAt`: when its event was to be over. */
  recording: { meetingId: string | null; calendarEventId: string | null; endsAt?: number } | null
}

export const appKey = (bundleId: string): string => `app:${bundleId}`

export const isLive = ({ presence }: HelperCall): boolean => presence !== 'ended'

/** A report of the helper in our own terms; what doesn't name an application is left out. */
export function cleanCall(call: HelperCall): HelperCall[] {
  if (!call?.bundleId || !call.name) return []
  const meetingUrl = call.meetingUrl?.trim() || null
  const meetingId =
    call.meetingId?.trim().toLowerCase() || extractMeetingIdentity(meetingUrl)?.meetingId || null
  return [{ ...call, meetingUrl, meetingId, title: call.title?.trim() || null }]
}

/** The one meeting to offer: a call that goes on, an event that begins, or both at once. */
export function chooseMeeting(situation: Situation): DetectedMeeting | null {
  const { now, wants, recording, events, isDismissed } = situation
  if (!wants.scheduled && !wants.joined) return null
  if (recording) return otherCall(situation, recording.meetingId)
  const isDue = (event: DetectorCalendarEvent) =>
    isEligibleScheduledEvent(event) && now >= showsAt(event) && now < hidesAt(event)
  const due = wants.scheduled ? events.find((it) => isDue(it) && !isDismissed(eventKey(it))) : undefined
  return callToOffer(situation, due) ?? (due ? fromCalendar(due, now) : null)
}

const showsAt = ({ startsAt }: DetectorCalendarEvent): number => startsAt - PRE_MEETING_LEAD_MS
const hidesAt = ({ startsAt }: DetectorCalendarEvent): number => startsAt + PRE_MEETING_EXPIRY_MS

/** The person has gone on to another call while the first is still being recorded. */
function otherCall(situation: Situation, recorded: string | null): DetectedMeeting | null {
  const { calls, events, silenced, wants, isDismissed, now } = situation
  if (!recorded) return null
  for (const call of calls.filter(isLive)) {
    if (!call.meetingId || call.meetingId === recorded.toLowerCase()) continue
    const event = matchEventForApp(events, call, situation)
    if (!(event ? wants.joined : wants.autoDetected)) continue
    const key = event ? eventKey(event) : `${appKey(call.bundleId)}:${call.meetingId}`
    if (silenced.includes(call.bundleId) || isDismissed(key)) continue
    return { ...(event ? fromBoth(event, call, now) : fromCall(call, now)), key }
  }
  return null
}

function callToOffer(situation: Situation, due?: DetectorCalendarEvent): DetectedMeeting | null {
  const { calls, events, silenced, since, wants, isDismissed, offered, now } = situation
  for (const call of calls.filter(isLive)) {
    if (silenced.includes(call.bundleId) || isDismissed(appKey(call.bundleId))) continue
    const hasLasted = now - (since.get(call.bundleId) ?? now) >= IMPROMPTU_DELAY_MS
    const event = matchEventForApp(events, call, situation)
    if (!event) {
      if (wants.autoDetected && hasLasted && !due) return fromCall(call, now)
      continue
    }
    const key = eventKey(event)
    const isShown = key === offered || (due !== undefined && key === eventKey(due))
    if (!isDismissed(key) && (isShown || (wants.joined && hasLasted))) return fromBoth(event, call, now)
  }
  return null
}

/** The next moment at which the choice may change by itself. */
export function nextChange({ now, since, events }: Situation): number | null {
  const trusted = [...since.values()].map((at) => at + IMPROMPTU_DELAY_MS)
  const scheduled = events.filter(isEligibleScheduledEvent).flatMap((it) => [showsAt(it), hidesAt(it)])
  const moments = [...trusted, ...scheduled].filter((at) => at > now)
  return moments.length > 0 ? Math.min(...moments) : null
}

function fromCalendar(event: DetectorCalendarEvent, now: number): DetectedMeeting {
  const { title, startsAt, endsAt, attendees, attendeeDetails } = event
  return {
    key: eventKey(event),
    title,
    appName: t('notes.detect.calendar'),
    platform: event.meetingPlatform || 'calendar',
    source: 'calendar',
    detectedAt: now,
    calendarEventId: eventTrackId(event),
    startsAt,
    endsAt,
    calendarColor: event.calendarColor ?? null,
    htmlLink: event.htmlLink ?? null,
    description: event.description ?? null,
    location: event.location ?? null,
    attendees,
    ...(attendeeDetails && { attendeeDetails }),
    meetingUrl: event.meetingUrl ?? null,
    meetingId: event.meetingId ?? null,
    isImpromptu: false,
    autoDismissAt: hidesAt(event),
  }
}

function fromBoth(event: DetectorCalendarEvent, call: HelperCall, now: number): DetectedMeeting {
  return {
    ...fromCalendar(event, now),
    appName: call.name,
    platform: call.platform || event.meetingPlatform || 'meeting',
    source: 'both',
    presence: call.presence,
    bundleId: call.bundleId,
    meetingUrl: event.meetingUrl || call.meetingUrl,
    meetingId: call.meetingId || event.meetingId || null,
  }
}

const fromCall = (call: HelperCall, now: number): DetectedMeeting => ({
  key: appKey(call.bundleId),
  title: impromptuTitle(call),
  appName: call.name,
  platform: call.platform || 'meeting',
  source: 'app',
  detectedAt: now,
  presence: call.presence,
  bundleId: call.bundleId,
  meetingUrl: call.meetingUrl,
  meetingId: call.meetingId,
  isImpromptu: true,
  autoDismissAt: now + IMPROMPTU_AUTO_DISMISS_MS,
})

/** What a call is called that no event announced. */
export function impromptuTitle({ title, platform, bundleId, name }: HelperCall): string {
  if (title?.trim()) return title.trim()
  const isOneOf = (...known: string[]) => known.includes(platform) || known.includes(bundleId)
  if (isOneOf('slack', 'com.tinyspeck.slackmacgap')) return t('notes.detect.huddleDetected')
  if (isOneOf('facetime', 'whatsapp', 'com.apple.FaceTime', 'net.whatsapp.WhatsApp')) {
    return t('notes.detect.callDetected')
  }
  return t('notes.detect.appMeeting', { app: name })
}
