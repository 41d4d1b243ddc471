import { ToolConnectionList } from '@ravvel/contract/tools'
import { refuse } from '../refusal'
import type { Area } from '../server'

/** The AI tools of a person's account. None can be connected to this service yet. */
export const tools: Area = ({ route }) => {
  route('GET /v1/tools/connections', { answer: ToolConnectionList }, () => ({ connections: [] }))
  route('DELETE /v1/tools/connections/:id', {}, (): { ok: true } => refuse('not_found', 'No such connection'))
}
