/** Who comes first: whoever began to listen last, and in one text what is heard first. */
export interface Turn {
  /** 0 is for downloads, for which nobody waits. */
  run: number
  place: number
}

/** Lets a process do one thing at a time, so that what matters most is always next. */
export class Turns {
  private isTaken = false
  private readonly waiting: { turnOf: () => Turn; go: () => void }[] = []

  /** A turn may change while it is waited for. */
  async take<Answer>(turnOf: () => Turn, work: () => Promise<Answer>): Promise<Answer> {
    if (this.isTaken) await new Promise<void>((go) => this.waiting.push({ turnOf, go }))
    this.isTaken = true
    try {
      return await work()
    } finally {
      // Whoever is done may want to go on at once.
      setImmediate(this.giveNext)
    }
  }

  private readonly giveNext = (): void => {
    this.waiting.sort((a, b) => inOrder(a.turnOf(), b.turnOf()))
    const next = this.waiting.shift()
    if (next) next.go()
    else this.isTaken = false
  }
}

const inOrder = (a: Turn, b: Turn): number => b.run - a.run || a.place - b.place
