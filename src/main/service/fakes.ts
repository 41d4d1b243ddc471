/*
 * Answers dictations, edits and segment sessions from fixed texts and memory, after short waits
 * and without a network call. A session begins with `start`, gathers segment indexes through
 * `putSegment`, and ends when `finish` has reported its text and removed it. The public fields are
 * read during each call, so a change can affect a session that is already open. Faults are thrown
 * as `ServiceFailed`, so callers handle them as they would the real ones.
 */
import { stat } from 'node:fs/promises'
import type {
  CreateDictationSession,
  DictationSession,
  DictationSessionResult,
  SegmentReceived,
} from '@ravvel/contract/segments'
import type { DictationInput, DictationService, DictationText } from './dictation'
import type { FinishEvent, RidingSegment, SessionApi } from './dictation-session-api'
import { type EditService, editText } from './edit'
import { ServiceFailed } from './failure'
import { countTraffic } from './traffic'
import { wait } from './wait'

// Stand-ins for the service, for development and test runs without one.

/** Says what setup asks people to say in its practice, whose check looks for these names. */
export const FAKE_FORMATTED = [
  'Hi Dana,',
  '',
  'Thanks for the notes. Two things before Friday:',
  '',
  '• Book the room',
  '• Send the agenda',
  '',
  'Thanks,',
  'Alex',
].join('\n')

const FAKE_RAW =
  'hi dana thanks for the notes um two things before friday first can you book the room and second please ' +
  'send the agenda thanks alex'

/**
 * Keyed by the bare language, without a region.
 */
const FAKE_TRANSLATED = new Map([
  ['en', FAKE_FORMATTED],
  [
    'es',
    [
      'Hola, Dana:',
      '',
      'Gracias por las notas. Dos cosas antes del viernes:',
      '',
      '• Reservar la sala',
      '• Enviar la agenda',
      '',
      'Gracias,',
      'Alex',
    ].join('\n'),
  ],
])

export class FakeDictationService implements DictationService {
  constructor(
    private readonly delayMs = 600,
    /** May be replaced while the application runs. */
    public answer: DictationText = {
      formatted: FAKE_FORMATTED,
      raw: FAKE_RAW,
      language: 'en',
      styleKind: 'email',
    },
  ) {}

  async dictate(input: DictationInput, signal?: AbortSignal): Promise<DictationText> {
    await wait(this.delayMs, signal)
    // An abort ends as `offline`, the same kind that `dictationFailures.stopped` gives.
    if (signal?.aborted) throw new ServiceFailed('offline', 'aborted')
    // The copy keeps a caller that sets fields on its result from changing the shared answer.
    if (!input.translateTo) return { ...this.answer }
    // "es-MX" looks up "es". A language without an entry, such as "fr", keeps the untranslated
    // text and answers `translatedTo: null`: a translation was asked for, but none was made.
    const language = input.translateTo.split('-')[0]!
    const translated = FAKE_TRANSLATED.get(language)
    return {
      ...this.answer,
      formatted: translated ?? this.answer.formatted,
      translatedTo: translated ? language : null,
    }
  }
}

const FAKE_EDITED =
  'Sorry about the surprise renewal on March 3. We can’t refund it, but you can cancel anytime in Settings.'

export class FakeEditService implements EditService {
  constructor(private readonly delayMs = 500) {}

  /**
   * Takes no notice of the input. Going through `editText` gives the bar a real label: this
   * instruction reads "Warmer and shorter".
   */
  async edit(): Promise<DictationText> {
    await wait(this.delayMs)
    return editText({
      instruction: 'make this warmer and shorter',
      text: FAKE_EDITED,
      changed: true,
      reason: null,
      language: 'en',
    })
  }
}

/**
 * Every segment counts as this long, whatever its file holds.
 */
const SEGMENT_MS = 10_000

/** Segment sessions whose faults are set while the application runs. */
export class FakeSessionApi implements SessionApi {
  /** A finish is silent for so long before its first words. */
  stallMs = 0
  /** Segments from this index on never arrive. */
  failFrom: number | null = null
  /** The session is full after so many segments. */
  limitAfter: number | null = null
  /** The service can't be reached. */
  down = false

  /**
   * Holds a session from `start` until a successful `finish`. Indexes are in a set, so a segment
   * sent twice counts once.
   */
  private readonly sessions = new Map<string, { received: Set<number>; isCancelled: boolean }>()

  /** `tailMs`: the wait for the last sentence. */
  constructor(public tailMs = 600) {}

  async start(meta: CreateDictationSession): Promise<DictationSession> {
    countTraffic(JSON.stringify(meta).length)
    if (this.down) throw new ServiceFailed('offline', 'the service cannot be reached')
    const { sessionId } = meta
    // Starting a known id again keeps its segments and answers where it stands, so a repeated
    // start loses nothing.
    if (!this.sessions.has(sessionId)) {
      this.sessions.set(sessionId, { received: new Set(), isCancelled: false })
    }
    return this.get(sessionId)
  }

