/*
 * Serves the end of a meeting with two routes. The first looks for a farewell in the last lines
 * that were said, by a pattern alone. The second writes a mail to the others from the note, with
 * the language model if there is one and by rules if not.
 */
import { DidMeetingEndRequest, DidMeetingEndResponse, FollowUpEmailResponse } from '@ravvel/contract/notes'
import { personOf } from '../accounts/me'
import { followUp } from '../answers/answer'
import { mailAbout } from '../language-model/mails'
import type { Area } from '../service'
import { meetingReading, WAIT_MS } from './ask'
import { meetingOf, transcriptOf } from './meetings'
import { noteFor } from './readings'

/** How people take leave, with no more than a few words after it. */
const FAREWELL =
  /\b(?:good ?bye|bye(?:[ -]bye)?|see you (?:soon|later|then|tomorrow|next|on)|talk to you (?:soon|later|then|tomorrow|next)|take care|have a (?:good|nice|great|lovely) (?:day|one|weekend|evening|afternoon|rest))\b(?:\W+\w+){0,6}\W*$/i
const LAST_LINES = 3

/** What belongs to the end of a meeting: noticing it, and writing to the others afterwards. */
export const closing: Area = (service) => {
  const { route } = service

  route(
    'POST /v1/notes/:id/did-end',
    { body: DidMeetingEndRequest, answer: DidMeetingEndResponse },
    ({ params, body, caller }) => {
      const meeting = meetingOf(service, params.id, caller.person.id)
      // An empty `tailWords` counts as given, so the stored transcript is not consulted and the
      // answer is that nobody said goodbye.
      const lines = body.tailWords?.split('\n') ?? transcriptOf(service, meeting).map(({ text }) => text)
      // Blank lines go first, so that they don't use up the last three. "Okay, bye, thanks
      // everyone" matches, while "Take care of the invoices before Friday comes around, please"
      // has eight words after the farewell, and six are allowed.
      const ended = lines
        .filter((line) => line.trim())
        .slice(-LAST_LINES)
        .some((line) => FAREWELL.test(line))
      return { ended, verdict: ended ? ('SAID_BYE' as const) : ('DID_NOT_SAY_BYE' as const) }
    },
  )

  route(
    'POST /v1/notes/:id/follow-up-email',
    { answer: FollowUpEmailResponse },
    async ({ params, caller, signal }) => {
      const { id: personId } = caller.person
      const meeting = meetingOf(service, params.id, personId, 'reader')
      const { name } = personOf(service, personId)
      const readings = [meetingReading(noteFor(service, meeting, personId))]
      const patience = { withinMs: WAIT_MS, signal }
      // Without a model this is undefined; `||` below lets an empty mail fall back to the rules as
      // well.
      const mail =
        service.languageModel && (await mailAbout(service.languageModel, readings, name ?? '', patience))
      return mail || followUp(readings, name ?? undefined)
    },
  )
}
