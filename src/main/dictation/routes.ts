import { MAX_DICTATION_MS } from '@ravvel/contract/dictation'
import { messageOf } from '../message-of'
import { type DictationText, dictationText } from '../service/dictation'
import { type FailureKind, ServiceFailed } from '../service/failure'
import type { DictationStreamClient } from '../service/stream'
import { type Desk, type DictationContext, note, targetOf } from './context'
import { withdraw } from './live-upload'
import { throughSession } from './session-route'
import { finished, type Job, upload } from './uploads'

/** A stream that lacks more of the recording than this has lost words. */
const MISSING_MS = 2000
/** Another route would meet the same refusal. */
const FINAL_REFUSALS: FailureKind[] = ['anonymous_limit', 'gone', 'workspace', 'unauthorized']

/** Gets the text of a recording, by whichever route has it first, and tells how that went. */
export async function send(
  desk: Desk,
  context: DictationContext,
  what: Omit<Job, 'context' | 'signal'>,
): Promise<void> {
  const { deps, clock } = desk
  const { id } = context
  const attempt = new AbortController()
  context.attempt = attempt
  const { signal } = attempt
  if (context.speechMs === 0 && what.feature !== 'edit') {
    withdraw(context)
    deps.log(`dictation ${id}: no speech heard, nothing sent`)
    desk.dispatch({ type: 'serviceFailed', id, failure: 'no_speech' })
    return
  }
  try {
    const text = await textOf(desk, { ...what, context, signal })
    if (signal.aborted || (context.practice && !practised(desk, context, text))) return
    note(context, { resultAt: clock.now(), ...(context.via !== 'stream' && sent(desk, context)) })
    desk.dispatch({ type: 'serviceOk', id, text })
  } catch (error) {
    if (signal.aborted) return
    const failure = error instanceof ServiceFailed ? error.failure : 'service'
    deps.log(`dictation ${id} failed: ${failure} ${messageOf(error)}`)
    desk.dispatch({ type: 'serviceFailed', id, failure })
  }
}

const textOf = async (desk: Desk, job: Job): Promise<DictationText> =>
  job.feature === 'edit' ? edited(desk, job) : finished(desk, job.context, await dictated(desk, job))

/** The service's text, in one piece. */
async function dictated(desk: Desk, job: Job): Promise<DictationText> {
  const { context, feature, recording } = job
  const { stream } = context
  const text = stream ? await throughStream(desk, job, stream) : await throughSession(desk, job)
  if (text?.formatted.trim()) return text
  // One that opened with the press has nothing to carry.
  void context.session?.release().catch(() => {})
  context.session = undefined
  const via = context.streamed ? 'fallback' : 'one-shot'
  try {
    const whole = await upload(desk, job)
    note(context, { via })
    return whole
  } catch (error) {
    const heard = stream && !lacksWords(stream, recording) && stream.lastPartial?.trim()
    if (!heard || job.signal.aborted || recording.durationMs <= MAX_DICTATION_MS) throw error
    // Better what the stream understood of a long dictation than none of it.
    note(context, { via })
    const untranslated = feature === 'translate' && { translatedTo: null }
    return { formatted: heard, raw: heard, fallback: true, ...untranslated }
  }
}

const lacksWords = (stream: DictationStreamClient, { durationMs }: Job['recording']): boolean =>
  durationMs - stream.audioSentMs > MISSING_MS

/** The live stream's text; null when the recording has to bring it. */
async function throughStream(
  desk: Desk,
  { context, recording, feature, signal }: Job,
  stream: DictationStreamClient,
): Promise<DictationText | null> {
  const { id } = context
  const { log } = desk.deps
  const { durationMs } = recording
  context.stream = undefined
  // One that has failed says why below: the recording would only be refused as well.
  if (!stream.failed && lacksWords(stream, recording)) {
    stream.cancel()
    log(
      `stream ${id}: only ${stream.audioSentMs} of ${durationMs} ms reached the stream; sending the whole recording instead`,
    )
    return null
  }
  signal.addEventListener('abort', () => stream.cancel(), { once: true })
  try {
    const final = await stream.finish(durationMs)
    const { asrFinalizeMs, formattingMs, totalMs } = final.timings
    log(
      `stream ${id}: ${stream.audioSentMs} ms sent (${stream.audioSentBytes} B ${stream.encoding}, ${stream.audioAckedMs} ms acked), total ${totalMs} ms (asr ${asrFinalizeMs} ms, format ${formattingMs} ms)`,
    )
    note(context, {
      via: 'stream',
      firstTextAt: desk.clock.now(),
      serviceMs: totalMs,
      requests: 1,
      bytes: stream.audioSentBytes,
    })
    return dictationText(final, feature === 'translate')
  } catch (error) {
    signal.throwIfAborted()
    log(`stream ${id} failed: ${messageOf(error)}`)
    if (error instanceof ServiceFailed && FINAL_REFUSALS.includes(error.failure)) throw error
    note(context, { raced: `stream failed (${messageOf(error)})` })
    log(`dictation ${id}: stream failed, falling back to full-WAV one-shot`)
    return null
  }
}

async function edited(
  { deps }: Desk,
  { context, recording, selection, signal }: Job,
): Promise<DictationText> {
  const read = await context.selection
  // What is wrong with a selection has ended the dictation already.
  signal.throwIfAborted()
  const service = deps.edit()
  if (!service) throw new ServiceFailed('unavailable', 'Edit by voice has no service')
  return service.edit(
    {
      requestId: context.id,
      wavPath: recording.path,
      durationMs: recording.durationMs,
      selection: selection ?? (read?.ok ? read.text : ''),
      language: deps.settings().language ?? undefined,
      app: targetOf(context),
      words: await deps.store.words().catch(() => []),
    },
    signal,
  )
}

/** Whether the practice's text may stand; otherwise the person is told what to say again. */
function practised(desk: Desk, { id, practice }: DictationContext, text: DictationText): boolean {
  if (!practice || practice !== desk.practice) return false
  const problem = practice.capture ? null : desk.deps.practiceProblem(practice.kind, text)
  if (!problem) return true
  desk.dispatch({ type: 'abandonPractice', id })
  practice.onFailed(problem, text.raw)
  return false
}

/** What the dictation has sent to the speech service. */
function sent({ deps }: Desk, { traffic }: DictationContext): { requests: number; bytes: number } {
  const now = deps.traffic()
  return { requests: now.requests - traffic.requests, bytes: now.bytes - traffic.bytes }
}
