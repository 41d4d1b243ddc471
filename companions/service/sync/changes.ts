/*
 * Changes synced rows on the service's own account: sharing a row, adding one, setting an
 * account-wide value, and moving private rows home. Each write gets a fresh stamp and goes through
 * keep(), which gives it the next place in the order that devices pull by. Poking the devices is
 * left to the callers of changed(), and bringHome() doesn't do it.
 */
import { randomUUID } from 'node:crypto'
import {
  PromoteSyncRowRequest,
  PromoteSyncRowResponse,
  SYNC_PATHS,
  type SyncEntity,
} from '@ravvel/contract/sync'
import { Clock } from '@ravvel/database/clock'
import { ownWorkspace, workspaceFor } from '../accounts/workspaces'
import { refuse } from '../refusal'
import type { SignedIn } from '../router'
import type { Area, Service } from '../service'
import { poke } from './live'
import { type Held, held, keep, mayRead, onWire, whoSees } from './rows'

/** Changes that the service itself makes, with stamps of its own so that every device takes them over. */
export const changes: Area = (service) => {
  service.route(
    `POST ${SYNC_PATHS.promote}`,
    { body: PromoteSyncRowRequest, answer: PromoteSyncRowResponse },
    ({
      body: { entity, id, workspaceId, visibility, sharedWith, folderId },
      caller: { person, deviceId },
    }) => {
      const before = held(service, entity, id)
      // An unknown, a deleted and an unreadable row get the same answer, so nobody learns that a
      // row exists which they may not see.
      if (!before || before.deleted_at || !mayRead(service, person.id, before))
        return refuse('not_found', 'No such row')
      if (before.owner_id !== person.id)
        refuse('forbidden', 'Only its owner shares it', { reason: 'not_owner' })
      if (entity !== 'note' && (visibility === 'people' || folderId))
        refuse('bad_request', 'Only a note is shared with single people, or filed')
      // Without a workspace the row goes to the caller's own one, so leaving it out for a team's
      // row also takes that row home.
      const space = workspaceFor(service, workspaceId ?? ownWorkspace(service, person.id), person.id).id
      // Any visibility but "people" clears the list of names. A folder changes only when it is
      // sent, and null takes the note out of it.
      const next = changed(service, before, space, {
        visibility,
        ...(entity === 'note' && { shared_with: visibility === 'people' ? (sharedWith ?? []) : null }),
        ...(folderId !== undefined && { folder_id: folderId }),
      })
      // Both versions are needed: when a shared row becomes private, only the earlier one still
      // leads to the members who must drop it.
      for (const row of [before, next]) poke(service, whoSees(service, row), row.space, deviceId)
      return { row: onWire(next), serverTime: service.now() }
    },
  )
}

function changed(service: Service, before: Held, space: string, columns: object): Held {
  const hlc = new Clock('service', service.now).next(before.hlc)
  // The given columns may replace the time of the change, as bringHome() needs, but not the stamp,
  // which comes last.
  const row = { ...JSON.parse(before.row), updated_at: service.now(), ...columns, hlc }
  return keep(service, before.entity, space, row)
}

/** Writes a new row for a person, a word that they taught for example, and answers its id. */
export function addRow(
  service: Service,
  { person, workspaceId }: Pick<SignedIn, 'person' | 'workspaceId'>,
  entity: SyncEntity,
  columns: object,
): string {
  const id = randomUUID()
  const at = service.now()
  const hlc = new Clock('service', service.now).next()
  const added = { ...columns, id, owner_id: person.id, created_at: at, updated_at: at, deleted_at: null, hlc }
  const row = keep(service, entity, entity === 'setting' ? person.id : workspaceId, added)
  poke(service, whoSees(service, row), row.space)
  return id
}

/**
 * Nothing in the table keeps a key unique, so the newest stamp decides between several rows.
 */
const settingRow = ({ db }: Service, personId: string, key: string): Held | undefined =>
  db.get<Held>(
    `SELECT * FROM sync_row WHERE space = ? AND entity = 'setting' AND deleted_at IS NULL
     AND row ->> 'key' = ? AND row ->> 'device_id' IS NULL ORDER BY hlc DESC`,
    personId,
    key,
  )

/** A setting of the person's whole account, as the text that their applications keep. */
export function settingOf(service: Service, personId: string, key: string): string | undefined {
  const found = settingRow(service, personId, key)
  return found && JSON.parse(found.row).value
}

/** Sets a setting of the person's whole account. */
export function setSetting(service: Service, caller: SignedIn, key: string, value: string): void {
  const { id: personId } = caller.person
  const before = settingRow(service, personId, key)
  if (!before) addRow(service, caller, 'setting', { device_id: null, key, value })
  else if (JSON.parse(before.row).value !== value) {
    changed(service, before, personId, { value })
    poke(service, [personId], personId, caller.deviceId)
  }
}

/** What a person made in a workspace and didn't share moves to their own one. */
export function bringHome(service: Service, workspaceId: string, personId: string): void {
  const home = ownWorkspace(service, personId)
  const mine = service.db.all<Held>(
    "SELECT * FROM sync_row WHERE space = ? AND owner_id = ? AND visibility = 'private' AND deleted_at IS NULL",
    workspaceId,
    personId,
  )
  // Collected before the first move, so that a note keeps its folder when that folder moves too,
  // whichever comes first. A folder that stays behind is taken off the note.
  const moving = new Set(mine.map(({ id }) => id))
  for (const row of mine) {
    const { folder_id: folder, updated_at } = JSON.parse(row.row)
    const outOfFolder = folder && !moving.has(folder) ? { folder_id: null } : {}
    // The old time is passed on, so that the move doesn't look like an edit.
    changed(service, row, home, { updated_at, ...outOfFolder })
  }
}
