import './window.css'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../shared/i18n'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { Icon } from '../kit/icons'
import { readStored, writeStored } from '../kit/storage'

interface Hover {
  onPointerEnter: () => void
  onPointerLeave: () => void
}

/** How the sidebar shows: in its own column, or hidden and peeking out while the pointer asks for it. */
export interface Side {
  open: boolean
  toggle: () => void
  peeking: boolean
  endPeek: () => void
  /** For everything on which the pointer keeps a hidden sidebar in sight. */
  hover: Hover
}

interface Props {
  side: Side
  sidebar: ReactNode
  /** The screen, drawn in a `Frame`. */
  children: ReactNode
}

/** Keeps the sidebar, with its focus and its scroll place, while screens come and go beside it. */
export function AppWindow({ side, sidebar, children }: Props) {
  return (
    <div className="window" data-platform={ravvel.platform} data-side={side.open || undefined}>
      {side.open ? (
        <aside className="sidebar">
          <div className="sidebar-top">
            <BrandMark size={18} />
            <strong>Ravvel</strong>
            <SideToggle side={side} />
          </div>
          {sidebar}
        </aside>
      ) : (
        <>
          <div className="peek-edge" {...side.hover} />
          {side.peeking && (
            <aside className="sidebar sidebar-floating" {...side.hover}>
              {sidebar}
            </aside>
          )}
        </>
      )}
      {children}
    </div>
  )
}

export function SideToggle({ side }: { side: Side }) {
  return (
    <button
      type="button"
      className="icon-button side-toggle"
      title={t(side.open ? 'shell.sidebar.hide' : 'shell.sidebar.show')}
      aria-label={t(side.open ? 'shell.sidebar.collapse' : 'shell.sidebar.expand')}
      data-test="side-toggle"
      onClick={side.toggle}
      {...(!side.open && side.hover)}
    >
      <Icon name="sidebar" />
    </button>
  )
}

const SIDE_OPEN_KEY = 'ravvel.sideOpen'
const PEEK_LEAVE_MS = 180

export function useSide(): Side {
  const [open, setOpen] = useState(() => readStored(SIDE_OPEN_KEY) !== '0')
  const [peeking, setPeeking] = useState(false)
  const leaving = useRef<number>(undefined)
  const stay = () => window.clearTimeout(leaving.current)
  useEffect(() => stay, [])

  function endPeek() {
    stay()
    setPeeking(false)
  }

  return {
    open,
    toggle() {
      writeStored(SIDE_OPEN_KEY, open ? '0' : '1')
      flushSync(() => {
        endPeek()
        setOpen(!open)
      })
      // The button that was pressed has gone; its counterpart goes on in its place.
      document.querySelector<HTMLElement>('.side-toggle')?.focus()
    },
    peeking,
    endPeek,
    hover: {
      onPointerEnter() {
        stay()
        setPeeking(true)
      },
      onPointerLeave() {
        stay()
        leaving.current = window.setTimeout(() => setPeeking(false), PEEK_LEAVE_MS)
      },
    },
  }
}
