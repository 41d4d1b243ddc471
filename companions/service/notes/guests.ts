import { BEGUN_EARLY_MS, eventJoinedAt } from '@ravvel/contract/calendar'
import { AttendeeSendState, type MeetingAttendee, SEND_NOTES_SETTING_KEY } from '@ravvel/contract/notes'
import { email as emailAddress } from '@ravvel/contract/values'
import { eventsFor } from '../calendar/calendar'
import type { KnownEvent } from '../calendar/events'
import type { Area, Service } from '../service'
import { settingOf } from '../sync/changes'
import { anyMeeting, type MeetingRow, meetingOf, newToken } from './meetings'
import { type Note, noteFor } from './readings'
import { asText } from './text'

/** Time to call it off. */
const WAIT_MS = 10 * 60_000
const LOOK_MS = 20_000

/** The mail with the notes that goes to a meeting's guests. */
export const guests: Area = (service) => {
  const { every, migrate, route } = service
  migrate('guests', [
    `CREATE TABLE guest_mail (
      meeting_id TEXT PRIMARY KEY REFERENCES meeting ON DELETE CASCADE,
      status TEXT NOT NULL,
      send_at INTEGER NOT NULL,
      sent_at INTEGER,
      links_on INTEGER NOT NULL DEFAULT 1
    );
    CREATE TABLE guest (
      -- Opens the note for this guest alone.
      token TEXT PRIMARY KEY,
      meeting_id TEXT NOT NULL REFERENCES meeting ON DELETE CASCADE,
      -- Kept until the mail has gone.
      email TEXT,
      name TEXT
    );
    CREATE INDEX guest_of ON guest (meeting_id);`,
    `-- What was mailed, and what had been said by then, as JSON. Earlier mails lack it.
    ALTER TABLE guest_mail ADD COLUMN note TEXT;`,
  ])

  every(LOOK_MS, () => sendWhatIsDue(service))

  const answer = { answer: AttendeeSendState }
  route('GET /v1/notes/:id/attendee-send', answer, ({ params, caller }) => {
    sendWhatIsDue(service)
    return stateOf(service, meetingOf(service, params.id, caller.person.id))
  })

  route('POST /v1/notes/:id/attendee-send/cancel', answer, ({ params, caller }) => {
    const meeting = meetingOf(service, params.id, caller.person.id)
    callOff(service, meeting.id)
    return stateOf(service, meeting)
  })

  route('POST /v1/notes/:id/attendee-send/links-off', answer, ({ params, caller }) => {
    const meeting = meetingOf(service, params.id, caller.person.id)
    turnLinksOff(service, meeting.id)
    return stateOf(service, meeting)
  })
}

interface MailRow {
  status: AttendeeSendState['status']
  send_at: number
  sent_at: number | null
  links_on: number
}

interface GuestRow {
  token: string
  email: string | null
  name: string | null
}

const guestsOf = ({ db }: Service, id: string): GuestRow[] =>
  db.all<GuestRow>('SELECT token, email, name FROM guest WHERE meeting_id = ? ORDER BY rowid', id)

function stateOf(service: Service, { id }: MeetingRow): AttendeeSendState {
  const mail = service.db.get<MailRow>('SELECT * FROM guest_mail WHERE meeting_id = ?', id)
  if (!mail) return { status: 'none', sendAt: null, sentAt: null, recipients: [], count: 0, linksOn: false }
  const to = guestsOf(service, id)
  return {
    status: mail.status,
    sendAt: mail.status === 'scheduled' ? mail.send_at : null,
    sentAt: mail.sent_at,
    recipients: to.flatMap(({ name, email }) => name ?? email ?? []),
    count: to.length,
    linksOn: mail.status === 'sent' && mail.links_on === 1,
  }
}

/** Ends the links that guests have. Those of a mail that still waits are yet to come. */
export function turnLinksOff({ db }: Service, meetingId: string): void {
  db.run("UPDATE guest_mail SET links_on = 0 WHERE meeting_id = ? AND status = 'sent'", meetingId)
}

/** One that isn't planned yet never will be. */
function callOff({ db, now }: Service, meetingId: string): void {
  const stopped = db.run(
    `INSERT INTO guest_mail (meeting_id, status, send_at) VALUES (?, 'cancelled', ?)
     ON CONFLICT DO UPDATE SET status = 'cancelled' WHERE status = 'scheduled'`,
    meetingId,
    now(),
  )
  if (stopped > 0) db.run('DELETE FROM guest WHERE meeting_id = ?', meetingId)
}

/** Whether the person's notes go to the guests of their meetings, unless they say otherwise. */
const isOn = (service: Service, personId: string): boolean =>
  settingOf(service, personId, SEND_NOTES_SETTING_KEY) !== 'false'

/** Plans the mail of a meeting that is written up for the first time. */
export function mailLater(service: Service, meeting: MeetingRow, guests: MeetingAttendee[]): void {
  if (!isOn(service, meeting.person_id)) return
  const { db, now } = service
  const account = db.get<{ email: string }>('SELECT email FROM person WHERE id = ?', meeting.person_id)!
  const people = invited(service, meeting)
  const wanted = new Map([...people, ...guests].map(({ email, name }) => [email.toLowerCase(), name || null]))
  for (const { email } of [account, ...people.filter(({ self }) => self)]) wanted.delete(email)
  if (wanted.size === 0 || db.get('SELECT 1 FROM guest_mail WHERE meeting_id = ?', meeting.id)) return
  db.write(() => {
    db.run(
      "INSERT INTO guest_mail (meeting_id, status, send_at) VALUES (?, 'scheduled', ?)",
      meeting.id,
      now() + WAIT_MS,
    )
    for (const [email, name] of wanted)
      db.run('INSERT INTO guest VALUES (?, ?, ?, ?)', newToken(), meeting.id, email, name)
  })
}

