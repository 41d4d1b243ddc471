import type { Hearing, Order, Report } from './engine'
import { Pieces } from './pieces'
import { Streams } from './streaming'

/** The life of an engine's process: all recordings at once, with one model, until the service lets go of it. */
export function hear(): void {
  // The service may be gone by now; `disconnect` says so.
  const report = (message: Report, then = () => {}) => process.send?.(message, undefined, undefined, then)
  process.on('disconnect', () => process.exit())
  let hearing: Promise<Hearing>
  process.on('message', async (order: Order) => {
    if (!('load' in order)) return (await hearing).take(order)
    const model = order.load
    hearing = 'joiner' in model ? Streams.load(model, report) : Pieces.load(model, report)
    hearing.then(
      () => report({ ready: true }),
      (error) => report({ unable: error instanceof Error ? error.message : String(error) }, process.exit),
    )
  })
}
