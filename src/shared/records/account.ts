import type { Device } from '@ravvel/contract/account'
import type * as contract from '@ravvel/contract/workspaces'
import type { Refusal, Result } from './result'

export type { Role, TeamNudge } from '@ravvel/contract/workspaces'

export interface Photo {
  photoUrl: string | null
  /** The address under which the photo lies in each of its sizes. */
  photo: string | null
}

export type SignInProvider = 'apple' | 'google'
/** Unknown until the service has told. */
type ProviderState = 'unknown' | 'available' | 'unavailable'

export interface WorkspaceRow extends Photo {
  id: string
  name: string
  role: contract.Role
  memberCount: number
}

interface PendingInvitation {
  token: string
  workspaceName: string
  inviterName: string | null
  memberCount: number
  workspacePhotoUrl: string | null
  inviterPhotoUrl: string | null
}

export type DeviceRow = Omit<Device, 'createdAt'>

/** A workspace that the person's e-mail domain may join, or ask to join. */
export type DomainWorkspace = Omit<contract.DomainWorkspace, keyof Photo> & Photo

/** The person and their workspaces, as every page sees them. */
export interface AccountView extends Photo {
  status: 'signedIn' | 'device' | 'none'
  offline: boolean
  email: string | null
  name: string | null
  personId: string | null
  activeWorkspaceId: string | null
  workspace: (WorkspaceRow & { deleteAt: number | null }) | null
  workspaces: WorkspaceRow[]
  invitations: PendingInvitation[]
  devices: number | null
  deviceList: DeviceRow[]
  hasMobileDevice: boolean
  domainWorkspaces: DomainWorkspace[]
  teamNudge: contract.TeamNudge | null
  ownWorkspaceId: string | null
  notice: string | null
  /** The account that was signed in is gone for good. */
  deleted: boolean
  providers: Record<SignInProvider, ProviderState>
  syncFailing: boolean
  syncFairUseNotice: string | null
}

/** `devCode` is the mailed code; only a service for development and tests gives it. */
export type EmailStartAnswer = Result<{ devCode?: string }>
/** `reason` is the service's own word for why it refused. */
export type SignInAnswer = { ok: true } | (Refusal & { reason?: string })

export type PhotoTarget = { kind: 'me' } | { kind: 'workspace'; id: string }
export type PhotoAnswer = Result<Photo>