  async putSegment(sessionId: string, index: number, path: string): Promise<SegmentReceived> {
    // Counted before the loss check, so a segment that never arrives still adds to the traffic.
    countTraffic(await sizeOf(path))
    await wait(20)
    if (this.isLost(index)) throw new ServiceFailed('offline', 'the connection dropped')
    const { received } = this.session(sessionId)
    const isNew = !received.has(index)
    // Only new segments meet the limit. With `limitAfter` at 2 and segments 0 and 1 held, sending
    // 1 again succeeds, while 2 is refused.
    if (isNew && this.limitAfter !== null && received.size >= this.limitAfter) {
      throw new ServiceFailed('anonymous_limit', 'the session is full', 402, 'session_limit')
    }
    received.add(index)
    return { sessionId, index, isNew, receivedMs: received.size * SEGMENT_MS, remainingMs: 3_000_000 }
  }

  async get(sessionId: string): Promise<DictationSession> {
    const { received, isCancelled } = this.session(sessionId)
    // Segments may arrive out of order. The numeric sort matters because the default one compares
    // text and would put 10 before 2.
    return {
      sessionId,
      state: isCancelled ? 'cancelled' : 'open',
      received: [...received].sort((a, b) => a - b),
      receivedMs: received.size * SEGMENT_MS,
      remainingMs: 3_600_000,
      expiresAt: new Date(Date.now() + 600_000).toISOString(),
    }
  }

  async finish(
    sessionId: string,
    segments: number,
    onEvent: (event: FinishEvent) => void,
    _signal?: AbortSignal,
    riding?: RidingSegment,
  ): Promise<DictationSessionResult> {
    // Without a riding segment, only the two characters of an empty JSON object are counted.
    countTraffic(riding ? await sizeOf(riding.path) : '{}'.length)
    await wait(this.stallMs)
    const { received } = this.session(sessionId)
    // A riding segment joins without the limit check of `putSegment`. If it is lost, the finish
    // goes on without it and may end as `segments_missing`.
    if (riding && !this.isLost(riding.index)) received.add(riding.index)
    // Looks at the live set each time, so a `putSegment` that lands during the polling can
    // complete it. Three segments need indexes 0, 1 and 2.
    const isMissing = () =>
      Array.from({ length: segments }, (_, index) => index).some((it) => !received.has(it))
    // Allows late segments about three seconds: 60 waits of 50 ms.
    for (let polls = 0; polls < 60 && isMissing(); polls += 1) await wait(50)
    // The session is kept here, so the caller can send what is missing and finish again.
    if (isMissing()) {
      const message = 'Segments still being recognised did not arrive'
      throw new ServiceFailed('workspace', message, 409, 'segments_missing')
    }
    const sentences = Array.from(
      { length: segments },
      (_, index) => `This is sentence ${index + 1} of the dictation.`,
    )
    // All sentences but the last come at once. With a single segment this is empty, and the first
    // delta is left out.
    const settled = sentences.slice(0, -1).join(' ')
    if (settled) onEvent({ type: 'delta', text: settled })
    await wait(this.tailMs)
    // The leading space is added only after earlier text, so the deltas joined together equal
    // `formatted` in the result.
    onEvent({ type: 'delta', text: `${settled && ' '}${sentences.at(-1)}` })
    const result = this.resultOf(sessionId, sentences.join(' '), segments)
    onEvent({ type: 'result', result })
    // From here on the id is unknown: `get` and `putSegment` fail with `gone`, and `cancel` does
    // nothing.
    this.sessions.delete(sessionId)
    return result
  }

  async cancel(sessionId: string): Promise<void> {
    // An unknown id is no error here. A known one stays in the map, so `get` can report it as
    // cancelled.
    const session = this.sessions.get(sessionId)
    if (session) session.isCancelled = true
  }

  /**
   * The lookup for calls that need an existing session; a missing one fails like an HTTP 410.
   */
  private session(sessionId: string) {
    const session = this.sessions.get(sessionId)
    if (!session) throw new ServiceFailed('gone', 'no such session', 410)
    return session
  }

  /**
   * Compared with null because 0 is a real setting: it loses every segment.
   */
  private isLost(index: number): boolean {
    return this.failFrom !== null && index >= this.failFrom
  }

  private resultOf(sessionId: string, formatted: string, segments: number): DictationSessionResult {
    return {
      requestId: sessionId,
      sessionId,
      segments,
      formatted,
      raw: formatted.toLowerCase(),
      language: 'en',
      durationMs: segments * SEGMENT_MS,
      style: { kind: 'other', tone: 'neutral' },
      fallback: false,
      timings: { recognitionMs: this.tailMs, formattingMs: 0, totalMs: this.tailMs, firstTextMs: 0 },
    }
  }
}

/**
 * A file that can't be read counts as 0 bytes, so counting traffic never makes a call fail.
 */
const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    ({ size }) => size,
    () => 0,
  )
