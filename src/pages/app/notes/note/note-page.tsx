import './note-page.css'
import type { ReactNode } from 'react'
import { NOTE_TITLE } from '../../../../shared/notes/titles'
import { useCaughtFocus } from '../../../kit/focus'
import { MessageLine } from '../note-frame'
import type { OpenNote } from '../open-note'
import { NoteTitleField } from './title-field'

interface Props {
  open: OpenNote
  /** What it is called without a title; else its kind's default. */
  fallback?: string
  test: string
  /** What stays at the foot while the page scrolls. */
  dock?: ReactNode
  children: ReactNode
}

/** The paper of a meeting's note, with its title on top. */
export function NotePage({ open, fallback, test, dock, children }: Props) {
  const { note, mine, rename, message } = open
  const page = useCaughtFocus<HTMLDivElement>()
  return (
    <div className="note-page" data-test={test}>
      <div ref={page} className="note-scroll" tabIndex={-1}>
        <div className="note-column">
          <MessageLine message={message} />
          <NoteTitleField
            title={note.title}
            fallback={fallback ?? NOTE_TITLE[note.kind]}
            onRename={mine ? rename : undefined}
          />
          {children}
        </div>
      </div>
      {dock}
    </div>
  )
}
