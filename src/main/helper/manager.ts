import { type ChildProcess, spawn } from 'node:child_process'
import type { HelperAnswer, HelperArguments, HelperCommand, HelperEvents } from '@ravvel/contract/helper'
import { messageOf } from '../message-of'

/** One line from the helper, as it comes: an answer when its `id` is a call's, an event otherwise. */
export interface HelperRecord {
  event: string
  id?: unknown
  [field: string]: unknown
}

export class HelperError extends Error {
  override readonly name = 'HelperError'

  constructor(
    readonly code: string,
    message: string,
    /** The helper's whole answer; empty when the manager itself gave up. */
    readonly fields: Record<string, unknown> = {},
  ) {
    super(message)
  }
}

export type HelperState = 'stopped' | 'starting' | 'restarting' | 'ready'

export interface HelperOptions {
  command: string
  args?: string[]
  env?: NodeJS.ProcessEnv
  callTimeoutMs?: number
  pingTimeoutMs?: number
  /** How often an idle helper is asked whether it is alive. */
  watchMs?: number
  /** Whether nobody touches the computer just now: whoever is away misses no keys. */
  isAway?(): boolean
  /** A helper that ran this long before it exited is restarted as if for the first time. */
  stableMs?: number
  backoffMs?: number[]
  log?: (line: string) => void
}

/** What can be heard of the helper: its own events, and what becomes of its process. */
export interface HeardEvents extends HelperEvents {
  /** `restartInMs` is null when it was told to end. */
  exit: { code: number | null; signal: string | null; restartInMs: number | null }
  /** It said something that nobody can use, or complains about nothing that was asked. */
  problem: { code: string; message: string }
}

/** The helper as the rest of the application sees it. Its failures carry the helper's `code`. */
export type HelperLink = Pick<HelperManager, 'call' | 'on' | 'whenReady'>

/** The helper by any command's name, for test runs and for whoever stands in front of it. */
export interface AnyCommand {
  call(cmd: string, fields?: object, timeoutMs?: number): Promise<HelperRecord>
}

type Listener = (record: never) => void

interface PendingCall {
  resolve: (answer: HelperRecord) => void
  reject: (error: HelperError) => void
  timer: NodeJS.Timeout
}

const STOP_TIMEOUT_MS = 2000
/** While nobody is there, only each twentieth look at an idle helper is taken. */
const LOOKS_SAVED = 19

/** Owns the native helper's process: starts it, talks to it, and brings it back when it dies or falls silent. */
export class HelperManager {
  state: HelperState = 'stopped'

  private readonly options: Required<Omit<HelperOptions, 'env'>> & Pick<HelperOptions, 'env'>
  private child: ChildProcess | null = null
  private ready: HeardEvents['ready'] | null = null
  private readonly pending = new Map<string, PendingCall>()
  private readonly listeners = new Map<string, Set<Listener>>()
  private lastCall = 0
  private restarts = 0
  private restartTimer: NodeJS.Timeout | undefined
  private watchTimer: NodeJS.Timeout | undefined
  private stopping = false
  private checking = false

  constructor(options: HelperOptions) {
    this.options = {
      args: [],
      callTimeoutMs: 10_000,
      pingTimeoutMs: 2000,
      watchMs: 3000,
      isAway: () => false,
      stableMs: 30_000,
      backoffMs: [500, 1000, 2000, 4000, 10_000],
      log: () => {},
      ...options,
    }
  }

  /** Completes with the helper's first `ready`. When the helper exits before, this fails but it is restarted. */
  start(): Promise<HeardEvents['ready']> {
    this.stopping = false
    if (this.ready) return Promise.resolve(this.ready)
    const started = new Promise<HeardEvents['ready']>((resolve, reject) => {
      const offReady = this.on('ready', (record) => {
        offReady()
        offExit()
        resolve(record)
      })
      const offExit = this.on('exit', ({ code }) => {
        offReady()
        offExit()
        reject(new HelperError('helperExited', `the helper exited before ready (code ${code ?? 'none'})`))
      })
    })
    if (!this.child) this.spawn()
    return started
  }

