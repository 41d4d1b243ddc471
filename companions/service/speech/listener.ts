import { Ear, type Heard, type Phrase } from './ear'
import type { Sphinx } from './sphinx'

/** What a listening process is told: more samples of a recording, its end, or one whole phrase. */
export type Order = Uint8Array | 'finish' | { whole: Uint8Array }

/** What it answers: that it can't listen at all, what it hears so far, or everything that was said. */
export type Report = { unable: string } | { heard: Heard } | { said: Phrase[] }

/** The life of a listening process: one recording after the other, until the service lets go of it. */
export async function listen(): Promise<void> {
  // The service may be gone by now; `disconnect` says so.
  const report = (message: Report) => process.send?.(message, undefined, undefined, () => {})
  process.on('disconnect', () => process.exit())
  let sphinx: Sphinx
  try {
    // Loaded here alone, so that the service starts where its library can't.
    sphinx = new (await import('./sphinx')).Sphinx()
  } catch (error) {
    return void report({ unable: error instanceof Error ? error.message : String(error) })
  }
  let ear = new Ear(sphinx)
  let hasHeard = false
  let last = '0 '
  process.on('message', (order: Order) => {
    if (order === 'finish') {
      const said = ear.finish()
      report({ said })
      hasHeard ||= said.length > 0
      ear = new Ear(sphinx, hasHeard)
    } else if ('whole' in order) {
      ear.finish()
      report({ said: sphinx.read(order.whole) })
      ear = new Ear(sphinx, hasHeard)
    } else {
      ear.hear(order)
      const { heard } = ear
      const now = `${heard.phrases.length} ${heard.changing}`
      if (now !== last) report({ heard })
      last = now
    }
  })
}
