/*
 * Loads the current workspace for its pages and carries out operations on it. Pokes from the
 * service, window focus and changes in the account's view of the workspace lead to a new read.
 * While the person is leaving, the scope being left stays the key and the value already held is
 * returned instead of a new read.
 */
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { AccountView } from '../../../shared/records/account'
import type { WorkspaceDetail, WorkspaceOp, WorkspaceOpAnswer } from '../../../shared/records/workspace'
import { ravvel } from '../../kit/bridge'
import { type Live, onWindowFocus, useLive } from '../../kit/live'
import { scopeOf } from '../use-account'

export type Act = (operation: WorkspaceOp) => Promise<WorkspaceOpAnswer>

/** The current workspace in detail, read again whenever something about it may have changed. */
export function useWorkspace(account: AccountView, opened: number, onLeft: () => void) {
  const scope = scopeOf(account)
  // Leaving begins in another workspace, and comes back from it when it is refused.
  const [leaving, setLeaving] = useState<string | null>(null)
  const live: Live<WorkspaceDetail | null> = useLive(
    async () => (leaving ? live.value : readWorkspace(scope)),
    { changes: [ravvel.ws.onPoke, onWindowFocus] },
    leaving ?? scope ?? '',
  )

  const { value, error, again } = live

  const { workspace, photo, photoUrl } = account
  // Serialised so that the effect compares contents, not object identity. The ref starts with the
  // same string, so the first render asks for no extra read.
  const seen = JSON.stringify([workspace, photo, photoUrl, opened, leaving])
  const seenBefore = useRef(seen)
  useEffect(() => {
    if (seen !== seenBefore.current) again()
    seenBefore.current = seen
  }, [seen])

  const act: Act = async (operation) => {
    const isLeaving = operation.op === 'leave'
    if (isLeaving) setLeaving(scope)
    const answer: WorkspaceOpAnswer = await ravvel.ws
      .act(operation)
      .catch(() => ({ ok: false, message: t('shell.workspace.updateFailed') }))
    if (isLeaving) setLeaving(null)
    // `onLeft` waits for a successful answer; a refused leave only restores normal reading.
    if (isLeaving && answer.ok) onLeft()
    return answer
  }

  return { detail: value, error: error?.message ?? null, act, reload: again }
}

async function readWorkspace(scope: string | null): Promise<WorkspaceDetail> {
  const message = t('workspace.load.error')
  const answer = await ravvel.ws.load().catch(() => ({ ok: false as const, message }))
  if (!answer.ok) throw new Error(answer.message)
  const { me, workspace } = answer.detail
  // An answer about another person or workspace than the one asked for counts as a failed load. A
  // null scope matches nothing.
  if (`${me.personId}:${workspace.id}` !== scope) throw new Error(message)
  return answer.detail
}
