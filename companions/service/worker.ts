import { type ChildProcess, fork } from 'node:child_process'
import type { ErrorCode } from '@ravvel/contract/errors'
import { Refusal } from './refusal'

interface Refused {
  code: ErrorCode
  message: string
  reason?: string
}

type Report<Answer> = { done: Answer } | { refused: Refused }

interface Waiting<Answer> {
  resolve(answer: Answer): void
  reject(error: Error): void
}

interface WorkerOptions {
  memoryMb?: number
  /** So long after its last answer it leaves the memory, until it is asked again. */
  idleMs?: number
}

/** For models that are needed now and then. */
export const SELDOM: WorkerOptions = { idleMs: 10 * 60_000 }

/**
 * A process of its own for work that computes for long or that bad input may end. It starts with the first order,
 * answers them in turn, and starts again after it ended.
 */
export class Worker<Order extends object, Answer> {
  private process: ChildProcess | null = null
  private waiting: Waiting<Answer>[] = []
  private idle: NodeJS.Timeout | undefined

  constructor(
    /** The argument with which this program becomes such a process. */
    private readonly role: string,
    /** What its orders are refused with when it ends before it has answered. */
    private readonly ended: () => Refusal,
    private readonly options: WorkerOptions = {},
  ) {}

  ask(order: Order): Promise<Answer> {
    clearTimeout(this.idle)
    return new Promise((resolve, reject) => {
      this.waiting.push({ resolve, reject })
      this.start().send(order, () => {})
    })
  }

  close(): void {
    this.process?.kill('SIGKILL')
  }

  start(): ChildProcess {
    this.process ??= this.begin()
    return this.process
  }

  private begin(): ChildProcess {
    const { memoryMb = 512, idleMs } = this.options
    const started = fork(__filename, [this.role], {
      serialization: 'advanced',
      execArgv: [`--max-old-space-size=${memoryMb}`],
    })
    started.on('message', (report: Report<Answer>) => {
      const asked = this.waiting.shift()
      if (idleMs && this.waiting.length === 0) this.idle = setTimeout(rest, idleMs).unref()
      if ('done' in report) asked?.resolve(report.done)
      else asked?.reject(new Refusal(report.refused.code, report.refused.message, report.refused))
    })
    const rest = () => {
      this.close()
      // Whoever asks before it has ended gets a new one.
      this.process = null
    }
    const end = () => {
      if (this.process !== started) return
      this.process = null
      for (const { reject } of this.waiting.splice(0)) reject(this.ended())
    }
    started.on('error', end)
    started.on('exit', end)
    return started
  }
}

interface Limits {
  memoryMb: number
  timeMs: number
}

/** Work on what comes from outside: each order has a process of its own, which ends with it or at its limits. */
export class LimitedWork<Order extends object, Answer> {
  private readonly running = new Set<Worker<Order, Answer>>()

  constructor(
    private readonly role: string,
    private readonly tooMuch: () => Refusal,
    private readonly limits: Limits,
  ) {}

  async ask(order: Order): Promise<Answer> {
    const worker = new Worker<Order, Answer>(this.role, this.tooMuch, this.limits)
    this.running.add(worker)
    const timer = setTimeout(() => worker.close(), this.limits.timeMs)
    try {
      return await worker.ask(order)
    } finally {
      clearTimeout(timer)
      worker.close()
      this.running.delete(worker)
    }
  }

  close(): void {
    for (const worker of this.running) worker.close()
  }
}

/** The life of such a process: one order after the other, until the service lets go of it. */
export function work<Order, Answer>(answer: (order: Order) => Answer | Promise<Answer>): void {
  process.on('disconnect', () => process.exit())
  const report = (message: Report<Answer>) => process.send?.(message, undefined, undefined, () => {})
  let last: Promise<unknown> = Promise.resolve()
  process.on('message', (order: Order) => {
    last = last
      .then(() => answer(order))
      .then(
        (done) => report({ done }),
        (error: Error) => report({ refused: refusedWith(error) }),
      )
  })
}

function refusedWith(error: Error): Refused {
  if (!(error instanceof Refusal)) return { code: 'internal', message: error.message }
  const { code, message, reason } = error
  return { code, message, reason }
}
