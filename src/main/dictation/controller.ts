import { randomUUID } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { basename } from 'node:path'
import { onLocaleChange } from '../../shared/i18n'
import { systemClock } from '../clock'
import { messageOf } from '../message-of'
import type { DictationText } from '../service/dictation'
import { type Desk, type DictationContext, newContext } from './context'
import type { DictationDeps, DictationPractice, Tuning } from './deps'
import { saveToHistory } from './history'
import { Inserter } from './insertion'
import { Keys } from './keys'
import { Leftovers } from './leftovers'
import { LiveBar } from './live'
import { LiveRoad, withdraw } from './live-upload'
import {
  type BarAction,
  type DictationEffect,
  type DictationEvent,
  type DictationRecording,
  type DictationState,
  IDLE,
  idOf,
  isOnlyPress,
  reduce,
  showTimeOf,
} from './machine'
import { Recorder } from './recording'
import { deleteRecording, giveUpRecording, noteRecording } from './recordings'
import { send } from './routes'
import { type DictationReport, type DictationTiming, reportOf, type TimingView, timingView } from './timing'

const KEPT_REPORTS = 200

/** Runs the dictations: feeds the rules with events, does what they ask, and shows the last one on the bar. */
export class DictationController {
  /** Those that aren't over, in the order in which they were spoken. The last one is on screen. */
  private readonly dictations = new Map<string, DictationState>()
  /** Texts that came before that of an earlier dictation. */
  private tooSoon: DictationEvent[] = []
  private readonly contexts = new Map<string, DictationContext>()
  private readonly timers = new Map<string, () => void>()
  private last: DictationTiming | null = null
  private practice: DictationPractice | null = null
  private resuming = Promise.resolve(0)
  private nextResuming: Promise<number> | null = null
  /** The last reports, newest last. */
  readonly reports: DictationReport[] = []

  private readonly desk: Desk
  private readonly tuning: Tuning
  private readonly newId: () => string
  private readonly live: LiveBar
  private readonly keys: Keys
  private readonly recorder: Recorder
  private readonly road: LiveRoad
  private readonly inserter: Inserter
  private readonly leftovers: Leftovers
  private readonly offs: Array<() => void>

  constructor(private readonly deps: DictationDeps) {
    const controller = this
    this.tuning = { ...deps.tuning }
    this.newId = deps.newId ?? randomUUID
    this.desk = {
      deps,
      clock: deps.clock ?? systemClock,
      tuning: this.tuning,
      get state() {
        return controller.current
      },
      get behind() {
        return [...controller.dictations.values()].at(-2) ?? IDLE
      },
      get practice() {
        return controller.practice
      },
      stateOf: (id) => this.stateOf(id),
      dispatch: (event) => this.dispatch(event),
      context: (id) => this.contexts.get(id),
    }
    this.live = new LiveBar(this.desk)
    this.keys = new Keys(this.desk, this.live, this.newId)
    this.road = new LiveRoad(this.desk, this.live)
    this.recorder = new Recorder(this.desk, this.live, this.road)
    this.inserter = new Inserter(this.desk)
    this.leftovers = new Leftovers(this.desk, (id) => this.contexts.has(id))
    mkdirSync(deps.recordingsDir, { recursive: true, mode: 0o700 })
    this.offs = this.listen()
    this.live.publish()
  }

  private listen(): Array<() => void> {
    const { deps, keys, live, recorder, road } = this
    const { helper } = deps
    return [
      helper.on('gesture', ({ kind }) => keys.gesture(kind)),
      helper.on('shortcut', ({ name, down }) => keys.shortcut(name, down)),
      helper.on('escape', () => keys.escape()),
      helper.on('recordingReady', (record) => recorder.firstSound(record)),
      helper.on('level', ({ db, speech }) => live.level(db, speech)),
      helper.on('audioFrame', (record) => road.frame(record)),
      helper.on('segment', (record) => road.segment(record)),
      helper.on('recordingStopped', (record) => recorder.stoppedByItself(record)),
      helper.on('postPasteEdited', (record) => deps.onPostPasteEdited?.(record)),
      helper.on('ready', () => keys.keepEscape(this.isUnderWay, true)),
      helper.on('exit', () => this.helperExited()),
      onLocaleChange(() => live.publish()),
    ]
  }

