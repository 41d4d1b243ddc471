import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { AccountView } from '../../../shared/records/account'
import type {
  WorkspaceDetail,
  WorkspaceLoad,
  WorkspaceOp,
  WorkspaceOpAnswer,
} from '../../../shared/records/workspace'
import { ravvel } from '../../kit/bridge'
import { scopeOf } from '../use-account'

export type Act = (operation: WorkspaceOp) => Promise<WorkspaceOpAnswer>

/** The current workspace in detail, read again whenever something about it may have changed. */
export function useWorkspace(account: AccountView, opened: number, onLeft: () => void) {
  const scope = scopeOf(account)
  const [loaded, setLoaded] = useState<{ scope: string | null; detail: WorkspaceDetail } | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [leaving, setLeaving] = useState(false)
  const [asked, setAsked] = useState(0)
  const newest = useRef(0)
  const reload = () => setAsked((it) => it + 1)

  const load = useEffectEvent(async () => {
    // Leaving begins in another workspace, and comes back from it when it is refused.
    if (leaving) return
    const mine = ++newest.current
    const message = t('workspace.load.error')
    const answer = await ravvel.ws.load().catch((): WorkspaceLoad => ({ ok: false, message }))
    if (mine !== newest.current) return
    if (!answer.ok) return setError(answer.message)
    if (scopeIn(answer.detail) !== scope) return setError(message)
    setLoaded({ scope, detail: answer.detail })
    setError(null)
  })

  const { workspace, photo, photoUrl } = account
  const seen = JSON.stringify([scope, workspace, photo, photoUrl])
  useEffect(() => {
    load()
  }, [seen, opened, asked, leaving])
  useEffect(() => {
    const again = () => load()
    window.addEventListener('focus', again)
    const unpoke = ravvel.ws.onPoke(again)
    return () => {
      window.removeEventListener('focus', again)
      unpoke()
      newest.current++
    }
  }, [])

  const act: Act = async (operation) => {
    const isLeaving = operation.op === 'leave'
    if (isLeaving) setLeaving(true)
    const answer: WorkspaceOpAnswer = await ravvel.ws
      .act(operation)
      .catch(() => ({ ok: false, message: t('shell.workspace.updateFailed') }))
    if (isLeaving) setLeaving(false)
    if (isLeaving && answer.ok) onLeft()
    return answer
  }

  const isCurrent = leaving || loaded?.scope === scope
  return { detail: isCurrent ? (loaded?.detail ?? null) : null, error, act, reload }
}

const scopeIn = ({ me, workspace }: WorkspaceDetail) => `${me.personId}:${workspace.id}`
