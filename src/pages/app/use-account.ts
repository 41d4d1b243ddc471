import type { AccountView } from '../../shared/records/account'
import { ravvel } from '../kit/bridge'
import { showDraftsOf } from '../kit/draft'
import { useLive } from '../kit/live'

/** Null until it is known whether somebody is signed in. */
export const useAccount = (): AccountView | null =>
  useLive(async () => known(await ravvel.account.get()), {
    pushes: (take) => ravvel.account.onChanged((account) => take(known(account))),
  }).value

/** Whatever is drawn next is this person's. Those of somebody who is signed out wait for them. */
function known(account: AccountView): AccountView {
  if (account.personId || account.deleted) showDraftsOf(account.personId)
  return account
}

/** Names the person and the workspace whose data the window shows. */
export function scopeOf(account: AccountView | null): string | null {
  if (account?.status !== 'signedIn') return null
  const workspace = account.activeWorkspaceId ?? account.workspace?.id ?? account.ownWorkspaceId
  return `${account.personId}:${workspace}`
}
