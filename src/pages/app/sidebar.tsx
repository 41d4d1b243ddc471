import type { ReactNode } from 'react'
import { t } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { Icon, type IconName } from '../kit/icons'
import { PAGES } from './pages'

export interface Person {
  name: string | null
  email: string | null
  photoUrl: string | null
  photo: string | null
}

export interface SidebarProps {
  active: AppPage | 'workspace'
  navigate: (page: AppPage, sub?: string) => void
  person: Person | null
  openAccount: () => void
  workspaceLabel: string
  workspaceRow?: ReactNode
  invite?: () => void
  getMobile?: () => void
  /** True while syncing fails; a sentence when the service says why it stopped. */
  sync: boolean | string
}

const MAIN: AppPage[] = ['home', 'notes', 'listen', 'history']
const LIBRARY: AppPage[] = ['dictionary', 'snippets', 'style']

export function Sidebar(props: SidebarProps) {
  const { active, navigate, workspaceRow } = props
  const entry = (page: AppPage) => (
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
      {workspaceRow}
      <div className="sidebar-scroll">
        {MAIN.map(entry)}
        <hr className="sidebar-rule" />
        {LIBRARY.map(entry)}
      </div>
      <div className="sidebar-foot">
        {props.getMobile && (
          <NavRow icon="phone" label={t('shell.nav.getMobile')} test="nav-mobile" onClick={props.getMobile} />
        )}
        {props.invite && (
          <NavRow icon="people" label={t('shell.nav.inviteTeam')} test="nav-invite" onClick={props.invite} />
        )}
        {entry('settings')}
      </div>
    </nav>
  )
}

interface NavRowProps {
  icon: IconName
  label: string
  on?: boolean
  test: string
  onClick: () => void
}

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
