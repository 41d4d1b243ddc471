import { localeTag, t } from '../../../shared/i18n'
import type { MeetingContext } from '../../../shared/records/meeting'
import type { NoteFolder } from '../../../shared/records/notes'
import type { PlaceRules } from '../app'

/** Which notes the page lists: every note, those in no folder, or a folder by its id. */
export type FolderScope = string
export const ALL_NOTES: FolderScope = 'all'
export const UNFILED: FolderScope = 'unfiled'

export function scopeName(scope: FolderScope, folders: NoteFolder[]): string {
  if (scope === UNFILED) return t('notes.scope.unfiled')
  return folders.find(({ id }) => id === scope)?.name ?? t('notes.title')
}

/** As every list of folders shows them. */
export function byName<Folder extends Pick<NoteFolder, 'name'>>(folders: Folder[]): Folder[] {
  const { compare } = new Intl.Collator(localeTag(), { sensitivity: 'base' })
  return folders.toSorted((a, b) => compare(a.name, b.name))
}

/** A dialog about folders, opened by the sidebar or by the screen. */
export interface FolderDialog {
  kind: 'create' | 'rename' | 'delete' | 'post'
  /** Of the folder; a new one has none yet. */
  id?: string
}

export interface NotesPlace {
  /** The open one. */
  note: string | null
  folder: FolderScope
  folderDialog: FolderDialog | null
  /** Counts the requests to record a meeting; the screen sets it back once it has begun. */
  startMeeting: { count: number; context: MeetingContext | null }
  /** Somebody was sent here to ask the notes something; the screen sets it back, too. */
  askNotes: AskWish | null
}

/** The shortcut closes the questions again where the window was in front already. */
export type AskWish = 'ask' | 'toggle-ask'

/** A link names a note, or asks the screen for something and leaves the person where they were in it. */
export const notesPlace: PlaceRules<NotesPlace> = {
  start: {
    note: null,
    folder: ALL_NOTES,
    folderDialog: null,
    startMeeting: { count: 0, context: null },
    askNotes: null,
  },
  enter(own, link, context) {
    const { startMeeting } = own
    if (link === 'new-meeting') return { ...own, startMeeting: { count: startMeeting.count + 1, context } }
    if (link === 'ask' || link === 'toggle-ask') return { ...own, askNotes: link }
    return { ...own, note: link, folder: ALL_NOTES }
  },
}
