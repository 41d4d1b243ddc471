import { Session } from '@ravvel/contract/account'
import type { Secrets } from './secrets'

/** The session as it is kept between two runs. */
export type StoredSession = Omit<Session, 'created'>

/** Null when there is none that could be used: damaged, or of another service. */
export function readSession(secrets: Secrets, service: string): StoredSession | null {
  const kept = secrets.get('session')
  if (!kept) return null
  try {
    const { service: giver = service, ...fields } = JSON.parse(kept)
    const { created, ...session } = Session.parse({ ...fields, created: false })
    if (giver === service) return session
  } catch {
    // As good as none.
  }
  secrets.set('session', null)
  return null
}

export function writeSession(secrets: Secrets, session: StoredSession, service: string): void {
  secrets.set('session', JSON.stringify({ ...session, service }))
}

/** Which service an address leads to. The ports of this computer are one: a service for tests gets a new one each time. */
export function serviceOf(address: string): string {
  if (!URL.canParse(address)) return address
  const { origin, hostname } = new URL(address)
  return ['127.0.0.1', 'localhost', '[::1]'].includes(hostname) ? 'this computer' : origin
}
