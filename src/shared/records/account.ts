import type { Result } from './result'

export interface Photo {
  photoUrl: string | null
  photo: string | null
}

export type SignInProvider = 'apple' | 'google'
export type ProviderState = 'unknown' | 'checking' | 'available' | 'unavailable'

export type Role = 'owner' | 'admin' | 'member'

export interface WorkspaceRow extends Photo {
  id: string
  name: string
  role: Role
  memberCount: number
}

export interface PendingInvitation {
  token: string
  workspaceName: string
  inviterName: string | null
  memberCount: number
  workspacePhotoUrl: string | null
  inviterPhotoUrl: string | null
}

export interface DeviceRow {
  id: string
  name: string
  platform: string
  current: boolean
  lastSeenAt: number
}

export interface DomainWorkspace {
  id: string
  name: string
  memberCount: number
  joinRule?: string
  requested?: boolean
  photoUrl?: string | null
  photo?: string | null
}

export interface TeamNudge {
  moment: string
  workspace?: DomainWorkspace
  domain?: string
  teamName?: string
}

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
  teamNudge: TeamNudge | null
  ownWorkspaceId: string | null
  notice: string | null
  providers: Record<SignInProvider, ProviderState>
  syncFailing: boolean
  syncFairUseNotice: string | null
}

export type EmailStartAnswer = Result<{ expiresInSeconds?: number; devCode?: string }>
export type SignInAnswer = Result<{ created?: boolean }>

export type PhotoTarget = { kind: 'me' } | { kind: 'workspace'; id: string }
export type PhotoAnswer = Result<Photo>
