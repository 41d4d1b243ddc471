import { type CalendarEvent, NextMeeting } from '@ravvel/contract/calendar'
import {
  HOME_TIME_RANGE_SETTING_KEY,
  HomeSummaryResponse,
  type HomeTimeRange,
  parseHomeTimeRange,
} from '@ravvel/contract/home'
import { homeView } from '../../shared/home/home-view'
import { computeInsights } from '../../shared/home/insights'
import type { CurrentListenItem } from '../../shared/home/next-thing'
import { coreHomeSummaryToResponse } from '../../shared/home/summary'
import type { AccountView } from '../../shared/records/account'
import type { HomeMeeting, HomeView, InsightsView } from '../../shared/records/home'
import type { LocalNote } from '../../shared/records/notes'
import { noticeTimeZone } from '../clock'
import type { ServiceClient } from '../service/client'
import type { SettingsFile } from '../settings'
import type { StoreHub } from '../store/hub'
import { summaryOf, sumsOf, timeSavedOf, utcOffsetMinutes } from './counting'
import { Remembered } from './remembered'

export interface HomeDeps {
  store: StoreHub
  settings: SettingsFile
  account(): AccountView
  /** Signs its calls as the person, without a workspace. */
  service: Pick<ServiceClient, 'json'>
  hotkey(): string
  notes(workspaceId: string): Promise<LocalNote[]>
  /** What the person was listening to, the last played first. */
  begun(): Promise<CurrentListenItem[]>
  pokeSync(): void
  now?(): number
}

/** Figures come from the newest dictations; more would hold up the keys. */
const MOST_DICTATIONS = 5000
/** A range that was just picked comes before what the service still says. */
const OWN_PICK_MS = 15_000

/** Gathers what Home and its insights show. */
export class Home {
  private readonly now: () => number
  private pick: { at: number; range: HomeTimeRange } | null = null
  private readonly meeting: Remembered<CalendarEvent | null>
  private readonly remote: Remembered<HomeSummaryResponse>

  constructor(private readonly deps: HomeDeps) {
    this.now = deps.now ?? Date.now
    this.meeting = new Remembered({ keepMs: 60_000, waitMs: 2000, now: this.now })
    this.remote = new Remembered({ keepMs: 30_000, waitMs: 4000, now: this.now })
  }

  /** Whoever signs in next must not see the meetings of the one before; a calendar may also have come or gone. */
  forgetMeeting = (): void => this.meeting.forget()

  async view(): Promise<HomeView> {
    noticeTimeZone()
    const { store, settings, account, hotkey } = this.deps
    const now = this.now()
    const { status, name, email, hasMobileDevice, workspace, personId } = account()
    const person = status === 'signedIn' ? personId : null
    const [event, remote, begun] = await Promise.all([
      this.nextMeeting(person),
      this.serviceSummary(person, workspace?.id ?? null, now),
      this.deps.begun(),
    ])
    const { readRate, milestoneSeen, notesSeenAt } = settings.get()
    const history = store.timeSaved(now) ? [] : await store.list(MOST_DICTATIONS)
    const notes = workspace ? await this.deps.notes(workspace.id) : []
    const core = store.homeSummary(now)
    const local = core ? coreHomeSummaryToResponse(core, now) : summaryOf(history, notes, readRate, now)
    const summary = remote && isAhead(remote, local) ? remote : local
    const stored = await store.getSetting(HOME_TIME_RANGE_SETTING_KEY).catch(() => null)
    const view = homeView({
      now,
      name: person && name,
      email: person && email,
      hotkey: hotkey(),
      saved: store.timeSaved(now) ?? timeSavedOf(history, now),
      summary: {
        ...summary,
        preferredRange:
          this.recentPick(now) ??
          remote?.preferredRange ??
          decodeStoredRange(stored) ??
          summary.preferredRange,
      },
      historyCount: local.dictationCount,
      wordsInLibrary: store.wordCount(),
      hasPhone: hasMobileDevice,
      milestoneSeen,
      readyNote: readyNote(notes, notesSeenAt),
      meeting: event,
      begun,
    })
    if (view.milestone !== null) settings.remember({ milestoneSeen: view.milestone })
    return { ...view, nextMeeting: event && view.next?.kind === 'meeting' ? meetingOf(event) : null }
  }

