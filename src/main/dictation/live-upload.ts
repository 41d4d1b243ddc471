import { randomUUID } from 'node:crypto'
import type { HelperEvents, HelperFields } from '@ravvel/contract/helper'
import type { CreateDictationSession } from '@ravvel/contract/segments'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import type { StreamContext } from '@ravvel/contract/stream'
import { messageOf } from '../message-of'
import type { DictationSessionClient } from '../service/dictation-session'
import { appMember, wordsMember } from '../service/metadata'
import type { StreamMeta } from '../service/stream'
import {
  type Desk,
  type DictationContext,
  type Focus,
  libraryOf,
  localeOf,
  readFocus,
  targetOf,
  wordsOf,
} from './context'
import type { Tuning } from './deps'
import type { LiveBar } from './live'
import { noteRecording, segmentDirOf } from './recordings'

/** How long the stream's first message waits for the application's name. */
const FOCUS_PATIENCE_MS = 80
const FRAME_GAP_MS = 2000

type RoadFields = Pick<HelperFields<'startRecording'>, 'streamFrames' | 'streamEncoding' | 'segments'>

/**
 * What carries a dictation's sound to the service while the person still speaks: a live stream, or closed
 * segments where no stream can be had. The whole recording stays on disk, whatever becomes of them.
 */
export class LiveRoad {
  /** Whose sound is arriving, until the next recording begins. */
  private feeding: DictationContext | null = null
  private lastFrameAt = 0

  constructor(
    private readonly desk: Desk,
    private readonly live: LiveBar,
  ) {}

  /** Opens the road, and answers what the helper has to do for it. Without one, the recording is enough. */
  open(context: DictationContext, focus: Promise<Focus | null>): RoadFields {
    this.feeding = context
    this.lastFrameAt = 0
    try {
      return this.openFor(context, focus)
    } catch (error) {
      this.desk.deps.log(`dictation ${context.id}: nothing goes out live: ${messageOf(error)}`)
      withdraw(context)
      return {}
    }
  }

  private openFor(context: DictationContext, focus: Promise<Focus | null>): RoadFields {
    if (context.practice || context.feature === 'edit') return {}
    const { deps, tuning } = this.desk
    const openStream = deps.stream()
    if (openStream) {
      const sessionId = randomUUID()
      const meta = () => this.streamMeta(context, sessionId, focus)
      context.stream = openStream({ sessionId, meta, log: deps.log })
      context.streamed = true
      this.live.onceNoLetter(() => context.stream?.open())
      void this.noteSurroundings(context, focus)
      return { streamFrames: true, streamEncoding: 'ogg_opus' }
    }
    if (!deps.sessions()) return {}
    context.focus = focus
    const session = tuning.sessionAt === 'cut' ? null : sessionFor(this.desk, context)
    this.live.onceNoLetter(() => void session?.open().catch(() => {}))
    const dir = segmentDirOf(context.path)
    const { segmentMaxSeconds: maxSeconds } = tuning
    return { segments: { dir, prefix: 'seg', format: formatOf(tuning), maxSeconds } }
  }

  frame(record: HelperEvents['audioFrame']): void {
    const context = this.feeding
    if (!context) return
    const { state, clock, deps } = this.desk
    const now = clock.now()
    const gapMs = now - this.lastFrameAt
    if (this.lastFrameAt && gapMs > FRAME_GAP_MS && state.kind === 'listening') {
      deps.log(`dictation ${context.id}: audio resumed after a ${gapMs} ms gap`)
    }
    this.lastFrameAt = now
    if (!context.stream) return

    const opus = record.encoding === 'ogg_opus'
    const data = opus ? record.data : (record.pcm16 ?? record.data)
    if (!data) return
    context.encoding.resolve(opus ? 'ogg_opus' : 'pcm16')
    const { samples } = record
    const durationMs = samples === undefined ? undefined : samples / 16
    context.stream.pushFrame(Buffer.from(data, 'base64'), durationMs)
  }

