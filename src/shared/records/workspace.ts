import type { Refusal, Result } from './result'

/** One operation of the workspace screens, such as `{ op: 'rename', name }`. */
export type WorkspaceOp = { op: string } & Record<string, unknown>

/** What the workspace screens show; its members are those of the workspace client. */
export type WorkspaceLoad = Result<{ detail: WorkspaceDetail }>

export type WorkspaceDetail = {
  me: { personId: string }
  members: Array<{ personId: string; name: string | null; email: string }>
} & Record<string, unknown>

/** The card that invites a person into a workspace. */
export type JoinCard = { kind: 'invite' | 'domain' | 'ended' } & Record<string, unknown>

export type JoinAnswer =
  ({ ok: true; workspaceId?: string; status?: 'joined' | 'requested' } & Record<string, unknown>) | Refusal
