/*
 * Turns stored notes into the rows of a list and searches them. `listRows` filters the notes by
 * title, folder name and body, sorts the matches and passes each to `foundRow`, which builds the
 * plain row with `rowOf` and swaps in the matching text as preview. The notes themselves are not
 * changed.
 */
import { typedLines } from '@ravvel/contract/note-text'
import { stripMarkdown } from '@ravvel/markdown'
import { t } from '../i18n'
import type { LocalNote, NoteFolder, NoteListRow } from '../records/notes'
import { filterBy, matchLine } from '../search'
import { lengthWord, peopleLine, prosePreview, titleOf } from './titles'

/** The note as a list shows it to a person; without one, every note is their own. */
export function rowOf(note: LocalNote, folders: readonly NoteFolder[], me: string | null): NoteListRow {
  const { id, kind, status, startedAt, recordedMs, writeup, shareVisibility } = note
  // A folder id that is no longer among the folders gives a row without a folder, not an error.
  const folder = folders.find((it) => it.id === note.folderId)
  // Used just where the note has no visibility of its own; a missing or private share setting then
  // reads as private.
  const isShared = shareVisibility === 'workspace' || shareVisibility === 'public'
  return {
    id,
    kind,
    title: titleOf(note),
    preview: previewOf(note),
    people: peopleLine(writeup?.people ?? []),
    length: lengthWord(recordedMs),
    at: startedAt,
    status,
    folder: folder?.name ?? null,
    folderId: folder?.id ?? null,
    visibility: note.visibility ?? (isShared ? 'shared' : 'private'),
    mine: me === null || note.ownerId === me,
  }
}

/**
 * The status texts come first because a note in progress may already have typed text or a
 * transcript. After that the first non-empty source wins, from the finished write-up down to the
 * raw transcript; a voice note prefers its own typed prose.
 */
function previewOf({ status, kind, typed, enhancedLines, writeup, transcript }: LocalNote): string {
  if (status === 'recording') return t('notes.status.recording')
  if (status === 'paused') return t('notes.live.paused')
  if (status === 'writing') return t('notes.status.writing')
  const prose = kind === 'voice' ? prosePreview(typed) : ''
  return (
    prose ||
    enhancedLines?.find((line) => line.kind !== 'heading')?.text ||
    writeup?.sections[0]?.bullets[0]?.text ||
    writeup?.decisions[0] ||
    typedLines(stripMarkdown(typed))[0] ||
    transcript[0]?.text ||
    ''
  )
}

/** Everything that a search looks through besides the title and the folder. */
const bodyOf = ({ typed, enhancedLines = [], writeup, transcript }: LocalNote): string =>
  [
    stripMarkdown(typed),
    ...enhancedLines.map(({ text }) => text),
    ...(writeup?.sections ?? []).flatMap(({ heading, bullets }) => [
      heading,
      ...bullets.map(({ text }) => text),
    ]),
    ...(writeup?.actionItems ?? []).map(({ text }) => text),
    ...transcript.map(({ text }) => text),
  ].join('\n')

/** The notes that match, the latest first; while searching, their previews show what was found. */
export function listRows(
  notes: readonly LocalNote[],
  folders: readonly NoteFolder[],
  query: string,
  me: string | null,
): NoteListRow[] {
  const folderName = (note: LocalNote) => folders.find(({ id }) => id === note.folderId)?.name ?? ''
  const found = filterBy(
    notes,
    query,
    (note) => `note ${note.id} ${note.updatedAt} ${note.folderId}`,
    (note) => [titleOf(note), folderName(note), bodyOf(note)],
  )
  // `toSorted` makes a new array, so the order of what `filterBy` returned is left alone.
  return found.toSorted((a, b) => b.startedAt - a.startedAt).map((note) => foundRow(note, folders, query, me))
}

/** A row whose preview is what the query found in the note's text. */
export function foundRow(
  note: LocalNote,
  folders: readonly NoteFolder[],
  query: string,
  me: string | null,
): NoteListRow {
  const row = rowOf(note, folders, me)
  // Searches the body alone: a note found just by its title or folder keeps its usual preview, as
  // it does for a blank query. A match replaces even a status text such as "Writing up".
  const match = query.trim() ? matchLine([bodyOf(note)], query) : null
  return match ? { ...row, preview: match } : row
}
