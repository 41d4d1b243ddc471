/*
 * Turns the account's team nudge into a shown suggestion with two handlers, one that acts on it
 * and one that hides it. The nudge's moment picks the action: show a domain card, start a team, or
 * pick a workspace and then invite. Dismissed nudges are remembered by identity in component
 * state, and a missing or dismissed nudge gives null.
 */
import { useState } from 'react'
import type { AccountView, TeamNudge } from '../../../shared/records/account'
import type { DomainCard } from '../../../shared/records/workspace'
import { ravvel } from '../../kit/bridge'

export interface ShownNudge {
  nudge: TeamNudge
  onAct: () => void
  onDismiss: () => void
}

interface Deps {
  showDomain: (card: DomainCard) => void
  invite: () => void
}

/** The one suggestion about teams on Home; once dismissed it stays away while the window lives. */
export function useTeamNudge(nudge: AccountView['teamNudge'] | undefined, deps: Deps): ShownNudge | null {
  const [dismissed, setDismissed] = useState<ReadonlySet<string>>(new Set())
  if (!nudge) return null
  const { moment, workspace, domain, teamName } = nudge
  // Dismissing `join:w1` leaves `grow:w1` visible, since the moment is part of the identity.
  const identity = `${moment}:${workspace?.id ?? domain}`
  if (dismissed.has(identity)) return null

  const act: Record<TeamNudge['moment'], () => unknown> = {
    join: () => {
      if (!workspace) return
      const { joinRule, ...rest } = workspace
      // Every rule except auto is shown as ask, `invite_only` included.
      const rule = joinRule === 'auto' ? 'auto' : 'ask'
      deps.showDomain({
        ...rest,
        kind: 'domain',
        rule,
        domain,
        approverName: null,
        photo: null,
        photoUrl: null,
      })
    },
    start: () => ravvel.ws.act({ op: 'startTeam', name: teamName }).catch(() => {}),
    grow: async () => {
      // Inviting waits for the pick to settle, and still happens when the pick fails.
      if (workspace) await ravvel.workspace.pick(workspace.id).catch(() => {})
      deps.invite()
    },
  }
  return {
    nudge,
    onAct: () => void act[moment](),
    onDismiss: () => setDismissed(new Set(dismissed).add(identity)),
  }
}
