/*
 * Collects a long dictation from numbered segments, recognises each new one in the background and
 * joins them at the finish. Sessions sit in one map by their id, and a request reaches its session
 * through `sessionOf`, which checks the device and closes what has been idle. A session goes from
 * open through finishing to done, or becomes closed or cancelled. Segments may arrive in any order
 * and more than once; only the finish insists that none is missing.
 */
import { Ok } from '@ravvel/contract/account'
import {
  CreateDictationSession,
  DictationSession,
  DictationSessionResult,
  FinishDictationSession,
  MAX_SESSION_MS,
  SegmentReceived,
  type SessionEndedBy,
  type SessionProgress,
  type SessionState,
} from '@ravvel/contract/segments'
import { Refusal, refuse, tooLong } from '../refusal'
import { type Call, type Caller, events, parsed, wantsEvents } from '../router'
import type { Service } from '../service'
import { durationOf, expectSpeech, samplesOf } from '../speech/audio'
import type { Phrase } from '../speech/phrases'
import { together } from '../speech/together'
import { pieceByPiece } from './polish'
import { Writing } from './writing'

/** A session closes when no segment has come for so long. */
const SESSION_IDLE_MS = 5 * 60_000
/**
 * The most that a segment may claim to repeat of the one before: 30,000 ms with an overlap of 5000
 * still count as 28,000.
 */
const MAX_SEGMENT_OVERLAP_MS = 2000

interface Segment {
  /** Null until it is recognised. */
  phrases: Phrase[] | null
  /**
   * A failed segment may be sent again under its index; until then the finish counts it as
   * missing.
   */
  failed: boolean
  recognised: Promise<void>
}

interface Session {
  facts: CreateDictationSession
  caller: Caller
  writing: Writing
  state: SessionState
  endedBy?: SessionEndedBy
  segments: Map<number, Segment>
  /**
   * Without the overlaps, and without counting a segment twice that is sent again after a failure.
   */
  receivedMs: number
  /**
   * Set at the creation and moved by each segment that is taken in, not by questions about the
   * session.
   */
  lastHeardAt: number
  /**
   * Kept so that a repeated finish gets the same answer instead of writing the text anew.
   */
  result?: Promise<DictationSessionResult>
}

const SILENCE: Segment = { phrases: [], failed: false, recognised: Promise.resolve() }

type SegmentCall = Pick<Call, 'bytes' | 'query'>

