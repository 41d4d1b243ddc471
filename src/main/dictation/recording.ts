import type { HelperEvents, HelperFields, HelperRecording } from '@ravvel/contract/helper'
import { hotkeySharesModifierWithShortcuts } from '../../shared/shortcuts'
import type { HelperError } from '../helper/manager'
import { helperPermissionStatus } from '../helper/microphone'
import { MAX_RECORDING_SECONDS } from './bar'
import { codeOf, type Desk, type DictationContext, type Focus, readFocus, readSelected } from './context'
import type { LiveBar } from './live'
import { keepPrivate, type LiveRoad, withdraw } from './live-upload'
import { isOnlyPress, type SelectionRead } from './machine'
import { deleteRecording, forgetRecording, giveUpRecording, noteRecording } from './recordings'
import { salvage } from './wav'

const HELPER_MS = 5000
/** What is said while the finger leaves the key. */
const TAIL_MS = 280
/** A press that becomes a shortcut or a letter within this time never opens the microphone. */
const SHARED_MODIFIER_MS = 55
const SHORTEST_SALVAGE_MS = 300
/** What is on disk may lack a recording's last moment; more than that, and the person has to know. */
const UNNOTICED_MS = 1000

/** Starts, stops and throws away recordings. */
export class Recorder {
  /** Whose recording the helper is making now. */
  private recording: DictationContext | null = null
  /** Whose recording has ended, but hasn't been told to the dictation yet. */
  private readonly stopping = new Set<DictationContext>()
  /** The last recording that went on for a moment after its end. */
  private inTail: DictationContext | null = null
  /** The next recording's start, while the last one still takes in its tail. */
  private nextStart: (() => void) | null = null
  /** The last sound came from a Bluetooth headset. */
  private isBluetooth = false

  constructor(
    private readonly desk: Desk,
    private readonly live: LiveBar,
    private readonly road: LiveRoad,
  ) {}

  start(context: DictationContext): void {
    this.live.reset()
    const focus = context.practice ? Promise.resolve(null) : this.noteFocus(context)
    const begin = () => {
      context.cancelStart = undefined
      // Sound doesn't say whose it is, so the tail has to end first.
      if (this.inTail && this.stopping.has(this.inTail)) this.startNext(context, begin)
      else void this.begin(context, focus)
    }
    if (!this.mayBecomeMore(context)) {
      begin()
    } else if (this.isBluetooth && this.live.mayBecomeLetter) {
      context.cancelStart = this.live.onceNoLetter(begin)
    } else {
      const ms = this.desk.tuning.sharedModifierStartDelayMs ?? SHARED_MODIFIER_MS
      context.cancelStart = this.desk.clock.after(ms, begin)
    }
  }

  private startNext(context: DictationContext, begin: () => void): void {
    this.nextStart = begin
    context.cancelStart = () => {
      this.nextStart = null
    }
  }

  /** Opening the microphone for a moment would switch a Bluetooth headset to its worse sound and back. */
  private mayBecomeMore(context: DictationContext): boolean {
    const { state, deps, tuning } = this.desk
    if (context.practice || tuning.sourceFile || !isOnlyPress(state)) return false
    const { hotkey, shortcuts } = deps.settings()
    return this.live.mayBecomeLetter || hotkeySharesModifierWithShortcuts(hotkey, shortcuts, process.platform)
  }

  private async noteFocus(context: DictationContext): Promise<Focus | null> {
    const focus = await readFocus(this.desk.deps, 0).catch((error) => {
      // On a busy computer the next look may tell. Until it does, the text would land in any window.
      if (codeOf(error) === 'timeout' && this.listensFor(context)) void this.noteFocus(context)
      return null
    })
    if (!focus) return null
    context.app = focus.app
    context.element = focus.element
    if (focus.secure) keepPrivate(context)
    if (context.noted) noteRecording(this.desk, context)
    return focus
  }

  private async begin(context: DictationContext, focus: Promise<Focus | null>): Promise<void> {
    if (!this.listensFor(context)) return
    const { deps, tuning } = this.desk
    const { sourceFile, sourcePace, maxSeconds = MAX_RECORDING_SECONDS } = tuning
    const fields: HelperFields<'startRecording'> = {
      path: context.path,
      maxSeconds,
      ...(sourceFile && { sourceFile, ...(sourcePace && { pace: sourcePace }) }),
      ...(this.live.owesCue(context.id) && { startCue: false }),
      ...this.road.open(context, focus),
    }
    this.recording = context
    try {
      const starting = deps.helper.call('startRecording', fields, HELPER_MS)
      noteRecording(this.desk, context)
      const answer = await starting
      context.encoding.resolve(answer.streamEncoding === 'ogg_opus' ? 'ogg_opus' : 'pcm16')
      if (this.listensFor(context)) this.live.expectAudio(context.id)
    } catch (error) {
      this.startFailed(context, error)
    }
  }

  private startFailed(context: DictationContext, error: unknown): void {
    const { deps } = this.desk
    if (this.recording === context) this.recording = null
    withdraw(context)
    forgetRecording(context)
    let code = codeOf(error, 'engineFailed')
    // The helper may still open the microphone, for nobody.
    if (code === 'timeout' && !this.recording)
      deps.helper.call('cancelRecording', {}, HELPER_MS).catch(() => {})
    const status = code === 'permissionDenied' ? helperPermissionStatus(error as HelperError) : undefined
    if (code === 'permissionDenied' && deps.bundleChanged()) code = 'appUpdated'
    deps.log(`startRecording failed: ${code}${status ? ` (${status})` : ''}`)
    this.desk.dispatch({ type: 'recordingFailed', id: context.id, code, status })
  }