  async insights(): Promise<InsightsView> {
    noticeTimeZone()
    const { store, account } = this.deps
    const now = this.now()
    const saved = store.timeSaved(now)
    const sums = store.sumDictations({ limit: MOST_DICTATIONS })
    const history = saved && sums ? [] : await store.list(MOST_DICTATIONS)
    return computeInsights({
      now,
      saved: saved ?? timeSavedOf(history, now),
      sums: sums ?? sumsOf(history),
      dictionaryCount: store.wordCount(),
      hasPhone: account().hasMobileDevice,
    })
  }

  /** Keeps the choice here, on the person's other computers and at the service. */
  async setTimeRange(wanted: unknown): Promise<HomeTimeRange> {
    const { store, pokeSync, service, account } = this.deps
    const range = parseHomeTimeRange(typeof wanted === 'string' ? wanted : null)
    this.pick = { at: this.now(), range }
    this.remote.change((summary) => ({ ...summary, preferredRange: range }))
    await store.setSetting(HOME_TIME_RANGE_SETTING_KEY, JSON.stringify(range)).then(pokeSync, () => {})
    if (account().status === 'signedIn') {
      service.json({ method: 'PUT', path: '/v1/home/time-range', json: { range } }).catch(() => {})
    }
    return range
  }

  private recentPick(now: number): HomeTimeRange | null {
    return this.pick && now - this.pick.at < OWN_PICK_MS ? this.pick.range : null
  }

  /** Read at most once a minute. */
  async nextMeeting(person: string | null): Promise<CalendarEvent | null> {
    const ask = async () => (await this.deps.service.json({ path: '/v1/calendar/next' }, NextMeeting)).event
    return person ? this.meeting.get(person, ask) : null
  }

  private async serviceSummary(person: string | null, workspace: string | null, now: number) {
    if (!person) {
      this.remote.forget()
      return null
    }
    const query = new URLSearchParams({ tzOffsetMinutes: String(utcOffsetMinutes(now)) })
    if (workspace) query.set('workspaceId', workspace)
    return this.remote.get(`${person} ${workspace}`, async () => {
      const { pick } = this
      const summary = await this.deps.service.json({ path: `/v1/home/summary?${query}` }, HomeSummaryResponse)
      // What was picked meanwhile is newer than the answer.
      return this.pick && this.pick !== pick ? { ...summary, preferredRange: this.pick.range } : summary
    })
  }
}

/** The service knows all devices of the person; until it has heard of everything here, this device knows better. */
const isAhead = (remote: HomeSummaryResponse, local: HomeSummaryResponse): boolean =>
  remote.timeSaved.all.totalMs >= local.timeSaved.all.totalMs &&
  // Some save no time.
  remote.dictationCount >= local.dictationCount &&
  remote.notes.meetingCount >= local.notes.meetingCount &&
  remote.listen.articleCount >= local.listen.articleCount

/** The synced setting is JSON text, or the bare text of older versions. */
export function decodeStoredRange(stored: string | null): HomeTimeRange | null {
  if (!stored) return null
  try {
    const value: unknown = JSON.parse(stored)
    return parseHomeTimeRange(typeof value === 'string' ? value : stored)
  } catch {
    return parseHomeTimeRange(stored)
  }
}

/** The newest note that was written up since the person last opened one; what they typed themselves is no news. */
function readyNote(notes: readonly LocalNote[], seenAt: number): { id: string; title: string } | null {
  const fresh = notes.filter(
    (it) => it.status === 'done' && it.writeup && (it.endedAt ?? it.updatedAt) > seenAt,
  )
  const newest = fresh.reduce<LocalNote | null>(
    (latest, note) => (latest && latest.updatedAt >= note.updatedAt ? latest : note),
    null,
  )
  return newest && { id: newest.id, title: newest.title }
}

function meetingOf(event: CalendarEvent): HomeMeeting {
  const { id, title, startsAt, endsAt, calendarColor, description, location, meetingUrl, htmlLink } = event
  return {
    id,
    title,
    startsAt,
    endsAt,
    calendarColor: calendarColor ?? null,
    description: description ?? null,
    location: location ?? null,
    meetingUrl: meetingUrl ?? null,
    htmlLink: htmlLink ?? null,
    attendees: event.attendeeDetails?.length
      ? event.attendeeDetails
      : event.attendees.map((name) => ({ name })),
  }
}
