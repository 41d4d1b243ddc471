import type { ToolConnection } from '@ravvel/contract/tools'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import { type Live, onWindowFocus, useLive } from '../../kit/live'

interface AiTools {
  connections: ToolConnection[]
  /** Where AI tools find the person's notes and words. */
  mcpUrl: string
}

/** The AI tools that the person has connected. Why they can't be read is a sentence. */
export const useAiTools = (): Live<AiTools> => useLive(read, { changes: [onWindowFocus] })

async function read(): Promise<AiTools> {
  const answer = await ravvel.tools.list().catch(() => null)
  if (!answer?.ok) throw new Error(answer?.message || t('settings.aiTools.loadFailed'))
  return answer
}

/** Takes them all away at once; answers why the first of those failed that did. */
export async function disconnect(connections: ToolConnection[]): Promise<Result> {
  const answers = await Promise.all(connections.map(({ id }) => ravvel.tools.remove(id)))
  return answers.find(({ ok }) => !ok) ?? { ok: true }
}
