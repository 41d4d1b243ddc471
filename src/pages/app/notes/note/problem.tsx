/*
 * Shows a note's problem as a warning with optional actions after it, and nothing at all when the
 * text is null or empty.
 */
import type { ReactNode } from 'react'
import { Icon } from '../../../kit/icons'

interface Props {
  text: string | null
  test?: string
  /** What can be done about it. */
  children?: ReactNode
}

export function ProblemBanner({ text, test = 'note-problem', children }: Props) {
  if (!text) return null
  return (
    <div className="note-problem" role="status" data-test={test} data-degraded={`a note problem: ${text}`}>
      <Icon name="warning" />
      <p>{text}</p>
      {children}
    </div>
  )
}
