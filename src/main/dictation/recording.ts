import { randomUUID } from 'node:crypto'
import type { StreamContext } from '@ravvel/contract/stream'
import { hotkeySharesModifierWithShortcuts } from '../../shared/shortcuts'
import type { HelperError } from '../helper/manager'
import { helperPermissionStatus } from '../helper/microphone'
import type { StreamMeta } from '../service/stream'
import { MAX_RECORDING_SECONDS } from './bar'
import {
  codeOf,
  type Desk,
  type DictationContext,
  type Focus,
  libraryOf,
  readFocus,
  targetOf,
  wordsOf,
} from './context'
import type { HelperRecord } from './deps'
import type { LiveBar } from './live'
import { EDIT_MAX_CHARS, type SelectionRead } from './machine'
import { deleteRecording, salvage } from './wav'

const HELPER_MS = 5000
const SELECTION_MS = 3000
/** What is said while the finger leaves the key. */
const TAIL_MS = 280
/** A press that becomes a shortcut within this time never opens the microphone. */
const SHARED_MODIFIER_MS = 55
/** How long the stream's first message waits for the application's name. */
const FOCUS_PATIENCE_MS = 80
const FRAME_GAP_MS = 2000
const SHORTEST_SALVAGE_MS = 300

/** Starts, stops and throws away recordings, and passes the sound on while it is recorded. */
export class Recorder {
  /** Whose recording the helper is making now. */
  private recording: DictationContext | null = null
  /** Whose stop the helper hasn't answered yet. */
  private stopping: DictationContext | null = null
  /** Whose frames are arriving, until the next recording begins. */
  private feeding: DictationContext | null = null
  private lastFrameAt = 0

  constructor(
    private readonly desk: Desk,
    private readonly live: LiveBar,
  ) {}

  start(context: DictationContext): void {
    this.live.reset()
    this.feeding = context
    this.lastFrameAt = 0
    const focus = context.practice ? Promise.resolve(null) : this.noteFocus(context)
    const begin = () => {
      context.cancelStart = undefined
      void this.begin(context, focus)
    }
    if (this.mayBecomeShortcut(context)) {
      const ms = this.desk.tuning.sharedModifierStartDelayMs ?? SHARED_MODIFIER_MS
      context.cancelStart = this.desk.clock.after(ms, begin)
    } else {
      begin()
    }
  }

  /** Opening the microphone for a moment would switch a Bluetooth headset to its worse sound and back. */
  private mayBecomeShortcut(context: DictationContext): boolean {
    const { state, deps, tuning } = this.desk
    if (context.practice || tuning.sourceFile) return false
    if (state.kind !== 'listening' || state.mode !== 'pending' || state.feature) return false
    const { hotkey, shortcuts } = deps.settings()
    return hotkeySharesModifierWithShortcuts(hotkey, shortcuts, process.platform)
  }

  private async noteFocus(context: DictationContext): Promise<Focus | null> {
    const focus = await readFocus(this.desk.deps, 0).catch(() => null)
    if (!focus) return null
    context.app = focus.app
    context.element = focus.element
    if (focus.secure) this.keepPrivate(context)
    return focus
  }

  /** A password field: a stream that was opened without knowing it is given up for an upload that says so. */
  private keepPrivate(context: DictationContext): void {
    context.secure = true
    if (context.announced) giveUpStream(context)
  }

  private async begin(context: DictationContext, focus: Promise<Focus | null>): Promise<void> {
    if (!this.listensFor(context)) return
    const { deps, tuning } = this.desk
    const { sourceFile, sourcePace, maxSeconds = MAX_RECORDING_SECONDS } = tuning
    const fields: HelperRecord = {
      path: context.path,
      maxSeconds,
      ...(sourceFile && { sourceFile, ...(sourcePace && { pace: sourcePace }) }),
      ...(this.live.owesCue(context.id) && { startCue: false }),
      ...this.openRoad(context, focus),
    }
    this.recording = context
    try {
      const answer = await deps.helper.call('startRecording', fields, HELPER_MS)
      context.encoding.resolve(answer.streamEncoding === 'ogg_opus' ? 'ogg_opus' : 'pcm16')
      if (this.listensFor(context)) this.live.expectAudio(context.id)
    } catch (error) {
      this.startFailed(context, error)
    }
  }

