/*
 * Gives a voice of a meeting a name or a member of the workspace, or takes that back. The names
 * are kept as JSON on the meeting row, by voice. The route works out the voice's label before and
 * after the change and carries it into the stored write-up and lines, all in one UPDATE so that
 * they stay in step.
 */
import { Meeting, SetSpeaker } from '@ravvel/contract/notes'
import { personOf } from '../accounts/me'
import type { PersonRow } from '../accounts/people'
import { roleIn } from '../accounts/workspaces'
import { refuse } from '../refusal'
import type { Area } from '../service'
import { described, type MeetingRow, meetingOf, transcriptOf } from './meetings'
import { type Names, renamed } from './voices'

/** Names that the person gives to the voices of a meeting. */
export const speakers: Area = (service) => {
  const { db, route } = service

  route(
    'PUT /v1/notes/:id/speakers/:voice',
    { body: SetSpeaker, answer: Meeting },
    ({ params: { id, voice }, body, caller }) => {
      const meeting = meetingOf(service, id, caller.person.id)
      const labelIn = (row: MeetingRow) =>
        transcriptOf(service, row, true).find((line) => line.voice === voice)?.label
      const before = labelIn(meeting)
      // A voice without a name still has a label such as 'Speaker 2', so none at all means that no
      // line has this voice.
      if (!before) return refuse('not_found', 'There is no such voice in this meeting')
      const { personId = null } = body
      const name = (personId ? memberNamed(personId, meeting.workspace_id) : body.name) ?? null
      const isOwn = personId === caller.person.id || isNameOf(name, personOf(service, caller.person.id))
      const names: Names = { ...JSON.parse(meeting.names), [voice]: { name, personId, isOwn } }
      // A copy that isn't stored yet, from which labelIn can tell the new label.
      const next = { ...meeting, names: JSON.stringify(names) }
      const after = labelIn(next)!
      db.run(
        'UPDATE meeting SET names = ?, writeup = ?, lines = ? WHERE id = ?',
        next.names,
        meeting.writeup && reassigned(meeting.writeup, voice, before, after),
        meeting.lines && reassigned(meeting.lines, voice, before, after),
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

/** People go by their first name, too. */
function isNameOf(name: string | null, person: PersonRow): boolean {
  // 'Ada King' is met by 'ada king' and 'Ada'; without a name, the part of the address before the
  // @ counts.
  const own = (person.name ?? person.email.split('@')[0]!).toLowerCase()
  return name !== null && [own, own.split(' ', 1)[0]].includes(name.toLowerCase())
}

interface Told {
  text?: string
  owner?: string | null
  voice?: string
}

/** Gives what a voice said and took on to its new name. Older write-ups don't say whose voice it was. */
const reassigned = (json: string, voice: string, before: string, after: string): string =>
  JSON.stringify(JSON.parse(json), (_, told: Told | null) => {
    // An entry that names no voice is matched by its label alone. 'You' is also the label of typed
    // tasks, so such entries are then left as they are.
    if (!told?.text || (told.voice ? told.voice !== voice : before === 'You')) return told
    const owner = told.owner === before ? after : told.owner
    return { ...told, text: renamed(told.text, before, after), owner }
  })
