import { ListenAskAnswer, ListenAskRequest } from '@ravvel/contract/listen-books'
import { askText, textAnswer, textReading } from '../answers/text'
import { answeredFrom } from '../language-model/questions'
import { refuse } from '../refusal'
import type { Area } from '../service'

/** The application waits for a minute. */
const WAIT_MS = 55_000

/** Questions about a text, and its mail: this service gets none, so nobody has an address for it. */
export const ask: Area = ({ route, languageModel }) => {
  route(
    'POST /v1/listen/ask',
    { body: ListenAskRequest, answer: ListenAskAnswer },
    async ({ body, signal }) => {
      const patience = { withinMs: WAIT_MS, signal }
      const answered =
        languageModel && (await answeredFrom(languageModel, body.question, [textReading(body)], patience))
      return answered ? textAnswer(body, answered) : askText(body)
    },
  )
  route('GET /v1/listen/inbox', {}, () => refuse('not_configured', 'No mail arrives here'))
}
