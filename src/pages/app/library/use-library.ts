import type { LibraryView } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'

/** Until the first answer, so that nothing claims to be missing. */
const EMPTY: LibraryView = {
  available: true,
  me: '',
  workspace: null,
  words: [],
  snippets: [],
  styles: [],
  styleFormatting: { finalPeriod: true, lists: 'bullets' },
  names: {},
  suggestedSnippets: [],
}

const news = {
  gatherMs: 40,
  changes: [ravvel.library.onChanged, ravvel.account.onChanged],
}

export interface Library {
  view: LibraryView
  isRead: boolean
  reload: () => void
}

export function useLibrary(): Library {
  const { value, again } = useLive(ravvel.library.get, news)
  return { view: value ?? EMPTY, isRead: value !== null, reload: again }
}

export const isTeam = ({ workspace }: LibraryView): boolean => (workspace?.memberCount ?? 1) > 1
