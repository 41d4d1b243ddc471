/** What is known of the last dictation that stopped; times in ms since the epoch. */
export interface DictationTiming {
  id: string
  stopAt: number
  /** When the first words of the answer arrived, and when all of it. */
  firstTextAt?: number
  resultAt?: number
  /** When the text was in its field or on the clipboard. */
  landedAt?: number
  doneAt?: number
  via?: Via
  /** What it sent to the speech service, retries included. */
  requests?: number
  bytes?: number
  session?: true
  uploadBytes?: number
  segments?: number
  /** Why a second route was taken. */
  raced?: string
  /** How long the service says that it took. */
  serviceMs?: number
  outcome?: string
  bundleId?: string
}

/** The route that gave the text. */
export type Via = 'stream' | 'session' | 'fallback' | 'one-shot'

export type TimingView = ReturnType<typeof timingView>

export function timingView(times: DictationTiming) {
  const since = (at: number | undefined) => (at === undefined ? null : at - times.stopAt)
  return {
    id: times.id,
    session: times.session ?? false,
    firstTextMs: since(times.firstTextAt),
    doneMs: since(times.doneAt),
    fullMs: since(times.landedAt),
    outcome: times.outcome ?? null,
    bundleId: times.bundleId ?? null,
    requests: times.requests ?? null,
    bytes: times.bytes ?? null,
    uploadBytes: times.uploadBytes ?? null,
    segments: times.segments ?? null,
    raced: times.raced ?? null,
    via: times.via ?? null,
    resultMs: since(times.resultAt),
    serviceMs: times.serviceMs ?? null,
  }
}

/** One line about one dictation; no text and no audio in it. */
export interface DictationReport {
  at: string
  route: string
  firstWordsMs: number | null
  answerMs: number | null
  landedMs: number | null
  outcome: string
  app: string | null
  requests: number | null
  bytes: number | null
  segments: number | null
  fallback?: string
}

export function reportOf(times: DictationTiming, now: number, failure?: string): DictationReport {
  const view = timingView(times)
  return {
    at: new Date(now).toISOString(),
    route: view.via ?? (view.session ? 'session' : 'one-shot'),
    firstWordsMs: view.firstTextMs,
    answerMs: view.resultMs,
    landedMs: view.fullMs,
    outcome: failure ?? view.outcome ?? 'unknown',
    app: view.bundleId,
    requests: view.requests,
    bytes: view.bytes,
    segments: view.segments,
    ...(view.raced && { fallback: view.raced }),
  }
}
