import { Turns } from '../turns'

/** What a model is asked for, the most urgent first. Nobody waits yet for what is done ahead. */
const ORDER = ['edit', 'dictation', 'question', 'write-up', 'ahead'] as const
export type Urgency = (typeof ORDER)[number]

/** Lets one request run at a time, since most computers have no room for two, and the most urgent go first. */
export class ModelTurns {
  private readonly turns = new Turns<Urgency>((a, b) => ORDER.indexOf(a) - ORDER.indexOf(b))
  /** Ends work that nobody waits for; it is done once more later. */
  private makeWay: AbortController | undefined

  async take<T>(urgency: Urgency, over: AbortSignal, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    if (urgency !== 'ahead') this.makeWay?.abort()
    for (;;) {
      const makeWay = new AbortController()
      const begin = () => {
        this.makeWay = urgency === 'ahead' ? makeWay : undefined
        return work(AbortSignal.any([over, makeWay.signal]))
      }
      try {
        return await this.turns.take(() => urgency, begin, over)
      } catch (error) {
        if (over.aborted || !makeWay.signal.aborted) throw error
      }
    }
  }
}
