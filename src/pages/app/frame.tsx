import './frame.css'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { AppPage } from '../../shared/ipc'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { Icon } from '../kit/icons'
import { WindowControls } from '../kit/window-controls'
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
          <WindowControls platform={platform} maximizable={maximizable} />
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

interface CrumbsProps {
  back: string
  onBack: () => void
  title: string
}

/** The way back to the list that an open item came from. */
export function Crumbs({ back, onBack, title }: CrumbsProps) {
  return (
    <>
      <button type="button" className="crumb-back" data-test="crumb-back" onClick={onBack}>
        <Icon name="chevronLeft" />
        {back}
      </button>
      <span aria-hidden="true">/</span>
      <strong title={title}>{title}</strong>
    </>
  )
}
