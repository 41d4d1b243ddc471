import { useEffect, useState } from 'react'
import type { AccountView } from '../../shared/records/account'
import { ravvel } from '../kit/bridge'

/** Null until it is known whether somebody is signed in. */
export function useAccount(): AccountView | null {
  const [account, setAccount] = useState<AccountView | null>(null)
  useEffect(() => {
    ravvel.account.get().then(
      (first) => setAccount((newer) => newer ?? first),
      () => {},
    )
    return ravvel.account.onChanged(setAccount)
  }, [])
  return account
}

/** Names the person and the workspace whose data the window shows. */
export function scopeOf(account: AccountView | null): string | null {
  if (account?.status !== 'signedIn') return null
  const workspace = account.activeWorkspaceId ?? account.workspace?.id ?? account.ownWorkspaceId
  return `${account.personId}:${workspace}`
}
