import './meta-pills.css'
import type { ReactNode } from 'react'
import type { OpenNote } from '../open-note'
import { FolderPill } from './folder-pill'
import { MeetingPill } from './meeting-pill'

/** When it was and with whom, and where the note belongs. */
export const MetaPills = ({ open, children }: { open: OpenNote; children?: ReactNode }) => (
  <div className="note-pills" data-test="note-meta-pills">
    {children}
    <MeetingPill open={open} />
    <FolderPill open={open} />
  </div>
)
