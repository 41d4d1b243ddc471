/*
 * Keeps one calendar file for each person and answers with the events near today. A signed-in
 * person asks for a link with a ticket; the page behind it takes the file, has it read and stores
 * text and events together. Later requests use the stored events, and the first one after a day
 * has the file read again, since repetitions have to be worked out for the days that have come
 * closer. Reading happens in a separate process, so the service goes on answering meanwhile.
 */
import { CalendarConnect, CalendarEvents, CalendarState, NextMeeting } from '@ravvel/contract/calendar'
import { newTicket, ticketFor, useTicket } from '../connections/tickets'
import { escaped, plainPage } from '../plain-page'
import type { Area, Service } from '../service'
import type { KnownEvent } from './events'
import { calendarReader } from './reader'

const DAY_MS = 24 * 60 * 60_000
const AHEAD_MS = 14 * DAY_MS
/** A file that couldn't be read is tried again after this long; until then, what was read before counts. */
const RETRY_MS = 15 * 60_000
const FILE_BYTES = 5 * 1024 * 1024
/** Every packaged build of the application opens links of this scheme. */
const APP_RETURN = 'ravvel-dev://sources/calendar'

/** The file waits in the table until it is read again. */
interface CalendarRow {
  name: string
  /**
   * Besides being shown as the time of the last sync, this tells one given file from the next
   * while a reading is under way.
   */
  given_at: number
  /**
   * Decides when the next reading is due. After a failure it is set back on purpose, and is then
   * not the time of any reading.
   */
  read_at: number
  events: string
}

