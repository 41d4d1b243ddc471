import type { Speaker, TranscriptLine } from '@ravvel/contract/notes'
import { SpeechMeter } from '@ravvel/contract/speech'
import { BYTES_PER_MS, lastPauseIn } from '../speech/pauses'
import type { Phrase } from '../speech/phrases'
import type { Recogniser } from '../speech/recogniser'
import { format } from '../text/format'
import { isOver } from '../text/unfinished'
import type { HeardLine } from './voices'

/** A part of one channel, and its place in recorded time. */
export interface Sound {
  startMs: number
  samples: Buffer
}

export const NOTHING: Sound = { startMs: 0, samples: Buffer.alloc(0) }

export const hasSpeech = ({ samples }: Sound): boolean => {
  const meter = new SpeechMeter()
  meter.hear(new Int16Array(new Uint8Array(samples).buffer, 0, samples.length >> 1))
  return meter.speechMs > 0
}

/**
 * Splits off what follows the last pause: a sentence that is still going on, which is understood only together with
 * the sound after it.
 */
export function untilLastPause({ startMs, samples }: Sound): { complete: Sound; rest: Sound } {
  const untilMs = lastPauseIn(samples)
  const length = untilMs * BYTES_PER_MS
  return {
    complete: { startMs, samples: samples.subarray(0, length) },
    rest: { startMs: startMs + untilMs, samples: samples.subarray(length) },
  }
}

/** Two parts as one, when the second begins where the first ends. */
export function joined(first: Sound, second: Sound): Sound[] {
  if (first.samples.length === 0) return [second]
  const gap = second.startMs - (first.startMs + first.samples.length / BYTES_PER_MS)
  if (Math.abs(gap) > ROUNDING_MS) return [first, second]
  return [{ startMs: first.startMs, samples: Buffer.concat([first.samples, second.samples]) }]
}

const ROUNDING_MS = 50

export interface Listener {
  recogniser: Pick<Recogniser, 'understand'>
  speaker: Speaker
  /** The person's own words. */
  words: string[]
  /** What they probably speak. */
  locale?: string
  chunk: number
}

/** While somebody is quiet for so long, the other side may have asked something else. */
const ANSWER_PAUSE_MS = 1500

/** A line for each sentence. */
export async function linesIn(
  sound: Sound,
  { recogniser, speaker, words, locale, chunk }: Listener,
): Promise<TranscriptLine[]> {
  if (!hasSpeech(sound)) return []
  const phrases = await recogniser.understand(sound.samples, { locale, answerPauseMs: ANSWER_PAUSE_MS })
  return sentences(phrases.filter(({ text }) => text)).flatMap((said) => {
    const text = format(said, words)
    if (!text) return []
    const at = (ms: number | undefined) => Math.round(sound.startMs + (ms ?? 0))
    const [startMs, endMs] = [at(said[0]!.startMs), at(said.at(-1)!.endMs)]
    return [{ speaker, startMs, endMs: Math.max(startMs, endMs), text, chunk }]
  })
}

/** So much of an echo's time, and of its words, is the other side's. */
const ECHO = 0.5
/** A word has its time by its place in the line. */
const SAME_MS = 1000

/**
 * Leaves out what the microphone heard of the other side: without headphones, both channels have it. An echo is the
 * same words in the same order at the same time; whoever answers with the same words comes later.
 */
export function withoutEcho(lines: HeardLine[]): HeardLine[] {
  const theirs = lines.filter(({ speaker }) => speaker === 'Them')
  return lines.filter((line) => line.speaker === 'Them' || !isEcho(line, theirs))
}

function isEcho(line: HeardLine, theirs: HeardLine[]): boolean {
  const { startMs, endMs } = line
  const meanwhile = theirs.filter((it) => it.startMs < endMs && it.endMs > startMs)
  const sharedMs = meanwhile.reduce(
    (sum, it) => sum + Math.min(endMs, it.endMs) - Math.max(startMs, it.startMs),
    0,
  )
  if (sharedMs <= ECHO * (endMs - startMs)) return false
  const words = wordsIn(line)
  const heard = meanwhile.flatMap(wordsIn)
  const same = words.filter(({ word, atMs }) => {
    const at = heard.findIndex((it) => it.word === word && Math.abs(it.atMs - atMs) <= SAME_MS)
    heard.splice(0, at + 1)
    return at >= 0
  })
  return same.length >= ECHO * words.length
}

const wordsIn = ({ text, startMs, endMs }: HeardLine) =>
  [...text.toLowerCase().matchAll(/[\p{L}\p{N}'’]+/gu)].map(({ 0: word, index }) => ({
    word,
    atMs: startMs + ((endMs - startMs) * index) / text.length,
  }))

function sentences(phrases: Phrase[]): Phrase[][] {
  const all: Phrase[][] = []
  for (const phrase of phrases) {
    const before = all.at(-1)
    const said = before?.map(({ text }) => text).join(' ')
    if (!before || isOver(said!, phrase.text, before.at(-1)!.pauseMs)) all.push([phrase])
    else before.push(phrase)
  }
  return all
}
