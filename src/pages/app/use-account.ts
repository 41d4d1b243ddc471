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