/** A person's calendar: the file that they gave on the page where others would connect an account. */
export const calendar: Area = (service) => {
  const { db, migrate, now, onClose, route, address } = service
  const reader = calendarReader()
  onClose(() => reader.close())
  migrate('calendar', [
    `CREATE TABLE calendar (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      name TEXT NOT NULL,
      file TEXT NOT NULL,
      given_at INTEGER NOT NULL
    );`,
    `-- What the file says of the coming days, as JSON.
    ALTER TABLE calendar ADD COLUMN events TEXT NOT NULL DEFAULT '[]';
    ALTER TABLE calendar ADD COLUMN read_at INTEGER NOT NULL DEFAULT 0;`,
    `-- Who of an event's people is the calendar's own is read anew.
    UPDATE calendar SET read_at = 0;`,
  ])

  /** What will be near within a day. */
  function read(file: string, personId: string): Promise<KnownEvent[]> {
    // An event's guests are compared with this address to tell which of them is the person.
    const { email } = db.get<{ email: string }>('SELECT email FROM person WHERE id = ?', personId)!
    // The extra day at the end covers the time until the next reading: a file read on the 1st is
    // used until the 2nd, when 14 days ahead reach to the 16th.
    return reader.ask({ file, own: [email], from: now() - DAY_MS, to: now() + AHEAD_MS + DAY_MS })
  }

  // Readings under way, by person. Requests that arrive together wait for the same one instead of
  // each starting a process for the same file.
  const readings = new Map<string, Promise<void>>()

  /** The events of a person, from a file that was read today. */
  async function eventsOf(personId: string): Promise<KnownEvent[]> {
    const found = calendarOf(service, personId)
    if (found && now() - found.read_at >= DAY_MS) {
      const reading = readings.get(personId) ?? readAgain(personId).finally(() => readings.delete(personId))
      readings.set(personId, reading)
      await reading
    }
    // Taken from the table after the wait, because the reading leaves its result there and returns
    // nothing.
    return eventsFor(service, personId)
  }

  async function readAgain(personId: string): Promise<void> {
    // The row exists, as eventsOf has just found it and nothing has been awaited since.
    const { file, given_at } = db.get<{ file: string; given_at: number }>(
      'SELECT file, given_at FROM calendar WHERE person_id = ?',
      personId,
    )!
    const events = await read(file, personId).catch((error) => {
      console.error('A calendar can’t be read:', error)
      return null
    })
    // A failed reading passes null, so the earlier events stay. Its time is set to 23 hours and 45
    // minutes ago, which makes the next attempt due in 15 minutes. If the person has given another
    // file or removed the calendar meanwhile, given_at no longer matches and the old result is
    // dropped.
    db.run(
      'UPDATE calendar SET events = coalesce(?, events), read_at = ? WHERE person_id = ? AND given_at = ?',
      events && JSON.stringify(events),
      events ? now() : now() - DAY_MS + RETRY_MS,
      personId,
      given_at,
    )
  }

  route('GET /v1/calendar', { answer: CalendarState }, async ({ caller }) => {
    const events = await eventsOf(caller.person.id)
    // Looked up after the wait, so that a calendar removed or replaced during the reading is
    // reported as it is now.
    const found = calendarOf(service, caller.person.id)
    return {
      configured: true,
      connected: found !== undefined,
      provider: found ? ('google' as const) : null,
      account: found?.name ?? null,
      syncedAt: found?.given_at ?? null,
      events,
    }
  })
  route('DELETE /v1/calendar', {}, ({ caller }) => {
    db.run('DELETE FROM calendar WHERE person_id = ?', caller.person.id)
  })
  route('GET /v1/calendar/events', { answer: CalendarEvents }, async ({ caller }) => ({
    events: await eventsOf(caller.person.id),
  }))
  // Events are stored in order of start, so the first match is the nearest. A meeting that is
  // still running counts until it ends.
  route('GET /v1/calendar/next', { answer: NextMeeting }, async ({ caller }) => ({
    event:
      (await eventsOf(caller.person.id)).find(
        ({ allDay, selfDeclined, endsAt }) => !allDay && !selfDeclined && endsAt > now(),
      ) ?? null,
  }))
  // The page is open to anyone without signing in; the ticket in its address is what ties an
  // upload to this person.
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

  // Opening the page only looks the ticket up. It can be loaded again until a file has been
  // accepted.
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
    // Success gives a list and failure the text of the error, which the next line tells apart by
    // type and shows above the form.
    const events = await read(text, ticket.person_id).catch((error: Error) => error.message)
    if (typeof events === 'string') return filePage(token, events)
    // Used up only once the file has been read, so that somebody who chose the wrong one can try
    // again with the same link.
    useTicket(service, token)
    // "Work.ics" becomes "Work"; a name with nothing before the ending becomes "Calendar".
    const name = (file as File).name.replace(/\.ics$/i, '').slice(0, 100) || 'Calendar'
    // The insert names no columns, so this order must follow the table's, with the two added later
    // at the end: events, then read_at. A second file replaces the person's first.
    const values = [ticket.person_id, name, text, now(), JSON.stringify(events), now()]
    db.run('INSERT OR REPLACE INTO calendar VALUES (?, ?, ?, ?, ?, ?)', ...values)
    return plainPage(
      'Your calendar is connected',
      `<meta http-equiv="refresh" content="0; url=${APP_RETURN}"><p><a href="${APP_RETURN}">Back to Ravvel</a></p>`,
    )
  })
}

/**
 * Leaves out the file itself, which can be megabytes long and is needed only for reading it again.
 */
const calendarOf = ({ db }: Service, personId: string): CalendarRow | undefined =>
  db.get<CalendarRow>('SELECT name, given_at, read_at, events FROM calendar WHERE person_id = ?', personId)

/** From yesterday on, so that a meeting that is just over is still known, for two weeks. */
export function eventsFor(service: Service, personId: string): KnownEvent[] {
  const now = service.now()
  // Without a calendar the list is empty. Nothing is read again here, so a caller gets what the
  // last reading stored.
  const events: KnownEvent[] = JSON.parse(calendarOf(service, personId)?.events ?? '[]')
  return events.filter(({ startsAt, endsAt }) => startsAt < now + AHEAD_MS && endsAt > now - DAY_MS)
}
