import type { MeetingSpeaker, TranscriptLine } from '@ravvel/contract/notes'

/** Who the person said a voice is. */
export type Names = Record<string, { name: string | null; personId: string | null }>

/** Voices are told apart by their channel alone: whoever is heard from the computer is one. */
const OTHER_SIDE = 's1'
const UNNAMED = 'Speaker 2'

export const nameOf = (names: Names): string => names[OTHER_SIDE]?.name ?? UNNAMED

export const labelled = (lines: TranscriptLine[], names: Names): TranscriptLine[] =>
  lines.map((line) =>
    line.speaker === 'You' ? { ...line, label: 'You' } : { ...line, voice: OTHER_SIDE, label: nameOf(names) },
  )

export function speakersOf(lines: TranscriptLine[], names: Names): MeetingSpeaker[] {
  const said = lines.filter(({ speaker }) => speaker === 'Them')
  if (said.length === 0) return []
  const { name = null, personId = null } = names[OTHER_SIDE] ?? {}
  const suggestions = said.flatMap(({ text }) => introduced(text) ?? [])
  return [
    {
      id: OTHER_SIDE,
      label: UNNAMED,
      name,
      personId,
      suggestions: [...new Set(suggestions)].slice(0, 5),
      turns: said.length,
    },
  ]
}

/** A line of a write-up in which a speaker has another name. */
export function renamed(text: string, before: string, after: string): string {
  if (text.endsWith(` (${before})`)) return `${text.slice(0, -before.length - 3)} (${after})`
  return text.startsWith(`${before}: `) ? after + text.slice(before.length) : text
}

const INTRODUCTION =
  /\b(?:[Mm]y name is|[Tt]his is|I am|I['’]m) (\p{Lu}\p{L}+)(?= (?:here|speaking|from)\b|[,.!]|$)/u

/** The name that somebody says of themselves. */
const introduced = (text: string): string | undefined => INTRODUCTION.exec(text)?.[1]
