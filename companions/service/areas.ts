import { sessions } from './accounts/sessions'
import { health } from './health'
import type { Area } from './server'

/** Everything that the service answers, an area a file. An area may read the tables of those above it. */
export const AREAS: Area[] = [health, sessions]
