/*
 * Draws imitation app windows and the floating dictation bar from plain markup, to be looked at
 * and not worked with. `ravvel.platform` picks the window chrome, round dots on darwin and caption
 * signs elsewhere. The dock puts drawn key caps beside the real `BarPill`, which shows whatever
 * `DrawnBar` the caller hands over. Nothing here keeps state, so a picture changes only when its
 * props do.
 */
import './mock.css'
import type { ReactNode } from 'react'
import { t } from '../../../../shared/i18n'
import { BarPill } from '../../../bar/pill'
import { ravvel } from '../../../kit/bridge'
import { KeyCap } from '../../../kit/controls'
import { type DrawnBar, IDLE_BAR } from '../use-bar'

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
  // Off the Mac this is `false`, which React draws as nothing. On a Mac the dots go on top of the
  // sidebar if there is one, and otherwise into the header, so they show once.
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

interface MockDockProps {
  bar?: DrawnBar
  caps: string[]
  isHeld?: boolean
  /** The key asks to be pressed. */
  isCued?: boolean
  /** False: only the bar shows. */
  hasKey?: boolean
}

/** The floating bar, with the key that starts it. */
export function MockDock({ bar = IDLE_BAR, caps, isHeld, isCued, hasKey = true }: MockDockProps) {
  // `|| undefined` leaves the data attributes out when the flag is false; React would write
  // `data-held="false"`, and a style that asks only for the attribute would still match. The caps
  // serve as React keys, so one shortcut must not hold the same cap twice.
  return (
    <div className="mock-dock" inert>
      {hasKey && (
        <span className="mock-key" data-held={isHeld || undefined} data-cued={isCued || undefined}>
          {caps.map((cap) => (
            <KeyCap key={cap}>{cap}</KeyCap>
          ))}
          {isCued && (
            <small>
              {t(caps.length > 1 ? 'setup.practice.onKeyboardKeys' : 'setup.practice.onKeyboard')}
            </small>
          )}
        </span>
      )}
      <BarPill {...bar} quiet={false} hotkey="" microphoneWave={false} />
    </div>
  )
}

export const Caret = () => <span className="mock-caret" />
