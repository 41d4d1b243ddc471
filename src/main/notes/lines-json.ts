import { TranscriptLine } from '@ravvel/contract/notes'
import { allSound } from './sound'

const written = new WeakMap<TranscriptLine, string>()

/**
 * The record as JSON with a transcript in its empty list `name`. Each line is put into text once: after hours of
 * recording, all of them would take longer than a key press may wait.
 */
export function jsonWithLines<Name extends string>(
  record: Record<Name, never[]>,
  name: Name,
  lines: readonly TranscriptLine[],
): string {
  const texts = lines.map((line) => {
    const text = written.get(line) ?? JSON.stringify(line)
    written.set(line, text)
    return text
  })
  return JSON.stringify(record).replace(`"${name}":[]`, () => `"${name}":[${texts.join(',')}]`)
}

/** The lines of a transcript that comes from a file or a row, which may hold anything. */
export const linesIn = (value: unknown): TranscriptLine[] => allSound(TranscriptLine, value)
