import { ListenAskAnswer, ListenAskRequest } from '@ravvel/contract/listen-books'
import { askText } from '../answers/text'
import { refuse } from '../refusal'
import type { Area } from '../service'

/** Questions about a text, and its mail: this service gets none, so nobody has an address for it. */
export const ask: Area = ({ route }) => {
  route('POST /v1/listen/ask', { body: ListenAskRequest, answer: ListenAskAnswer }, ({ body }) =>
    askText(body),
  )
  route('GET /v1/listen/inbox', {}, () => refuse('not_configured', 'No mail arrives here'))
}
