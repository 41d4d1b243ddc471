import { useEffect, useState } from 'react'
import type { NotesPage } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'

const REFRESH_MS = 250

/**
 * The first page of all notes, with the folders and their counts. It is read again a moment after the first of several
 * changes, so that a long row of them can't put it off for ever.
 */
export function useNotesOverview(): NotesPage | null {
  const [overview, setOverview] = useState<NotesPage | null>(null)
  useEffect(() => {
    let latest = 0
    let timer: number | undefined
    function read() {
      timer = undefined
      const mine = ++latest
      ravvel.notes.page({ query: '' }).then(
        (page) => mine === latest && setOverview(page),
        () => {},
      )
    }
    const refresh = () => {
      timer ??= window.setTimeout(read, REFRESH_MS)
    }
    read()
    const subscriptions = [ravvel.notes.onChanged(refresh), ravvel.account.onChanged(refresh)]
    return () => {
      latest = 0
      window.clearTimeout(timer)
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [])
  return overview
}
