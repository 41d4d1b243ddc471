import type { ReactNode } from 'react'
import type { AccountView } from '../../../shared/records/account'
import type { Move } from '../app'
import type { HomePlace } from './place'

/** The way to the mobile application: Home, the sidebar and Settings offer it, and its dialog lies over any screen. */
export interface MobileInvitation {
  open: () => void
  /** Whether the sidebar has an entry for it. */
  inSidebar: boolean
  dialog: ReactNode
}

export function useMobileInvitation(
  _account: AccountView | null,
  _place: HomePlace,
  move: Move<HomePlace>,
): MobileInvitation {
  return { open: () => move({ mobile: true }), inSidebar: false, dialog: null }
}