interface Invited extends MeetingAttendee {
  /** The person, under whatever address. */
  self?: boolean
}

/** Who is in the event that the meeting was. Notes to oneself go to nobody, nor do those of what one may have declined. */
function invited(service: Service, meeting: MeetingRow): Invited[] {
  const withOthers = service.db.get(
    'SELECT 1 FROM meeting_chunk WHERE meeting_id = ? AND silent_them = 0 LIMIT 1',
    meeting.id,
  )
  const event = withOthers && eventOf(service, meeting)
  if (!event || event.maybeDeclined) return []
  return (event.attendeeDetails ?? []).flatMap(({ name, email: address, self }) => {
    const { data: email } = emailAddress.safeParse(address)
    return email ? [{ email, name: name.slice(0, 80), self }] : []
  })
}

/** The event under way whose title the meeting began with, or else the one that was joined then. None in doubt. */
function eventOf(service: Service, meeting: MeetingRow): KnownEvent | null {
  const { person_id, title, started_at: at } = meeting
  const timed = eventsFor(service, person_id).filter(({ allDay }) => !allDay)
  const held = timed.filter(({ selfDeclined }) => !selfDeclined)
  const isNamed = (event: KnownEvent) =>
    event.title.trim() === title && event.startsAt - BEGUN_EARLY_MS <= at && at < event.endsAt
  if (timed.some(isNamed)) {
    const [event = null, rival] = held.filter(isNamed)
    return rival ? null : event
  }
  const event = eventJoinedAt(held, at)
  return event && hasTalkedSince(service, meeting, event.startsAt - BEGUN_EARLY_MS) ? null : event
}

/** Whether another talk with others was recorded before the meeting: it may have been the event. */
const hasTalkedSince = ({ db }: Service, { id, person_id, started_at }: MeetingRow, since: number): boolean =>
  db.get(
    `SELECT 1 FROM meeting JOIN meeting_chunk ON meeting_id = id
     WHERE person_id = ? AND id <> ? AND started_at >= ? AND started_at < ? AND silent_them = 0`,
    person_id,
    id,
    since,
    started_at,
  ) !== undefined

/** A meeting that was taken up again is mailed when it is over. */
function sendWhatIsDue(service: Service): void {
  const { db, now } = service
  const planned = db.all<{ id: string; personId: string }>(
    `SELECT id, person_id AS personId FROM guest_mail JOIN meeting ON id = meeting_id
     WHERE guest_mail.status = 'scheduled'`,
  )
  for (const { id, personId } of planned) if (!isOn(service, personId)) callOff(service, id)
  const due = db.all<{ id: string }>(
    `SELECT id FROM guest_mail JOIN meeting ON id = meeting_id
     WHERE guest_mail.status = 'scheduled' AND send_at <= ? AND meeting.status = 'done'`,
    now(),
  )
  for (const { id } of due) {
    const meeting = anyMeeting(service, id)
    const note = meeting && noteForGuests(service, meeting)
    const status = note && sent(service, note) ? 'sent' : 'failed'
    db.write(() => {
      const values = [status, now(), note && JSON.stringify(note), id]
      db.run('UPDATE guest_mail SET status = ?, sent_at = ?, note = ? WHERE meeting_id = ?', ...values)
      db.run('UPDATE guest SET email = NULL WHERE meeting_id = ?', id)
    })
  }
}

/** Guests get the write-up. What the person types beside it, or afterwards, is theirs alone. */
const noteForGuests = (service: Service, meeting: MeetingRow): Note => ({
  ...noteFor(service, meeting, null),
  text: '',
})

function sent(service: Service, note: Note): boolean {
  try {
    for (const { token, email } of guestsOf(service, note.place.id))
      if (email) service.mail(email, `${asText(note)}\n\n${service.address()}/t/${token}`)
    return true
  } catch (error) {
    console.error('Mail to guests:', error)
    return false
  }
}

/** What a guest's own link opens: the note as it was mailed, whatever has become of it since. */
export function mailedNote(service: Service, token: string): { meeting: MeetingRow; note: Note } | undefined {
  const mail = service.db.get<{ id: string; note: string | null }>(
    `SELECT guest.meeting_id AS id, note FROM guest JOIN guest_mail USING (meeting_id)
     WHERE token = ? AND status = 'sent' AND links_on = 1`,
    token,
  )
  const meeting = mail && anyMeeting(service, mail.id)
  return meeting && { meeting, note: mail.note ? JSON.parse(mail.note) : mailedEarlier(service, meeting) }
}

/** Nobody knows any more what of the typed lines was in that mail. */
function mailedEarlier(service: Service, meeting: MeetingRow): Note {
  const note = noteForGuests(service, meeting)
  return { ...note, lines: note.lines.filter(({ from }) => from === 'transcript') }
}
