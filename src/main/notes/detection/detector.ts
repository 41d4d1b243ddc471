import type { HelperCall } from '@ravvel/contract/helper'
import type { DetectedMeeting } from '../../../shared/records/meeting'
import type { Clock } from '../../clock'
import type { HelperLink } from '../../helper/manager'
import {
  type DetectorCalendarEvent,
  eventKey,
  eventTrackId,
  isEligibleScheduledEvent,
  matchEventForApp,
  mergeAndDeduplicateEvents,
} from './calendar-events'
import { appKey, chooseMeeting, cleanCall, isLive, nextChange, type Situation } from './choice'

export interface DetectorDeps {
  helper: Pick<HelperLink, 'on'>
  /** Null while nobody is signed in. */
  personId(): string | null
  /** The first run isn't over yet. */
  isOnboarding(): boolean
  wants(): Situation['wants']
  silencedApps(): readonly string[]
  recording(): Situation['recording']
  /** Null while the service can't be reached. */
  calendarEvents(): Promise<DetectorCalendarEvent[] | null>
  localCalendarEvents(): Promise<DetectorCalendarEvent[]>
  /** `isNew`: this meeting hasn't been offered before. */
  changed(meeting: DetectedMeeting | null, isNew: boolean): void
  callsSeen(): void
  callsGone(): void
  clock: Clock
}

const CALENDAR_POLL_MS = 30_000
const IMPROMPTU_COOLDOWN_MS = 120_000
const SCHEDULED_COOLDOWN_MS = 30 * 60_000
/** For a call whose event was waved away. */
const WHILE_IT_LASTS = Number.POSITIVE_INFINITY
/** A timer can't be set for any later; the calendar is read again long before. */
const FURTHEST_MS = 12 * 60 * 60_000

const NOT_ONE: DetectorCalendarEvent[] = []

/** Follows calls and calendars, and tells of the one meeting for which notes are worth offering. */
export class MeetingDetectionController {
  private current: DetectedMeeting | null = null
  private calls: HelperCall[] = []
  private events: DetectorCalendarEvent[] = []
  /** What the connected calendar said last: without a new answer it still holds. */
  private connected: { person: string | null; events: DetectorCalendarEvent[] } = { person: null, events: [] }
  private readonly since = new Map<string, number>()
  /** By key: when the person waved it away. */
  private readonly dismissed = new Map<string, number>()
  private readonly offered = new Set<string>()
  private readonly recordedIn = new Map<string, string>()
  private isStarted = false
  private stopWaiting = () => {}
  private stopPolling = () => {}
  private readonly stopHearing: () => void

  constructor(private readonly deps: DetectorDeps) {
    this.stopHearing = deps.helper.on('meetingApps', ({ apps }) => this.follow(apps))
  }

  get detected(): DetectedMeeting | null {
    return this.current
  }

  get upcomingEvents(): readonly DetectorCalendarEvent[] {
    return this.events
  }

  start(): void {
    if (this.isStarted) return
    this.isStarted = true
    const read = () => {
      void this.refreshCalendar()
      this.stopPolling = this.deps.clock.after(CALENDAR_POLL_MS, read)
    }
    read()
  }

  /** Chooses again, now and whenever time alone may change the choice. */
  refresh(): void {
    this.forgetOldDismissals()
    this.followCalls()
    const situation = this.situation()
    const meeting = this.mayOffer() ? chooseMeeting(situation) : null
    this.stopWaiting()
    const next = nextChange(situation)
    const wait = next === null ? FURTHEST_MS : next - situation.now
    if (wait < FURTHEST_MS) this.stopWaiting = this.deps.clock.after(wait, () => this.refresh())
    if (!isSameOffer(meeting, this.current)) this.offer(meeting)
  }

  dismiss(key: string): void {
    const at = this.deps.clock.now()
    const { current } = this
    this.dismissed.set(key, at)
    // A second call of the same application is no better a moment.
    if (current?.key === key && current.isImpromptu && current.bundleId) {
      this.dismissed.set(appKey(current.bundleId), at)
    }
    this.refresh()
  }

  async refreshCalendar(): Promise<void> {
    const { personId, localCalendarEvents, calendarEvents } = this.deps
    const person = personId()
    const none = () => NOT_ONE
    const [local, cloud] =
      person === null
        ? [NOT_ONE, NOT_ONE]
        : await Promise.all([localCalendarEvents().catch(none), calendarEvents().catch(() => null)])
    // Somebody else's meetings are none of this person's business.
    if (personId() !== person) return
    const known = this.connected.person === person ? this.connected.events : NOT_ONE
    this.connected = { person, events: cloud ?? known }
    this.events = mergeAndDeduplicateEvents(local, this.connected.events)
    this.refresh()
  }

