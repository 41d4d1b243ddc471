import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { loudnessOf, type Speech, speechIn } from '../speech/pauses'
import { alongside, STEP_MS, stepsOf } from './alignment'
import type { SpokenWord } from './library'

/** The same text in a voice that tells when its words begin. */
export interface Guide {
  samples: Int16Array
  rate: number
  words: SpokenWord[]
}

/** When so many characters of a text have been heard. */
type Place = readonly [characters: number, ms: number]

/**
 * When the words of a text are heard in a sound, at 16 kHz, that doesn't tell: where it sounds as the guide does there,
 * or else by the letters between its pauses.
 */
export function wordsIn(
  text: string,
  language: string,
  sound: Int16Array,
  guide: Guide | null,
): SpokenWord[] {
  const speech = speechOf(sound)
  const places = guide ? placesBeside(guide, sound) : placesBetweenPauses(text, speech)
  const end: Place = [text.trimEnd().length, Math.max(places.at(-1)?.[1] ?? 0, speech.at(-1)?.toMs ?? 0)]
  const heardAt = (characters: number) => Math.round(between([...places, end], characters))
  return [...new Intl.Segmenter(language, { granularity: 'word' }).segment(text)]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ index: start, segment }) => ({ start, end: start + segment.length }))
    .map(({ start, end }) => ({ start, end, fromMs: heardAt(start), toMs: heardAt(end) }))
}

/** Where somebody speaks in a sound at 16 kHz. */
export const speechOf = ({ buffer, byteOffset, byteLength }: Int16Array): Speech[] =>
  speechIn(loudnessOf(Buffer.from(buffer, byteOffset, byteLength)))

function placesBeside({ words, samples, rate }: Guide, sound: Int16Array): Place[] {
  const steps = alongside(stepsOf(samples, rate), stepsOf(sound, SAMPLE_RATE))
  return words.map(({ start, fromMs }) => [start, steps[Math.floor(fromMs / STEP_MS)] ?? steps.at(-1)!])
}

function between(places: readonly Place[], characters: number): number {
  const next = places.findIndex(([at]) => at > characters)
  if (next < 0) return places.at(-1)![1]
  const [from, fromMs] = places[next - 1] ?? [0, 0]
  const [to, toMs] = places[next]!
  return fromMs + ((characters - from) / (to - from)) * (toMs - fromMs)
}

const MARKS = /\p{P}+\s+|[、。，：；！？…]+/gu
/** So far from where the letters before it let us expect it, a mark's pause may be. */
const REACH_MS = 600

function placesBetweenPauses(text: string, speech: Speech[]): Place[] {
  const pauses = speech.slice(1).map(({ fromMs }, before) => ({ fromMs: speech[before]!.toMs, toMs: fromMs }))
  const places: Place[] = [[0, speech[0]?.fromMs ?? 0]]
  const endMs = speech.at(-1)?.toMs ?? 0
  for (const { index, 0: mark } of text.trimEnd().matchAll(MARKS)) {
    const [characters, ms] = places.at(-1)!
    const expected = ms + ((index - characters) / (text.length - characters)) * (endMs - ms)
    const awayFrom = (pause: { fromMs: number }) => Math.abs(pause.fromMs - expected)
    const [pause] = pauses.filter(({ fromMs }) => fromMs > ms).sort((a, b) => awayFrom(a) - awayFrom(b))
    if (pause && awayFrom(pause) < REACH_MS)
      places.push([index, pause.fromMs], [index + mark.length, pause.toMs])
  }
  return places
}