  segment({ bytes = 0, ...segment }: HelperEvents['segment']): void {
    const context = this.feeding
    if (!context || context.withdrawn || context.feature === 'edit') return
    if (context.segments.some(({ index }) => index === segment.index)) return
    context.segments.push(segment)
    context.uploadBytes += bytes
    // A recording of one segment goes to the service in one upload.
    if (context.session || !segment.final || context.segments.length > 1) sessionFor(this.desk, context)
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
    return { sessionId, encoding, sampleRateHz: SAMPLE_RATE, ...(await metaOf(this.desk, context)) }
  }

  /** Tells the stream what stands around the cursor. A password field's text is never read. */
  private async noteSurroundings(context: DictationContext, first: Promise<Focus | null>): Promise<void> {
    if ((await first)?.secure || !this.streams(context)) return
    const focus = await readFocus(this.desk.deps, 200).catch(() => null)
    if (!focus || !this.streams(context)) return
    if (focus.secure) {
      keepPrivate(context)
      if (context.noted) noteRecording(this.desk, context)
      return
    }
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

  /** Whether the person still speaks, and the stream takes it. */
  private streams({ id, stream }: DictationContext): boolean {
    const { state } = this.desk
    return stream !== undefined && state.kind === 'listening' && state.id === id
  }
}

/** The dictation's session with every segment that is closed; null where there are no sessions. */
export function sessionFor(desk: Desk, context: DictationContext): DictationSessionClient | null {
  const { deps } = desk
  const api = deps.sessions()
  if (!context.session && api) {
    const { id } = context
    context.session = deps.newSession(
      {
        api: () => deps.sessions() ?? api,
        dir: deps.recordingsDir,
        log: deps.log,
        meta: () => sessionMeta(desk, context),
        personId: deps.person() ?? undefined,
        onLimited: (reason) => {
          deps.log(`session ${id} refused more audio: ${reason}`)
          const { state } = desk
          if (state.kind === 'listening' && state.id === id) desk.dispatch({ type: 'bar', action: 'finish' })
        },
      },
      id,
      randomUUID(),
    )
  }
  for (const segment of context.segments) context.session?.add(segment)
  return context.session ?? null
}

async function sessionMeta(
  desk: Desk,
  context: DictationContext,
): Promise<Omit<CreateDictationSession, 'sessionId'>> {
  await context.focus
  const { app, words, ...meta } = await metaOf(desk, context)
  return {
    audio: { format: formatOf(desk.tuning), sampleRateHz: SAMPLE_RATE },
    ...meta,
    ...appMember(app),
    ...wordsMember(words),
  }
}

/** Only a Mac's helper has an AAC encoder. */
const formatOf = ({ segmentFormat }: Tuning) =>
  segmentFormat ?? (process.platform === 'darwin' ? 'm4a' : 'wav')

/** What the service is told of a dictation whose sound it gets live. */
async function metaOf({ deps }: Desk, context: DictationContext) {
  const { language, translateInto } = deps.settings()
  const library = await libraryOf(deps, context)
  const words = await wordsOf(deps, context)
  context.announced = true
  return {
    language: language ?? undefined,
    locale: localeOf(deps),
    translateTo: context.feature === 'translate' ? translateInto : undefined,
    app: targetOf(context) ?? undefined,
    words,
    style: library?.style ?? undefined,
    noLog: context.secure,
  }
}

/** A password field: what the service was told without knowing it is taken back, and an upload will say so. */
export function keepPrivate(context: DictationContext): void {
  context.secure = true
  if (context.announced) withdraw(context)
}

/** Takes back what has gone out; from here on the dictation is only its recording. */
export function withdraw(context: DictationContext): void {
  context.withdrawn = true
  context.segments = []
  context.stream?.cancel()
  context.stream = undefined
  context.session?.cancel().catch(() => {})
  context.session = undefined
}