  /** Opens what will carry the sound while it is recorded, and answers what the helper has to do for it. */
  private openRoad(context: DictationContext, focus: Promise<Focus | null>): HelperRecord {
    const { deps } = this.desk
    if (context.practice || context.feature === 'edit') return {}
    const openStream = deps.stream()
    if (!openStream) return {}
    const sessionId = randomUUID()
    const meta = () => this.streamMeta(context, sessionId, focus)
    context.stream = openStream({ sessionId, meta, log: deps.log })
    context.streamed = true
    context.stream.open()
    void this.noteSurroundings(context, focus)
    return { streamFrames: true, streamEncoding: 'ogg_opus' }
  }

  private async streamMeta(
    context: DictationContext,
    sessionId: string,
    focus: Promise<Focus | null>,
  ): Promise<StreamMeta> {
    const patience = new Promise<void>((resolve) => {
      this.desk.clock.after(FOCUS_PATIENCE_MS, resolve)
    })
    const [encoding] = await Promise.all([context.encoding.promise, Promise.race([focus, patience])])
    const meta = await this.metaOf(context)
    context.announced = true
    return { sessionId, encoding, sampleRateHz: 16_000, ...meta, noLog: context.secure }
  }

  private async metaOf(context: DictationContext) {
    const { deps } = this.desk
    const { language, translateInto } = deps.settings()
    const library = await libraryOf(deps, context)
    return {
      language: language ?? undefined,
      locale: localeOf(deps.deviceLocale()),
      translateTo: context.feature === 'translate' ? translateInto : undefined,
      app: targetOf(context) ?? undefined,
      words: await wordsOf(deps, context),
      style: library?.style ?? undefined,
    }
  }

  /** Tells the stream what stands around the cursor. A password field's text is never read. */
  private async noteSurroundings(context: DictationContext, first: Promise<Focus | null>): Promise<void> {
    if ((await first)?.secure || !context.stream || !this.listensFor(context)) return
    const focus = await readFocus(this.desk.deps, 200).catch(() => null)
    if (!focus) return
    if (focus.secure) return this.keepPrivate(context)
    context.app ??= focus.app
    context.element ??= focus.element
    context.replaces = focus.text?.selected?.length
    const { text, windowTitle, url } = focus
    const surroundings: StreamContext = {
      beforeText: text?.before,
      afterText: text?.after,
      selectedText: text?.selected,
      windowTitle,
      url,
    }
    context.stream?.sendContextUpdate(surroundings)
  }

  private startFailed(context: DictationContext, error: unknown): void {
    const { deps } = this.desk
    if (this.recording === context) this.recording = null
    giveUpStream(context)
    let code = codeOf(error, 'engineFailed')
    // The helper may still open the microphone, for nobody.
    if (code === 'timeout') deps.helper.call('cancelRecording', {}, HELPER_MS).catch(() => {})
    const status = code === 'permissionDenied' ? helperPermissionStatus(error as HelperError) : undefined
    if (code === 'permissionDenied' && deps.bundleChanged()) code = 'appUpdated'
    deps.log(`startRecording failed: ${code}${status ? ` (${status})` : ''}`)
    this.desk.dispatch({ type: 'recordingFailed', id: context.id, code, status })
  }

  async stop(context: DictationContext): Promise<void> {
    if (context.cancelStart) {
      context.cancelStart()
      context.cancelStart = undefined
      return this.stopped(context, { durationMs: 0 })
    }
    if (this.recording !== context) return
    this.recording = null
    this.stopping = context
    const { state, deps, tuning } = this.desk
    const hurried = state.kind === 'cancelled' || this.live.silentEnd === context.id
    const tailMs = hurried ? 0 : (tuning.tailMs ?? TAIL_MS)
    try {
      const answer = await deps.helper.call('stopRecording', tailMs ? { tailMs } : {}, HELPER_MS)
      if (this.stopping === context) this.heard(context, answer)
    } catch (error) {
      // When the recording reached its limit just before, the helper has told so itself.
      if (this.stopping === context) await this.useWhatIsOnDisk(context, codeOf(error))
    }
  }

  /** The helper stopped by itself, as at the recording's limit. */
  stoppedByItself(record: HelperRecord): void {
    const candidates = [this.recording, this.stopping]
    const context = candidates.find((one) => one?.path === record.path) ?? this.recording ?? this.stopping
    if (context) this.heard(context, record)
  }