  private helperExited(): void {
    // The next helper numbers the fields anew.
    for (const context of this.contexts.values()) context.element = undefined
    this.recorder.helperExited()
  }

  /** The one on screen. */
  get current(): DictationState {
    return [...this.dictations.values()].at(-1) ?? IDLE
  }

  /** A press on the bar, or a start or finish from elsewhere in the application. */
  act(action: BarAction): void {
    const starts = action === 'dictate' || action === 'retry' || action === 'undo'
    if (starts && this.keys.refuseSignedOut()) return
    this.dispatch({ type: 'bar', action, ...(action === 'dictate' && { id: this.newId() }) })
  }

  /** The person signed out, or the service did that for them: then what they said waits until they are back. */
  endSession(isKept = false): void {
    const event = { type: 'sessionEnded', isKept } as const
    const onScreen = idOf(this.current)
    for (const id of [...this.dictations.keys()]) {
      this.step(event, this.stateOf(id))
      // One notice says it for all of them.
      if (id !== onScreen) this.step({ type: 'timeout', id }, this.stateOf(id))
    }
  }

  /** The press that has begun a dictation was meant for somebody else; answers how its key stands, if there is one. */
  drop(): { keyDown: boolean } | null {
    const { current: state } = this
    if (state.kind !== 'listening') return null
    this.dispatch({ type: 'abandonPractice', id: state.id })
    return { keyDown: state.mode !== 'handsFree' }
  }

  /** While true, keys and shortcuts are somebody else's. */
  setSuspended(on: boolean): void {
    this.keys.suspended = on
  }

  /** The next dictations go to `practice`, until null is set; one that goes to another practice is given up. */
  setPractice(practice: DictationPractice | null): void {
    const before = this.practice
    if (practice === before) return
    this.practice = practice
    const context = this.contexts.get(idOf(this.current) ?? '')
    if (before && context?.practice === before) {
      this.dispatch({ type: 'abandonPractice', id: context.id, isKept: context.noted })
    }
  }

  /** Test runs: the helper plays a file in place of the microphone. */
  setSourceFile(sourceFile?: string, sourcePace?: number): void {
    Object.assign(this.tuning, { sourceFile, sourcePace })
  }

  /** Test runs: `paste` stands for the paste keys. */
  setTestPaste(paste: (() => unknown) | null): void {
    this.inserter.testPaste = paste
    if (paste) this.tuning.insertRoute = undefined
  }

  /** Keeps the connection to the service open between dictations. */
  async warm(): Promise<void> {
    await this.deps.sessions()?.warm?.()
  }

  /**
   * Finishes what waits on disk for the person; answers how many dictations were saved. Asked for whenever it may work
   * now: they signed in, the service answered, a dictation was saved.
   */
  resumePending(): Promise<number> {
    const { current } = this
    // Whoever has signed in needn't read on that they are signed out.
    if (current.kind === 'failed' && current.reason === 'signedOut' && this.deps.signedIn()) {
      this.dispatch({ type: 'timeout', id: current.id })
    }
    // One that runs already may have begun for somebody else, or before the newest was left behind.
    this.nextResuming ??= this.resuming.then(() => {
      this.nextResuming = null
      this.resuming = this.leftovers.finish().catch((error) => {
        this.deps.log(`looking for dictations that were left behind failed: ${messageOf(error)}`)
        return 0
      })
      return this.resuming
    })
    return this.nextResuming
  }

  get lastStopAt(): number | null {
    return this.last?.stopAt ?? null
  }

  /** How the last dictation went, counted from its stop. */
  get timing(): TimingView | null {
    return this.last && timingView(this.last)
  }

  dispose(): void {
    for (const off of this.offs) off()
    for (const cancel of this.timers.values()) cancel()
    for (const context of this.contexts.values()) {
      context.cancelStart?.()
      context.stream?.cancel()
    }
    this.live.dispose()
  }

  private dispatch(event: DictationEvent): void {
    if (this.comesTooSoon(event)) {
      this.tooSoon.push(event)
      return
    }
    const id = 'id' in event ? event.id : undefined
    const own = id ? this.dictations.get(id) : undefined
    // Nobody has seen yet what became of an earlier one.
    if (event.type === 'timeout' && own !== this.current) return
    this.step(event, this.makesRoom(event) ? IDLE : (own ?? this.current))
  }

