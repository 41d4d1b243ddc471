/*
 * Adds and removes the rows that make somebody a member, and pokes that person after the write.
 */
import type { Service } from '../service'
import { bringHome } from '../sync/changes'
import { poke } from '../sync/live'
import { refuseGoing } from './leaving'

export function addMember(service: Service, workspaceId: string, personId: string): void {
  const { db, now } = service
  refuseGoing(service, workspaceId)
  db.write(() => {
    db.run("INSERT INTO member VALUES (?, ?, 'member', ?)", workspaceId, personId, now())
    // Runs however the person got in, so no request outlives the joining.
    db.run('DELETE FROM join_request WHERE workspace_id = ? AND person_id = ?', workspaceId, personId)
  })
  poke(service, [personId], workspaceId)
}

/** What the person made there and didn't share goes with them. */
export function removeMember(service: Service, workspaceId: string, personId: string): void {
  // One write, so their things and their membership go together or not at all.
  service.db.write(() => {
    bringHome(service, workspaceId, personId)
    service.db.run('DELETE FROM member WHERE workspace_id = ? AND person_id = ?', workspaceId, personId)
  })
  poke(service, [personId], workspaceId)
}
