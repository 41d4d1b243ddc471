import { type KeyTest, PROBE_START, type PracticeEvent, type PracticeKind } from '../../shared/records/setup'
import type { DictationPractice } from '../dictation/deps'
import type { HelperLink } from '../helper/manager'
import { messageOf } from '../message-of'
import type { TargetApp } from '../service/dictation'
import { type Probe, type ProbeEvent, probeStep } from './key-test'

export interface SetupHostDeps {
  helper: Pick<HelperLink, 'call' | 'on'>
  suspendDictation(on: boolean): void
  /** Ends a dictation that listens, as if it had never begun; answers whether its key is still down, or null. */
  dropDictation(): { keyDown: boolean } | null
  setPractice(practice: DictationPractice | null): void
  isSignedIn(): boolean
  /** Frees the microphone. */
  beforeTest(): Promise<void>
  /** Where the test's sound goes until the test ends. */
  path: string
  /** Test runs: a recording in place of the microphone. */
  sourceFile?: string
  onProbe(probe: KeyTest): void
  onPractice(event: PracticeEvent): void
  onError(code: string, error: unknown): void
  log(line: string): void
}

const TICK_MS = 100
const CALL_MS = 5000
const MAX_SECONDS = 120
/** What a level stands for when it is the first, and at most. */
const LEVEL_MS = 50
const LONGEST_LEVEL_MS = 200

/** Where the service believes that a practice is written. */
const PRACTICE_APP: Record<PracticeKind, TargetApp> = {
  email: { name: 'Mail', bundleId: 'com.apple.mail' },
  list: { name: 'Notes', bundleId: 'com.apple.Notes' },
}

interface Run {
  probe: Probe
  isRecording: boolean
  lastLevelAt: number | null
  ends: Array<() => void>
}

/** What the first run needs of the helper and of dictation: the test of the key, and the two practices. */
export class SetupHost {
  practicing: PracticeKind | null = null
  private run: Run | null = null
  /** Counts starts and stops, so that a start finds out that something came after it. */
  private wish = 0
  /** The last test's recording is being ended. */
  private stopping: Promise<void> = Promise.resolve()

  constructor(private readonly deps: SetupHostDeps) {}

  get testing(): boolean {
    return this.run !== null
  }

  /** Begins a new test of the key and the microphone, in place of the one that runs. */
  async testStart(): Promise<void> {
    const { helper, isSignedIn, beforeTest, suspendDictation } = this.deps
    const stopped = this.testStop()
    const { wish } = this
    await stopped
    await beforeTest()
    if (wish !== this.wish || !isSignedIn()) return

    // Whoever was quicker than the test has pressed the key for it.
    const dropped = this.deps.dropDictation()
    suspendDictation(true)
    const run: Run = { probe: PROBE_START, isRecording: false, lastLevelAt: null, ends: [] }
    this.run = run
    if (dropped) this.step({ type: 'key', down: true })
    if (dropped && !dropped.keyDown) this.step({ type: 'key', down: false })
    const timer = setInterval(() => {
      this.step({ type: 'tick', ms: TICK_MS })
      this.deps.onProbe(run.probe)
    }, TICK_MS)
    run.ends = [
      () => clearInterval(timer),
      helper.on('key', ({ down }) => {
        this.step({ type: 'key', down })
        // There may be a microphone again.
        if (down) void this.record()
      }),
      helper.on('level', ({ db }) => this.hear(db)),
      helper.on('recordingStopped', () => {
        run.isRecording = false
        void this.record()
      }),
      helper.on('exit', () => {
        run.isRecording = false
        // Nobody will say that the key was let go.
        if (run.probe.verdict !== 'ok') run.probe = PROBE_START
      }),
      helper.on('ready', () => void this.record()),
    ]
    await this.record()
  }

  async testStop(): Promise<void> {
    this.wish += 1
    const { run } = this
    if (run) {
      this.run = null
      for (const end of run.ends) end()
      if (run.isRecording) {
        const cancelled = this.deps.helper.call('cancelRecording', {}, CALL_MS)
        this.stopping = cancelled.then(
          () => {},
          () => {},
        )
      }
      this.deps.suspendDictation(false)
    }
    await this.stopping
  }

  practiceStart(kind: PracticeKind): void {
    this.practicing = kind
    this.deps.setPractice({
      kind,
      app: PRACTICE_APP[kind],
      onText: ({ formatted, raw }) => this.deps.onPractice({ kind: 'text', practice: kind, formatted, raw }),
      onFailed: (message, heard) => this.deps.onPractice({ kind: 'failed', practice: kind, message, heard }),
    })
  }

  /** The bar says why there is no text; the setup says it, too. */
  practiceFailed(message: string): void {
    const { practicing: practice } = this
    if (practice) this.deps.onPractice({ kind: 'failed', practice, message })
  }

  practiceStop(): void {
    // Quick notes practise, too; theirs stays.
    if (!this.practicing) return
    this.practicing = null
    this.deps.setPractice(null)
  }

  async dispose(): Promise<void> {
    this.practiceStop()
    await this.testStop()
  }

  /** Test runs: as if the key had been held in silence. */
  simulateQuiet(): boolean {
    if (!this.run) return false
    const held = { keyDown: false, toggledOn: false, heldMs: 2600, heardHeldMs: 0 }
    this.run.probe = { ...this.run.probe, ...held, verdict: 'quiet' }
    this.deps.onProbe(this.run.probe)
    return true
  }

  private step(event: ProbeEvent): void {
    if (this.run) this.run.probe = probeStep(this.run.probe, event)
  }

  private hear(db: number): void {
    const { run } = this
    if (!run) return
    const now = performance.now()
    const ms = run.lastLevelAt === null ? LEVEL_MS : Math.min(LONGEST_LEVEL_MS, now - run.lastLevelAt)
    run.lastLevelAt = now
    this.step({ type: 'level', db, ms })
  }

  /** The helper only tells levels while it records. */
  private async record(): Promise<void> {
    const { run } = this
    if (!run || run.isRecording || !this.deps.isSignedIn()) return
    run.isRecording = true
    const { helper, path, sourceFile, log, onError } = this.deps
    try {
      const wanted = { path, maxSeconds: MAX_SECONDS, startCue: false, sourceFile }
      await helper.call('startRecording', wanted, CALL_MS)
    } catch (error) {
      if (this.run !== run) return
      run.isRecording = false
      log(`the setup probe could not record: ${messageOf(error)}`)
      onError('probe_record_failed', error)
    }
  }
}
