import type { Speaker } from '@ravvel/contract/notes'
import { t } from '../i18n'
import type { LocalNote } from '../records/notes'
import type { Turn } from './turns'

export const speakerWord = (speaker: Speaker): string =>
  t(speaker === 'You' ? 'notes.speaker.you' : 'notes.speaker.them')

/** Who is quoted: the service names the owner of a colleague's note, and calls the person "You". */
export const quotedSpeaker = ({ speaker, label }: { speaker?: Speaker; label?: string }): string =>
  label && label !== 'You' ? label : speaker ? speakerWord(speaker) : ''

/** What a turn's speaker is called in its note. */
export function speakerOf(
  { speaker, voice, label }: Pick<Turn, 'speaker' | 'voice' | 'label'>,
  { themName }: Pick<LocalNote, 'themName'>,
): string {
  if (speaker === 'You') return speakerWord('You')
  return (voice ? label : themName) || speakerWord('Them')
}

/** Where we know a name from: the voice said it, the calendar has it, or the call's window showed it. */
export interface NameSuggestion {
  name: string
  source: 'said' | 'invite' | 'call'
}

type Named = Pick<LocalNote, 'speakers' | 'themName' | 'callNames' | 'calendarEvent'>

/** Names for a voice; without one, for the whole other side. */
export function nameSuggestions(note: Named, voice?: string): NameSuggestion[] {
  const { speakers = [], themName, callNames = [], calendarEvent } = note
  const own = speakers.find(({ id }) => id === voice)
  const invited = (calendarEvent?.attendees ?? []).filter(({ self }) => !self).map(({ name }) => name)
  const known: Array<[NameSuggestion['source'], readonly string[]]> = [
    ['said', own?.suggestions ?? []],
    ['invite', invited],
    ['call', voice ? callNames : []],
  ]
  const seen = new Set((voice ? speakers.map(({ name }) => name) : [themName]).map(nameKey))
  return known.flatMap(([source, names]) =>
    names.flatMap((given) => {
      const key = nameKey(given)
      if (!key || seen.has(key)) return []
      seen.add(key)
      return { name: given.trim(), source }
    }),
  )
}

const nameKey = (name: string | null | undefined) => name?.trim().toLowerCase() ?? ''
