import type { ToolConnection } from '@ravvel/contract/ai-tools'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import { accepted, onWindowFocus, useLive } from '../../kit/live'

/** The AI tools that the person has connected. */
export const useAiTools = () =>
  useLive(() => accepted(ravvel.tools.list(), t('settings.aiTools.loadFailed')), { changes: [onWindowFocus] })

/** Takes them all away at once; answers why the first of those failed that did. */
export async function disconnect(connections: ToolConnection[]): Promise<Result> {
  const answers = await Promise.all(connections.map(({ id }) => ravvel.tools.remove(id)))
  return answers.find(({ ok }) => !ok) ?? { ok: true }
}
