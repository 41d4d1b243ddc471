/*
 * Turns a recorded meeting into stored notes by two routes: one answers with the finished meeting,
 * the other sends the notes as events, line by line. Both first refuse if chunks are missing, then
 * let the language model read the transcript, and then write the notes up and store them. The
 * model's slow reading stays outside inOrder, while the storing runs inside it. The meeting's row
 * is the shared state, so it is fetched afresh for each step.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { EnhanceMeetingRequest, FinishMeeting, Meeting, type MeetingAttendee } from '@ravvel/contract/notes'
import type { Patience } from '../language-model/language-model'
import { minutesOf } from '../language-model/talks'
import { refuse } from '../refusal'
import { events } from '../router'
import type { Area, Service } from '../service'
import { tellApart } from './apart'
import { hearTheRest, inOrder } from './chunks'
import { mailLater } from './guests'
import { described, type MeetingRow, meetingOf, shareUrl, transcriptOf } from './meetings'
import { forgetSoon } from './prints'
import { type WrittenUp, writeUp } from './writeup'

/** So fast is a write-up read while it appears. */
const LINE_MS = 40

/** The application waits for a minute and a half, and where the notes appear line by line for three. */
const END_MS = 75_000
/**
 * Leaves 30 of the 180 seconds for storing and for the lines at 40 ms each, as END_MS leaves 15 of
 * 90.
 */
const WRITE_UP_MS = 150_000

/** Writes meetings up, whole or line by line. */
export const enhance: Area = (service) => {
  const { route, now } = service

  route(
    'POST /v1/notes/:id/finish',
    { body: FinishMeeting, answer: Meeting },
    async ({ params: { id }, body, caller: { person }, signal }) => {
      // A function, not a row: the steps below wait for long, and status, title or asked_for may
      // have changed by the next one.
      const meeting = () => meetingOf(service, id, person.id)
      await inOrder(id, () => askForMissing(service, meeting(), body.chunkCount))
      await readByModel(service, meeting(), { withinMs: END_MS, signal })
      return inOrder(id, async () => {
        const { typedNotes, title, endedAt, attendees } = body
        await written(service, meeting(), { typedNotes, title, endedAt, guests: attendees })
        return described(service, meeting())
      })
    },
  )

  route(
    'POST /v1/notes/:id/enhance',
    { body: EnhanceMeetingRequest },
    ({ params: { id }, body, caller: { person } }) => {
      // Comes before the events begin, so that a refusal is the answer itself. No count is given
      // here, so only gaps below the highest chunk are noticed.
      askForMissing(service, meetingOf(service, id, person.id))
      return events(async (send, signal) => {
        send('status', { phase: 'analyzing' })
        await readByModel(service, meetingOf(service, id, person.id), { withinMs: WRITE_UP_MS, signal })
        if (signal.aborted) return
        // From here on the notes are stored, so whoever leaves while the lines appear misses only
        // the rest of the show.
        const { lines } = await inOrder(id, () =>
          written(service, meetingOf(service, id, person.id), { endedAt: now(), ...body }),
        )
        send('status', { phase: 'enhancing' })
        for (const line of lines) {
          if (signal.aborted) return
          send('line', line)
          await pause(LINE_MS)
        }
        const done = meetingOf(service, id, person.id)
        send('done', {
          meeting: described(service, done),
          enhancedLines: lines,
          shareUrl: shareUrl(service, done),
          shareVisibility: done.visibility,
          shareToken: done.token,
        })
      })
    },
  )
}

/** Refuses once for what is missing: if it still doesn't come it is lost, and the rest deserves its notes. */
function askForMissing(service: Service, meeting: MeetingRow, count?: number): void {
  // The list is stored before the refusal, and the same list passes the next time. With chunks 0,
  // 1 and 3 of 5, the first call stores “2,4” and refuses. If nothing comes, the second goes on;
  // if 2 comes, “4” is a new list and is refused once more.
  const missing = missingChunks(service, meeting, count).join()
  if (!missing || missing === meeting.asked_for) return
  service.db.run('UPDATE meeting SET asked_for = ? WHERE id = ?', missing, meeting.id)
  refuse('conflict', `Some of the recording was not received: ${missing}`, { reason: 'missing_chunks' })
}

/** Those below the highest, or below the count that the application gives. */
function missingChunks({ db }: Service, { id }: MeetingRow, count?: number): number[] {
  const numbers = db
    .all<{ number: number }>('SELECT number FROM meeting_chunk WHERE meeting_id = ?', id)
    .map(({ number }) => number)
  const here = new Set(numbers)
  // Without a count, chunks 0 and 3 make 4 wanted, and 1 and 2 are missing. The -1 makes it 0
  // wanted when there are no chunks, instead of minus infinity.
  const wanted = count ?? Math.max(-1, ...numbers) + 1
  return Array.from({ length: wanted }, (_, number) => number).filter((number) => !here.has(number))
}

/** Has the language model read what it hasn't read yet. Meanwhile, the recording may go on. */
async function readByModel(service: Service, meeting: MeetingRow, patience: Patience): Promise<void> {
  if (!service.talkReader) return
  await inOrder(meeting.id, () => hearTheRest(service, meeting))
  await service.talkReader.read(transcriptOf(service, meeting), patience)
}

interface Wanted extends EnhanceMeetingRequest {
  endedAt: number
  guests?: MeetingAttendee[]
}

async function written(service: Service, meeting: MeetingRow, wanted: Wanted): Promise<WrittenUp> {
  // Heard again, as more sound may have come while the model was reading.
  await hearTheRest(service, meeting)
  tellApart(service, meeting.id)
  // The stored values stand in only for what is left out: empty typed notes replace the stored
  // ones, whereas a blank title, below, doesn't.
  const { typedNotes: typed = meeting.typed, template = meeting.template ?? 'auto', attendees = [] } = wanted
  const title = wanted.title?.trim() || meeting.title
  const transcript = transcriptOf(service, meeting, true)
  const isEmpty = transcript.length === 0 && !typed.trim()
  // The row is still as it was before this write-up: its status tells whether this is the first
  // one, and its title is what eventOf compares with the calendar.
  if (meeting.status === 'recording' && !isEmpty) mailLater(service, meeting, wanted.guests ?? [])
  // What the model has read by now, and no more.
  const read = await service.talkReader?.read(transcript, { withinMs: 0 })
  const result = writeUp({ transcript, typed, title, template, attendees, minutes: read && minutesOf(read) })
  // A later write-up replaces the notes but keeps the first end. Clearing asked_for means that a
  // gap is asked for once again if the meeting is finished anew.
  service.db.run(
    `UPDATE meeting SET status = 'done', title = ?, typed = ?, template = ?, writeup = ?, lines = ?,
     ended_at = coalesce(ended_at, ?), asked_for = NULL WHERE id = ?`,
    title,
    typed,
    template,
    JSON.stringify(result.writeup),
    JSON.stringify(result.lines),
    wanted.endedAt,
    meeting.id,
  )
  forgetSoon(service, meeting.id)
  return result
}
