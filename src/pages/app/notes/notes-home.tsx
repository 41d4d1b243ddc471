/*
 * Puts together the page for a folder, the unfiled notes or all notes: heading, search, actions,
 * messages and the list itself. Scope, filter and search text belong to the caller, and changes to
 * them go back up through the callbacks. What depends on the loaded `head`, such as folders,
 * counts and being signed in, has to do without it at first. The window for questions lies over
 * the page or takes its place entirely, with the same `ask` state behind both.
 */
import { t } from '../../../shared/i18n'
import type { MeetingContext } from '../../../shared/records/meeting'
import type { NoteKind } from '../../../shared/records/notes'
import { Button } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { MenuItem, MenuRule, MoreMenu } from '../../kit/menu'
import { formatCount } from '../../kit/numbers'
import { PageSearchField } from '../../kit/search-field'
import { useToday } from '../../kit/use-today'
import type { App } from '../app'
import { Frame } from '../frame'
import { AskWindow } from './ask/ask-window'
import { DetectedMeetingBanner } from './detected-meeting'
import type { NoteAction, Subject } from './note-actions'
import { MessageLine } from './note-frame'
import { Notes } from './notes-list'
import { ALL_NOTES, type FolderDialog, type FolderScope, scopeName, UNFILED } from './place'
import { useAsk } from './use-ask'
import type { Message } from './use-message'
import type { NoteFilter, NotesList } from './use-notes-list'
import { folderOf } from './use-recording'

interface Props {
  app: App
  list: NotesList
  scope: FolderScope
  onScope: (scope: FolderScope) => void
  filter: NoteFilter
  onFilter: (filter: NoteFilter) => void
  /** The search as typed. */
  typed: string
  /**
   * Also called with an empty text, when the list offers to clear the search.
   */
  onType: (query: string) => void
  message: Message | null
  /**
   * With `ms`, the note is to be opened at that moment.
   */
  onOpen: (id: string, ms?: number) => void
  onAct: (action: NoteAction, note: Subject) => void
  onFolder: (dialog: FolderDialog) => void
  /**
   * The context is null when the person starts by a button; only the banner for a detected meeting
   * hands one over.
   */
  onRecord: (kind: NoteKind, context: MeetingContext | null) => void
  onQuickNote: () => void
}

/** The notes of a folder or of all of them, and how new ones begin. */
export function NotesHome(props: Props) {
  const { app, list, scope, onScope, filter, typed, onType, onOpen, onRecord, onQuickNote } = props
  const { head } = list
  const folders = head?.folders ?? []
  const name = scopeName(scope, folders)
  // Stays undefined for a scope that isn't the id of a loaded folder. The folder's menu is then
  // left out, and the button for questions speaks of all notes.
  const folder = folders.find(({ id }) => id === scope)
  // Held here, above the early return, so that the conversation survives going between the small
  // window and the full view.
  const ask = useAsk({ note: null, folder: folderOf(scope) ?? undefined })
  useToday()

  /** Nothing to search or to ask: only the beginning counts. */
  const isQuiet = scope === ALL_NOTES && !typed && head?.counts?.all === 0
  // Also true until `head` has loaded, so nothing can be begun before it is known that somebody is
  // signed in.
  const disabled = !head?.signedIn
  const window = <AskWindow app={app} back={name} ask={ask} onOpenNote={onOpen} />
  // Has to stay below the hooks, which must run in the same order at every render, whichever view
  // shows.
  if (ask.view === 'full') return window
  return (
    <Frame
      {...app.frame}
      active="notes"
      heading={<ScopeHeading scope={scope} name={name} count={countOf(scope, list)} />}
      actions={
        <>
          {!isQuiet && head && (
            <PageSearchField
              label={searchLabel(scope, name, filter)}
              value={typed}
              onChange={onType}
              test="notes-search"
            />
          )}
          {folder && <FolderMenu id={folder.id} onChoose={props.onFolder} />}
          {!isQuiet && (
            <Button
              small
              icon="speech"
              title={folder ? t('notes.ask.inFolder', { folder: folder.name }) : t('notes.ask.allNotes')}
              disabled={disabled}
              test="notes-ask"
              onClick={() => {
                // Each press of the button starts afresh: what was asked before is cleared first,
                // and then the window shows.
                ask.clear()
                ask.show('window')
              }}
            >
              {t('notes.ask.title')}
            </Button>
          )}
          <Button small icon="pencil" disabled={disabled} test="notes-quick" onClick={onQuickNote}>
            {t('notes.defaultTitle.quick')}
          </Button>
          <Button
            small
            look={isQuiet ? 'plain' : 'primary'}
            icon="mic"
            disabled={disabled}
            test="notes-record"
            onClick={() => onRecord('meeting', null)}
          >
            {t('notes.action.recordMeeting')}
          </Button>
        </>
      }
    >
      {scope === UNFILED && <p className="notes-sub">{t('notes.scope.unfiledSub')}</p>}
      <DetectedMeetingBanner onStart={(context) => onRecord('meeting', context)} />
      <MessageLine message={props.message} />
      <Notes
        list={list}
        scope={scope}
        onScope={onScope}
        filter={filter}
        onFilter={props.onFilter}
        onClearQuery={() => onType('')}
        onOpen={onOpen}
        onAct={props.onAct}
        onRecord={() => onRecord('meeting', null)}
        onQuickNote={onQuickNote}
      />
      {ask.view === 'window' && window}
    </Frame>
  )
}

