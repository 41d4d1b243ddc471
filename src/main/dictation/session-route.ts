import type { DictationSessionResult } from '@ravvel/contract/segments'
import { messageOf } from '../message-of'
import { type DictationText, dictationText } from '../service/dictation'
import type { DictationSessionClient } from '../service/dictation-session'
import { ServiceFailed } from '../service/failure'
import { type Desk, note } from './context'
import { sessionFor } from './live-upload'
import { type Job, joined, uploadRest } from './uploads'

const FALLBACK_AFTER_MS = 10_000

/**
 * The text of a dictation whose segments went out while the person spoke. When the session fails or falls
 * silent, what the service has confirmed is finished there, and the rest is uploaded. Null without a session.
 */
export async function throughSession(desk: Desk, job: Job): Promise<DictationText | null> {
  const { context, feature } = job
  const { log } = desk.deps
  const total = context.segments.length
  const session = total > 1 ? sessionFor(desk, context) : null
  if (!session) return null
  note(context, { session: true, segments: total, uploadBytes: context.uploadBytes })

  const toText = (result: DictationSessionResult) => dictationText(result, feature === 'translate')
  let isArriving = false
  const own = session
    .finish(total, (event) => {
      if (event.type !== 'delta' || isArriving) return
      isArriving = true
      note(context, { firstTextAt: desk.clock.now() })
    })
    .then(async (result) => {
      context.serviceId = result.sessionId
      const { totalMs, firstTextMs = '?' } = result.timings
      log(
        `session ${context.id}: ${result.segments} segments, text ${totalMs} ms after the finish arrived (first words ${firstTextMs} ms)`,
      )
      note(context, { serviceMs: totalMs })
      const text = toText(result)
      // A session that is full answers what it took; the words after that are in the recording.
      const whole = await withRest(desk, job, text, result.segments).catch(() => text)
      return { text: whole, via: 'session' as const }
    })

  const trouble = await troubleWith(desk, job, session, own, () => isArriving)
  if (!trouble) {
    note(context, { via: 'session' })
    return (await own).text
  }
  job.signal.throwIfAborted()
  log(`session ${context.id}: ${trouble}; finishing what the service confirmed, the rest one-shot`)
  note(context, { raced: trouble })
  const rest = recover(desk, job, session, toText).then((text) => ({ text, via: 'fallback' as const }))
  try {
    const { text, via } = await Promise.any([own, rest]).catch(() => rest)
    note(context, { via })
    return text
  } finally {
    // A retry sends the recording: the session's segments may be gone.
    context.session = undefined
    context.withdrawn = true
    context.segments = []
    void session.release().catch(() => {})
  }
}

/** Why the session needs help; null when its text came. */
async function troubleWith(
  { clock, tuning }: Desk,
  { context }: Job,
  session: DictationSessionClient,
  own: Promise<unknown>,
  isArriving: () => boolean,
): Promise<string | null> {
  const outcome = own.then(
    () => null,
    (error) => `the session failed (${messageOf(error)})`,
  )
  if (!session.isOpen && session.openFailures > 0) return 'the session could not be opened'
  let cancelDeadline = () => {}
  const late = new Promise<string>((resolve) => {
    const stoppedAt = context.times?.stopAt ?? clock.now()
    const waitMs = (tuning.fallbackAfterMs ?? FALLBACK_AFTER_MS) - (clock.now() - stoppedAt)
    cancelDeadline = clock.after(Math.max(0, waitMs), () => {
      if (isArriving() || session.confirmedPrefix >= context.segments.length) return
      resolve('no answer 10 s after the stop, with audio the service has not confirmed')
    })
  })
  return Promise.race([outcome, late]).finally(cancelDeadline)
}

/** What the service has confirmed, finished there, and the rest of the recording in uploads. */
async function recover(
  desk: Desk,
  job: Job,
  session: DictationSessionClient,
  toText: (result: DictationSessionResult) => DictationText,
): Promise<DictationText> {
  const { context } = job
  const head = await session
    .finishConfirmed(() => {})
    .catch((error) => {
      desk.deps.log(`session ${context.id}: finishing the confirmed part failed: ${messageOf(error)}`)
      return null
    })
  return withRest(desk, job, head && toText(head.result), head?.segments ?? 0)
}

/** The text of the first segments, with that of the recording after them. */
async function withRest(
  desk: Desk,
  job: Job,
  head: DictationText | null,
  covered: number,
): Promise<DictationText> {
  const { segments } = job.context
  if (head && covered >= segments.length) return head
  const fromMs = covered === 0 ? 0 : segments.find(({ index }) => index === covered)?.startMs
  if (fromMs === undefined) {
    throw new ServiceFailed('offline', 'the unconfirmed audio cannot be found in the recording')
  }
  const rest = await uploadRest(desk, job, fromMs)
  return joined(head ? [head, ...rest] : rest)
}
