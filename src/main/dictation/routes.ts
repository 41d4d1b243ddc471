import type { DictationInput, DictationText } from '../service/dictation'
import { type FailureKind, messageOf, ServiceFailed } from '../service/failure'
import { type Desk, type DictationContext, libraryOf, targetOf, wordsOf } from './context'
import type { Library } from './deps'
import type { DictationRecording, Feature } from './machine'
import { giveUpStream } from './recording'
import type { DictationTiming } from './timing'

/** A stream that lacks more of the recording than this has lost words. */
const MISSING_MS = 2000
/** Another route would meet the same refusal. */
const FINAL_REFUSALS: FailureKind[] = ['anonymous_limit', 'gone', 'workspace', 'unauthorized']

/** One attempt to get a dictation's text. */
interface Job {
  context: DictationContext
  recording: DictationRecording
  feature?: Feature
  selection?: string
  signal: AbortSignal
}

/** Gets the text of a recording: from the live stream, or by uploads. */
export class Routes {
  constructor(private readonly desk: Desk) {}

  async send(context: DictationContext, what: Omit<Job, 'context' | 'signal'>): Promise<void> {
    const attempt = new AbortController()
    context.attempt = attempt
    const job = { ...what, context, signal: attempt.signal }
    const { id } = context
    if (context.speechMs === 0 && what.feature !== 'edit') {
      giveUpStream(context)
      this.desk.deps.log(`dictation ${id}: no speech heard, nothing sent`)
      return this.desk.dispatch({ type: 'serviceFailed', id, failure: 'no_speech' })
    }
    try {
      const text = await this.textOf(job)
      if (attempt.signal.aborted) return
      if (context.practice && !this.practised(context, text)) return
      const resultAt = this.desk.clock.now()
      this.note(context, { resultAt, ...(context.via !== 'stream' && this.sent(context)) })
      this.desk.dispatch({ type: 'serviceOk', id, text })
    } catch (error) {
      if (attempt.signal.aborted) return
      const failure = error instanceof ServiceFailed ? error.failure : 'service'
      this.desk.deps.log(`dictation ${id} failed: ${failure} ${messageOf(error)}`)
      this.desk.dispatch({ type: 'serviceFailed', id, failure })
    }
  }

  private async textOf(job: Job): Promise<DictationText> {
    if (job.feature === 'edit') return this.edited(job)
    return (await this.streamed(job)) ?? (await this.uploaded(job))
  }

  /** The stream's text; null when an upload has to bring it. */
  private async streamed({ context, recording, feature, signal }: Job): Promise<DictationText | null> {
    const { stream } = context
    if (!stream) return null
    context.stream = undefined
    const { log } = this.desk.deps
    const { durationMs } = recording
    if (durationMs - stream.audioSentMs > MISSING_MS) {
      log(
        `stream ${context.id}: only ${stream.audioSentMs} of ${durationMs} ms reached the stream; sending the whole recording instead`,
      )
      stream.cancel()
      return null
    }
    const giveUp = () => stream.cancel()
    signal.addEventListener('abort', giveUp)
    try {
      const final = await stream.finish(durationMs)
      const { timings } = final
      log(
        `stream ${context.id}: ${stream.audioSentMs} ms sent (${stream.audioSentBytes} B ${stream.encoding}, ${stream.audioAckedMs} ms acked), total ${timings.totalMs} ms (asr ${timings.asrFinalizeMs} ms, format ${timings.formattingMs} ms)`,
      )
      this.note(context, {
        via: 'stream',
        serviceMs: timings.totalMs,
        requests: 1,
        bytes: stream.audioSentBytes,
      })
      const text: DictationText = {
        formatted: final.formatted,
        raw: final.raw,
        language: final.language,
        styleKind: final.style.kind,
        ownStyle: final.ownStyle || undefined,
        fallback: final.fallback || final.preRewriteFallback || undefined,
        translatedTo: feature === 'translate' ? (final.translatedTo ?? null) : undefined,
        endedBy: final.endedBy,
      }
      return finished(text, await libraryOf(this.desk.deps, context), feature)
    } catch (error) {
      if (signal.aborted) throw error
      log(`stream ${context.id} failed: ${messageOf(error)}`)
      if (error instanceof ServiceFailed && FINAL_REFUSALS.includes(error.failure)) throw error
      this.note(context, { raced: `stream failed (${messageOf(error)})` })
      log(`dictation ${context.id}: stream failed, falling back to full-WAV one-shot`)
      return null
    } finally {
      signal.removeEventListener('abort', giveUp)
    }
  }

  private async uploaded(job: Job): Promise<DictationText> {
    const text = await this.oneShot(job, job.recording)
    this.note(job.context, { via: job.context.streamed ? 'fallback' : 'one-shot' })
    return text
  }

  private async oneShot(job: Job, { path, durationMs }: DictationRecording): Promise<DictationText> {
    const { deps } = this.desk
    const { context, feature, signal } = job
    const whole: DictationInput = { requestId: context.id, wavPath: path, durationMs }
    if (context.practice && !context.practice.capture) {
      return deps.service().dictate({ ...whole, ...practiceTerms(context.practice) }, signal)
    }
    const { language, translateInto } = deps.settings()
    const library = await libraryOf(deps, context)
    const text = await deps.service().dictate(
      {
        ...whole,
        language: language ?? undefined,
        app: targetOf(context),
        words: await wordsOf(deps, context),
        style: library?.style,
        translateTo: feature === 'translate' ? translateInto : undefined,
        noLog: context.secure,
      },
      signal,
    )
    return finished(text, library, feature)
  }

  private async edited({ context, recording, selection, signal }: Job): Promise<DictationText> {
    const { deps } = this.desk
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
  private practised({ id, practice }: DictationContext, text: DictationText): boolean {
    if (!practice || practice !== this.desk.practice) return false
    const problem = practice.capture ? null : this.desk.deps.practiceProblem(practice.kind, text)
    if (!problem) return true
    this.desk.dispatch({ type: 'abandonPractice', id })
    practice.onFailed(problem)
    return false
  }

  private sent({ traffic }: DictationContext): Partial<DictationTiming> {
    const now = this.desk.deps.traffic()
    return { requests: now.requests - traffic.requests, bytes: now.bytes - traffic.bytes }
  }

  private note(context: DictationContext, news: Partial<DictationTiming>): void {
    if (news.via) context.via = news.via
    const times = this.desk.times(context.id)
    if (times) Object.assign(times, news)
  }
}

/** The text with snippets and style applied; a translation stays as the service wrote it. */
function finished(text: DictationText, library: Library | null, feature?: Feature): DictationText {
  if (!library || feature === 'translate') return text
  return { ...text, formatted: library.finish(text.formatted, text.ownStyle ?? false) }
}

/** A setup practice is the same for everybody, and nobody learns from it. */
const practiceTerms = ({ kind, app }: { kind: string; app: DictationInput['app'] }) => ({
  language: 'en',
  app,
  style: { kind: kind === 'email' ? 'email' : 'docs', tone: 'neutral' } as const,
  noLog: true,
})
