/*
 * Builds the top bar's controls for a finished note, and menu entries that the rows of the list
 * use as well. An entry only names its action: the menu around it wraps the call in its own
 * choose, and act of the open note does the work. Ownership and visibility decide which entries
 * appear. The smaller menus take the place of the first one instead of opening beside it.
 */
import type { ShareVisibility } from '@ravvel/contract/notes'
import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n'
import { effectiveShareVisibility } from '../../../shared/notes/writeup'
import { Button } from '../../kit/controls'
import { type Choose, MenuItem, MenuRule, MoreMenu } from '../../kit/menu'
import type { NoteAction } from './note-actions'
import { type OpenNote, workspaceOf } from './open-note'

interface HeaderProps {
  open: OpenNote
  /** The controls about sharing stand first. */
  share?: ReactNode
  /** Who may open the link, when that is known better than the note tells. */
  shareVisibility?: ShareVisibility
}

/** The controls of a finished note, in the top bar. */
export function NoteHeaderActions({ open, share, shareVisibility }: HeaderProps) {
  const { ask, note } = open
  // Every view but 'closed' counts as open, so one press closes whichever is showing. Opening from
  // here leads to the window.
  const isAsking = ask.view !== 'closed'
  return (
    <>
      {share}
      <Button
        small
        icon="speech"
        aria-pressed={isAsking}
        test="note-ask"
        onClick={() => ask.show(isAsking ? 'closed' : 'window')}
      >
        {t('notes.ask.title')}
      </Button>
      <MoreMenu label={t('notes.action.more')} test="note-more">
        {(choose) => (
          <NoteMoreMenu
            open={open}
            visibility={shareVisibility ?? effectiveShareVisibility(note)}
            choose={choose}
          />
        )}
      </MoreMenu>
    </>
  )
}

interface MenuProps {
  open: OpenNote
  /**
   * Settled by the header: the better known value if there is one, otherwise what the note itself
   * tells.
   */
  visibility: ShareVisibility
  choose: Choose
}

type SubMenu = 'organize' | 'send'

/** Everything that can be done with a finished note; two of its entries lead to menus of their own. */
function NoteMoreMenu({ open, visibility, choose }: MenuProps) {
  const { mine, act } = open
  // Null stands for the first menu. The entries that change this don't go through choose, since
  // nothing has been chosen yet and the menu has to stay.
  const [sub, setSub] = useState<SubMenu | null>(null)
  const on = (action: NoteAction) => choose(() => act(action))
  // Whoever doesn't own a shared note can still copy its link, but gets no entry for managing
  // access.
  const isShared = visibility !== 'private'
  if (sub) {
    return (
      <>
        <MenuItem icon="chevronLeft" test="menu-back" onClick={() => setSub(null)}>
          {t(sub === 'organize' ? 'notes.menu.organize' : 'notes.menu.sendCopy')}
        </MenuItem>
        <MenuRule />
        {sub === 'organize' ? <OrganizeItems on={on} /> : <SendItems on={on} />}
      </>
    )
  }
  // Listening and sending a copy are open to everyone who sees the note; sharing and organizing
  // need its owner.
  return (
    <>
      {mine && (
        <MenuItem icon="share" test="menu-share" onClick={on('share')}>
          {isShared ? t('notes.menu.manageAccess') : t('notes.action.share')}
          {isShared && <small>{whoHasAccess(open, visibility)}</small>}
        </MenuItem>
      )}
      {isShared && (
        <MenuItem icon="link" test="menu-copy-link" onClick={on('link')}>
          {t('notes.share.copyLink')}
        </MenuItem>
      )}
      <MenuItem icon="headphones" test="menu-listen" onClick={on('listen')}>
        {t('notes.menu.listen')}
      </MenuItem>
      {mine && (
        <MenuItem icon="folder" test="menu-organize" onClick={() => setSub('organize')}>
          {t('notes.menu.organize')}
        </MenuItem>
      )}
      <MenuItem icon="file" test="menu-send" onClick={() => setSub('send')}>
        {t('notes.menu.sendCopy')}
      </MenuItem>
    </>
  )
}

/**
 * The order matters. A public link is told as public even if the note itself still says 'people',
 * because the visibility handed in may be newer. After that come the people of the meeting, then
 * the workspace, by name if it has one. Private notes don't come here, as the caller asks only
 * about shared ones.
 */
function whoHasAccess(open: OpenNote, visibility: ShareVisibility): string {
  if (visibility === 'public') return t('notes.share.option.public')
  if (open.note.visibility === 'people') return t('notes.share.peopleInMeeting')
  const workspace = workspaceOf(open)
  return workspace
    ? t('notes.share.everyoneAtNamed', { workspace })
    : t('notes.share.option.everyoneInWorkspace')
}

interface ItemsProps {
  /**
   * Called while the entries are drawn, so it must return a handler and not act by itself.
   */
  on: (action: NoteAction) => () => void
}

/** What a note's owner can do with it, wherever its menu hangs. */
export const OrganizeItems = ({ on }: ItemsProps) => (
  <>
    <MenuItem icon="folder" test="menu-move-to-folder" onClick={on('move')}>
      {t('notes.action.moveToFolder')}
    </MenuItem>
    <MenuItem icon="pencil" test="menu-rename" onClick={on('rename')}>
      {t('notes.action.rename')}
    </MenuItem>
    <MenuRule />
    <MenuItem icon="trash" danger test="menu-delete" onClick={on('delete')}>
      {t('common.delete')}
    </MenuItem>
  </>
)

/** The names of other tools are the same in every language. */
const TOOLS = { slack: 'Slack', notion: 'Notion', hubspot: 'HubSpot', linear: 'Linear' } as const

/**
 * The keys of TOOLS are at once the order of the entries and the actions they set off. Object.keys
 * gives plain strings, hence the cast; a key that is no NoteAction would fail the type check at
 * the call of on.
 */
const SendItems = ({ on }: ItemsProps) => (
  <>
    {(Object.keys(TOOLS) as Array<keyof typeof TOOLS>).map((tool) => (
      <MenuItem key={tool} test={`menu-${tool}`} onClick={on(tool)}>
        {TOOLS[tool]}
      </MenuItem>
    ))}
    <MenuItem icon="download" test="menu-export" onClick={on('export')}>
      {t('notes.menu.export')}
    </MenuItem>
    <MenuItem icon="copy" test="menu-copy-enhanced-notes" onClick={on('copyEnhanced')}>
      {t('notes.enhance.copyEnhanced')}
    </MenuItem>
  </>
)
