import type { AccountView } from '../../shared/records/account'
import { ravvel } from '../kit/bridge'
import { useLive } from '../kit/live'

/** Null until it is known whether somebody is signed in. */
export const useAccount = (): AccountView | null =>
  useLive(ravvel.account.get, { pushes: ravvel.account.onChanged }).value

/** Names the person and the workspace whose data the window shows. */
export function scopeOf(account: AccountView | null): string | null {
  if (account?.status !== 'signedIn') return null
  const workspace = account.activeWorkspaceId ?? account.workspace?.id ?? account.ownWorkspaceId
  return `${account.personId}:${workspace}`
}
