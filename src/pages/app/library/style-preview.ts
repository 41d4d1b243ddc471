/*
 * Turns a sample text into what the chosen options and formatting would give. Each sample already
 * follows its tone's preset for capitals and punctuation, so applyStylePreview collects rewriting
 * steps only where the choice differs, and then runs them in order over the text. It works on
 * strings alone and keeps no state.
 */
import { withoutLastStops } from '@ravvel/contract/abbreviations'
import type { StyleFormatting, StyleKind, StyleOptions, StyleTone } from '../../../shared/records/library'

export type EffectiveOptions = Required<StyleOptions>

export const PRESETS: Record<StyleTone, EffectiveOptions> = {
  casual: { capitals: 'off', punctuation: 'light', emoji: 'asSpoken' },
  neutral: { capitals: 'on', punctuation: 'full', emoji: 'asSpoken' },
  formal: { capitals: 'on', punctuation: 'full', emoji: 'leftOut' },
}

/**
 * Each begins with a space because it is joined straight to the text. A kind without an entry gets
 * nothing.
 */
const EMOJI: Partial<Record<StyleKind, string>> = {
  messaging: ' 🙂',
  docs: ' ✨',
  code: ' 👍',
  other: ' 🙂',
}

interface Choices {
  kind: StyleKind
  tone: StyleTone
  options: EffectiveOptions
  formatting: StyleFormatting
}

/** The sample as it would be typed with the person's choices; it was written for its tone's own. */
export function applyStylePreview(sample: string, { kind, tone, options, formatting }: Choices): string {
  const preset = PRESETS[tone]
  // The order matters: final stops go after full punctuation may have added them, and the emoji
  // comes last because earlier steps look at the end of the text.
  const steps: ((text: string) => string)[] = []
  if (options.capitals !== preset.capitals) steps.push(CAPITALS[options.capitals])
  if (options.punctuation !== preset.punctuation)
    steps.push(options.punctuation === 'light' ? lightPunctuation : (text) => fullPunctuation(text, kind))
  if (!formatting.finalPeriod) steps.push(withoutLastStops)
  if (formatting.lists === 'numbers') steps.push(numbered)
  if (options.emoji === 'asSpoken') steps.push((text) => text + (EMOJI[kind] ?? ''))
  return steps.reduce((text, step) => step(text), sample)
}

const CAPITALS = {
  // Lowers words with a capital only at the start: "Hello" becomes "hello", while "API" stays.
  off: (text: string) => text.replace(/(?<!\p{L})\p{Lu}[\p{Ll}']*(?!\p{L})/gu, (word) => word.toLowerCase()),
  on: (text: string) =>
    text
      .replace(
        /(^|[.!?]\s+|\n(?:•\s+)?)(\p{Ll})/gu,
        (_, before: string, letter: string) => before + letter.toUpperCase(),
      )
      .replace(/\bi(?=['’](?:m|ll|ve|d)\b|(?!['’\w]))/g, 'I')
      .replace(/\b(dec|thursday)\b/g, (word) => word[0]!.toUpperCase() + word.slice(1)),
}

/**
 * Stops at a line's end go first, so that only inner ones turn into commas or spaces: "Hi. See
 * you." becomes "Hi, See you". A question mark goes only at the very end of the text.
 */
const lightPunctuation = (text: string) =>
  text
    .split('\n')
    .map((line) =>
      line
        .replace(/[.。]+$/, '')
        .replace(/\.\s+/g, ', ')
        .replaceAll('。', ' '),
    )
    .join('\n')
    .replace(/[?？]$/, '')

const QUESTION = /\b(?:can|could|would|should|will)\s+(?:we|you|i)\b/i

const FULL_WIDTH = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}]$/u

function fullPunctuation(text: string, kind: StyleKind): string {
  const lines = text.split('\n')
  // An email's first and last lines get no stop, nor does the first line of a document unless it
  // is a bullet.
  const isSpared = (line: string, place: number) =>
    (kind === 'email' && (place === 0 || place === lines.length - 1)) ||
    (kind === 'docs' && place === 0 && !line.startsWith('•'))
  return lines
    .map((line, place) => {
      if (!line.trim() || /[.!?,:。！？，、：]$/.test(line.trim()) || isSpared(line, place)) return line
      const [question, stop] = FULL_WIDTH.test(line) ? '？。' : '?.'
      // The sample of a message asks something in every language.
      const asks = QUESTION.test(line) || (kind === 'messaging' && place === lines.length - 1)
      return line + (asks ? question : stop)
    })
    .join('\n')
}

function numbered(text: string): string {
  let count = 0
  return text
    .split('\n')
    .map((line) => {
      // A line without a bullet sets the count back, so the next list starts at 1 again.
      count = line.startsWith('• ') ? count + 1 : 0
      return count ? line.replace('•', `${count}.`) : line
    })
    .join('\n')
}
