import { hotkeyTypesCharacters } from '../../shared/shortcuts'
import { MAX_RECORDING_SECONDS, viewFor } from './bar'
import type { Desk } from './context'

/** A level above it is loud; the wave shows it as 0, and 40 dB more as 1. */
const FLOOR_DB = -50
const RANGE_DB = 40
const WAVE_LEVELS = 9
const WAVE_STALE_MS = 200
const QUIET_MS = 2000
const READY_FALLBACK_MS = 1400
const TICK_MS = 250
const SILENCE_LIMIT_MS = 300_000
const LAST_MINUTE_SECS = 60
const EDIT_MAX_SECONDS = 60
const SOLO_HOLD_REVEAL_MS = 220

/**
 * The bar while a dictation listens: its clock, its wave, its limits, and what of it the person may see yet. A
 * key that also types characters may only be on its way to an é, so the bar waits a moment before it moves.
 */
export class LiveBar {
  /** The dictation that silence ended. */
  silentEnd: string | null = null

  private startedAt = 0
  private secs = 0
  private levels: number[] = []
  private quiet = false
  private secondsLeft: number | null = null
  private loudAt = 0
  /** In the recording's own time. */
  private lastSpeechAt = 0

  private reveal: Reveal | null = null
  private lastView = ''
  private stopTick = nothing
  private stopWave = nothing
  private stopWaiting = nothing

  constructor(private readonly desk: Desk) {}

  /** A recording begins: nothing is heard yet. */
  reset(): void {
    this.stop()
    this.startedAt = this.loudAt = this.desk.clock.elapsed()
    this.lastSpeechAt = 0
    this.secs = 0
    this.levels = []
    this.quiet = false
    this.secondsLeft = null
  }

  /** Ends everything that moves. */
  stop(): void {
    this.stopWaiting()
    this.stopTick()
    this.stopWave()
  }

  dispose(): void {
    this.stop()
    this.dropReveal()
  }

  /** The helper records; without word of the first sound, it counts as heard after a while. */
  expectAudio(id: string): void {
    this.stopWaiting = this.desk.clock.after(READY_FALLBACK_MS, () => this.audioReady(id))
  }

  audioReady(id: string): void {
    const { state } = this.desk
    if (state.kind !== 'listening' || state.id !== id || state.audioReady) return
    this.reset()
    this.stopTick = this.desk.clock.after(TICK_MS, this.tick)
    this.desk.dispatch({ type: 'audioReady', id })
  }

  level(db: number, speech?: boolean): void {
    const { state, clock } = this.desk
    if (state.kind !== 'listening') return
    this.audioReady(state.id)
    const now = clock.elapsed()
    const loud = db > FLOOR_DB
    if (speech ?? loud) this.lastSpeechAt = this.recordedMs()
    if (loud) this.loudAt = now
    this.quiet = now - this.loudAt >= QUIET_MS

    const level = Number.isFinite(db) ? Math.min(1, Math.max(0, (db - FLOOR_DB) / RANGE_DB)) : 0
    this.levels = level > 0 ? [...this.levels, level].slice(-WAVE_LEVELS) : []
    this.stopWave()
    if (level > 0) {
      this.stopWave = clock.after(WAVE_STALE_MS, () => {
        this.levels = []
        this.publish()
      })
    }
    this.publish()
  }

  private readonly tick = (): void => {
    const { state, clock } = this.desk
    if (state.kind !== 'listening') return
    this.stopTick = clock.after(TICK_MS, this.tick)
    this.secs = Math.floor(this.recordedMs() / 1000)
    this.quiet = clock.elapsed() - this.loudAt >= QUIET_MS
    if (state.feature === 'edit' && this.secs >= EDIT_MAX_SECONDS) {
      this.desk.dispatch({ type: 'bar', action: 'finish' })
    } else {
      this.watchLimits(state.id, state.mode === 'handsFree')
    }
    this.publish()
  }

