import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { DomainWorkspace } from '../../../shared/records/account'
import type { DomainCard, JoinAnswer, JoinCard } from '../../../shared/records/workspace'
import { ravvel } from '../../kit/bridge'

export interface ShownCard {
  card: JoinCard
  /** An administrator decides whether the person joins. */
  requested: boolean
  busy: boolean
  error: string | null
}

/** The card that invites a person into a workspace: from a link, from the workspace menu or from Home. */
export function useJoinCard(personId: string | null, onJoined: () => void) {
  const [shown, setShown] = useState<ShownCard | null>(null)
  const current = useRef<JoinCard | null>(null)

  const show = (card: JoinCard | null) => {
    current.current = card
    const requested = card?.kind === 'domain' && card.requested
    setShown(card && { card, requested, busy: false, error: null })
  }
  useEffect(() => ravvel.ws.onJoin(show), [])
  // Nothing may lie over a note that begins.
  useEffect(() => ravvel.app.onNavigate((_page, link) => link === 'new-meeting' && show(null)), [])

  // A workspace of one person's domain is nothing to the next person; an invitation waits for whoever signs in.
  useEffect(() => {
    if (current.current?.kind === 'domain') show(null)
  }, [personId])

  async function join() {
    const card = current.current
    if (!card || card.kind === 'ended' || shown?.busy) return
    const change = (part: Partial<ShownCard>) =>
      setShown((it) => (it?.card === card ? { ...it, ...part } : it))

    change({ busy: true, error: null })
    const call = card.kind === 'invite' ? ravvel.ws.accept(card.token) : ravvel.ws.joinDomain(card.id)
    const answer = await call.catch(
      (): JoinAnswer => ({ ok: false, message: t('shell.workspace.joinFailed') }),
    )
    if (!answer.ok) change({ busy: false, error: answer.message })
    else if (answer.status === 'requested') change({ busy: false, requested: true })
    else if (current.current === card) {
      show(null)
      onJoined()
    }
  }

  return {
    shown,
    show,
    join,
    close: () => show(null),
    joinDomain: (workspace: DomainWorkspace, email: string | null) => show(domainCard(workspace, email)),
    /** An invitation that came before the sign-in is read again, now for the person. */
    readAgain() {
      const card = current.current
      if (card?.kind === 'invite') ravvel.ws.openLink(`join/${card.token}`).catch(() => {})
    },
  }
}

function domainCard(
  { joinRule, approverName, ...workspace }: DomainWorkspace,
  email: string | null,
): DomainCard {
  return {
    ...workspace,
    kind: 'domain',
    rule: joinRule,
    approverName: approverName ?? null,
    domain: email?.split('@')[1] ?? null,
  }
}
