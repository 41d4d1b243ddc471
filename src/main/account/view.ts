import { hasMobileDevice, type Person, type PhotoChanged } from '@ravvel/contract/account'
import type { Me } from '@ravvel/contract/workspaces'
import type { AccountView, Photo } from '../../shared/records/account'

/** Pages know a stored photo by the address under which its sizes lie. */
export const photoOf = ({ photoUrl, photo }: PhotoChanged): Photo => ({
  photoUrl: photoUrl ?? null,
  photo: photo?.base ?? null,
})

export interface ViewSource
  extends Pick<
    AccountView,
    | 'status'
    | 'offline'
    | 'notice'
    | 'deleted'
    | 'providers'
    | 'activeWorkspaceId'
    | 'ownWorkspaceId'
    | 'syncFailing'
    | 'syncFairUseNotice'
  > {
  /** The signed-in person. */
  person: Person | null
  /** What the service last said of them; null until it has. */
  me: Me | null
}

/** The account as the pages see it. */
export function accountView({ person, me, providers, ...state }: ViewSource): AccountView {
  const workspace = me?.workspaces.find(({ id }) => id === state.activeWorkspaceId)
  const devices = me?.devices ?? []
  return {
    ...state,
    providers: { ...providers },
    email: person?.email ?? null,
    name: person?.name ?? null,
    personId: person?.id ?? null,
    ...photoOf((me?.person.id === person?.id && me?.person) || person || {}),
    workspace: workspace ? { ...rowOf(workspace), deleteAt: workspace.deleteAt } : null,
    // Whoever may still keep one that is to be deleted has to find it.
    workspaces: (me?.workspaces ?? [])
      .filter(({ deleteAt, role }) => deleteAt === null || role !== 'member')
      .map(rowOf),
    invitations: (me?.invitations ?? [])
      .filter(({ status }) => status === 'pending')
      .map(({ token, workspaceName, inviterName, memberCount, workspacePhotoUrl, inviterPhotoUrl }) => ({
        token,
        workspaceName,
        inviterName,
        memberCount,
        workspacePhotoUrl: workspacePhotoUrl ?? null,
        inviterPhotoUrl: inviterPhotoUrl ?? null,
      })),
    devices: me && devices.length,
    deviceList: devices.map(({ id, name, platform, current, lastSeenAt }) => ({
      id,
      name,
      platform,
      current,
      lastSeenAt,
    })),
    hasMobileDevice: hasMobileDevice(devices),
    domainWorkspaces: (me?.domainWorkspaces ?? []).map((it) => ({ ...it, ...photoOf(it) })),
    teamNudge: me?.teamNudge ?? null,
  }
}

const rowOf = ({ id, name, role, memberCount, ...photos }: Me['workspaces'][number]) => ({
  id,
  name,
  role,
  memberCount,
  ...photoOf(photos),
})
