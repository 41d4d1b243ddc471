import type { MicTestProblem, MicTestState } from '../../shared/records/settings'
import { HelperError, type HelperLink } from '../helper/manager'

/** The quietest level that shows, and how far above it the meter is full, in decibels. */
const LEVEL_FLOOR = -55
const LEVEL_SPAN = 47
/** Without any sound for this long, the person is told. */
const QUIET_MS = 2500
/** Without a report for this long, the meter falls to nothing. */
const STALE_MS = 450
const CALL_MS = 5000
const TICK_MS = 100

interface Run {
  /** The page that started it. */
  owner: number
  id: string
  send: (state: MicTestState) => void
  lastSignalAt: number
  lastFrameAt: number
  level: number
  quiet: boolean
  /** Ticks once the helper has opened the microphone. */
  timer?: NodeJS.Timeout
  stopping?: { done: Promise<void>; state: MicTestState }
}

/**
 * Lets the person see whether their microphone hears them. Dictation rests from `start` until the run is over, and
 * each run ends with exactly one last state, whatever ended it.
 */
export class MicrophoneTestHost {
  private run: Run | null = null

  constructor(
    private readonly helper: Pick<HelperLink, 'call' | 'on'>,
    private readonly suspendDictation: (on: boolean) => void,
    private readonly now: () => number = Date.now,
  ) {
    helper.on('micTestLevel', ({ probeId, db }) => this.hear(probeId, db))
    helper.on('micTestEnded', ({ probeId, reason }) => this.end(probeId, reason))
    helper.on('exit', () => {
      if (this.run) this.finish(this.run, this.run.stopping?.state ?? failure('failed'))
    })
  }

  get active(): boolean {
    return this.run !== null
  }

  updatePermission(microphone: string): void {
    if (!this.run || microphone === 'granted' || microphone === 'unknown') return
    const problem = LOST_PERMISSION[microphone] ?? 'permissionDenied'
    void this.stopRun(this.run, failure(problem))
  }

  /** `uid` names the microphone; null is the system's own choice. */
  start(owner: number, id: string, uid: string | null, send: Run['send']): 'busy' | null {
    if (this.run) return 'busy'
    const now = this.now()
    this.run = { owner, id, send, lastSignalAt: now, lastFrameAt: now, level: 0, quiet: false }
    this.suspendDictation(true)
    void this.begin(this.run, uid)
    return null
  }

  /** Stops the test, unless it is another page's or another one. */
  async stop(owner?: number, id?: string): Promise<void> {
    const { run } = this
    if (!run || (owner ?? run.owner) !== run.owner || (id ?? run.id) !== run.id) return
    await this.stopRun(run, { phase: 'idle' })
  }

  private async begin(run: Run, uid: string | null): Promise<void> {
    const goesOn = () => this.run === run && !run.stopping
    try {
      await this.helper.call('startMicTest', { probeId: run.id, uid }, CALL_MS)
    } catch (error) {
      if (!goesOn()) return
      const state = failure(problemFor(error))
      // A helper that answers late has the microphone open by then.
      if (error instanceof HelperError && error.code === 'timeout') await this.stopRun(run, state)
      else this.finish(run, state)
      return
    }
    if (!goesOn()) return
    run.lastSignalAt = this.now()
    run.timer = setInterval(() => this.tick(run), TICK_MS)
    this.publish(run)
  }

  private hear(probeId: string, db: number): void {
    const { run } = this
    if (!run?.timer || run.id !== probeId || run.stopping) return
    run.lastFrameAt = this.now()
    run.level = Number.isFinite(db) ? Math.min(1, Math.max(0, (db - LEVEL_FLOOR) / LEVEL_SPAN)) : 0
    if (run.level > 0) run.lastSignalAt = run.lastFrameAt
    this.publish(run)
  }

  /** A microphone that says nothing, or nothing any more, has to show, too. */
  private tick(run: Run): void {
    const isStale = run.level > 0 && this.now() - run.lastFrameAt >= STALE_MS
    if (isStale || this.isQuiet(run) !== run.quiet) this.publish(run)
  }

  private isQuiet = (run: Run): boolean => this.now() - run.lastSignalAt >= QUIET_MS

  private publish(run: Run): void {
    if (this.now() - run.lastFrameAt >= STALE_MS) run.level = 0
    run.quiet = this.isQuiet(run)
    run.send({ phase: 'testing', level: run.level, quiet: run.quiet })
  }

  private end(probeId: string, reason: 'timeout' | 'deviceLost'): void {
    const { run } = this
    if (run?.id !== probeId) return
    if (!run.stopping) this.helper.call('stopMicTest', { probeId }, CALL_MS).catch(() => {})
    const ended: MicTestState = reason === 'timeout' ? { phase: 'timeout' } : failure('noInput')
    this.finish(run, run.stopping?.state ?? ended)
  }

  private stopRun(run: Run, state: MicTestState): Promise<void> {
    if (run.stopping) return run.stopping.done
    clearInterval(run.timer)
    const done = this.helper.call('stopMicTest', { probeId: run.id }, CALL_MS).then(
      () => this.finish(run, state),
      () => this.finish(run, failure('failed')),
    )
    run.stopping = { done, state }
    return done
  }

  private finish(run: Run, state: MicTestState): void {
    if (this.run !== run) return
    clearInterval(run.timer)
    this.run = null
    this.suspendDictation(false)
    run.send(state)
  }
}

const failure = (problem: MicTestProblem): MicTestState => ({ phase: 'error', problem })

const LOST_PERMISSION: Record<string, MicTestProblem> = {
  restricted: 'permissionRestricted',
  notDetermined: 'permissionNeeded',
}

const PROBLEMS: Record<string, MicTestProblem> = {
  permissionNeeded: 'permissionNeeded',
  permissionDenied: 'permissionDenied',
  permissionRestricted: 'permissionRestricted',
  alreadyRecording: 'busy',
  noDevice: 'noInput',
  noInput: 'noInput',
}

function problemFor(error: unknown): MicTestProblem {
  return (error instanceof HelperError && PROBLEMS[error.code]) || 'failed'
}
