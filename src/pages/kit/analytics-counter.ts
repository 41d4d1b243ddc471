import type { Properties } from './analytics-events'
import { readStored, writeStored } from './storage'

/** Where counted events go. */
export interface Counter {
  /** Facts that every later event carries. */
  register(facts: Properties): void
  capture(event: string, properties: Properties, atOnce?: boolean): void
  identify(person: string, facts: Properties): void
  /** Forgets the person. */
  reset(): void
  setOptedIn(on: boolean): void
}

const ID_KEY = 'ravvel.analytics.id'
const BATCH_MS = 3000
const LONGEST_BATCH = 200

/** Null in a build without a project key: then nothing is counted. */
export function loadCounter(): Counter | null {
  const { VITE_ANALYTICS_KEY: key, VITE_ANALYTICS_HOST: host } = import.meta.env
  return key && host ? new BatchCounter(key, host) : null
}

interface Event {
  event: string
  timestamp: string
  properties: Properties
}

/** Sends events in batches. They hold what the application put in, and nothing that a browser would add. */
class BatchCounter implements Counter {
  private facts: Properties = {}
  private id = readStored(ID_KEY) ?? this.newId()
  private identified = false
  private optedIn = true
  private batch: Event[] = []
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly key: string,
    private readonly host: string,
  ) {}

  register(facts: Properties): void {
    this.facts = facts
  }

  capture(event: string, properties: Properties, atOnce = false): void {
    if (!this.optedIn) return
    this.batch.push({
      event,
      timestamp: new Date().toISOString(),
      properties: {
        ...this.facts,
        ...properties,
        distinct_id: this.id,
        $process_person_profile: this.identified,
      },
    })
    if (atOnce) this.send()
    else this.timer ??= setTimeout(() => this.send(), BATCH_MS)
  }

  identify(person: string, facts: Properties): void {
    const anonymous = this.id
    this.id = person
    this.identified = true
    writeStored(ID_KEY, person)
    if (anonymous !== person) this.capture('$identify', { $anon_distinct_id: anonymous, $set: facts })
  }

  reset(): void {
    this.id = this.newId()
    this.identified = false
    this.facts = {}
  }

  setOptedIn(on: boolean): void {
    this.optedIn = on
  }

  private newId(): string {
    const id = crypto.randomUUID()
    writeStored(ID_KEY, id)
    return id
  }

  private async send(): Promise<void> {
    clearTimeout(this.timer)
    this.timer = undefined
    const batch = this.batch.splice(0)
    const sent = await fetch(`${this.host}/batch/`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ api_key: this.key, batch }),
      keepalive: true,
    }).catch(() => null)
    // Without a network the events wait for the next ones.
    if (!sent) this.batch = [...batch, ...this.batch].slice(-LONGEST_BATCH)
  }
}
