/** What a model is asked for, the most urgent first. Nobody waits yet for what is done ahead. */
const ORDER = ['edit', 'dictation', 'question', 'write-up', 'ahead'] as const
export type Urgency = (typeof ORDER)[number]

interface Turn {
  urgency: Urgency
  /** Ends work that nobody waits for; it is done once more later. */
  makeWay: AbortController
  begin: () => void
}

/** Lets one request run at a time, since most computers have no room for two, and the most urgent go first. */
export class Turns {
  private readonly waiting: Turn[] = []
  private current?: Turn

  async take<T>(urgency: Urgency, over: AbortSignal, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
    for (;;) {
      const makeWay = new AbortController()
      await this.begin({ urgency, makeWay, begin: () => {} }, over)
      try {
        return await work(AbortSignal.any([over, makeWay.signal]))
      } catch (error) {
        if (over.aborted || !makeWay.signal.aborted) throw error
      } finally {
        this.current = this.waiting.shift()
        this.current?.begin()
      }
    }
  }

  private async begin(turn: Turn, over: AbortSignal): Promise<void> {
    over.throwIfAborted()
    const { current, waiting } = this
    if (!current) {
      this.current = turn
      return
    }
    if (current.urgency === 'ahead' && turn.urgency !== 'ahead') current.makeWay.abort()
    await new Promise<void>((resolve, reject) => {
      turn.begin = resolve
      const rank = (it: Turn) => ORDER.indexOf(it.urgency)
      const place = waiting.findIndex((it) => rank(it) > rank(turn))
      waiting.splice(place < 0 ? waiting.length : place, 0, turn)
      const leave = () => {
        const at = waiting.indexOf(turn)
        if (at >= 0) waiting.splice(at, 1)
        reject(over.reason)
      }
      over.addEventListener('abort', leave, { once: true })
    })
  }
}
