import { MAX_DICTATION_MS } from '@ravvel/contract/dictation'
import { localeTag } from '../../shared/i18n'
import { remove } from '../files'
import type { DictationInput, DictationText } from '../service/dictation'
import { ServiceFailed } from '../service/failure'
import { type Desk, type DictationContext, libraryOf, localeOf, targetOf, wordsOf } from './context'
import type { DictationRecording, Feature } from './machine'
import { pauseBefore, sliceWav } from './wav'

/** One attempt to get a dictation's text. */
export interface Job {
  context: DictationContext
  recording: DictationRecording
  feature?: Feature
  selection?: string
  /** Aborts when the text isn't needed any more. */
  signal: AbortSignal
}

const PIECE_MS = 270_000
const PIECES_AT_ONCE = 3

/** The service's text of the whole recording, in as many uploads as its limit asks for. */
export async function upload(desk: Desk, job: Job): Promise<DictationText> {
  const { recording } = job
  const isLong = recording.durationMs > MAX_DICTATION_MS
  const text = isLong ? joined(await uploadRest(desk, job, 0)) : await oneShot(desk, job, recording)
  if (!text.formatted.trim()) throw new ServiceFailed('no_speech', 'the answer holds no word')
  return text
}

/** The texts of the recording from a moment on, piece by piece. A silent piece has no text; all can't be silent. */
export async function uploadRest(desk: Desk, job: Job, fromMs: number): Promise<DictationText[]> {
  const { recording, context } = job
  const { path, durationMs } = recording
  const cuts = context.segments.flatMap(({ startMs }) => startMs ?? [])
  const pieces = piecesOf(fromMs, durationMs, cuts.length > 1 ? cuts : await pauses(path, fromMs, durationMs))
  const texts = await atOnce(PIECES_AT_ONCE, pieces, async ([from, to]) => {
    const isWhole = from === 0 && to === durationMs
    const file = isWhole ? path : await sliceWav(path, from, to)
    try {
      return await oneShot(desk, job, { path: file, durationMs: Math.max(1, to - from) })
    } catch (error) {
      if (error instanceof ServiceFailed && error.failure === 'no_speech') return null
      throw error
    } finally {
      if (!isWhole) await remove(file).catch(() => {})
    }
  })
  return texts.filter((text) => text !== null)
}

/** One text of several that follow one another. */
export function joined(parts: DictationText[]): DictationText {
  const [first] = parts
  if (!first) throw new ServiceFailed('no_speech', 'no speech in any part of the recording')
  const last = parts.at(-1)
  const formatted = parts.map((text) => text.formatted.trim() + (text === last ? '' : stopLeftOut(text)))
  const inOne = (texts: string[]) => texts.filter(Boolean).join(' ')
  return { ...first, formatted: inOne(formatted), raw: inOne(parts.map(({ raw }) => raw.trim())) }
}

/** The full stop that a casual text ends without. Where another one follows, it belongs between them. */
export function stopLeftOut({ raw, formatted, endsSaved }: DictationText): string {
  return !endsSaved && /[\p{L}\p{N}]$/u.test(formatted) ? (/[.。]$/.exec(raw)?.[0] ?? '') : ''
}

/** Cuts a stretch into pieces that one upload can take, between words where it can. */
export function piecesOf(fromMs: number, toMs: number, cuts: number[]): Array<[number, number]> {
  const pieces: Array<[number, number]> = []
  for (let at = fromMs; at < toMs; ) {
    const cut = cuts.findLast((ms) => ms > at && ms <= at + PIECE_MS)
    const end = toMs - at <= PIECE_MS ? toMs : (cut ?? at + PIECE_MS)
    pieces.push([at, end])
    at = end
  }
  return pieces
}

async function pauses(path: string, fromMs: number, toMs: number): Promise<number[]> {
  const found: number[] = []
  for (let at = fromMs; toMs - at > PIECE_MS; at = found.at(-1)!) {
    found.push(await pauseBefore(path, at + PIECE_MS))
  }
  return found
}

/** Works through the items, a few at a time; after a failure no further one is begun. */
async function atOnce<Item, Result>(
  limit: number,
  items: Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  // A loop that fails closes the generator, and with it everybody's supply.
  const queue = (function* () {
    yield* items.entries()
  })()
  const worker = async () => {
    for (const [index, item] of queue) results[index] = await work(item)
  }
  await Promise.all(Array.from({ length: limit }, worker))
  return results
}

async function oneShot(
  { deps }: Desk,
  { context, recording, feature, signal }: Job,
  { path, durationMs }: DictationRecording,
): Promise<DictationText> {
  signal.throwIfAborted()
  const { practice } = context
  const whole: DictationInput = { requestId: context.id, wavPath: path, durationMs, locale: localeOf(deps) }
  if (practice && !practice.capture) {
    // A setup practice reads its text out in the interface's language, and nobody learns from it.
    const [language] = localeTag().split('-')
    const style = { kind: practice.kind === 'email' ? 'email' : 'docs', tone: 'neutral' } as const
    return deps.service().dictate({ ...whole, language, app: practice.app, style, noLog: true }, signal)
  }
  const { language, translateInto } = deps.settings()
  const library = await libraryOf(deps, context)
  return deps.service().dictate(
    {
      ...whole,
      ...(path === recording.path && onlySegment(context)),
      language: language ?? undefined,
      app: targetOf(context),
      words: await wordsOf(deps, context),
      style: library?.style,
      translateTo: feature === 'translate' ? translateInto : undefined,
      noLog: context.secure,
    },
    signal,
  )
}

/** A recording of one segment has been made smaller already. */
function onlySegment({ segments }: DictationContext): Partial<DictationInput> {
  const [only, other] = segments
  if (!only || other || only.format !== 'm4a') return {}
  return { m4aPath: only.path, durationMs: Math.max(1, Math.round(only.seconds * 1000)) }
}

/**
 * The whole text with snippets and style applied. A translation stays as the service wrote it, and so does what is
 * said to try dictation out.
 */
export async function finished(
  { deps }: Desk,
  context: DictationContext,
  text: DictationText,
): Promise<DictationText> {
  const { feature, practice } = context
  if (feature === 'translate' || (practice && !practice.capture)) return text
  const library = await libraryOf(deps, context)
  if (!library) return text
  const formatted = library.finish(text.formatted, text.ownStyle ?? false)
  return { ...text, formatted, ...(library.endsSaved(formatted) && { endsSaved: true }) }
}
