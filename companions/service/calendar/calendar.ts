import {
  CalendarConnect,
  type CalendarEvent,
  CalendarEvents,
  CalendarState,
  NextMeeting,
} from '@ravvel/contract/calendar'
import { newTicket, ticketFor, useTicket } from '../connections/tickets'
import { escaped, plainPage } from '../plain-page'
import type { Area, Service } from '../service'
import { calendarIn, eventsIn } from './events'

const DAY_MS = 24 * 60 * 60_000
const FILE_BYTES = 5 * 1024 * 1024
/** Every packaged build of the application opens links of this scheme. */
const APP_RETURN = 'ravvel-dev://sources/calendar'

interface CalendarRow {
  name: string
  file: string
  given_at: number
  email: string
}

/** A person's calendar: the file that they gave on the page where others would connect an account. */
export const calendar: Area = (service) => {
  const { db, migrate, now, route, address } = service
  migrate('calendar', [
    `CREATE TABLE calendar (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      name TEXT NOT NULL,
      file TEXT NOT NULL,
      given_at INTEGER NOT NULL
    );`,
  ])

  route('GET /v1/calendar', { answer: CalendarState }, ({ caller }) => {
    const found = calendarOf(service, caller.person.id)
    return {
      configured: true,
      connected: found !== undefined,
      provider: found ? ('google' as const) : null,
      account: found?.name ?? null,
      syncedAt: found?.given_at ?? null,
      events: eventsFor(service, caller.person.id),
    }
  })
  route('DELETE /v1/calendar', {}, ({ caller }) => {
    db.run('DELETE FROM calendar WHERE person_id = ?', caller.person.id)
  })
  route('GET /v1/calendar/events', { answer: CalendarEvents }, ({ caller }) => ({
    events: eventsFor(service, caller.person.id),
  }))
  route('GET /v1/calendar/next', { answer: NextMeeting }, ({ caller }) => ({
    event:
      eventsFor(service, caller.person.id).find(
        ({ allDay, selfDeclined, endsAt }) => !allDay && !selfDeclined && endsAt > now(),
      ) ?? null,
  }))
  route('POST /v1/calendar/connect', { answer: CalendarConnect }, ({ caller }) => ({
    url: `${address()}/calendar?ticket=${newTicket(service, caller, 'calendar')}`,
  }))

  const ended = () => plainPage('This link has ended', '<p>Connect your calendar again from Ravvel.</p>')

  const filePage = (ticket: string, problem = '') =>
    plainPage(
      'Connect your calendar',
      `<p>This service plays the calendar’s provider: give it a calendar as an .ics file. Your calendar’s settings export one.</p>
${problem && `<p role="alert">${escaped(problem)}</p>`}
<form method="post" enctype="multipart/form-data" action="/calendar?ticket=${escaped(encodeURIComponent(ticket))}">
  <label>Calendar file <input type="file" name="file" accept=".ics,text/calendar" required autofocus></label>
  <button>Connect</button>
</form>`,
    )

  route('GET /calendar', { auth: 'anyone' }, ({ query }) => {
    const ticket = query.get('ticket') ?? ''
    return ticketFor(service, ticket, 'calendar') ? filePage(ticket) : ended()
  })

  route('POST /calendar', { auth: 'anyone' }, async ({ query, form }) => {
    const token = query.get('ticket') ?? ''
    const ticket = ticketFor(service, token, 'calendar')
    if (!ticket) return ended()
    const file = (await form(FILE_BYTES)).get('file')
    const text = file instanceof File ? await file.text() : ''
    try {
      calendarIn(text)
    } catch {
      return filePage(token, 'This file is no calendar. Choose one that ends in .ics.')
    }
    useTicket(service, token)
    const name = (file as File).name.replace(/\.ics$/i, '').slice(0, 100) || 'Calendar'
    db.run('INSERT OR REPLACE INTO calendar VALUES (?, ?, ?, ?)', ticket.person_id, name, text, now())
    return plainPage(
      'Your calendar is connected',
      `<meta http-equiv="refresh" content="0; url=${APP_RETURN}"><p><a href="${APP_RETURN}">Back to Ravvel</a></p>`,
    )
  })
}

const calendarOf = ({ db }: Service, personId: string): CalendarRow | undefined =>
  db.get<CalendarRow>(
    'SELECT calendar.*, email FROM calendar JOIN person ON person.id = person_id WHERE person_id = ?',
    personId,
  )

/** From yesterday on, so that a meeting that is just over is still known, for two weeks. */
export function eventsFor(service: Service, personId: string): CalendarEvent[] {
  const found = calendarOf(service, personId)
  if (!found) return []
  const now = service.now()
  try {
    return eventsIn(found.file, { from: now - DAY_MS, to: now + 14 * DAY_MS, own: found.email })
  } catch (error) {
    console.error('A calendar can’t be read:', error)
    return []
  }
}
