import type { Area } from '../server'
import { audio } from './audio'
import { chunks } from './chunks'
import { items } from './items'

/** Everything under `/v1/listen`. */
export const LISTEN: Area[] = [chunks, audio, items]
