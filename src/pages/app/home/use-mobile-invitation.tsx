import { lazy, type ReactNode, Suspense, useEffect, useState } from 'react'
import type { AccountView } from '../../../shared/records/account'
import { ravvel } from '../../kit/bridge'
import { useSettings } from '../../kit/use-settings'
import type { Move } from '../app'
import { MobileCompanionCard } from './mobile-card'
import {
  clearMobileLinkSent,
  mobileCompanionState,
  ownsMobile,
  readMobileLinkSent,
  storeMobileLinkSent,
} from './mobile-companion'
import type { HomePlace } from './place'

/** The way to the mobile application: Home, the sidebar and Settings offer it, and its dialog lies over any screen. */
export interface MobileInvitation {
  open: () => void
  /** Whether the sidebar has an entry for it. */
  inSidebar: boolean
  /** What Home shows of it. */
  card: ReactNode
  dialog: ReactNode
}

const GetMobileDialog = lazy(async () => ({ default: (await import('./get-mobile-dialog')).GetMobileDialog }))

export function useMobileInvitation(
  account: AccountView | null,
  place: HomePlace,
  move: Move<HomePlace>,
): MobileInvitation {
  const person = account?.personId ?? null
  const signedIn = account?.status === 'signedIn'
  const settings = useSettings()
  const [sent, setSent] = useSentAddress(account, person)
  const hasMobile = account !== null && ownsMobile(account)
  // Until the settings are there, nothing is offered that may have been put away.
  const dismissed = settings.value?.dismissedMobilePromo ?? true
  const open = () => move({ mobile: true })

  const dismiss = () => {
    if (settings.value) settings.take({ ...settings.value, dismissedMobilePromo: true })
    ravvel.settings.set({ dismissedMobilePromo: true }).catch(() => {})
  }

  return {
    open,
    inSidebar: signedIn && !hasMobile && dismissed && settings.value !== null,
    card: (
      <MobileCompanionCard
        state={mobileCompanionState({ signedIn, hasMobile, dismissed, sentTo: sent })}
        onOpen={open}
        onDismiss={dismiss}
      />
    ),
    dialog: signedIn && place.mobile && (
      <Suspense>
        <GetMobileDialog
          email={account.email}
          sentTo={sent}
          onSent={(address) => {
            storeMobileLinkSent(person, address)
            setSent(address)
          }}
          onClose={() => move({ mobile: false })}
        />
      </Suspense>
    ),
  }
}

/** Belongs to one person, and goes when they sign out. */
function useSentAddress(account: AccountView | null, person: string | null) {
  const [sent, setSent] = useState<string | null>(null)
  useEffect(() => {
    if (account && !person) clearMobileLinkSent()
    setSent(readMobileLinkSent(person))
  }, [account !== null, person])
  return [sent, setSent] as const
}
