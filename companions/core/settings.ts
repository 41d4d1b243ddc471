import type { DataFile } from '@ravvel/database/file'
import { ofLength } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { record } from './paging'

/** Settings that follow the account; those with a device id tell of one device only. */
export function settingCalls(file: DataFile) {
  const { db } = file

  return {
    /** This device's own value comes before the account's. */
    getSetting(ownerId: string, key: string): Row | null {
      const own = find(ownerId, key, file.identity().deviceId)
      const row = own ?? find(ownerId, key, null)
      return row ? record(row) : null
    },

    setSetting(ownerId: string, key: string, value: string, thisDevice: boolean): Row {
      const deviceId = thisDevice ? file.identity().deviceId : null
      const values = { key: ofLength('a key', key, 200), value, device_id: deviceId, workspace_id: null }
      const present = find(ownerId, key, deviceId)
      return record(
        present
          ? file.update('setting', String(present.id), values)
          : file.add('setting', { ownerId, workspaceId: '' }, values),
      )
    },

    listSettings(ownerId: string): Row[] {
      return db
        .all(
          'SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? ORDER BY key, created_at',
          ownerId,
        )
        .map(record)
    },

    deleteSetting: (id: string): void => file.remove('setting', id),

    settingsOfEveryDevice(ownerId: string, key: string): Row[] {
      return db
        .all('SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? AND key = ?', ownerId, key)
        .map(record)
    },
  }

  function find(ownerId: string, key: string, deviceId: string | null): Row | undefined {
    return db.get(
      'SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? AND key = ? AND device_id IS ?',
      ownerId,
      key,
      deviceId,
    )
  }
}
