import type { TranscriptLine } from '@ravvel/contract/notes'

/** What one person says in one go. */
export type Turn = Pick<TranscriptLine, 'speaker' | 'startMs' | 'text' | 'voice' | 'label'>

/** A longer silence begins a new turn. */
const PAUSE_MS = 2000

/** The transcript as people read it: the lines that belong together as one. */
export function mergeTurns(lines: readonly TranscriptLine[]): Turn[] {
  const turns: Turn[] = []
  let endMs = 0
  for (const line of [...lines].sort((a, b) => a.startMs - b.startMs)) {
    const { speaker, startMs, voice, label } = line
    const text = line.text.trim()
    const last = turns.at(-1)
    if (last && last.speaker === speaker && last.voice === voice && startMs - endMs < PAUSE_MS) {
      last.text = `${last.text} ${text}`
    } else turns.push({ speaker, startMs, text, ...(voice && { voice, label }) })
    endMs = Math.max(endMs, line.endMs)
  }
  return turns
}