  /**
   * Nobody waits for one text before they say the next, and not a word of that may be lost. What was cancelled can be
   * brought back for as long as the press may only be a character's.
   */
  private makesRoom(event: DictationEvent): boolean {
    const { current: state } = this
    if (this.practice || reduce(IDLE, event).state.kind !== 'listening') return false
    return state.kind === 'cancelled' || (isOnItsWay(state) && reduce(state, event).state === state)
  }

  /** Once the next dictation has begun for certain, nobody brings back what was cancelled before it. */
  private dropCancelled(): void {
    if (this.current.kind !== 'listening' || isOnlyPress(this.current)) return
    for (const [id, state] of this.dictations) {
      if (state.kind === 'cancelled') this.step({ type: 'timeout', id }, state)
    }
  }

  /** Texts land in the order in which they were spoken. */
  private comesTooSoon(event: DictationEvent): boolean {
    if (event.type !== 'serviceOk') return false
    for (const [id, state] of this.dictations) {
      if (id === event.id) return false
      if (isOnItsWay(state)) return true
    }
    return false
  }

  /** Takes one dictation further. Effects may bring further events before this returns. */
  private step(event: DictationEvent, before: DictationState): void {
    const { state: after, effects } = reduce(before, event)
    const { current: onScreen } = this
    if (before.kind !== 'idle' && before.id !== idOf(after)) this.dictations.delete(before.id)
    if (after.kind !== 'idle') this.dictations.set(after.id, after)

    const context = this.contexts.get(idOf(before) ?? '')
    if (context) this.follow(context, before, after)
    if (after.kind !== before.kind) this.changed(before, after, event)
    this.keys.keepEscape(this.isUnderWay)
    if (this.current.kind !== 'listening') this.live.stop()
    for (const effect of effects) this.run(effect)
    if (context && !this.dictations.has(context.id)) this.leaveScreen(context)
    if (after.kind === 'idle' && before === onScreen) this.bringBack()
    this.dropCancelled()
    this.live.publish()
    if (isOnItsWay(before) && !isOnItsWay(after)) {
      for (const text of this.tooSoon.splice(0)) this.dispatch(text)
    }
  }

  /** The dictation before the one that is over shows again how it stands. */
  private bringBack(): void {
    const { current: state } = this
    if (state.kind === 'idle') return
    const { id, kind } = state
    const ms = showTimeOf(state)
    // Undo has been seen already, so that its time goes on.
    if (ms && !(kind === 'cancelled' && this.timers.has(id))) this.wait(id, ms)
    if (kind === 'done' && state.copied) this.with(id, (context) => this.inserter.copyAgain(context))
  }

  /** Somebody speaks, or what they said is still on its way. */
  get isUnderWay(): boolean {
    return this.current.kind === 'listening' || [...this.dictations.values()].some(isOnItsWay)
  }

  private stateOf(id: string): DictationState {
    return this.dictations.get(id) ?? IDLE
  }

  /** What a change means for the sound and the text that are on their way. */
  private follow(context: DictationContext, before: DictationState, after: DictationState): void {
    if (after.kind === 'listening' && after.id === context.id && after.feature !== context.feature) {
      // What is going out live doesn't ask for the feature; the recording will.
      context.feature = after.feature
      if (context.stream || context.session) withdraw(context)
      if (context.noted) noteRecording(this.desk, context)
    }
    if (after.kind === before.kind) return
    if (before.kind === 'sending') context.attempt?.abort()
    if (after.kind === 'cancelled') this.takeBack(context)
    if (after.kind === 'failed' && after.reason === 'signedOut') withdraw(context)
    if (before.kind === 'cancelled' && after.kind === 'sending') noteRecording(this.desk, context)
  }

  private changed(before: DictationState, after: DictationState, event: DictationEvent): void {
    this.deps.log(`dictation ${before.kind} → ${after.kind} (${event.type})`)
    const now = this.desk.clock.now()
    const context = this.contexts.get(idOf(after) ?? '')
    if (after.kind === 'sending' && context) {
      context.times ??= { id: after.id, stopAt: now }
      this.last = context.times
    }
    this.tellOutcome(after)
    if (after.kind !== 'done' && after.kind !== 'failed') return
    const times = context?.times
    if (!times) return
    if (after.kind === 'done') {
      times.doneAt ??= now
      times.firstTextAt ??= now
    }
    this.report(times, after.kind === 'failed' ? `failed: ${after.reason}` : undefined)
  }

