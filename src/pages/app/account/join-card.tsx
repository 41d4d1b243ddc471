/*
 * Shows the card with which a person joins a workspace, by invitation or through an email domain,
 * or else the card of an invitation that has ended. For the first two the state comes from outside
 * in shown, and the button only calls onJoin. The ended card keeps its own state, since it asks
 * for a new invitation itself through ravvel.ws.requestNew. Small helpers bring the two joinable
 * kinds to one shape, title and button text.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import type { DomainCard, InvitationCard, JoinCard } from '../../../shared/records/workspace'
import { Avatar } from '../../kit/avatar'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { formatCount } from '../../kit/numbers'
import { DialogNote } from './dialog-note'
import type { ShownCard } from './use-join-card'
import { useWorkspaceAction } from './use-workspace-action'
import { Fact, Facts } from './workspace-dialogs'
import { WorkspaceTile } from './workspace-tile'

interface Props {
  shown: ShownCard
  onJoin: () => void
  onClose: () => void
}

const WIDTH = 420

export function WorkspaceJoinCard({ shown, onJoin, onClose }: Props) {
  const { card, busy, requested, error } = shown
  // The key remounts the card for another token, so that a request made for one invitation isn't
  // shown as made for the next. Past this return, card can only be an invite or a domain card,
  // which the helpers below rely on.
  if (card.kind === 'ended') return <EndedInvitation key={card.token} card={card} onClose={onClose} />

  const { name, photo, photoUrl } = workspaceOf(card)
  return (
    <Dialog
      title={titleOf(card, name)}
      lead={
        <span data-test="ws-join-tile">
          <WorkspaceTile size={44} name={name} photo={photo} photoUrl={photoUrl} />
        </span>
      }
      width={WIDTH}
      test="ws-join-card"
      onClose={onClose}
      cancel={t('workspace.join.notNow')}
      footer={
        <Button autoFocus look="primary" test="ws-join-go" disabled={requested} busy={busy} onClick={onJoin}>
          {buttonText(card, name, requested)}
        </Button>
      }
    >
      <Facts>{card.kind === 'invite' ? <InviteFacts card={card} /> : <DomainFacts card={card} />}</Facts>
      <DialogNote error={error}>{t('workspace.join.privateNote')}</DialogNote>
    </Dialog>
  )
}

type Invite = Extract<InvitationCard, { kind: 'invite' }>
type Ended = Extract<InvitationCard, { kind: 'ended' }>

/**
 * A domain card already has name, photo and photoUrl. An invite keeps its name and photo URL in
 * the preview and has no photo value of its own, so null is filled in.
 */
function workspaceOf(card: Invite | DomainCard) {
  if (card.kind === 'domain') return card
  const { workspaceName, workspacePhotoUrl } = card.preview
  return { name: workspaceName, photo: null, photoUrl: workspacePhotoUrl ?? null }
}

function titleOf(card: Invite | DomainCard, name: string): string {
  if (card.kind === 'domain') return t('workspace.join.domainTitle', { name })
  // A missing or empty inviter name gives the title that names just the workspace.
  const inviter = card.preview.inviterName
  return inviter
    ? t('workspace.join.inviteTitleNamed', { inviter, name })
    : t('workspace.join.inviteTitle', { name })
}

function buttonText(card: JoinCard, name: string, requested: boolean): string {
  // Comes first, so that a request already made is shown whatever the card's kind or rule.
  if (requested) return t('workspace.join.askedToJoin')
  // Just a domain card with the rule ask has to be approved; an invite offers joining by name,
  // like a domain card with another rule.
  const asks = card.kind === 'domain' && card.rule === 'ask'
  return asks ? t('workspace.join.askToJoin') : t('workspace.join.joinNamed', { name })
}

function InviteFacts({ card: { preview } }: { card: Invite }) {
  const { inviterName, inviterPhotoUrl, memberCount } = preview
  return (
    <>
      {inviterName && (
        <Fact label={t('workspace.join.fact.invitedBy')}>
          <Avatar size={20} name={inviterName} photoUrl={inviterPhotoUrl ?? null} />
          {inviterName}
        </Fact>
      )}
      <Fact label={t('workspace.members.title')}>{formatCount(memberCount)}</Fact>
    </>
  )
}

/**
 * Without a domain the bare count is shown. The line about approval appears only under the ask
 * rule, and names the workspace's admin in general when the approver's name is missing.
 */
function DomainFacts({ card }: { card: DomainCard }) {
  const { name, memberCount: count, domain, rule, approverName } = card
  return (
    <>
      <Fact label={t('workspace.members.title')}>
        {domain ? t('workspace.join.fact.peopleAtDomain', { count, domain }) : formatCount(count)}
      </Fact>
      {rule === 'ask' && (
        <Fact label={t('workspace.join.fact.approvesRequests')}>
          {approverName ? (
            <>
              <Avatar size={20} name={approverName} />
              {approverName}
            </>
          ) : (
            t('workspace.join.fact.adminOf', { name })
          )}
        </Fact>
      )}
    </>
  )
}

function EndedInvitation({ card, onClose }: { card: Ended; onClose: () => void }) {
  const { token, workspaceName, workspacePhotoUrl, inviterName, inviterPhotoUrl } = card
  // null means not asked yet, and any string means asked. An answer without a message gives an
  // empty string: the button is then disabled and reads as asked, while no line appears above it,
  // since an empty string is falsy.
  const [asked, setAsked] = useState<string | null>(null)
  const { busy, error, run } = useWorkspaceAction(
    (ended: string): Promise<Result<{ message?: string }>> => ravvel.ws.requestNew(ended),
    ({ message }) => setAsked(message ?? ''),
    t('workspace.join.requestError'),
  )
  const label = busy ? 'workspace.join.asking' : 'workspace.join.askForNew'
  // An error wins over the answer. As long as asked is null the button isn't disabled by it, so a
  // failed request can be tried again.
  const line = error ?? asked
  return (
    <Dialog
      title={t('workspace.join.ended.title', { name: workspaceName })}
      lead={<WorkspaceTile size={32} name={workspaceName} photoUrl={workspacePhotoUrl ?? null} />}
      width={WIDTH}
      test="ws-join-ended"
      onClose={onClose}
      cancel={t('common.close')}
      footer={
        <Button
          autoFocus
          look="primary"
          test="ws-ask-new"
          disabled={asked !== null}
          busy={busy}
          onClick={() => run(token)}
        >
          {t(asked === null ? label : 'workspace.join.asked')}
        </Button>
      }
    >
      <p className="ended-inviter">
        {inviterName && <Avatar size={20} name={inviterName} photoUrl={inviterPhotoUrl ?? null} />}
        {inviterName
          ? t('workspace.join.ended.inviterNamed', { name: inviterName })
          : t('workspace.join.ended.inviterUnknown')}
      </p>
      {line && (
        <p className={error ? 'dialog-error' : 'dialog-help'} role="status" data-test="ws-ask-new-line">
          {line}
        </p>
      )}
    </Dialog>
  )
}