  private watchLimits(id: string, handsFree: boolean): void {
    if (handsFree && this.recordedMs() - this.lastSpeechAt >= SILENCE_LIMIT_MS) {
      this.secondsLeft = null
      this.silentEnd = id
      this.desk.deps.log('5 minutes with no speech: the dictation ends')
      this.desk.dispatch({ type: 'bar', action: 'finish' })
      return
    }
    const left = (this.desk.tuning.maxSeconds ?? MAX_RECORDING_SECONDS) - this.secs
    this.secondsLeft = left <= LAST_MINUTE_SECS ? left : null
  }

  /** A test's file that is played faster is recorded faster, too. */
  recordedMs(): number {
    const { sourceFile, sourcePace = 1 } = this.desk.tuning
    return (this.desk.clock.elapsed() - this.startedAt) * (sourceFile ? sourcePace : 1)
  }

  /** The dictation key went down: the bar stays at rest until the press is known to be no character's. */
  holdBack(id: string): void {
    const { state, deps, tuning, clock } = this.desk
    this.dropReveal()
    const ms = tuning.soloHoldRevealMs ?? SOLO_HOLD_REVEAL_MS
    const { hotkey, soundEffects } = deps.settings()
    if (ms <= 0 || !hotkeyTypesCharacters(hotkey)) return
    if (state.kind === 'listening') return
    const cancel = clock.after(ms, () => this.show())
    this.reveal = { id, hidden: true, cueOwed: soundEffects !== false, act: nothing, cancel }
  }

  /** The key was let go with nothing else pressed, or has been down for long enough. */
  show(): void {
    if (!this.reveal?.hidden) return
    this.reveal.cancel()
    this.reveal.hidden = false
    this.publish()
  }

  /** Where AltGr is the dictation key, each letter that is typed with it begins like a dictation. */
  get mayBecomeLetter(): boolean {
    const { deps } = this.desk
    return deps.settings().hotkey === 'rightAlt' && deps.altGrTypes() && this.isHidden()
  }

  /** Does something as soon as the press is known to be no letter's; answers what calls that off. */
  onceNoLetter(act: () => void): () => void {
    const { reveal } = this
    if (!reveal || !this.mayBecomeLetter) {
      act()
      return nothing
    }
    const callOff = () => {
      reveal.act = nothing
    }
    reveal.act = () => {
      callOff()
      act()
    }
    return callOff
  }

  /** Whether the start's sound is left to us, since the helper would play it too early. */
  owesCue(id: string): boolean {
    return this.reveal?.id === id && this.reveal.cueOwed
  }

  publish(): void {
    const { state, deps } = this.desk
    const hidden = this.isHidden()
    if (!hidden) {
      this.playOwedCue()
      this.reveal?.act()
    }
    const { secs, levels, quiet, secondsLeft } = this
    const live = { secs, levels, quiet, secondsLeft, hotkey: deps.hotkeyLabel() }
    const view = viewFor(hidden ? this.desk.behind : state, live)
    const text = JSON.stringify(view)
    if (text === this.lastView) return
    this.lastView = text
    deps.onView(view, state)
  }

  private isHidden(): boolean {
    const { state } = this.desk
    if (!this.reveal) return false
    if (state.kind !== 'listening' || state.id !== this.reveal.id) {
      this.dropReveal()
      return false
    }
    return this.reveal.hidden && state.mode === 'pending' && !state.origin
  }

  private playOwedCue(): void {
    const { state, deps } = this.desk
    if (!this.reveal?.cueOwed || state.kind !== 'listening' || !state.audioReady) return
    this.reveal.cueOwed = false
    deps.helper.call('playCue', { kind: 'start' }).catch(nothing)
  }

  private dropReveal(): void {
    this.reveal?.cancel()
    this.reveal = null
  }
}

interface Reveal {
  id: string
  hidden: boolean
  /** The start's sound is still to be played. */
  cueOwed: boolean
  /** What is done once the bar shows the dictation. */
  act: () => void
  cancel: () => void
}

function nothing(): void {}
