import type { LocalNote, NoteFolder } from '../records/notes'
import { defaultQuickNoteTitle, NOTE_TITLE } from './titles'

/** What a folder is proposed by: a note without its texts. */
export type Filed = Pick<LocalNote, 'id' | 'title' | 'startedAt' | 'folderId' | 'calendarEvent'>

/** The folder of the last note like this one: of the same series, then of the same title, then with the same people. */
export function suggestFolder(
  note: Filed,
  earlier: readonly Filed[],
  folders: readonly NoteFolder[],
): NoteFolder | null {
  if (note.folderId) return null
  const byId = new Map(folders.map((folder) => [folder.id, folder]))
  const filed = earlier
    .filter((other) => other.id !== note.id && other.folderId && byId.has(other.folderId))
    .toSorted((a, b) => b.startedAt - a.startedAt)
  const series = seriesOf(note)
  const title = titleKey(note)
  const others = othersOf(note)
  const isNamed = title.length >= 3 && !defaultTitles().includes(title)
  const like =
    filed.find((other) => series !== '' && seriesOf(other) === series) ??
    filed.find((other) => isNamed && titleKey(other) === title) ??
    filed.find((other) => {
      const invited = othersOf(other)
      return others.length > 0 && others.every((address) => invited.includes(address))
    })
  return (like?.folderId && byId.get(like.folderId)) || null
}

/** Each event of a series has the series' id, and its own date behind it. */
const seriesOf = ({ calendarEvent }: Filed): string => calendarEvent?.id?.split('_', 1)[0] ?? ''

/** "Standup 12/4" and "Standup 12/11" are the same title. */
const titleKey = ({ title, calendarEvent }: Filed): string => keyOf(calendarEvent?.title || title)

const keyOf = (title: string): string =>
  title
    .toLowerCase()
    .replace(/[^\p{L}\s]/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim()

const defaultTitles = (): string[] =>
  [NOTE_TITLE.meeting, NOTE_TITLE.voice, defaultQuickNoteTitle()].map(keyOf)

const othersOf = ({ calendarEvent }: Filed): string[] =>
  (calendarEvent?.attendees ?? []).flatMap(({ email, self }) =>
    email && !self ? email.trim().toLowerCase() : [],
  )
