import './note-frame.css'
import type { ReactNode } from 'react'
import { titleOf } from '../../../shared/notes/titles'
import { Button } from '../../kit/controls'
import { Crumbs, Frame } from '../frame'
import type { OpenNote } from './open-note'
import { scopeName } from './place'
import type { Message } from './use-message'

interface Props {
  open: OpenNote
  /** Controls of the top bar: in its middle, and at its end. */
  middle?: ReactNode
  actions?: ReactNode
  /** Without the sidebar. */
  full?: boolean
  /** The view manages its own space and scrolling, and says the message itself. */
  canvas?: boolean
  children: ReactNode
}

/** The window around an open note, with the way back to the list. */
export function NoteFrame({ open, middle, actions, full, canvas = full, children }: Props) {
  const { app, note, folders, scope, message } = open
  return (
    <Frame
      {...app.frame}
      active="notes"
      crumbs={
        <Crumbs back={scopeName(scope, folders)} onBack={() => open.open(null)} title={titleOf(note)} />
      }
      middle={middle}
      actions={actions}
      full={full}
      canvas={canvas}
    >
      {canvas ? (
        children
      ) : (
        <div className="page-column">
          <MessageLine message={message} />
          {children}
        </div>
      )}
    </Frame>
  )
}

/** A failure is said at once, everything else when a screen reader has time. */
export function MessageLine({ message }: { message: Message | null }) {
  if (!message) return null
  const { text, ok, action } = message
  return (
    <div
      className="note-message"
      role={ok ? 'status' : 'alert'}
      data-test="note-message"
      data-failed={!ok || undefined}
      data-degraded={ok ? undefined : `a notes problem: ${text}`}
    >
      <p>{text}</p>
      {action && (
        <Button small look="quiet" onClick={action.run}>
          {action.label}
        </Button>
      )}
    </div>
  )
}
