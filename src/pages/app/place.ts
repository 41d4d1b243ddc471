import { type AppPage, normalizeAppPage } from '../../shared/ipc'
import type { HistoryItem } from '../../shared/records/history'
import type { MeetingContext } from '../../shared/records/notes'

/** Which notes the Notes page lists: every note, those in no folder, or a folder by its id. */
export type FolderScope = string
export const ALL_NOTES: FolderScope = 'all'
export const UNFILED: FolderScope = 'unfiled'

export type HistoryDialog = { kind: 'word' | 'report' | 'raw' | 'repolish'; item: HistoryItem }

/** The pages about the current workspace lie over the page that the person came from. */
export interface WorkspacePlace {
  page: 'settings' | 'members'
  /** The members come with the dialog that invites people. */
  inviting: boolean
  /** The members search as typed. */
  query: string
  /** Counts how often it was asked for: each time it starts afresh. */
  opened: number
}

/** Where the person is in the window, and what a screen there was asked to do. */
export interface Place {
  page: AppPage
  /** The open page of Settings. */
  sub: string | null
  workspace: WorkspacePlace | null
  note: string | null
  folder: FolderScope
  item: string | null
  autoplay: boolean
  dictation: string | null
  /** The History row whose menu is open. */
  rowMenu: string | null
  /** Whether the open dictation comes with its menu open. */
  moreMenu: boolean
  dialog: HistoryDialog | null
  /** The History search as typed. */
  query: string
  /** A screen acts when its counter rises. */
  startMeeting: { count: number; context: MeetingContext | null }
  askNotes: number
  addToListen: number
}

export function startPlace(page: string | null): Place {
  return {
    page: normalizeAppPage(page),
    sub: null,
    workspace: null,
    note: null,
    folder: ALL_NOTES,
    item: null,
    autoplay: false,
    dictation: null,
    rowMenu: null,
    moreMenu: false,
    dialog: null,
    query: '',
    startMeeting: { count: 0, context: null },
    askNotes: 0,
    addToListen: 0,
  }
}

export function navigate(place: Place, page: AppPage, sub: string | null = null): Place {
  return {
    ...place,
    page,
    sub: page === 'settings' ? sub : null,
    workspace: null,
    ...(page === 'notes' && { note: null, folder: ALL_NOTES }),
    ...(page === 'listen' && { item: null, autoplay: false }),
    ...(page !== 'history' && { query: '' }),
    dictation: null,
    rowMenu: null,
    moreMenu: false,
    dialog: null,
  }
}

export function openWorkspace(place: Place, page: WorkspacePlace['page'], inviting = false): Place {
  const opened = (place.workspace?.opened ?? 0) + 1
  return { ...place, rowMenu: null, workspace: { page, inviting, query: '', opened } }
}

/** Goes where the main process asks; some of its sub-pages are requests to a screen rather than places. */
export function followRequest(
  place: Place,
  name: string,
  sub: string | null = null,
  meeting: MeetingContext | null = null,
): Place {
  const page = normalizeAppPage(name)
  const { note, folder, startMeeting, askNotes, addToListen } = place
  const there = navigate(place, page, sub)

  if (page === 'notes' && sub === 'new-meeting')
    return { ...there, note, folder, startMeeting: { count: startMeeting.count + 1, context: meeting } }
  if (page === 'notes' && sub === 'ask') return { ...there, note, folder, askNotes: askNotes + 1 }
  if (page === 'notes') return { ...there, note: sub }
  if (page === 'listen' && sub === 'add') return { ...there, addToListen: addToListen + 1 }
  if (page === 'listen' && sub?.startsWith('play:')) return { ...there, item: sub.slice(5), autoplay: true }
  if (page === 'listen') return { ...there, item: sub }
  return there
}
