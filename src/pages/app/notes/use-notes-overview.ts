import type { NotesPage } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'

/** The first page of all notes, with the folders and their counts. */
export const useNotesOverview = (): NotesPage | null =>
  useLive(() => ravvel.notes.page({ query: '' }), {
    changes: [ravvel.notes.onChanged, ravvel.account.onChanged],
    gatherMs: 250,
  }).value
