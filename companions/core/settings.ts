/*
 * Keeps settings by owner and key, where a row with a device id belongs to that device and one
 * with null is shared. Reading prefers the device's own row and falls back to the shared one.
 * Writing first looks for a row of the same owner, key and device and updates it, so that setting
 * a key twice leaves one row.
 */
import type { SettingCalls } from '@ravvel/contract/core-module'
import type { DataFile } from '@ravvel/database/file'
import { ofLength } from '@ravvel/database/refusal'
import type { Row } from '@ravvel/database/sqlite'
import { record } from './paging'

export function settingCalls(file: DataFile): Required<SettingCalls> {
  const { db } = file

  return {
    getSetting(ownerId, key) {
      const own = find(ownerId, key, file.identity().deviceId)
      const row = own ?? find(ownerId, key, null)
      return row ? record(row) : null
    },

    setSetting(ownerId, key, value, thisDevice) {
      const deviceId = thisDevice ? file.identity().deviceId : null
      const values = { key: ofLength('a key', key, 200), value, device_id: deviceId, workspace_id: null }
      const present = find(ownerId, key, deviceId)
      return record(
        present
          ? file.update('setting', String(present.id), values)
          : file.add('setting', { ownerId, workspaceId: '' }, values),
      )
    },

    listSettings: (ownerId) =>
      db
        .all(
          'SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? ORDER BY key, created_at',
          ownerId,
        )
        .map((row) => record(row)),

    deleteSetting: (id) => file.remove('setting', id),

    settingsOfEveryDevice: (ownerId, key) =>
      db
        .all('SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? AND key = ?', ownerId, key)
        .map((row) => record(row)),
  }

  function find(ownerId: string, key: string, deviceId: string | null): Row | undefined {
    // `IS` also matches null. With `=`, the shared rows would never be found, and each write of
    // one would add another.
    return db.get(
      'SELECT * FROM setting WHERE deleted_at IS NULL AND owner_id = ? AND key = ? AND device_id IS ?',
      ownerId,
      key,
      deviceId,
    )
  }
}