  async stop(context: DictationContext): Promise<void> {
    const { cancelStart } = context
    if (!cancelStart && this.recording !== context) return
    const listenedMs = this.live.recordedMs()
    this.end(context)
    if (cancelStart) {
      cancelStart()
      context.cancelStart = undefined
      this.stopped(context, 0)
      return
    }
    const { deps, tuning } = this.desk
    const hurried = this.desk.stateOf(context.id).kind !== 'sending' || this.live.silentEnd === context.id
    const tailMs = hurried ? 0 : (tuning.tailMs ?? TAIL_MS)
    if (tailMs) this.inTail = context
    try {
      const answer = await deps.helper.call('stopRecording', tailMs ? { tailMs } : {}, HELPER_MS)
      this.heard(context, answer)
    } catch (error) {
      // When the recording reached its limit just before, the helper has told so itself.
      await this.useWhatIsOnDisk(context, codeOf(error), listenedMs)
    }
  }

  /** The helper stopped by itself, as at the recording's limit. */
  stoppedByItself(record: HelperRecording): void {
    const candidates = [...this.stopping, ...(this.recording ? [this.recording] : [])]
    const context = candidates.find(({ path }) => path === record.path) ?? candidates.at(-1)
    if (!context) return
    this.end(context)
    this.heard(context, record)
  }

  /** The helper's process ended. */
  helperExited(): void {
    const context = this.recording
    if (!context) return
    this.end(context)
    void this.useWhatIsOnDisk(context, 'helperExited')
  }

  private end(context: DictationContext): void {
    if (this.recording === context) this.recording = null
    this.stopping.add(context)
  }

  private heard(context: DictationContext, { seconds, speechMs, reason }: HelperRecording): void {
    if (typeof speechMs === 'number') context.speechMs = speechMs
    const unheard = speechMs === 0 && this.live.silentEnd === context.id
    const durationMs = unheard ? 0 : Math.round(seconds * 1000)
    this.stopped(context, durationMs, reason)
  }

  /** `listenedMs`: for how long the person spoke, when they ended it themselves. */
  private async useWhatIsOnDisk(
    context: DictationContext,
    code: string,
    listenedMs = Number.POSITIVE_INFINITY,
  ): Promise<void> {
    if (!this.stopping.has(context)) return
    const durationMs = await salvage(context.path).catch(() => null)
    if (durationMs !== null && durationMs >= SHORTEST_SALVAGE_MS) {
      this.desk.deps.log(
        `dictation ${context.id}: the helper gave no recording (${code}); using what is on disk`,
      )
      this.stopped(context, durationMs, durationMs < listenedMs - UNNOTICED_MS ? code : 'stopped')
    } else if (this.hasStopped(context)) {
      withdraw(context)
      forgetRecording(context)
      this.desk.dispatch({ type: 'recordingFailed', id: context.id, code })
    }
  }

  /** Tells the dictation once that its recording has ended. */
  private stopped(context: DictationContext, durationMs: number, reason = 'stopped'): void {
    if (!this.hasStopped(context)) return
    const { id, path } = context
    // The next dictation began before the stop of this cancelled one was answered.
    if (!this.desk.context(id) && !context.noted) void deleteRecording(path)
    this.desk.dispatch({ type: 'recordingStopped', id, reason, recording: { path, durationMs } })
  }

  /** Makes room for the next recording; answers false when this one's end is known already. */
  private hasStopped(context: DictationContext): boolean {
    if (!this.stopping.delete(context)) return false
    const start = this.nextStart
    this.nextStart = null
    start?.()
    return true
  }

  async discard(context: DictationContext): Promise<void> {
    context.cancelStart?.()
    context.cancelStart = undefined
    context.attempt?.abort()
    withdraw(context)
    if (context.noted) giveUpRecording(this.desk, context)
    if (this.recording === context) {
      this.recording = null
      await this.desk.deps.helper.call('cancelRecording', {}, HELPER_MS).catch(() => {})
    }
    await deleteRecording(context.path)
  }

  firstSound(record: HelperEvents['recordingReady']): void {
    const { firstSampleMs, droppedZeroMs = 0, isBluetooth = false, fallback = false } = record
    this.isBluetooth = isBluetooth
    const context = this.recording
    if (!context || !this.listensFor(context)) return
    this.desk.deps.log(
      `recordingReady ${context.id}: firstSample=${firstSampleMs}ms droppedZero=${droppedZeroMs}ms bt=${isBluetooth} fallback=${fallback}`,
    )
    this.live.audioReady(context.id)
  }

  /** Reads the text that an edit changes: the selection, or the whole field without one. */
  async readSelection(context: DictationContext): Promise<void> {
    context.selection = this.selectionOf(context)
    const selection = await context.selection
    this.desk.dispatch({ type: 'selection', id: context.id, selection })
  }

  private async selectionOf(context: DictationContext): Promise<SelectionRead> {
    const { deps } = this.desk
    try {
      const answer = await readSelected(deps, true)
      const { text } = answer
      context.editWholeField = answer.wholeField === true
      context.replaces = text.length
      return { ok: true, text, editable: answer.editable }
    } catch (error) {
      const code = codeOf(error)
      deps.log(`reading the selection failed: ${code}`)
      return { ok: false, code }
    }
  }

  private listensFor({ id }: DictationContext): boolean {
    const { state } = this.desk
    return state.kind === 'listening' && state.id === id
  }
}