  /** Completes when the helper is ready, now or after any number of restarts. */
  whenReady(): Promise<void> {
    if (this.state === 'ready') return Promise.resolve()
    return new Promise((resolve) => {
      const off = this.on('ready', () => {
        off()
        resolve()
      })
    })
  }

  /** Hears what the helper tells, or what becomes of it; answers how to stop. */
  on<Name extends keyof HeardEvents>(event: Name, listener: (record: HeardEvents[Name]) => void): () => void {
    const listeners = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, listeners.add(listener))
    return () => listeners.delete(listener)
  }

  /** Completes with the helper's answer, or fails with a `HelperError`. */
  call<Name extends HelperCommand>(cmd: Name, ...rest: HelperArguments<Name>): Promise<HelperAnswer<Name>>
  call(cmd: string, fields: object = {}, timeoutMs = this.options.callTimeoutMs): Promise<HelperRecord> {
    const child = this.child
    if (!child || this.state !== 'ready') {
      return Promise.reject(new HelperError('helperNotReady', `the helper is ${this.state}`))
    }
    // A field named `id` replaces the call's own: the helper then answers, and reports, under that id.
    const line: { id: unknown } = { id: String(++this.lastCall), ...{ cmd }, ...fields }
    const id = String(line.id)
    return new Promise((resolve, reject) => {
      const giveUp = () => {
        if (!this.pending.delete(id)) return
        const message = `${cmd} got no answer in ${timeoutMs} ms`
        reject(new HelperError('timeout', message))
        if (cmd === 'ping') return
        this.options.log(`helper: ${message}`)
        void this.checkAlive(child)
      }
      // An answer that came while this process was busy or asleep is read first.
      const timer = setTimeout(() => setImmediate(giveUp), timeoutMs)
      this.pending.set(id, { resolve, reject, timer })
      child.stdin?.write(`${JSON.stringify(line)}\n`)
    })
  }

  /** Ends the helper for good; completes when its process is gone, which takes 2 s at most. */
  async stop(): Promise<void> {
    this.stopping = true
    clearTimeout(this.restartTimer)
    const child = this.child
    if (!child) {
      this.state = 'stopped'
      return
    }
    const gone = new Promise<void>((resolve) => {
      const off = this.on('exit', () => {
        off()
        resolve()
      })
    })
    const timer = setTimeout(() => child.kill('SIGKILL'), STOP_TIMEOUT_MS)
    child.stdin?.end()
    await gone
    clearTimeout(timer)
  }

  private spawn(): void {
    clearTimeout(this.restartTimer)
    this.state = this.restarts === 0 ? 'starting' : 'restarting'
    const startedAt = Date.now()
    const { command, args, env, log } = this.options
    let child: ChildProcess
    try {
      // Without file handles to spare there is a child without streams, which then fails like any other.
      child = spawn(command, args, { env, stdio: 'pipe', windowsHide: true })
    } catch (error) {
      // Some failures are thrown at once, as with a program that is just being replaced.
      log(`helper failed to start: ${messageOf(error)}`)
      this.exited(null, startedAt, null, null)
      return
    }
    this.child = child

    let buffer = ''
    child.stdout?.setEncoding('utf8').on('data', (chunk: string) => {
      const lines = (buffer + chunk).split('\n')
      buffer = lines.pop()!
      for (const line of lines) if (this.child === child) this.receive(line)
    })
    child.stderr?.setEncoding('utf8').on('data', (chunk: string) => log(`helper stderr: ${chunk.trim()}`))
    // A command written to a dying helper fails with its call, when the exit is seen.
    child.stdin?.on('error', () => {})
    child.on('error', (error) => {
      log(`helper failed to start: ${error.message}`)
      if (child.pid === undefined) this.exited(child, startedAt, null, null)
    })
    child.on('exit', (code, signal) => this.exited(child, startedAt, code, signal))
  }

  /** `child` is null when there was none to begin with. */
  private exited(
    child: ChildProcess | null,
    startedAt: number,
    code: number | null,
    signal: string | null,
  ): void {
    if (this.child !== child) return
    clearInterval(this.watchTimer)
    this.child = null
    this.ready = null
    for (const call of this.pending.values()) {
      clearTimeout(call.timer)
      call.reject(new HelperError('helperExited', 'the helper exited'))
    }
    this.pending.clear()
    if (this.stopping) {
      this.state = 'stopped'
      this.emit('exit', { code, signal, restartInMs: null })
      return
    }
    const { backoffMs, stableMs, log } = this.options
    if (Date.now() - startedAt >= stableMs) this.restarts = 0
    const restartInMs = backoffMs[Math.min(this.restarts, backoffMs.length - 1)] ?? 1000
    this.restarts += 1
    this.state = 'restarting'
    log(`helper exited (code ${code}, signal ${signal}); restarting in ${restartInMs} ms`)
    this.restartTimer = setTimeout(() => this.spawn(), restartInMs)
    this.emit('exit', { code, signal, restartInMs })
  }

  private receive(line: string): void {
    if (!line.trim()) return
    const record = parseLine(line)
    if (!record) {
      this.emit('problem', { code: 'badLine', message: line.slice(0, 200) })
      return
    }
    const call = this.answeredCall(record)
    if (call && record.event === 'error') {
      const { code, message } = errorOf(record)
      call.reject(new HelperError(code, message || 'helper error', record))
    } else if (call) {
      call.resolve(record)
    } else if (record.event === 'error') {
      this.emit('problem', errorOf(record))
    } else {
      if (record.event === 'ready') {
        this.ready = record as HelperRecord & HeardEvents['ready']
        this.state = 'ready'
        this.watch()
      }
      this.emit(record.event as keyof HeardEvents, record as never)
    }
  }

  /** Takes the call that a line answers off the list. */
  private answeredCall(record: HelperRecord): PendingCall | undefined {
    // The report of an edit carries the id that its watch was asked for with, and answers nothing.
    if (typeof record.id !== 'string' || record.event === 'postPasteEdited') return undefined
    const call = this.pending.get(record.id)
    clearTimeout(call?.timer)
    this.pending.delete(record.id)
    return call
  }

  private emit<Name extends keyof HeardEvents>(event: Name, record: HeardEvents[Name]): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) {
      try {
        listener(record as never)
      } catch (error) {
        this.options.log(`helper listener for ${event} threw: ${error}`)
      }
    }
  }

  /** A helper that hangs keeps the whole desktop's keys to itself, even when nobody wants anything of it. */
  private watch(): void {
    const child = this.child!
    const { watchMs, pingTimeoutMs, isAway } = this.options
    let saved = 0
    clearInterval(this.watchTimer)
    this.watchTimer = setInterval(() => {
      if (saved < LOOKS_SAVED && isAway()) {
        saved++
        return
      }
      saved = 0
      // Opening a headset's microphone may hold up a healthy one for a second or two.
      void this.checkAlive(child, 2 * pingTimeoutMs)
    }, watchMs)
  }

  /** Kills a helper that doesn't even answer a ping, for example one that hangs in a system call. */
  private async checkAlive(child: ChildProcess, patienceMs = this.options.pingTimeoutMs): Promise<void> {
    if (this.child !== child || this.checking) return
    this.checking = true
    try {
      await this.call('ping', {}, patienceMs)
    } catch {
      if (this.child === child) {
        this.options.log('the helper stopped answering; restarting it')
        child.kill('SIGKILL')
      }
    }
    this.checking = false
  }
}

/** Null for anything but a JSON object with an event's name. */
export function parseLine(line: string): HelperRecord | null {
  try {
    const record = JSON.parse(line)
    if (typeof record?.event !== 'string') return null
    return typeof record.id === 'number' ? { ...record, id: String(record.id) } : record
  } catch {
    return null
  }
}

const errorOf = ({ code, message }: HelperRecord) => ({
  code: typeof code === 'string' ? code : 'error',
  message: typeof message === 'string' ? message : '',
})
