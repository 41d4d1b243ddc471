import './setting-rows.css'
import type { ReactNode } from 'react'
import { Icon } from './icons'

interface GroupProps {
  heading?: string
  test?: string
  children: ReactNode
}

/** Rows in a card, under their heading. */
export function SettingGroup({ heading, test, children }: GroupProps) {
  return (
    <section className="setting-group" data-test={test}>
      {heading && <h2>{heading}</h2>}
      <div className="setting-card">{children}</div>
    </section>
  )
}

interface RowProps {
  title: ReactNode
  /** A line under the title. */
  sub?: ReactNode
  subTest?: string
  value?: ReactNode
  icon?: ReactNode
  onPress?: () => void
  /** What the row does can't be undone. */
  red?: boolean
  test?: string
  /** The controls at its end. */
  children?: ReactNode
}

/** A setting with its value or its controls; with `onPress` the whole row is a button. */
export function SettingRow({ title, sub, subTest, value, icon, onPress, red, test, children }: RowProps) {
  const content = (
    <>
      {icon}
      <span className="setting-row-text">
        {title}
        {sub && <small data-test={subTest}>{sub}</small>}
      </span>
      {value && <span className="setting-row-value">{value}</span>}
      {children}
      {onPress && <Icon name="chevronRight" className="icon setting-row-arrow" />}
    </>
  )
  const shared = { className: 'setting-row', 'data-red': red || undefined, 'data-test': test }
  if (!onPress) return <div {...shared}>{content}</div>
  return (
    <button type="button" {...shared} onClick={onPress}>
      {content}
    </button>
  )
}
