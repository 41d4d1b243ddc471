import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { NoteKind, NoteListRow, NotesPage } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { usePagedList } from '../../kit/paged-list'
import { useApplied, useLastLoaded } from '../../kit/searched'
import { ALL_NOTES, byName, type FolderScope, UNFILED } from './place'

export type NoteFilter = 'all' | NoteKind

/** What the first page says about all of them. */
interface Head extends Pick<NotesPage, 'signedIn' | 'folders' | 'counts' | 'scopeCounts'> {
  /** What it was asked about: a folder that has just been made is missing in an older one. */
  scope: FolderScope
}

/** The notes of a folder or of all of them, as they were searched. `account` says whose they are. */
export function useNotesList(account: string | null, typed: string, kind: NoteFilter, scope: FolderScope) {
  const query = useApplied(typed)
  const key = [account, scope, kind, query].join(':')
  const current = useRef(key)
  current.current = key
  const [head, setHead] = useState<Head | null>(null)
  const list = usePagedList<NoteListRow>(
    {
      async fetch(cursor) {
        const page = await ravvel.notes.page({
          cursor,
          query,
          kind: kind === 'all' ? null : kind,
          folderId: scope === ALL_NOTES || scope === UNFILED ? null : scope,
          unfiled: scope === UNFILED,
        })
        if (!cursor && current.current === key) setHead({ ...page, folders: byName(page.folders), scope })
        return { items: page.rows, nextCursor: page.nextCursor }
      },
      keyOf: ({ id }) => id,
    },
    key,
  )
  const refresh = useEffectEvent(() => list.refresh())
  useEffect(() => {
    const ends = [ravvel.notes.onChanged(() => refresh()), ravvel.account.onChanged(() => refresh())]
    return () => {
      for (const end of ends) end()
    }
  }, [])

  const { items, hasMore, loading } = list
  const shown = useLastLoaded({ scope: `${account}:${scope}`, query, kind, items, hasMore, loading })
  return { ...shown, head, more: list.more, memoryKey: `notes:${key}` }
}

export type NotesList = ReturnType<typeof useNotesList>
