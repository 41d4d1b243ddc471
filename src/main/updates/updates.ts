import type { UpdateState } from '../../shared/records/app'
import type { UpdateHost } from './host'
import type { Updater } from './updater'

/** Updates as the pages use them. */
export interface Updates {
  feedUrl(): string | null
  updater: Updater
  host: UpdateHost
  /** What the person sees of the update. */
  shown(): UpdateState
  restartToUpdate(reason: string): void
}
