import { hasMobileDevice } from '@ravvel/contract/account'
import { WEB_DOMAIN } from '../../../shared/build'
import type { AccountView } from '../../../shared/records/account'
import { readStored, writeStored } from '../../kit/storage'

export const DOWNLOAD_LINK = `https://${WEB_DOMAIN}/download?from=desktop`
export const DOWNLOAD_LINK_SHORT = `${WEB_DOMAIN}/download`

/** Whether Home invites to the mobile application, or tells where its link was sent. */
export type CompanionState = { kind: 'none' } | { kind: 'card' } | { kind: 'sent'; email: string }

export function mobileCompanionState(facts: {
  signedIn: boolean
  hasMobile: boolean
  dismissed: boolean
  sentTo: string | null
}): CompanionState {
  if (!facts.signedIn || facts.hasMobile || facts.dismissed) return { kind: 'none' }
  const email = facts.sentTo?.trim()
  return email ? { kind: 'sent', email } : { kind: 'card' }
}

export const ownsMobile = ({ deviceList, hasMobileDevice: known }: AccountView): boolean =>
  Array.isArray(deviceList) ? hasMobileDevice(deviceList) : known

const KEY = 'ravvel.companion.mobileLinkSent.v1'

/** Where this person's link was sent; what another person left is removed. */
export function readMobileLinkSent(personId: string | null): string | null {
  const stored = readStored(KEY)
  if (!personId || !stored) return null
  try {
    const { personId: owner, email } = JSON.parse(stored) ?? {}
    if (owner === personId && typeof email === 'string' && email.trim()) return email.trim()
  } catch {
    // It goes, like any other value that isn't ours.
  }
  clearMobileLinkSent()
  return null
}

export function storeMobileLinkSent(personId: string | null, address: string): void {
  const email = address.trim()
  writeStored(KEY, personId && email ? JSON.stringify({ personId, email }) : null)
}

export const clearMobileLinkSent = (): void => writeStored(KEY, null)
