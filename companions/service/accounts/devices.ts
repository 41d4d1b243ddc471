/*
 * Registers devices before anyone has signed in on them, and lets people remove devices from their
 * account.
 */
import { randomUUID } from 'node:crypto'
import { DeviceInfo, DeviceRegistration } from '@ravvel/contract/account'
import { refuse } from '../refusal'
import type { Area } from '../service'
import { hashed, removeDevice, secret } from './sessions'

/** Devices that call without a person, and those on a person's account. */
export const devices: Area = (service) => {
  const { db, now, route } = service

  route(
    'POST /v1/devices',
    { auth: 'anyone', body: DeviceInfo, answer: DeviceRegistration },
    ({ body: { platform, name } }) => {
      // The plain credential leaves in this answer only; the table keeps its hash, so it can't be
      // shown again.
      const [deviceId, credential] = [randomUUID(), secret()]
      db.run(
        'INSERT INTO device (id, credential, platform, name, created_at) VALUES (?, ?, ?, ?, ?)',
        deviceId,
        hashed(credential),
        platform,
        name,
        now(),
      )
      return { deviceId, credential }
    },
  )

  route('DELETE /v1/devices/:id', {}, ({ params, caller }) => {
    // Someone else's device gets the same answer as one that doesn't exist, so ids can't be
    // probed.
    if (!db.get('SELECT 1 FROM device WHERE id = ? AND person_id = ?', params.id, caller.person.id))
      refuse('not_found', 'No such device')
    removeDevice(service, params.id, 'device_revoked')
  })
}
