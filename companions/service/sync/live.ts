import { once } from 'node:events'
import { type LiveMessage, PERSON_SPACE, SYNC_PATHS } from '@ravvel/contract/sync'
import { isSignedIn } from '../accounts/sessions'
import { events } from '../router'
import type { Area, Service } from '../service'

interface Line {
  personId: string
  deviceId: string
  tell: (message: LiveMessage) => void
}

const lines = new WeakMap<Service, Set<Line>>()

/** One open line to each device that wants to hear at once when its person's spaces change. */
export const live: Area = (service) => {
  const open = new Set<Line>()
  lines.set(service, open)

  service.route(`GET ${SYNC_PATHS.live}`, {}, ({ caller }) =>
    events(async (send, signal) => {
      const line: Line = {
        personId: caller.person.id,
        deviceId: caller.deviceId,
        tell: (message) => send('message', message),
      }
      open.add(line)
      if (!signal.aborted) await once(signal, 'abort')
      open.delete(line)
    }),
  )
}

/** Tells people's devices that spaces changed, except the one that changed them. */
export function poke(
  service: Service,
  personIds: Iterable<string>,
  space: string,
  exceptDevice?: string,
): void {
  const people = new Set(personIds)
  for (const { personId, deviceId, tell } of lines.get(service) ?? []) {
    if (people.has(personId) && deviceId !== exceptDevice && isSignedIn(service, personId, deviceId))
      tell({ type: 'poke', spaces: [space === personId ? PERSON_SPACE : space] })
  }
}
