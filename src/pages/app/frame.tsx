import { type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { Icon, type IconName } from '../kit/icons'
import { Sidebar, type SidebarProps } from './sidebar'

/** What the root gives every screen for its frame. */
export interface FrameProps extends Omit<SidebarProps, 'active' | 'navigate'> {
  navigate: (page: AppPage, sub?: string) => void
  sideOpen: boolean
  toggleSide: () => void
}

interface Props extends FrameProps {
  active: AppPage | 'workspace'
  crumbs?: ReactNode
  heading?: string
  middle?: ReactNode
  actions?: ReactNode
  /** No sidebar at all. */
  full?: boolean
  /** The body manages its own space and scrolling. */
  canvas?: boolean
  platform?: string
  maximizable?: boolean
  children: ReactNode
}

export function Frame(props: Props) {
  const { active, crumbs, heading, middle, actions, full = false, canvas = full, children } = props
  const { sideOpen, toggleSide, platform = ravvel.platform, maximizable = true, ...sidebar } = props
  const peek = usePeek()
  const docked = !full && sideOpen

  const toggle = () => {
    peek.cancel()
    toggleSide()
  }

  return (
    <div
      className="window"
      data-platform={platform}
      data-side={docked || undefined}
      data-full={full || undefined}
    >
      {docked && (
        <aside className="sidebar">
          <div className="sidebar-top">
            <BrandMark size={18} />
            <strong>Ravvel</strong>
            <SideToggle open onClick={toggle} />
          </div>
          <Sidebar {...sidebar} active={active} navigate={props.navigate} />
        </aside>
      )}
      {!full && !sideOpen && (
        <>
          <div className="peek-edge" {...peek.hover} />
          {peek.open && (
            <aside className="sidebar sidebar-floating" {...peek.hover}>
              <Sidebar
                {...sidebar}
                active={active}
                navigate={(page, sub) => {
                  peek.cancel()
                  props.navigate(page, sub)
                }}
              />
            </aside>
          )}
        </>
      )}
      <div className="window-main">
        <header className="top-bar">
          {!full && !sideOpen && <SideToggle open={false} onClick={toggle} hover={peek.hover} />}
          {!heading && <div className="crumbs">{crumbs}</div>}
          <div className="top-bar-middle">{middle}</div>
          <div className="top-bar-actions">{actions}</div>
          {platform !== 'darwin' && <CaptionButtons maximizable={maximizable} />}
        </header>
        <main className="page" data-page={active} data-canvas={canvas || undefined}>
          {heading ? (
            <div className="page-column">
              <h1 className="page-heading" data-test="page-heading">
                {heading}
              </h1>
              {children}
            </div>
          ) : (
            children
          )}
        </main>
      </div>
    </div>
  )
}

const PEEK_LEAVE_MS = 180

interface Hover {
  onPointerEnter: () => void
  onPointerLeave: () => void
}

/** A hidden sidebar shows while the pointer is at the window's edge, on the toggle or on the sidebar itself. */
function usePeek(): { open: boolean; hover: Hover; cancel: () => void } {
  const [open, setOpen] = useState(false)
  const leaving = useRef<number>(undefined)
  const stay = () => window.clearTimeout(leaving.current)
  useEffect(() => stay, [])

  return {
    open,
    hover: {
      onPointerEnter() {
        stay()
        setOpen(true)
      },
      onPointerLeave() {
        stay()
        leaving.current = window.setTimeout(() => setOpen(false), PEEK_LEAVE_MS)
      },
    },
    cancel() {
      stay()
      setOpen(false)
    },
  }
}

function SideToggle({ open, onClick, hover }: { open: boolean; onClick: () => void; hover?: Hover }) {
  return (
    <button
      type="button"
      className="icon-button side-toggle"
      title={t(open ? 'shell.sidebar.hide' : 'shell.sidebar.show')}
      aria-label={t(open ? 'shell.sidebar.collapse' : 'shell.sidebar.expand')}
      data-test="side-toggle"
      onClick={onClick}
      {...hover}
    >
      <Icon name="sidebar" />
    </button>
  )
}

/** Windows and Linux: the page draws the buttons that the system's own title bar would have. */
export function CaptionButtons({ maximizable }: { maximizable: boolean }) {
  const [maximized, setMaximized] = useState(false)
  useEffect(() => {
    ravvel.window.isMaximized().then(setMaximized, () => {})
    return ravvel.window.onMaximizedChanged(setMaximized)
  }, [])

  return (
    <div className="captions">
      <CaptionButton icon="minimize" label={t('shell.window.minimize')} onClick={ravvel.window.minimize} />
      {maximizable && (
        <CaptionButton
          icon={maximized ? 'restore' : 'maximize'}
          label={t(maximized ? 'shell.window.restore' : 'shell.window.maximize')}
          onClick={async () => setMaximized(await ravvel.window.maximizeToggle())}
        />
      )}
      <CaptionButton icon="close" label={t('common.close')} onClick={ravvel.window.close} />
    </div>
  )
}

function CaptionButton({ icon, label, onClick }: { icon: IconName; label: string; onClick: () => void }) {
  return (
    <button
      type="button"
      className="caption"
      data-caption={icon}
      title={label}
      aria-label={label}
      tabIndex={-1}
      onClick={onClick}
    >
      <Icon name={icon} />
    </button>
  )
}