  private tellOutcome(state: DictationState): void {
    const phase = OUTCOMES[state.kind]
    if (!phase || !this.deps.onOutcome) return
    const practised = this.practice ?? this.contexts.get(idOf(state) ?? '')?.practice
    const reason = state.kind === 'failed' ? { reason: state.reason } : {}
    try {
      this.deps.onOutcome({ phase, surface: practised ? 'app' : 'bar', ...reason })
    } catch {
      // Counting outcomes must not cost the person one.
    }
  }

  private report(times: DictationTiming, failure?: string): void {
    const report = reportOf(times, this.desk.clock.now(), failure)
    this.reports.push(report)
    if (this.reports.length > KEPT_REPORTS) this.reports.shift()
    this.deps.log(`dictation-report ${JSON.stringify(report)}`)
    this.deps.onReport?.(report)
  }

  /** Only what History has, or a later run will finish, outlives its dictation. */
  private leaveScreen(context: DictationContext): void {
    this.contexts.delete(context.id)
    context.stream?.cancel()
    if (!context.saved && !context.noted) void deleteRecording(context.path)
    if (context.noted) void this.resumePending()
  }

  private run(effect: DictationEffect): void {
    const work = this.work[effect.type] as (effect: DictationEffect) => unknown
    Promise.resolve(work(effect)).catch((error) =>
      this.deps.log(`dictation: ${effect.type} failed: ${messageOf(error)}`),
    )
  }

  /** What each effect asks for. None of it is waited for: its news comes back as events. */
  private readonly work: { [Type in DictationEffect['type']]: (effect: Effect<Type>) => unknown } = {
    startRecording: ({ id }) => this.recorder.start(this.open(id)),
    readSelection: ({ id }) => this.with(id, (context) => this.recorder.readSelection(context)),
    stopRecording: ({ id }) => this.with(id, (context) => this.recorder.stop(context)),
    discardRecording: ({ id }) => this.with(id, (context) => this.recorder.discard(context)),
    send: (what) => this.with(what.id, (context) => send(this.desk, context, what)),
    insert: (what) => this.with(what.id, (context) => this.inserter.insert(context, what)),
    save: ({ id, recording, text }) => this.with(id, (context) => this.save(context, recording, text)),
    deleteAudio: ({ path }) => {
      this.with(basename(path, '.wav'), (context) => this.takeBack(context))
      return deleteRecording(path)
    },
    timer: ({ id, ms }) => this.wait(id, ms),
    openSettings: () => this.deps.onOpenSettings(),
    openSignIn: () => this.deps.onOpenSignIn(),
  }

  private async save(
    context: DictationContext,
    recording: DictationRecording,
    text: DictationText,
  ): Promise<void> {
    if (await saveToHistory(this.desk, context, recording, text)) await this.resumePending()
  }

  /** The person doesn't want it any more: neither now nor after a crash. */
  private takeBack(context: DictationContext): void {
    withdraw(context)
    giveUpRecording(this.desk, context)
  }

  private with(id: string, use: (context: DictationContext) => unknown): void {
    const context = this.contexts.get(id)
    if (context) use(context)
  }

  private open(id: string): DictationContext {
    const context = newContext(this.desk, id, this.practice)
    if (this.current.kind === 'listening') context.feature = this.current.feature
    this.contexts.set(id, context)
    return context
  }

  /** Each dictation has one timer. */
  private wait(id: string, ms: number): void {
    this.timers.get(id)?.()
    const cancel = this.desk.clock.after(ms, () => {
      this.timers.delete(id)
      this.dispatch({ type: 'timeout', id })
    })
    this.timers.set(id, cancel)
  }
}

const isOnItsWay = ({ kind }: DictationState) => kind === 'sending' || kind === 'inserting'

type Effect<Type extends DictationEffect['type']> = Extract<DictationEffect, { type: Type }>

const OUTCOMES: Partial<Record<DictationState['kind'], 'attempted' | 'succeeded' | 'failed'>> = {
  listening: 'attempted',
  done: 'succeeded',
  failed: 'failed',
}
