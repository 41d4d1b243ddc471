/*
 * Reads and changes who may see a note through its link and what is shown there, and replaces the
 * link's token on request. Each route first gets the meeting row for the caller from meetingOf;
 * reading passes 'reader', while the two routes that write leave it out. After a write the row is
 * fetched again, so the answer shows what is stored.
 */
import { NoteShareState, UpdateNoteShareRequest } from '@ravvel/contract/notes'
import type { Area, Service } from '../service'
import { held } from '../sync/rows'
import { turnLinksOff } from './guests'
import { type MeetingRow, meetingOf, newToken, shareUrl } from './meetings'

/** Who may open a note in a browser, and what they find there. */
export const share: Area = (service) => {
  const { db, route } = service

  route('GET /v1/notes/:id/share', { answer: NoteShareState }, ({ params, caller }) =>
    stateOf(service, meetingOf(service, params.id, caller.person.id, 'reader')),
  )

  route(
    'PUT /v1/notes/:id/share',
    { body: UpdateNoteShareRequest, answer: NoteShareState },
    ({ params, body, caller }) => {
      const before = meetingOf(service, params.id, caller.person.id)
      // A field that the request leaves out keeps its stored value; a false is written, as `??`
      // passes over only null and undefined.
      db.run(
        'UPDATE meeting SET visibility = ?, allow_chat = ?, show_transcript = ? WHERE id = ?',
        body.visibility ?? before.visibility,
        body.allowChat ?? before.allow_chat,
        body.showTranscript ?? before.show_transcript,
        params.id,
      )
      // `before` still has the visibility from ahead of the UPDATE. A meeting that was private in
      // both places skips this.
      if (body.visibility === 'private' && isShared(service, before)) turnLinksOff(service, before.id)
      return stateOf(service, meetingOf(service, params.id, caller.person.id))
    },
  )

  route('POST /v1/notes/:id/share/rotate', { answer: NoteShareState }, ({ params, caller }) => {
    const { id } = meetingOf(service, params.id, caller.person.id)
    db.run('UPDATE meeting SET token = ? WHERE id = ?', newToken(), id)
    turnLinksOff(service, id)
    return stateOf(service, meetingOf(service, id, caller.person.id))
  })
}

const isShared = (service: Service, { id, visibility }: MeetingRow): boolean =>
  [visibility, held(service, 'note', id)?.visibility ?? 'private'].some((it) => it !== 'private')

const stateOf = (service: Service, meeting: MeetingRow): NoteShareState => ({
  visibility: meeting.visibility,
  token: meeting.token,
  url: shareUrl(service, meeting),
  allowChat: meeting.allow_chat === 1,
  showTranscript: meeting.show_transcript === 1,
})