/** Long dictations, sent in pieces while the person speaks. They live in memory: the application keeps the sound. */
export function segmentSessions(service: Service): void {
  const { now, route, recogniser } = service
  const sessions = new Map<string, Session>()
  const asCaller = { auth: 'device' } as const

  // A session of another device gets the same refusal as an unknown id, which does not reveal that
  // it exists.
  function sessionOf({ params, caller }: { params: { id: string }; caller: Caller }): Session {
    const session = sessions.get(params.id)
    if (session?.caller.deviceId !== caller.deviceId) return refuse('not_found', 'There is no such session')
    closeWhenIdle(session)
    return session
  }

  // No timer runs: a session closes when a request next looks at it. Last heard at 0, it is open
  // at 299,999 ms and closed at 300,000. Other states stay as they are.
  function closeWhenIdle(session: Session): void {
    if (session.state !== 'open' || now() < session.lastHeardAt + SESSION_IDLE_MS) return
    session.state = 'closed'
    session.endedBy = 'idle'
  }

  route(
    'POST /v1/dictation-sessions',
    { ...asCaller, body: CreateDictationSession, answer: DictationSession },
    ({ body: facts, caller }) => {
      recogniser.expect(facts)
      const known = sessions.get(facts.sessionId)
      // Creating is repeatable: a known id answers with the session as it stands, and its first
      // facts remain.
      if (known) return described(sessionOf({ params: { id: facts.sessionId }, caller }))
      for (const [id, other] of sessions) {
        // Must come before the check for an open session, or one that was left behind would keep
        // its device from starting another.
        closeWhenIdle(other)
        if (other.caller.deviceId === caller.deviceId && other.state === 'open')
          refuse('conflict', 'Another dictation of this device is open', { reason: 'session_open' })
        if (now() > other.lastHeardAt + MAX_SESSION_MS) sessions.delete(id)
      }
      recogniser.warm()
      const session: Session = {
        facts,
        caller,
        writing: new Writing(service, caller, facts),
        state: 'open',
        segments: new Map(),
        receivedMs: 0,
        lastHeardAt: now(),
      }
      sessions.set(facts.sessionId, session)
      return described(session)
    },
  )

  route('GET /v1/dictation-sessions/:id', { ...asCaller, answer: DictationSession }, (call) =>
    described(sessionOf(call)),
  )

  // The cancelled session stays in the map, so its id still answers, and a finish is refused as
  // cancelled.
  route('DELETE /v1/dictation-sessions/:id', { ...asCaller, answer: Ok }, (call) => {
    const session = sessionOf(call)
    session.state = 'cancelled'
    session.writing.stop()
    session.segments.clear()
    return { ok: true as const }
  })

  route(
    'PUT /v1/dictation-sessions/:id/segments/:index',
    { ...asCaller, answer: SegmentReceived },
    async (call) => {
      const session = sessionOf(call)
      const index = Number(call.params.index)
      // The pattern turns away what `Number` would accept, such as "1e2" for 100. The highest
      // index is 399.
      if (!/^\d{1,3}$/.test(call.params.index) || index >= 400) refuse('bad_request', 'index: Not allowed')
      const isNew = await take(session, index, call)
      const { sessionId, receivedMs, remainingMs, progress } = described(session)
      return { sessionId, index, isNew, receivedMs, remainingMs, progress }
    },
  )

  /** Answers whether the segment is new; understanding it goes on afterwards. */
  async function take(session: Session, index: number, { bytes, query }: SegmentCall): Promise<boolean> {
    // Nothing is awaited from here until the segment is in the map. Two uploads of one index
    // therefore cannot both pass the check and be counted twice.
    const samples = await samplesOf(await bytes())
    const known = session.segments.get(index)
    // Comes before the checks of the state, so a repeated upload is answered calmly even after the
    // session has ended.
    if (known && !known.failed) return false
    if (session.endedBy === 'session_limit') throw tooLong()
    if (session.state !== 'open') refuse('conflict', 'This dictation has ended', { reason: 'session_closed' })
    expectSpeech(samples)
    const overlapMs = Math.min(Number(query.get('overlapMs')) || 0, MAX_SEGMENT_OVERLAP_MS)
    // A segment sent again after a failure adds nothing, since its time was counted at the first
    // attempt.
    const ms = known ? 0 : Math.max(0, durationOf(samples) - overlapMs)
    // The segment that would pass the limit is not stored and closes the session, but those before
    // it can still be finished.
    if (session.receivedMs + ms > MAX_SESSION_MS) {
      session.state = 'closed'
      session.endedBy = 'session_limit'
      throw tooLong()
    }
    session.receivedMs += ms
    session.lastHeardAt = now()
    session.segments.set(index, understood(samples, session))
    return true
  }

  function understood(samples: Buffer, { facts, segments, writing }: Session): Segment {
    const segment: Segment = { phrases: null, failed: false, recognised: Promise.resolve() }
    segment.recognised = recogniser.understand(samples, facts).then(
      (phrases) => {
        segment.phrases = phrases
        // If segment 1 is understood before segment 0, the writing first hears nothing, and then
        // both together once 0 is there.
        writing.hear({ phrases: together(settled(segments)), changing: '' })
      },
      (error) => {
        segment.failed = true
        // Thrown on so that `recognised` rejects and a finish that waits for it fails, too.
        throw error
      },
    )
    // A failure counts when the dictation is finished with it.
    segment.recognised.catch(() => {})
    return segment
  }

  route(
    'POST /v1/dictation-sessions/:id/finish',
    { ...asCaller, answer: DictationSessionResult },
    async (call) => {
      const session = sessionOf(call)
      const started = now()
      const result = await (session.result ?? finish(session, call, started))
      if (!wantsEvents(call)) return result
      return events(async (send) => {
        for (const text of pieceByPiece(result.formatted)) send('delta', { text })
        send('result', DictationSessionResult.parse(result))
      })
    },
  )

  async function finish(
    session: Session,
    call: SegmentCall,
    started: number,
  ): Promise<DictationSessionResult> {
    if (session.state === 'cancelled')
      refuse('conflict', 'This dictation was cancelled', { reason: 'session_closed' })
    const asked = await lastSegment(session, call)
    // What came after the session had closed is no part of it.
    const count = session.state === 'closed' ? Math.min(asked, session.segments.size) : asked
    const wanted = Array.from({ length: count }, (_, index) => session.segments.get(index))
    const missing = wanted.flatMap((segment, index) => (!segment || segment.failed ? [index] : []))
    if (missing.length > 0)
      refuse('conflict', `Segments are missing: ${missing.join(',')}`, { reason: 'segments_missing' })
    const { state } = session
    session.state = 'finishing'
    session.result ??= written(session, wanted as Segment[], started)
    // The earlier state must come back, because `take` accepts segments only while it is open. The
    // failed one can then be sent again before another finish.
    return session.result.catch((error) => {
      session.result = undefined
      session.state = state
      throw error
    })
  }

  /** Takes the segment that rides along with the finish, and answers how many there are in all. */
  async function lastSegment(session: Session, call: SegmentCall): Promise<number> {
    // With `segments` in the query the body is the sound of the last segment; without it, the body
    // is JSON with the count.
    const riding = call.query.get('segments')
    if (riding === null) return parsed(FinishDictationSession, (await call.bytes()).toString('utf8')).segments
    const { segments } = parsed(FinishDictationSession, `{"segments":${Number(riding)}}`)
    if (session.state === 'closed') return segments
    try {
      // The count is one more than the last index: `segments=3` stores the sound at 2.
      await take(session, segments - 1, call)
    } catch (error) {
      // Silence at the end takes nothing from what was said before.
      if (!(error instanceof Refusal) || error.code !== 'no_speech') throw error
      // Without this entry the finish would report the silent segment as missing.
      session.segments.set(segments - 1, SILENCE)
    }
    return segments
  }

  async function written(
    session: Session,
    segments: Segment[],
    started: number,
  ): Promise<DictationSessionResult> {
    // Rejects as soon as one segment fails. Afterwards the phrases are joined by index, whatever
    // order they were recognised in.
    await Promise.all(segments.map(({ recognised }) => recognised))
    const recognised = now()
    const phrases = together(segments.map((segment) => segment.phrases ?? []))
    const text = await session.writing.finish(phrases, session.receivedMs)
    session.state = 'done'
    const ended = now()
    return {
      requestId: session.facts.sessionId,
      sessionId: session.facts.sessionId,
      ...text,
      durationMs: session.receivedMs,
      segments: segments.length,
      ...(session.endedBy && { endedBy: session.endedBy }),
      timings: {
        recognitionMs: recognised - started,
        formattingMs: ended - recognised,
        totalMs: ended - started,
      },
    }
  }
}

