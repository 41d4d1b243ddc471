import { InvitationsCreated, WorkspaceSummary } from '@ravvel/contract/workspaces'
import { recordIn, servicePath } from './call'
import { mailAddress } from './mail-address'
import type { SessionKeeper } from './session-keeper'

const INVITATIONS_AT_ONCE = 50

/** Invites any number of people; answers how many were sent an invitation. */
export async function invitePeople(
  authed: SessionKeeper['authed'],
  workspaceId: string,
  typed: string[],
): Promise<number> {
  let sent = 0
  for (let from = 0; from < typed.length; from += INVITATIONS_AT_ONCE) {
    const emails = typed.slice(from, from + INVITATIONS_AT_ONCE).map(mailAddress)
    const answer = await authed('POST', servicePath`/v1/workspaces/${workspaceId}/invitations`, { emails })
    sent += recordIn(InvitationsCreated, answer).invitations.length
  }
  return sent
}

/** A workspace may let its administrators decide first. */
export type Accepted = { status: 'requested' } | { status: 'joined'; workspace: WorkspaceSummary }

export async function acceptInvitation(authed: SessionKeeper['authed'], token: string): Promise<Accepted> {
  const answer = await authed('POST', servicePath`/v1/invitations/${token}/accept`)
  if ((answer as { status?: unknown } | undefined)?.status === 'requested') return { status: 'requested' }
  return { status: 'joined', workspace: recordIn(WorkspaceSummary, answer) }
}

/** The end of a join link, of the application or of the web. */
const JOIN = /(?:^|\/)join\/([\w.~-]+)\/?(?:[?#].*)?$/
const TOKEN = /^[\da-f-]{36}\.[\w-]+$/

/** The invitation that a link leads to, or that a person pasted by itself. */
export function tokenFromLink(link: string): string | null {
  const text = link.trim()
  return JOIN.exec(text)?.[1] ?? (TOKEN.test(text) ? text : null)
}
