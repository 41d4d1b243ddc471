import { mergeTexts } from '@ravvel/contract/merging'
import { titleOf } from '../../shared/notes/titles'
import type { LocalNote } from '../../shared/records/notes'

/** What a person may change at another computer, while this one records the note or waits for its write-up. */
const OPEN_FIELDS = [
  'title',
  'typed',
  'folderId',
  'visibility',
  'ticked',
  'themName',
  'speakers',
  'calendarEvent',
] as const satisfies (keyof LocalNote)[]

type OpenPart = Pick<LocalNote, (typeof OPEN_FIELDS)[number]>

/** An unfinished note, and what of it stood in its row when both were last the same. */
export interface UnfinishedNote extends LocalNote {
  inRow?: OpenPart
}

export function openPart(note: LocalNote): OpenPart {
  const part = Object.fromEntries(OPEN_FIELDS.map((name) => [name, note[name]]))
  return { ...(part as unknown as OpenPart), title: titleOf(note) }
}

/** The note with what has changed in its row meanwhile: the same note when nothing has. */
export function withNews(note: UnfinishedNote, row: LocalNote): UnfinishedNote {
  const { inRow } = note
  if (!inRow) return note
  const now = openPart(row)
  const news = OPEN_FIELDS.filter((name) => JSON.stringify(now[name]) !== JSON.stringify(inRow[name]))
  if (news.length === 0) return note
  const changes = Object.fromEntries(news.map((name) => [name, now[name]]))
  const typed = mergeTexts(inRow.typed, note.typed, now.typed)
  return { ...note, ...changes, typed, inRow: now }
}
