import type { Area } from '../service'
import { ask } from './ask'
import { audio } from './audio'
import { books } from './books'
import { chunks } from './chunks'
import { items } from './items'
import { marks } from './marks'
import { sites } from './sites'

/** Everything under `/v1/listen`. */
export const LISTEN: Area[] = [chunks, audio, marks, books, items, ask, sites]
