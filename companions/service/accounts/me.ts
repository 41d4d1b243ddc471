/*
 * Answers a device's question about who is signed in, and changes the person's name and language.
 * Reading gathers the person, their devices and their workspaces, and adds invitations, domain
 * workspaces and the nudge only if the address is proven; otherwise those come back empty. Both
 * routes read the person's row through personOf.
 */
import { type Device, Person, UpdateMe } from '@ravvel/contract/account'
import { Me } from '@ravvel/contract/workspaces'
import type { Area, Service } from '../service'
import { hasProvenAddress } from './domains'
import { invitationsTo } from './invitations'
import { domainWorkspacesFor, teamNudgeFor } from './joining'
import { type PersonRow, personRecord } from './people'
import { summaryOf, workspacesOf } from './workspaces'

/** The whole account, as each of the person's devices reads it. */
export const me: Area = (service) => {
  const { db, route } = service

  route('GET /v1/me', { answer: Me }, ({ caller: { deviceId, person } }) => ({
    person: personRecord(service, personOf(service, person.id)),
    deviceId,
    devices: devicesOf(service, person.id, deviceId),
    workspaces: workspacesOf(service, person.id).map((it) => summaryOf(service, it)),
    ...(hasProvenAddress(service, person.id)
      ? {
          invitations: invitationsTo(service, person),
          domainWorkspaces: domainWorkspacesFor(service, person),
          teamNudge: teamNudgeFor(service, person),
        }
      : { invitations: [], domainWorkspaces: [], teamNudge: null }),
  }))

  route('PATCH /v1/me', { body: UpdateMe, answer: Person }, ({ caller, body }) => {
    const person = personOf(service, caller.person.id)
    // The defaults apply only to fields that are absent, so an update with just a name keeps the
    // language. The row is read again afterwards, so the answer shows what was stored.
    const { name = person.name, uiLanguage = person.ui_language } = body
    db.run('UPDATE person SET name = ?, ui_language = ? WHERE id = ?', name, uiLanguage, person.id)
    return personRecord(service, personOf(service, person.id))
  })
}

/**
 * Only for the id of an existing person: the assertion hides an undefined row from the compiler.
 */
export const personOf = ({ db }: Service, id: string): PersonRow =>
  db.get<PersonRow>('SELECT * FROM person WHERE id = ?', id)!

export function devicesOf({ db }: Service, personId: string, deviceId: string): Device[] {
  return db
    .all<Omit<Device, 'current'>>(
      `SELECT id, platform, name, created_at AS createdAt, last_seen_at AS lastSeenAt
       FROM device WHERE person_id = ? ORDER BY created_at`,
      personId,
    )
    .map((device) => ({ ...device, current: device.id === deviceId }))
}
