import { codes } from './accounts/codes'
import { devices } from './accounts/devices'
import { me } from './accounts/me'
import { people } from './accounts/people'
import { sessions } from './accounts/sessions'
import { signIn } from './accounts/signIn'
import { workspaces } from './accounts/workspaces'
import { health } from './health'
import type { Area } from './server'
import { live } from './sync/live'
import { rows } from './sync/rows'
import { sync } from './sync/sync'

/** Everything that the service answers, an area a file. An area may read the tables of those above it. */
export const AREAS: Area[] = [
  health,
  people,
  workspaces,
  sessions,
  codes,
  signIn,
  devices,
  me,
  rows,
  sync,
  live,
]