/** What was understood from the beginning on without a gap. */
function settled(segments: Map<number, Segment>): Phrase[][] {
  // The length of the list is also the next index. With 0, 1 and 3 recognised, the walk ends at 2
  // and gives two entries. A silent segment has an empty list, which does not end it.
  const phrases: Phrase[][] = []
  for (let next = segments.get(0); next?.phrases; next = segments.get(phrases.length))
    phrases.push(next.phrases)
  return phrases
}

/**
 * The map keeps the order of arrival, hence the sorting. `received` also names segments that are
 * pending or failed.
 */
function described({ facts, state, segments, receivedMs, lastHeardAt, endedBy }: Session): DictationSession {
  return {
    sessionId: facts.sessionId,
    state,
    received: [...segments.keys()].sort((a, b) => a - b),
    receivedMs,
    remainingMs: MAX_SESSION_MS - receivedMs,
    expiresAt: new Date(lastHeardAt + SESSION_IDLE_MS).toISOString(),
    ...(endedBy && { endedBy }),
    progress: progressOf(segments),
  }
}

function progressOf(segments: Map<number, Segment>): SessionProgress {
  const indexes = [...segments].sort(([a], [b]) => a - b)
  const those = (fits: (segment: Segment) => boolean) =>
    indexes.filter(([, segment]) => fits(segment)).map(([index]) => index)
  const recognized = those(({ phrases }) => phrases !== null)
  // In 0, 1, 3 the third place holds 3 instead of 2, so 2 are settled. Without such a gap all
  // recognised ones are.
  const gap = recognized.findIndex((index, place) => index !== place)
  return {
    recognized,
    pending: those(({ phrases, failed }) => phrases === null && !failed),
    failed: those(({ failed }) => failed),
    settled: gap < 0 ? recognized.length : gap,
  }
}
