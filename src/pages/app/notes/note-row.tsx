/*
 * Draws one note of the list, with the search words marked and its facts at the end. Opening it
 * and acting on it are handed to the list; the row itself only remembers whether its menu is open.
 * Only the owner gets that menu, and a folder tag that can be pressed.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { NoteListRow } from '../../../shared/records/notes'
import { Icon } from '../../kit/icons'
import { ListRow } from '../../kit/list-row'
import { MenuItem } from '../../kit/menu'
import { SearchHighlight } from '../../kit/search-field'
import { clockTime } from '../../kit/times'
import type { NoteAction, Subject } from './note-actions'
import { OrganizeItems } from './note-menu'

interface Props {
  row: NoteListRow
  query: string
  /** The list is that of a folder, which the rows needn't name. */
  inFolder: boolean
  onOpen: (id: string) => void
  onAct: (action: NoteAction, note: Subject) => void
}

/**
 * Exported so that whoever looks for a row on the page forms its id in the same way: note "a1" has
 * the element "note-a1".
 */
export const noteRowId = (note: string) => `note-${note}`

export function NoteRow({ row, query, inFolder, onOpen, onAct }: Props) {
  const { id, kind, title, preview, people, length, at, status, folder, visibility, mine } = row
  const [menu, setMenu] = useState(false)
  // Makes a handler and runs nothing yet. The menu wraps it in choose, while the folder tag uses
  // it as it is. The row can stand for the note because it has all that a Subject needs.
  const on = (action: NoteAction) => () => onAct(action, row)
  // Public notes and those for certain people look alike here: whatever isn't private gets the
  // link icon and is called shared.
  const isPrivate = visibility === 'private'
  // A paused recording counts as live too, so its preview keeps the mark until the status changes.
  const isLive = status === 'recording' || status === 'paused'
  return (
    <ListRow
      className="note-row"
      id={noteRowId(id)}
      data-test="note-row"
      onOpen={() => onOpen(id)}
      menu={
        mine
          ? {
              label: t('notes.menu.ariaLabel'),
              test: 'note-row-menu',
              open: menu,
              onOpen: setMenu,
              // Sharing waits until the note is done; moving, renaming and deleting are offered at
              // any status.
              children: (choose) => (
                <>
                  {status === 'done' && (
                    <MenuItem icon="share" test="menu-share" onClick={choose(on('share'))}>
                      {t('notes.action.share')}
                    </MenuItem>
                  )}
                  <OrganizeItems on={(action) => choose(on(action))} />
                </>
              ),
            }
          : undefined
      }
    >
      <Icon name={kind === 'meeting' ? 'people' : 'pencil'} />
      <div className="note-row-text">
        <strong dir="auto">
          <SearchHighlight text={title} query={query} />
        </strong>
        <small dir="auto" data-live={isLive || undefined}>
          <SearchHighlight text={preview} query={query} />
        </small>
      </div>
      <div className="note-row-facts">
        {kind === 'voice' && <span className="note-tag">{t('notes.defaultTitle.quick')}</span>}
        {people && <span className="note-row-people">{people}</span>}
        {length && <span className="note-row-length">{length}</span>}
        {folder && !inFolder && <FolderTag name={folder} onMove={mine ? on('move') : undefined} />}
        <span
          role="img"
          title={t(isPrivate ? 'notes.visibility.private' : 'notes.visibility.shared')}
          aria-label={t(isPrivate ? 'notes.visibility.private' : 'notes.visibility.shared')}
        >
          <Icon name={isPrivate ? 'lock' : 'link'} size={14} />
        </span>
        <time>{clockTime(at)}</time>
      </div>
    </ListRow>
  )
}

/** Its owner can press it to file the note elsewhere. */
export function FolderTag({ name, onMove }: { name: string; onMove?: () => void }) {
  // Made once for both forms, so that the tag looks the same whether or not it can be pressed.
  const content = (
    <>
      <Icon name="folder" size={14} />
      <span className="label" dir="auto">
        {name}
      </span>
    </>
  )
  // Without a handler it is plain text, so that nobody meets a button that does nothing.
  if (!onMove) return <span className="note-tag">{content}</span>
  return (
    <button type="button" className="note-tag" title={t('notes.action.moveToFolder')} onClick={onMove}>
      {content}
    </button>
  )
}
