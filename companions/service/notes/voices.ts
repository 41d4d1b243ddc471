import type { MeetingSpeaker, TranscriptLine } from '@ravvel/contract/notes'

/** Who the person said a voice is. */
export type Names = Record<string, { name: string | null; personId: string | null; isOwn?: boolean }>

/** A line as it is kept: with its voice once those are told apart; null when it is nobody's in particular. */
export interface HeardLine extends Omit<TranscriptLine, 'voice' | 'label'> {
  voice?: string | null
}

/** As long as voices are not told apart, whoever is heard from the computer is one. */
const OTHER_SIDE = 's1'

/** The first place is the person's own. */
const unnamed = (voice: string): string => `Speaker ${Number(voice.slice(1)) + 1}`

/** Lines with their speakers. The microphone hears the person alone, or everybody in one room. */
export function labelled(lines: HeardLine[], names: Names): TranscriptLine[] {
  const isCall = lines.some(({ speaker }) => speaker === 'Them')
  const isOneVoice = lines.every(({ voice = OTHER_SIDE }) => voice === OTHER_SIDE)
  return lines.map(({ voice: told, ...line }) => {
    const isMine = line.speaker === 'You'
    if (isMine && (isCall || told === undefined)) return { ...line, label: 'You' }
    const voice = told ?? (told === undefined && isOneVoice ? OTHER_SIDE : null)
    if (!voice) return { ...line, speaker: 'Them', label: 'Them' }
    if (isMine && names[voice]?.isOwn) return { ...line, voice, label: 'You' }
    return { ...line, speaker: 'Them', voice, label: names[voice]?.name ?? unnamed(voice) }
  })
}

/** The voices of a labelled transcript. */
export function speakersOf(lines: TranscriptLine[], names: Names): MeetingSpeaker[] {
  const voices = new Set(lines.flatMap(({ voice }) => voice ?? []))
  return [...voices].map((id) => {
    const said = lines.filter(({ voice }) => voice === id)
    const { name = null, personId = null } = names[id] ?? {}
    const suggestions = new Set(said.flatMap(({ text }) => introduced(text) ?? []))
    return {
      id,
      label: unnamed(id),
      name,
      personId,
      suggestions: [...suggestions].slice(0, 5),
      turns: said.length,
    }
  })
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
