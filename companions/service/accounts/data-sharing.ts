/*
 * Stores each person's choice about helping to improve the product, and reports it together with
 * their workspaces that have switched it off. Both routes answer through sharingOf, so a change is
 * read back from the table.
 */
import { DataSharing, DataSharingUpdate, DataSharingUpdated } from '@ravvel/contract/data-sharing'
import type { Area } from '../service'

/** The switch "Help improve Ravvel". This service keeps nothing for training, whatever it says. */
export const dataSharing: Area = ({ db, migrate, now, route }) => {
  migrate('data sharing', [
    `CREATE TABLE data_sharing (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      help_improve INTEGER NOT NULL,
      changed_at INTEGER NOT NULL
    );`,
  ])

  function sharingOf(personId: string): DataSharing {
    const choice = db.get<{ help_improve: number; changed_at: number }>(
      'SELECT * FROM data_sharing WHERE person_id = ?',
      personId,
    )
    const off = db.all<{ id: string }>(
      'SELECT id FROM workspace JOIN member ON workspace_id = id WHERE person_id = ? AND NOT help_improve',
      personId,
    )
    // Without a row the switch counts as on. A stored 0 is not nullish, so it passes the ?? and
    // becomes false.
    return {
      helpImprove: Boolean(choice?.help_improve ?? true),
      changedAt: choice?.changed_at ?? null,
      offInWorkspaces: off.map(({ id }) => id),
      collecting: false,
      hasCollected: false,
    }
  }

  route('GET /v1/me/data-sharing', { answer: DataSharing }, ({ caller }) => sharingOf(caller.person.id))

  route(
    'PUT /v1/me/data-sharing',
    { body: DataSharingUpdate, answer: DataSharingUpdated },
    ({ body: { helpImprove }, caller: { person } }) => {
      // Writes only a real change, so changed_at keeps its time when the same value is sent again.
      // Sending true before any choice leaves it null.
      if (helpImprove !== undefined && helpImprove !== sharingOf(person.id).helpImprove)
        db.run('INSERT OR REPLACE INTO data_sharing VALUES (?, ?, ?)', person.id, helpImprove, now())
      return { ...sharingOf(person.id), deletionQueued: false }
    },
  )
}
