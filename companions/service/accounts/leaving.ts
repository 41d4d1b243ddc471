import { refuse } from '../refusal'
import type { Service } from '../service'

/** When the person's account is to be deleted; null when it stays. */
export const accountDeletion = ({ db }: Service, personId: string): number | null =>
  db.get<{ at: number }>('SELECT delete_at AS at FROM account_deletion WHERE person_id = ?', personId)?.at ??
  null

/** Workspaces that go soon, by themselves or with their owner's account. */
export const GOING = `SELECT id FROM workspace WHERE delete_at IS NOT NULL
  UNION SELECT workspace_id FROM member JOIN account_deletion USING (person_id) WHERE role = 'owner'`

/** Nobody joins what they would lose again, or what would keep its owner from leaving. */
export function refuseGoing({ db }: Service, workspaceId: string): void {
  if (db.get(`SELECT 1 WHERE ? IN (${GOING})`, workspaceId))
    refuse('conflict', 'The workspace is being deleted', { reason: 'workspace_deleting' })
}

/** A workspace with others in it needs an owner who stays. */
export function refuseLeavingOwner(service: Service, personId: string): void {
  if (accountDeletion(service, personId))
    refuse('conflict', 'This person is deleting their account', { reason: 'account_deleting' })
}
