import * as z from 'zod'
import type { Secrets } from './secrets'
import type { StoredSession } from './stored-session'

const FormerSession = z.object({
  person: z.object({ id: z.string() }),
  refreshToken: z.string(),
  refreshExpiresAt: z.number(),
  /** Which one gave the token: no other may see it. */
  service: z.string(),
})
type FormerSession = z.infer<typeof FormerSession>

/**
 * The last session of everybody who was signed in on this computer. An account may be deleted long after its person has
 * signed out here: their refresh token still learns of it.
 */
export class FormerSessions {
  constructor(private readonly secrets: Secrets) {}

  all(): FormerSession[] {
    try {
      return z.array(FormerSession).parse(JSON.parse(this.secrets.get('formerSessions') ?? '[]'))
    } catch {
      return []
    }
  }

  add(session: StoredSession, service: string): void {
    const others = this.all().filter(({ person }) => person.id !== session.person.id)
    this.save([...others, FormerSession.parse({ ...session, service })])
  }

  forget(isDone: (session: FormerSession) => boolean): void {
    const all = this.all()
    const left = all.filter((session) => !isDone(session))
    if (left.length < all.length) this.save(left)
  }

  private save(sessions: FormerSession[]): void {
    this.secrets.set('formerSessions', sessions.length > 0 ? JSON.stringify(sessions) : null)
  }
}
