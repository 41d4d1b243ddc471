/*
 * Answers a health check for anyone, signed in or not, with fixed values and the time of the
 * service's own clock.
 */
import { ServiceHealth } from '@ravvel/contract/dictation'
import type { Area } from './service'

export const health: Area = ({ route, now }) => {
  route(
    'GET /health',
    { auth: 'anyone', answer: ServiceHealth },
    (): ServiceHealth => ({
      ok: true,
      service: 'ravvel-api',
      environment: 'development',
      version: '0.1.0',
      time: new Date(now()).toISOString(),
    }),
  )
}
