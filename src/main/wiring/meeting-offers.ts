/*
 * Turns meetings that the detector finds into offers to take notes. Each change goes either to
 * autoStart, which may begin a recording by itself, or to the prompt, whose buttons come back
 * through act. A press that asks for notes opens the app window and leaves its context for
 * promptedStart to collect. The objects reach each other through functions, so callbacks must not
 * run before all are built; the detector therefore starts from a promise, after wireMeetingOffers
 * has returned.
 */
import { app } from 'electron'
import { toNoteCalendarEvent } from '../../shared/notes/note-event'
import type { PromptAction } from '../../shared/records/meeting'
import { systemClock } from '../clock'
import { isZoomAppInstalled } from '../launch/zoom-app'
import { log } from '../log'
import { messageOf } from '../message-of'
import { AutoStart } from '../notes/detection/auto-start'
import { type DetectorCalendarEvent, parseCalendarEvents } from '../notes/detection/calendar-events'
import { MeetingDetectionController } from '../notes/detection/detector'
import { formatJoinUrl } from '../notes/detection/meeting-links'
import { NubHost } from '../notes/detection/nub-host'
import { buildPreviewMeeting, dispatchPromptAction } from '../notes/detection/prompt-actions'
import { PromptHost } from '../notes/detection/prompt-host'
import type { StartContext } from '../notes/meeting'
import type { MeetingOffers, Notes } from '../notes/notes'
import { personOnly } from '../service/auth'
import { ServiceClient } from '../service/client'
import { accountView } from './account'
import type { Parts } from './parts'
import { changeSettings } from './settings'

const CALENDAR_MS = 4000
/** So long the app window may take to begin the notes that the person asked for on the prompt. */
const START_MS = 15_000
/**
 * Web addresses and two call schemes pass; a link of another kind, such as one to a file, is
 * dropped silently.
 */
const CALLS = /^(https?|zoommtg|msteams):\/\//i

