import { Refusal } from '../refusal'
import { LimitedWork, work } from '../worker'
import { eventsIn, type KnownEvent, type Wanted } from './events'

/** The argument with which this program becomes a process that reads a calendar. */
export const READ_CALENDAR = '--read-calendar'

const LIMITS = { memoryMb: 512, timeMs: 30_000 }

const tooMuch = () =>
  new Refusal('unsupported_format', 'This calendar takes more time or memory to read than there is.')

interface Unread extends Wanted {
  file: string
}

/** Reads each calendar in a process of its own: one from outside may repeat an event that never comes. */
export const calendarReader = () => new LimitedWork<Unread, KnownEvent[]>(READ_CALENDAR, tooMuch, LIMITS)

/** The life of such a process. */
export const readCalendar = (): void =>
  work<Unread, KnownEvent[]>(({ file, ...wanted }) => eventsIn(file, wanted))
