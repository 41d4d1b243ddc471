/** Lets one thing be done at a time, so that what matters most is always next. */
export class Turns<Turn> {
  private isTaken = false
  private readonly waiting: { turnOf: () => Turn; go: () => void }[] = []

  constructor(private readonly inOrder: (a: Turn, b: Turn) => number) {}

  /** A turn may change while it is waited for. Nobody waits any longer once it is `over`. */
  async take<Answer>(turnOf: () => Turn, work: () => Promise<Answer>, over?: AbortSignal): Promise<Answer> {
    over?.throwIfAborted()
    if (this.isTaken) await this.wait(turnOf, over)
    this.isTaken = true
    try {
      return await work()
    } finally {
      // Whoever is done may want to go on at once.
      setImmediate(this.giveNext)
    }
  }

  private wait(turnOf: () => Turn, over?: AbortSignal): Promise<void> {
    return new Promise((go, reject) => {
      const place = { turnOf, go }
      this.waiting.push(place)
      const leave = () => {
        const at = this.waiting.indexOf(place)
        if (at >= 0) this.waiting.splice(at, 1)
        reject(over!.reason)
      }
      over?.addEventListener('abort', leave, { once: true })
    })
  }

  private readonly giveNext = (): void => {
    this.waiting.sort((a, b) => this.inOrder(a.turnOf(), b.turnOf()))
    const next = this.waiting.shift()
    if (next) next.go()
    else this.isTaken = false
  }
}
