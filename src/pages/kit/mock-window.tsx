/*
 * Draws a decorative window from a title bar, an optional sidebar and a body, with three dots on
 * macOS and three caption signs elsewhere, as `ravvel.platform` tells. The dots and the bar are
 * built as elements first and placed afterwards, so that the same dots can go into either the
 * sidebar or the bar. The pointer is a drawing of its own, which a caller puts among the window's
 * content.
 */
import './mock-window.css'
import type { ReactNode } from 'react'
import { ravvel } from './bridge'

interface MockWindowProps {
  title?: ReactNode
  /** Beside the title. */
  lead?: ReactNode
  toolbar?: ReactNode
  sidebar?: ReactNode
  sidebarWidth?: number
  className?: string
  children: ReactNode
}

/** A window as this system draws them. */
export function MockWindow(props: MockWindowProps) {
  const { title, lead, toolbar, sidebar, sidebarWidth = 180, className = '', children } = props
  const isMac = ravvel.platform === 'darwin'
  // False off macOS, which React renders as nothing. With a sidebar the dots stand at its top,
  // without one in the bar, so they appear once either way.
  const dots = isMac && (
    <span className="mock-dots">
      <i />
      <i />
      <i />
    </span>
  )
  const bar = (
    <header>
      {!sidebar && dots}
      <strong>{title}</strong>
      {lead}
      <span className="mock-tools">{toolbar}</span>
      {!isMac && (
        <span className="mock-captions">
          <i>─</i>
          <i>□</i>
          <i>×</i>
        </span>
      )}
    </header>
  )
  return (
    <div className={`mock-window ${className}`}>
      {sidebar && (
        <aside style={{ width: sidebarWidth }}>
          {dots}
          {sidebar}
        </aside>
      )}
      <div className="mock-main">
        {bar}
        <div className="mock-body">{children}</div>
      </div>
    </div>
  )
}

/** Points at what the person should press. */
export const MockPointer = () => (
  <svg className="mock-pointer" width="20" height="24" viewBox="0 0 20 24" aria-hidden="true">
    <path d="M2 1.5v17l4.4-4 2.8 6.6 3.2-1.4-2.8-6.4h6z" />
  </svg>
)
