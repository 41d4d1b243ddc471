/*
 * Draws the navigation column: the workspace row on top, the pages in a scrolling middle, and a
 * foot with updates, settings, the account and the sync notice. Which page or folder is active
 * comes in through props, and clicks go back out through callbacks, so navigation itself is
 * decided by the parent. The only state kept here is whether the folder list is unfolded, which is
 * also stored, and which folder has its menu open. Optional callbacks decide whether their rows
 * exist at all.
 */
import './sidebar.css'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import type { Photo } from '../../shared/records/account'
import { Avatar } from '../kit/avatar'
import { ravvel } from '../kit/bridge'
import { IconButton } from '../kit/controls'
import { Icon, type IconName } from '../kit/icons'
import { ChoiceMenu, MenuItem, MenuRule } from '../kit/menu'
import { formatCount } from '../kit/numbers'
import { readStored, writeStored } from '../kit/storage'
import { UpdatePill, useUpdateState } from '../kit/update'
import type { ScreenName } from './app'
import { UNFILED } from './notes/place'
import { PAGES } from './pages'

interface Person extends Photo {
  name: string | null
  email: string | null
}

/** The notes folders under the Notes entry, and what can be done with them. */
export interface NotesFolders {
  /**
   * Drawn in the order given; nothing is sorted here.
   */
  folders: Array<{ id: string; name: string; count: number }>
  /**
   * Gets a row only when it is above zero and there is at least one folder; without folders, the
   * Notes entry alone stands for all notes.
   */
  unfiled: number
  /** A folder's id or `unfiled`, while its notes show. */
  active: string | null
  /**
   * Takes a folder's id, or `UNFILED` for the notes outside every folder.
   */
  open: (folder: string) => void
  create: () => void
  rename: (id: string) => void
  remove: (id: string) => void
}

export interface SidebarProps {
  active: ScreenName
  /**
   * `sub` names a place within the page: the person's row goes to `settings` with `account`.
   */
  navigate: (page: AppPage, sub?: string) => void
  person: Person
  /** The current workspace, with its menu. */
  workspaceRow: ReactNode
  /**
   * Without it, Notes is drawn as a plain row, with no toggle and no list.
   */
  folders?: NotesFolders
  /**
   * The row for this, like the one for `getMobile`, is left out when no callback is given.
   */
  invite?: () => void
  getMobile?: () => void
  /** True while syncing fails; a sentence when the service says why it stopped. */
  sync: boolean | string
}

const MAIN: AppPage[] = ['home', 'notes', 'listen', 'history']
const LIBRARY: AppPage[] = ['dictionary', 'snippets', 'style']

export function Sidebar(props: SidebarProps) {
  const { active, navigate, workspaceRow, folders, person, sync } = props
  const update = useUpdateState()
  // Notes is the one page with a row of its own kind, and only when folders are given. Settings in
  // the foot goes through here as well, so it is marked as active in the same way as the others.
  const entry = (page: AppPage) =>
    page === 'notes' && folders ? (
      <NotesRow key={page} on={active === page} onOpen={() => navigate(page)} folders={folders} />
    ) : (
      <NavRow
        key={page}
        icon={PAGES[page].icon}
        label={t(PAGES[page].label)}
        on={active === page}
        test={`nav-${page}`}
        onClick={() => navigate(page)}
      />
    )

  return (
    <nav className="sidebar-content">
      <div className="sidebar-workspace">{workspaceRow} </div>
      <div className="sidebar-scroll">
        {MAIN.map(entry)}
        <hr className="sidebar-rule" />
        {LIBRARY.map(entry)}
      </div>
      <div className="sidebar-foot">
        {props.getMobile && (
          <NavRow icon="phone" label={t('shell.nav.getMobile')} test="nav-mobile" onClick={props.getMobile} />
        )}
        <UpdatePill update={update} onRestart={ravvel.update.install} onDownload={ravvel.update.download} />
        {props.invite && (
          <NavRow icon="people" label={t('shell.nav.inviteTeam')} test="nav-invite" onClick={props.invite} />
        )}
        {entry('settings')}
        <PersonRow person={person} onClick={() => navigate('settings', 'account')} />
        {sync && (
          <div
            className="sync-line"
            data-test="sync-line"
            data-degraded={sync === true ? 'sync is failing' : undefined}
          >
            <strong>{t('shell.sync.notSyncing')}</strong>
            {typeof sync === 'string' && <p>{sync}</p>}
          </div>
        )}
      </div>
    </nav>
  )
}

interface NavRowProps {
  icon: IconName
  label: string
  /**
   * Left out by rows that start an action instead of leading to a page, such as the invitation.
   */
  on?: boolean
  test: string
  onClick: () => void
}

/**
 * `on || undefined` removes the attribute when the row is off. React would write a plain false as
 * `data-on="false"`, which a selector for the mere presence of `data-on` still matches.
 */
function NavRow({ icon, label, on = false, test, onClick }: NavRowProps) {
  return (
    <button
      type="button"
      className="nav-row"
      data-on={on || undefined}
      aria-current={on ? 'page' : undefined}
      data-test={test}
      onClick={onClick}
    >
      <Icon name={icon} />
      <span className="nav-label">{label}</span>
    </button>
  )
}

