import './frame.css'
import type { ReactNode } from 'react'
import { useKeptFocus } from '../kit/focus'
import { Icon } from '../kit/icons'
import { WindowControls } from '../kit/window-controls'
import type { ScreenName } from './app'
import { type Side, SideToggle } from './window'

/** What the root gives every screen for its frame. */
export interface FrameProps {
  side: Side
}

interface Props extends FrameProps {
  active: ScreenName
  crumbs?: ReactNode
  heading?: ReactNode
  middle?: ReactNode
  actions?: ReactNode
  /** No sidebar at all. */
  full?: boolean
  /** The body manages its own space and scrolling. */
  canvas?: boolean
  children: ReactNode
}

/** A screen of the window: its top bar and its body. */
export function Frame(props: Props) {
  const { side, active, crumbs, heading, middle, actions, full = false, canvas = full, children } = props
  const page = useKeptFocus<HTMLElement>()
  return (
    <div className="frame" data-full={full || undefined}>
      <header className="top-bar">
        {!full && !side.open && <SideToggle side={side} />}
        {!heading && <div className="crumbs">{crumbs}</div>}
        <div className="top-bar-middle">{middle}</div>
        <div className="top-bar-actions">{actions}</div>
        <WindowControls />
      </header>
      <main ref={page} className="page" data-page={active} data-canvas={canvas || undefined}>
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
      <button type="button" className="crumb-back" data-test="back" onClick={onBack}>
        <Icon name="chevronLeft" />
        {back}
      </button>
      <span aria-hidden="true">/</span>
      <strong title={title} dir="auto">
        {title}
      </strong>
    </>
  )
}
