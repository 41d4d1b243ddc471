/**
 * Stamps that order the changes of all devices: wall-clock time, a counter, and whose clock made them.
 * A new stamp is always later than every stamp seen before, even when the computer's clock was set back.
 */
export class Clock {
  private last = ''
  /** What the service's clock shows, less what this computer's shows. */
  private correction = 0

  constructor(
    private readonly node: string,
    private readonly now: () => number,
  ) {}

  /** Answers a stamp that is also later than `previous`, the stamp of the row that changes. */
  next(previous = ''): string {
    const latest = previous > this.last ? previous : this.last
    const time = Math.max(0, Math.floor(this.now() + this.correction))
    if (time <= parts(latest).time) return this.after(latest)
    this.last = this.stamp(time, 0)
    return this.last
  }

  /** Answers the stamp that follows another one, whatever time it is. */
  after(stamp: string): string {
    const { time, counter } = parts(stamp)
    const next = counter < 0xffff ? this.stamp(time, counter + 1) : this.stamp(time + 1, 0)
    this.observe(next)
    return next
  }

  observe(stamp: string): void {
    if (stamp > this.last) this.last = stamp
  }

  /** The service refused stamps from the future: go on by its clock. */
  correct(serviceTime: number): void {
    this.correction = serviceTime - this.now()
    this.last = ''
  }

  private stamp(time: number, counter: number): string {
    return `${hex(time, 12)}-${hex(counter, 4)}-${this.node}`
  }
}

function parts(stamp: string): { time: number; counter: number } {
  const [time = '', counter = ''] = stamp.split('-')
  return { time: Number.parseInt(time, 16) || 0, counter: Number.parseInt(counter, 16) || 0 }
}

function hex(value: number, digits: number): string {
  return value.toString(16).padStart(digits, '0')
}
