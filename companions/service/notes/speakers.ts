import { Meeting, SetSpeaker } from '@ravvel/contract/notes'
import { personOf } from '../accounts/me'
import { roleIn } from '../accounts/workspaces'
import { refuse } from '../refusal'
import type { Area } from '../service'
import { described, meetingOf, transcriptOf } from './meetings'
import { type Names, nameOf, renamed, speakersOf } from './voices'

/** Names that the person gives to the voices of a meeting. */
export const speakers: Area = (service) => {
  const { db, route } = service

  route(
    'PUT /v1/notes/:id/speakers/:voice',
    { body: SetSpeaker, answer: Meeting },
    ({ params: { id, voice }, body, caller }) => {
      const meeting = meetingOf(service, id, caller.person.id)
      const names: Names = JSON.parse(meeting.names)
      if (!speakersOf(transcriptOf(service, meeting), names).some((it) => it.id === voice))
        refuse('not_found', 'There is no such voice in this meeting')
      const member = body.personId ? memberNamed(body.personId, meeting.workspace_id) : null
      const next = {
        ...names,
        [voice]: { name: member ?? body.name ?? null, personId: body.personId ?? null },
      }
      const [before, after] = [nameOf(names), nameOf(next)]
      db.run(
        'UPDATE meeting SET names = ?, writeup = ?, lines = ? WHERE id = ?',
        JSON.stringify(next),
        meeting.writeup && reassigned(meeting.writeup, before, after),
        meeting.lines && reassigned(meeting.lines, before, after),
        id,
      )
      return described(service, meetingOf(service, id, caller.person.id))
    },
  )

  function memberNamed(personId: string, workspaceId: string): string {
    if (!roleIn(service, workspaceId, personId))
      refuse('forbidden', 'This person is no member of the workspace', { reason: 'not_member' })
    const { name, email } = personOf(service, personId)
    return name ?? email
  }
}

/** Gives the tasks of a write-up to the voice's new name. */
const reassigned = (json: string, before: string, after: string): string =>
  JSON.stringify(JSON.parse(json), (key, value) => {
    if (key === 'owner') return value === before ? after : value
    return key === 'text' ? renamed(value, before, after) : value
  })
