/*
 * Shows when a meeting was and how many people belong to it as a pill, which opens a popover with
 * the details. The calendar event is the first source for times and title, and the note's own data
 * fills in where there is no event. Inside the popover, the agenda, place and links each appear
 * only if the event has them, followed by the attendees. The owner also gets a form that adds one
 * attendee through the bridge, with the unfinished text kept as a draft for that note.
 */
import { useRef, useState } from 'react'
import { formatNumber } from '../../../../shared/home/durations'
import { t } from '../../../../shared/i18n'
import { agendaOf, calendarColor } from '../../../../shared/notes/brief'
import { titleOf } from '../../../../shared/notes/titles'
import type { LocalNote } from '../../../../shared/records/notes'
import { Avatar } from '../../../kit/avatar'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { useDraft } from '../../../kit/draft'
import { Icon } from '../../../kit/icons'
import { Popover } from '../../../kit/popover'
import { clockTime, dayWord, momentWord } from '../../../kit/times'
import type { OpenNote } from '../open-note'
import { groupByOrg, noteAttendees, parseAttendeeText } from './attendees'

export function MeetingPill({ open }: { open: OpenNote }) {
  const { note } = open
  const trigger = useRef<HTMLButtonElement>(null)
  const [shown, setShown] = useState(false)
  const { calendarEvent } = note
  // The planned start goes before the real one: an event for 10:00 whose recording began at 10:04
  // shows 10:00.
  const startsAt = calendarEvent?.startsAt ?? note.startedAt
  // Counts the same list that the popover groups, so the number and the names agree. At zero the
  // pill leaves out the icon and the number.
  const people = noteAttendees(note).length
  const when = t('notes.meta.dayTime', { day: dayWord(startsAt), time: clockTime(startsAt) })
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="note-pill"
        aria-haspopup="dialog"
        aria-expanded={shown}
        data-test="meta-meeting-pill"
        onClick={() => setShown(!shown)}
      >
        {calendarEvent?.calendarColor ? <Dot note={note} /> : <Icon name="calendar" size={14} />}
        <span className="label">{when}</span>
        {people > 0 && (
          <>
            <span aria-hidden="true">·</span>
            <Icon name="people" size={14} />
            {formatNumber(people)}
          </>
        )}
      </button>
      {shown && (
        <Popover
          trigger={trigger}
          label={titleOf(note)}
          width={320}
          test="meta-meeting-popover"
          onClose={() => setShown(false)}
        >
          <MeetingFacts open={open} />
        </Popover>
      )}
    </>
  )
}

/**
 * The pill draws this only when the event has a colour, with the calendar icon otherwise.
 * MeetingFacts draws it for every note, so calendarColor is also called with undefined.
 */
const Dot = ({ note }: { note: LocalNote }) => (
  <span
    className="calendar-dot"
    aria-hidden="true"
    style={{ background: calendarColor(note.calendarEvent?.calendarColor) }}
  />
)

function MeetingFacts({ open }: { open: OpenNote }) {
  const { note, mine } = open
  // The empty object makes every field undefined for a note without an event, and each section
  // below then drops out by itself.
  const { title, description, location, meetingUrl, htmlLink } = note.calendarEvent ?? {}
  const about = agendaOf(description)
  return (
    <>
      <div className="meeting-head">
        <Dot note={note} />
        <div>
          <strong dir="auto">{title || titleOf(note)}</strong>
          {meetingTime(note)}
        </div>
      </div>
      {about && (
        <p className="meeting-about selectable" dir="auto">
          {about}
        </p>
      )}
      {location && (
        <p className="meeting-about selectable" dir="auto">
          {location}
        </p>
      )}
      {(meetingUrl || htmlLink) && (
        <div className="meeting-links">
          {meetingUrl && (
            <Button small test="meta-join-meeting" onClick={() => ravvel.notes.openExternal(meetingUrl)}>
              {t('notes.meta.joinMeeting')}
            </Button>
          )}
          {htmlLink && (
            <Button small test="meta-open-calendar" onClick={() => ravvel.notes.openExternal(htmlLink)}>
              {t('notes.meta.openGoogleCalendar')}
            </Button>
          )}
        </div>
      )}
      {mine && <AddAttendee open={open} />}
      <Attendees note={note} />
    </>
  )
}

/**
 * A range needs both ends of the event. If one is missing, the note's own start is given as a
 * single moment. The day is taken from the start alone, so a meeting from 23:30 to 00:30 carries
 * the day on which it began.
 */
function meetingTime({ calendarEvent, startedAt }: LocalNote): string {
  const { startsAt, endsAt } = calendarEvent ?? {}
  if (!startsAt || !endsAt) return momentWord(startedAt)
  const [start, end] = [clockTime(startsAt), clockTime(endsAt)]
  return t('notes.meta.dayTimeRange', { day: dayWord(startsAt), start, end })
}

function AddAttendee({ open: { note, attempt } }: { open: OpenNote }) {
  // The note's id in the key keeps text typed for one note out of another's field.
  const draft = useDraft(`attendee ${note.id}`, '')
  function add() {
    const attendee = parseAttendeeText(draft.value)
    // Text that can't be read as an attendee stays in the field, so that it can be corrected.
    if (!attendee) return
    // Empties the field without waiting for the answer, so the next person can be typed at once.
    // The attendee was parsed before this, so the request doesn't depend on the draft any more.
    draft.drop()
    attempt(ravvel.notes.addAttendee(note.id, attendee), t('notes.error.addAttendee'))
  }
  return (
    <form
      className="small-form"
      onSubmit={(event) => {
        // Enter and the button both submit the form; without this the browser would load the page
        // anew.
        event.preventDefault()
        add()
      }}
    >
      <input
        className="input"
        dir="auto"
        value={draft.value}
        placeholder={t('notes.meta.addAttendeesPlaceholder')}
        aria-label={t('notes.meta.addAttendee')}
        data-test="add-attendee-input"
        onChange={(event) => draft.write(event.target.value)}
      />
      <Button
        type="submit"
        icon="plus"
        aria-label={t('notes.meta.addAttendee')}
        disabled={!draft.value.trim()}
        test="add-attendee-submit"
      />
    </form>
  )
}

function Attendees({ note }: { note: LocalNote }) {
  // Each group pairs an organisation with its people, and the groups appear in the order in which
  // groupByOrg returns them. A person is keyed by mail address, or by name where there is none.
  const groups = groupByOrg(noteAttendees(note))
  if (groups.length === 0) return <p className="meeting-about">{t('notes.meta.noAttendees')}</p>
  return (
    <div className="meeting-people">
      {groups.map(([org, people]) => (
        <section key={org}>
          <h3>{org}</h3>
          <ul>
            {people.map(({ name, email, self }) => (
              <li key={email ?? name}>
                <Avatar size={20} name={name} email={email} />
                <span dir="auto">{name}</span>
                {self && <small>{t('notes.meta.meBadge')}</small>}
              </li>
            ))}
          </ul>
        </section>
      ))}
    </div>
  )
}
