/*
 * Gathers the parts of the window that concern workspaces: the sidebar row, the overlays and the
 * team nudge. One join card serves both the nudge and the switcher, so a domain offered by either
 * opens in the same place. The switcher also sets the step that decides which workspace dialog is
 * open, and a change of person clears it.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { AccountView } from '../../../shared/records/account'
import type { Go } from '../app'
import { WorkspaceJoinCard } from './join-card'
import { useJoinCard } from './use-join-card'
import { type ShownNudge, useTeamNudge } from './use-team-nudge'
import { WorkspaceDialogs, type WorkspaceStep } from './workspace-dialogs'
import { WorkspaceSwitcher } from './workspace-switcher'

interface Workspaces {
  /** The sidebar's row with the menu. */
  row: ReactNode
  /** Whatever lies over the screen. */
  dialogs: ReactNode
  teamNudge: ShownNudge | null
  onSignedIn: () => void
}

/** What the window offers about workspaces beside the pages of the current one. */
export function useWorkspaces(account: AccountView | null, isOpen: boolean, go: Go): Workspaces {
  // The effect below depends on the id alone, so a refreshed account object for the same person
  // leaves an open dialog in place.
  const personId = account?.personId ?? null
  const [step, setStep] = useState<WorkspaceStep | null>(null)
  const joinCard = useJoinCard(personId, () => go('home'))
  const teamNudge = useTeamNudge(account?.teamNudge, {
    showDomain: joinCard.show,
    invite: () => go('workspace', 'invite'),
  })
  // The next person starts without the dialogs of the last.
  useEffect(() => setStep(null), [personId])

  // Without an account the row is null, while the dialogs are still rendered.
  return {
    row: account && (
      <WorkspaceSwitcher
        account={account}
        on={isOpen}
        onSettings={() => go('workspace')}
        onInvite={() => go('workspace', 'invite')}
        onJoinDomain={(workspace) => joinCard.joinDomain(workspace, account.email)}
        onStep={setStep}
      />
    ),
    dialogs: (
      <>
        {joinCard.shown && (
          <WorkspaceJoinCard shown={joinCard.shown} onJoin={joinCard.join} onClose={joinCard.close} />
        )}
        <WorkspaceDialogs step={step} setStep={setStep} onCreated={() => go('notes')} />
      </>
    ),
    teamNudge,
    onSignedIn: joinCard.readAgain,
  }
}
