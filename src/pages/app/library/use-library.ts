/*
 * Gives the library's screens their data: useLive runs the read and hands back its value, and
 * until there is one the empty view stands in. The refreshing flag goes on with each read and off
 * shortly after it ends.
 */
import { useRef, useState } from 'react'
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

/** A quick answer can be seen, too. */
const REFRESHED_MS = 260

export interface Library {
  view: LibraryView
  isRead: boolean
  refreshing: boolean
  reload: () => void
}

export function useLibrary(): Library {
  const [refreshing, setRefreshing] = useState(false)
  const ended = useRef<number>(undefined)
  const { value, again } = useLive(async () => {
    // Stops the timer of the read before, which would otherwise end the flag in the middle of this
    // one.
    clearTimeout(ended.current)
    setRefreshing(true)
    // Runs after a failed read too, so the flag can't stay on.
    return ravvel.library.get().finally(() => {
      ended.current = window.setTimeout(() => setRefreshing(false), REFRESHED_MS)
    })
  }, news)
  return { view: value ?? EMPTY, isRead: value !== null, refreshing, reload: again }
}

/**
 * Without a workspace the count is taken as 1, which is no team.
 */
export const isTeam = ({ workspace }: LibraryView): boolean => (workspace?.memberCount ?? 1) > 1
