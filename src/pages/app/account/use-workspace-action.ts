import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Refusal, Result } from '../../../shared/records/result'

/**
 * An action that the service may refuse: whether it is out, and the sentence that says why it failed. `onDone` hears
 * of a success unless whatever asked has been closed meanwhile.
 */
export function useWorkspaceAction<Asked, Extra>(
  act: (asked: Asked) => Promise<Result<Extra>>,
  onDone: (answer: { ok: true } & Extra) => void,
  failure?: string,
) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isOpen = useRef(false)
  useEffect(() => {
    isOpen.current = true
    return () => {
      isOpen.current = false
    }
  }, [])

  async function run(asked: Asked): Promise<Result<Extra>> {
    setBusy(true)
    setError(null)
    const failed = (): Refusal => ({
      ok: false,
      message: failure ?? t('workspace.error.genericPleaseRetry'),
    })
    const answer = await act(asked).catch(failed)
    setBusy(false)
    if (!answer.ok) setError(answer.message)
    else if (isOpen.current) onDone(answer)
    return answer
  }

  return { busy, error, clearError: () => setError(null), run }
}