export function wireMeetingOffers(
  parts: Parts,
  { meeting: recorder, store, panel, calendar }: Pick<Notes, 'meeting' | 'store' | 'panel' | 'calendar'>,
): MeetingOffers {
  const { launch, settings, windows, helper, outside } = parts
  const personId = () => parts.account.person()?.personId ?? null

  const prompts = () => {
    const { meetingNotifications, scheduledMeetingNotifications, autoDetectedMeetingNotifications } =
      settings.get()
    // meetingNotifications is the main switch: while it is off, both are false whatever their own
    // settings say.
    return {
      scheduled: meetingNotifications && scheduledMeetingNotifications,
      autoDetected: meetingNotifications && autoDetectedMeetingNotifications,
    }
  }
  const isAnyPromptOn = () => prompts().scheduled || prompts().autoDetected

  const detector = new MeetingDetectionController({
    helper: helper.manager,
    personId,
    isOnboarding: () => windows.setup !== null || !settings.get().setupDone,
    // Automatic start needs detection even where no prompt is wanted. With both prompts off and
    // autoStartCalendarMeetings on, this gives scheduled and joined true, autoDetected false.
    wants() {
      const { scheduled, autoDetected } = prompts()
      const { autoStartCalendarMeetings: starts } = settings.get()
      return { scheduled: scheduled || starts, joined: autoDetected || starts, autoDetected }
    },
    silencedApps: () => settings.get().silencedMeetingApps,
    recording() {
      const { current, currentMeetingId: meetingId, currentCalendarEventId: calendarEventId } = recorder
      const endsAt = (current && store.get(current)?.calendarEvent?.endsAt) || undefined
      return current === null ? null : { meetingId, calendarEventId, endsAt }
    },
    calendarEvents: () => connectedCalendar(parts, personId()),
    localCalendarEvents: calendar.events,
    // A meeting that autoStart takes needs no prompt, so that check comes before the others. Of
    // the rest, one from the calendar needs the scheduled prompts, and one found otherwise needs
    // either kind. Just a new and wanted meeting brings the prompt up; anything else, null
    // included, goes to follow.
    changed(meeting, isNew) {
      windows.broadcast('notesDetected', meeting)
      if (meeting && autoStart.takes(meeting)) return prompt.hide()
      const isWanted = meeting?.source === 'calendar' ? prompts().scheduled : isAnyPromptOn()
      if (meeting && isNew && isWanted) prompt.show(meeting)
      else prompt.follow(meeting)
    },
    callsSeen: () => recorder.handleActiveAppsActive(),
    callsGone: () => void recorder.handleActiveAppsDropped(),
    clock: systemClock,
  })

  /** A window that opens while the others close would keep the application from quitting. */
  const staysHidden = () => launch.testing || parts.isQuitting

  const prompt = new PromptHost({
    windows,
    // Stays true with the prompts off but automatic start on, since refused below may still have
    // to offer the meeting.
    isWanted: () => (isAnyPromptOn() || settings.get().autoStartCalendarMeetings) && !staysHidden(),
    startNotes: (meeting) => act({ kind: 'open-only', meeting }),
    log,
  })
  const page = () => parts.updates.host.page
  const nub = new NubHost({ windows, meeting: recorder, store, panel, page, staysHidden, log })

  const autoStart = new AutoStart({
    recorder,
    // A blocked edition keeps automatic start off, whatever the setting says.
    isOn: () => settings.get().autoStartCalendarMeetings && !helper.edition.blocked,
    began(noteId) {
      // Nothing is recorded unseen: an open window shows the note, and otherwise there is the pill.
      if (windows.app?.isVisible()) windows.openApp('notes', 'inactive', noteId)
      nub.update()
    },
    // The detector may have moved on meanwhile: the prompt returns only if the refused meeting is
    // still the detected one, and shows the detector's present record of it.
    refused({ key }) {
      const { detected } = detector
      if (detected?.key === key) prompt.show(detected)
    },
    log,
  })

  // The last press that asked for notes, until promptedStart takes it or another press replaces
  // it. at comes from systemClock.elapsed and can be compared with that clock alone.
  let pressed: { title: string; context: StartContext; at: number } | null = null

  const openLink = async (link: string) => {
    const { email } = accountView(parts)
    const address = formatJoinUrl(link, { email, hasZoomApp: isZoomAppInstalled() })
    // Tested after formatting, because the formatted address is the one that gets opened.
    if (CALLS.test(address)) await outside.open(address)
  }

  function silence(given: string): void {
    const bundleId = given.trim()
    const { silencedMeetingApps: silenced } = settings.get()
    // A blank id or one already on the list changes nothing, so the list gains no duplicates here.
    if (!bundleId || silenced.includes(bundleId)) return
    void changeSettings(parts, { silencedMeetingApps: [...silenced, bundleId] })
  }

  const act = (action: PromptAction) =>
    dispatchPromptAction(action, {
      shown: () => prompt.shown?.key ?? null,
      hide: () => prompt.hide(),
      dismiss: (key) => detector.dismiss(key),
      silence,
      openSettings: () => windows.openApp('settings', 'focus', 'notifications'),
      openNotes: () => windows.openApp('notes'),
      openLink: (url) => void openLink(url).catch((error) => log(`joining a call: ${messageOf(error)}`)),
      startNotes(meeting) {
        const { title, meetingId, calendarEventId } = meeting
        // Put aside before the window opens, so that it is there when the notes begin; openApp
        // itself gets just the title and the calendar event.
        pressed = { title, context: { meetingId, calendarEventId }, at: systemClock.elapsed() }
        const calendarEvent = toNoteCalendarEvent(meeting)
        windows.openApp('notes', 'focus', 'new-meeting', { title, calendarEvent })
      },
    })

  void app.whenReady().then(() => detector.start())

  return {
    detector,
    prompt,
    nub,
    act,
    silence,
    openLink,
    async preview() {
      await detector.refreshCalendar()
      prompt.show(buildPreviewMeeting(detector.upcomingEvents, systemClock.now()))
    },
    // An empty object means that the start doesn't belong to a press. A press counts at 14,999 ms
    // and no longer at 15,000, and either the title or the calendar event must match. A match uses
    // it up, so a second start gets nothing; a mismatch leaves it in place.
    promptedStart(title, eventId) {
      if (!pressed || systemClock.elapsed() - pressed.at >= START_MS) return {}
      const { context } = pressed
      if (title !== pressed.title && !(eventId && eventId === context.calendarEventId)) return {}
      pressed = null
      return context
    },
  }
}

/** The events at the service; from one that can't list them, at least the next. */
async function connectedCalendar(
  { service, home }: Parts,
  personId: string | null,
): Promise<DetectorCalendarEvent[] | null> {
  if (personId === null) return []
  const client = new ServiceClient(service, personOnly(service.auth))
  const call = { path: '/v1/calendar/events', timeoutMs: CALENDAR_MS }
  // A failed or late request becomes null and, like an answer without a list, leads on to
  // nextMeeting.
  const answer = await client.json<{ events?: unknown }>(call).catch(() => null)
  if (Array.isArray(answer?.events)) return parseCalendarEvents(answer.events)
  const next = await home.nextMeeting(personId)
  // Without a next meeting this gives null, not the empty list that stands for having no person.
  return next && [next]
}
