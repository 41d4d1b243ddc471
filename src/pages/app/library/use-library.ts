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

let importing = false
/** Who has to read the library again once the import is over. */
const waiting = new Set<() => void>()

/** Every entry of an import changes the library, but it is read once, at the end. */
export async function whileImporting<T>(work: () => Promise<T>): Promise<T> {
  importing = true
  try {
    return await work()
  } finally {
    importing = false
    for (const again of waiting) again()
    waiting.clear()
  }
}

const news = {
  gatherMs: 40,
  changes: [
    (again: () => void) => ravvel.library.onChanged(() => (importing ? waiting.add(again) : again())),
    ravvel.account.onChanged,
  ],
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