/**
 * The title falls back from the name to the part of the email before the @, then to the word for
 * the account. An empty name falls through as well, because of `||`.
 */
function PersonRow({ person, onClick }: { person: Person; onClick: () => void }) {
  return (
    <button
      type="button"
      className="person-row"
      title={t('shell.nav.account')}
      data-test="nav-account"
      onClick={onClick}
    >
      <Avatar size={28} {...person} />
      <span className="person-text">
        <strong>{person.name || person.email?.split('@')[0] || t('shell.nav.account')}</strong>
        <small>{person.email}</small>
      </span>
    </button>
  )
}

const FOLDERS_OPEN_KEY = 'ravvel.foldersOpen.v2'

function NotesRow({ on, onOpen, folders }: { on: boolean; onOpen: () => void; folders: NotesFolders }) {
  const { active, unfiled } = folders
  // Read once, on mount: unfolded if it was left so, or if a folder is already active. Later
  // changes of `active` are handled by the effect below.
  const [open, setOpen] = useState(() => readStored(FOLDERS_OPEN_KEY) === '1' || active !== null)
  const some = folders.folders.length > 0
  // Whether there were folders at the last run of the effect. Starting from the present value
  // keeps folders that exist on mount from unfolding a list that was left folded.
  const had = useRef(some)
  // Stores the choice with each change, also when the effect makes it, so a list unfolded for an
  // active folder is still unfolded after a restart.
  const show = (wanted: boolean) => {
    setOpen(wanted)
    writeStored(FOLDERS_OPEN_KEY, wanted ? '1' : '0')
  }

  // A folder that becomes active, or the very first one, must be seen.
  useEffect(() => {
    // Going from no folders to one unfolds the list; going from one to two leaves `some` true and
    // changes nothing. As the effect depends on `active` and `some` alone, the person can fold the
    // list while a folder is active, and it stays so until one of them changes.
    if (active !== null || (some && !had.current)) show(true)
    // Must come after the test, which compares with the earlier value.
    had.current = some
  }, [active, some])

  return (
    <>
      <div className="notes-row">
        <NavRow
          icon={PAGES.notes.icon}
          label={t(PAGES.notes.label)}
          on={on && active === null}
          test="nav-notes"
          onClick={onOpen}
        />
        <IconButton
          icon="chevronRight"
          label={t(open ? 'shell.folders.hide' : 'shell.folders.show')}
          aria-expanded={open}
          test="folders-toggle"
          onClick={() => show(!open)}
        />
      </div>
      {open && (
        <div className="folder-list">
          {folders.folders.map((folder) => (
            <FolderRow key={folder.id} folder={folder} folders={folders} />
          ))}
          {some && unfiled > 0 && (
            <FolderButton
              name={t('shell.folders.unfiled')}
              count={unfiled}
              on={active === UNFILED}
              onClick={() => folders.open(UNFILED)}
            />
          )}
          <button type="button" className="folder-row" data-test="folder-new" onClick={folders.create}>
            <Icon name="plus" size={14} />
            <span className="nav-label">{t('shell.folders.new')}</span>
          </button>
        </div>
      )}
    </>
  )
}

/**
 * The folder button and the menu button are siblings, because HTML allows no button inside
 * another. The menu only passes the folder's id to `rename` and `remove`; the row changes nothing
 * itself.
 */
function FolderRow({ folder, folders }: { folder: NotesFolders['folders'][number]; folders: NotesFolders }) {
  const [menu, setMenu] = useState(false)
  // Tells `ChoiceMenu` which button it belongs to.
  const trigger = useRef<HTMLButtonElement>(null)
  return (
    <div className="folder-line" data-menu={menu || undefined}>
      <FolderButton
        name={folder.name}
        count={folder.count}
        on={folders.active === folder.id}
        onClick={() => folders.open(folder.id)}
      />
      <IconButton
        ref={trigger}
        icon="more"
        label={t('shell.folders.menuAria', { name: folder.name })}
        aria-expanded={menu}
        onClick={() => setMenu(!menu)}
      />
      <ChoiceMenu open={menu} trigger={trigger} onClose={() => setMenu(false)}>
        {(choose) => (
          <>
            <MenuItem icon="pencil" onClick={choose(() => folders.rename(folder.id))}>
              {t('shell.folders.rename')}
            </MenuItem>
            <MenuRule />
            <MenuItem icon="trash" danger onClick={choose(() => folders.remove(folder.id))}>
              {t('shell.folders.delete')}
            </MenuItem>
          </>
        )}
      </ChoiceMenu>
    </div>
  )
}

interface FolderButtonProps {
  name: string
  count: number
  on: boolean
  onClick: () => void
}

/**
 * Shared by real folders and the unfiled notes, which have no menu. The title repeats the name in
 * full, for when the row is too narrow for it.
 */
function FolderButton({ name, count, on, onClick }: FolderButtonProps) {
  return (
    <button
      type="button"
      className="folder-row"
      title={name}
      data-on={on || undefined}
      aria-current={on ? 'page' : undefined}
      onClick={onClick}
    >
      <span className="nav-label">{name}</span>
      <span className="folder-count">{formatCount(count)}</span>
    </button>
  )
}