  /** The helper's process ended. */
  helperExited(): void {
    if (this.recording) void this.useWhatIsOnDisk(this.recording, 'helperExited')
  }

  private heard(context: DictationContext, { seconds, speechMs, reason }: HelperRecord): void {
    if (typeof speechMs === 'number') context.speechMs = speechMs
    const unheard = speechMs === 0 && this.live.silentEnd === context.id
    const durationMs = unheard ? 0 : Math.round(Number(seconds) * 1000)
    this.stopped(context, { durationMs, reason: String(reason) })
  }

  private async useWhatIsOnDisk(context: DictationContext, code: string): Promise<void> {
    const durationMs = await salvage(context.path).catch(() => null)
    if (durationMs !== null && durationMs >= SHORTEST_SALVAGE_MS) {
      this.desk.deps.log(
        `dictation ${context.id}: the helper gave no recording (${code}); using what is on disk`,
      )
      this.stopped(context, { durationMs })
    } else {
      this.letGo(context)
      this.desk.dispatch({ type: 'recordingFailed', id: context.id, code })
    }
  }

  private stopped(context: DictationContext, { durationMs = 0, reason = 'stopped' }): void {
    this.letGo(context)
    const { id, path } = context
    // The next dictation began before the stop of this cancelled one was answered.
    if (!this.desk.context(id)) void deleteRecording(path)
    this.desk.dispatch({ type: 'recordingStopped', id, reason, recording: { path, durationMs } })
  }

  private letGo(context: DictationContext): void {
    if (this.recording === context) this.recording = null
    if (this.stopping === context) this.stopping = null
  }

  async discard(context: DictationContext): Promise<void> {
    context.cancelStart?.()
    context.cancelStart = undefined
    context.attempt?.abort()
    giveUpStream(context)
    if (this.recording === context) {
      this.recording = null
      await this.desk.deps.helper.call('cancelRecording', {}, HELPER_MS).catch(() => {})
    }
    await deleteRecording(context.path)
  }

  frame(record: HelperRecord): void {
    const context = this.feeding
    if (!context) return
    const now = this.desk.clock.now()
    const gapMs = now - this.lastFrameAt
    if (this.lastFrameAt && gapMs > FRAME_GAP_MS && this.listensFor(context)) {
      this.desk.deps.log(`dictation ${context.id}: audio resumed after a ${gapMs} ms gap`)
    }
    this.lastFrameAt = now
    if (!context.stream) return

    const opus = record.encoding === 'ogg_opus'
    const data = opus ? record.data : (record.pcm16 ?? record.data)
    if (typeof data !== 'string' || data === '') return
    context.encoding.resolve(opus ? 'ogg_opus' : 'pcm16')
    const { samples } = record
    const durationMs = typeof samples === 'number' && samples >= 0 ? samples / 16 : undefined
    context.stream.pushFrame(Buffer.from(data, 'base64'), durationMs)
  }

  firstSound(record: HelperRecord): void {
    const context = this.recording
    if (!context || !this.listensFor(context)) return
    const { firstSampleMs, droppedZeroMs = 0, isBluetooth = false, fallback = false } = record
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
    const { helper, log } = this.desk.deps
    try {
      // One more than an edit takes, so that a longer selection is seen instead of cut.
      const fields = { maxChars: EDIT_MAX_CHARS + 1, fallbackToField: true }
      const answer = await helper.call('selection', fields, SELECTION_MS)
      const text = String(answer.text ?? '')
      context.editWholeField = answer.wholeField === true
      context.replaces = text.length
      return { ok: true, text, editable: answer.editable === true }
    } catch (error) {
      const code = codeOf(error)
      log(`reading the selection failed: ${code}`)
      return { ok: false, code }
    }
  }

  private listensFor({ id }: DictationContext): boolean {
    const { state } = this.desk
    return state.kind === 'listening' && state.id === id
  }
}

export function giveUpStream(context: DictationContext): void {
  context.stream?.cancel()
  context.stream = undefined
}

/** The contract takes a language tag of 2 to 35 characters. */
const localeOf = (tag: string): string | undefined => (tag.length >= 2 ? tag.slice(0, 35) : undefined)
