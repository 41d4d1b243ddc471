/*
 * Asks the helper for the computer's calendar events, parses them for the detector, and keeps what
 * the last answer said about access and how many events it held. Refreshing and looking up a
 * meeting's guests go through the same read, so either can change that state as well.
 */
import type { MeetingAttendee } from '@ravvel/contract/notes'
import type { AppleCalendarState } from '../../../shared/records/calendar'
import type { LocalNote } from '../../../shared/records/notes'
import type { HelperManager } from '../../helper/manager'
import { type DetectorCalendarEvent, eventForMeeting, parseCalendarEvents } from './calendar-events'

const READ_MS = 4000
const KNOWN = ['authorized', 'denied', 'notDetermined'] as const

/** The computer's own calendar, as the helper reads it: only where the person has allowed it before. */
export class ComputerCalendar implements AppleCalendarState {
  status: AppleCalendarState['status'] = 'notDetermined'
  eventCount = 0

  constructor(
    private readonly helper: Pick<HelperManager, 'state' | 'call'>,
    private readonly platform: string,
  ) {}

  readonly events = async (): Promise<DetectorCalendarEvent[]> => {
    if (this.helper.state !== 'ready') return []
    // A failed call counts as no answer: the caller gets an empty list, while status and count
    // keep their last values.
    const answer = await this.helper.call('calendarEvents', {}, READ_MS).catch(() => null)
    if (!answer) return []
    const { status = 'notDetermined' } = answer
    const events = parseCalendarEvents(answer.events)
    // An answer without a status has become 'notDetermined' above; a status that isn't in KNOWN
    // turns into 'unavailable'.
    this.status = KNOWN.find((it) => it === status) ?? 'unavailable'
    this.eventCount = events.length
    return events
  }

  readonly refresh = async (): Promise<void> => {
    await this.events()
  }

  /** Who was invited to a note's meeting; only a Mac's calendar tells their addresses. */
  async guestsOf(
    note: LocalNote,
    hasTalkedSince: (since: number) => Promise<boolean>,
  ): Promise<MeetingAttendee[]> {
    if (this.platform !== 'darwin') return []
    const event = await eventForMeeting(await this.events(), note, hasTalkedSince)
    return event?.guests ?? []
  }
}