/**
 * Undefined means that no number is shown, while 0 is a real count. All notes never get one, nor
 * does any scope before the counts are there. A folder that is missing from `byFolder` counts as
 * 0, so an empty folder still shows its number.
 */
function countOf(scope: FolderScope, { head }: NotesList): number | undefined {
  if (scope === ALL_NOTES || !head?.counts) return undefined
  return scope === UNFILED ? head.counts.unfiled : (head.counts.byFolder[scope] ?? 0)
}

/**
 * Inside a folder or the unfiled notes the label names that place, whatever the filter; only among
 * all notes does it follow the filter.
 */
function searchLabel(scope: FolderScope, name: string, filter: NoteFilter): string {
  if (scope !== ALL_NOTES) return t('notes.search.inTarget', { target: name })
  return t(SEARCH_TEXTS[filter])
}

const SEARCH_TEXTS = {
  all: 'notes.search.all',
  meeting: 'notes.search.meetings',
  voice: 'notes.search.quickNotes',
} as const

/**
 * Compares the count with undefined and not for truth, so that a 0 is drawn as well.
 */
function ScopeHeading({ scope, name, count }: { scope: FolderScope; name: string; count?: number }) {
  if (scope === ALL_NOTES) return name
  return (
    <span className="notes-scope">
      <Icon name={scope === UNFILED ? 'notes' : 'folder'} size={20} />
      <span dir="auto">{name}</span>
      {count !== undefined && <small>{formatCount(count)}</small>}
    </span>
  )
}

/**
 * None of the items changes the folder itself. Each only tells the caller which dialog to open for
 * this id, deletion included. `choose` comes from the menu and wraps every handler.
 */
const FolderMenu = ({ id, onChoose }: { id: string; onChoose: Props['onFolder'] }) => (
  <MoreMenu label={t('notes.folder.menuAriaLabel')} test="folder-menu">
    {(choose) => (
      <>
        <MenuItem icon="pencil" test="folder-rename" onClick={choose(() => onChoose({ kind: 'rename', id }))}>
          {t('notes.folder.rename')}
        </MenuItem>
        <MenuItem icon="share" test="folder-post" onClick={choose(() => onChoose({ kind: 'post', id }))}>
          {t('notes.autopost.menu')}
        </MenuItem>
        <MenuRule />
        <MenuItem
          icon="trash"
          danger
          test="folder-delete"
          onClick={choose(() => onChoose({ kind: 'delete', id }))}
        >
          {t('notes.folder.delete')}
        </MenuItem>
      </>
    )}
  </MoreMenu>
)
