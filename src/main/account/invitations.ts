import { WorkspaceSummary } from '@ravvel/contract/workspaces'
import { recordIn, servicePath } from './call'
import type { SessionKeeper } from './session-keeper'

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