  /** The computer slept, and timers with it. */
  onSystemResume(): void {
    this.refresh()
    void this.refreshCalendar()
  }

  dispose(): void {
    this.stopHearing()
    this.stopPolling()
    this.stopWaiting()
  }

  private follow(apps: HelperCall[]): void {
    const { clock, callsSeen, callsGone } = this.deps
    const hadCalls = this.calls.some(isLive)
    this.calls = (Array.isArray(apps) ? apps : []).flatMap(cleanCall)
    const live = new Set(this.calls.filter(isLive).map(({ bundleId }) => bundleId))
    for (const bundleId of this.since.keys()) {
      if (live.has(bundleId)) continue
      this.since.delete(bundleId)
      this.forgetOffers(appKey(bundleId))
      if (this.dismissed.get(appKey(bundleId)) === WHILE_IT_LASTS) this.dismissed.delete(appKey(bundleId))
    }
    for (const bundleId of live) {
      if (!this.since.has(bundleId)) this.since.set(bundleId, clock.now())
    }
    if (this.calls.some((call) => isLive(call) && !this.isNext(call))) callsSeen()
    else if (live.size === 0 && (hadCalls || this.calls.length > 0)) callsGone()
    this.refresh()
  }

  /** Whether it is the call of another event, joined when the recorded one was to be over: that isn't taken up again. */
  private isNext(call: HelperCall): boolean {
    const { calendarEventId, endsAt = Number.POSITIVE_INFINITY } = this.deps.recording() ?? {}
    const event = this.eventOf(call)
    if (!event || !isEligibleScheduledEvent(event)) return false
    return eventTrackId(event) !== calendarEventId && endsAt <= this.deps.clock.now()
  }

  private eventOf(call: HelperCall): DetectorCalendarEvent | null {
    const { since, recordedIn } = this
    return matchEventForApp(this.events, call, { now: this.deps.clock.now(), since, recordedIn })
  }

  private offer(meeting: DetectedMeeting | null): void {
    const before = this.current
    this.current = meeting
    // The same call may be offered again when it comes back.
    if (!meeting && before?.key.startsWith('app:') && !this.dismissed.has(before.key)) {
      this.offered.delete(before.key)
    }
    const isNew = meeting !== null && !this.offered.has(meeting.key)
    if (isNew) this.offered.add(meeting.key)
    // Once its event has long begun, it is still the same call.
    if (meeting?.bundleId) this.offered.add(appKey(meeting.bundleId))
    this.deps.changed(meeting, isNew)
  }

  private mayOffer(): boolean {
    return this.deps.personId() !== null && !this.deps.isOnboarding()
  }

  private situation(): Situation {
    const { clock, wants, silencedApps, recording } = this.deps
    return {
      now: clock.now(),
      calls: this.calls,
      since: this.since,
      events: this.events,
      offered: this.current?.key ?? null,
      isDismissed: (key) => this.dismissed.has(key),
      wants: wants(),
      silenced: silencedApps(),
      recording: recording(),
      recordedIn: this.recordedIn,
    }
  }

  private forgetOldDismissals(): void {
    const now = this.deps.clock.now()
    for (const [key, at] of this.dismissed) {
      const lasts = key.startsWith('app:') ? IMPROMPTU_COOLDOWN_MS : SCHEDULED_COOLDOWN_MS
      if (now - at < lasts) continue
      this.dismissed.delete(key)
      this.forgetOffers(key)
    }
  }

  /** Long after an event has begun, its call no longer tells that it belongs there. */
  private followCalls(): void {
    const recorded = this.deps.recording()?.calendarEventId
    for (const call of this.calls.filter(isLive)) {
      const event = this.eventOf(call)
      if (!event) continue
      if (recorded === eventTrackId(event)) this.recordedIn.set(eventKey(event), call.bundleId)
      if (this.dismissed.has(eventKey(event))) this.dismissed.set(appKey(call.bundleId), WHILE_IT_LASTS)
    }
  }

  private forgetOffers(key: string): void {
    for (const offered of this.offered) {
      if (offered === key || (key.startsWith('app:') && offered.startsWith(`${key}:`))) {
        this.offered.delete(offered)
      }
    }
  }
}

const SHOWN = ['key', 'title', 'source', 'appName', 'presence'] as const

const isSameOffer = (a: DetectedMeeting | null, b: DetectedMeeting | null): boolean =>
  a === b || (a !== null && b !== null && SHOWN.every((field) => a[field] === b[field]))
