/*
 * Answers the application's calendar calls with a fixed state, not configured and without events,
 * so that its screens work with no calendar behind them.
 */
import { CalendarConnect, CalendarEvents, CalendarState, NextMeeting } from '@ravvel/contract/calendar'
import { refuse } from '../refusal'
import type { Area } from '../server'

/** This service has no client at a calendar's provider, and says so. */
export const calendar: Area = ({ route }) => {
  route('GET /v1/calendar', { answer: CalendarState }, () => ({
    configured: false,
    connected: false,
    provider: null,
    account: null,
    syncedAt: null,
    events: [],
  }))
  // Disconnecting succeeds although nothing is ever connected.
  route('DELETE /v1/calendar', {}, () => {})
  route('GET /v1/calendar/events', { answer: CalendarEvents }, () => ({ events: [] }))
  route('GET /v1/calendar/next', { answer: NextMeeting }, () => ({ event: null }))
  // The handler never returns: refuse throws, which lets it pass for a CalendarConnect.
  route(
    'POST /v1/calendar/connect',
    { answer: CalendarConnect },
    (): CalendarConnect => refuse('not_configured', 'Calendars can’t be connected to this service'),
  )
}
