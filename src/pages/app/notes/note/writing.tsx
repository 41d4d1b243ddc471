/*
 * Stands in the write-up's place while there is nothing of it to show. A failed note gets only the
 * reason and a way to retry; any other gets a waiting message, whatever problem is known, and a
 * grey outline of the sections. The banners are exported on their own, so that the same reason and
 * retry can be shown elsewhere.
 */
import './write-up.css'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button, Spinner } from '../../../kit/controls'
import type { OpenNote } from '../open-note'
import { ProblemBanner } from './problem'

/** A write-up that has not begun to come, or never will. */
export function Writing({ open }: { open: OpenNote }) {
  if (open.note.status === 'failed') return <Delay open={open} />
  return (
    <div className="writing">
      <div role="status">
        <strong>
          <Spinner />
          {t('notes.writing.lead')}
        </strong>
        {t('notes.writing.sub')}
      </div>
      <Delay open={open} />
      <div className="writing-skeleton" aria-hidden="true">
        {SKELETON.map(([heading, widths]) => (
          <div key={heading}>
            <h3>{t(heading)}</h3>
            {widths.map((width) => (
              <div key={width} className="writing-bar" style={{ width }} />
            ))}
          </div>
        ))}
      </div>
    </div>
  )
}

/** Why the write-up doesn't come, or not yet. */
export function Delay({ open }: { open: OpenNote }) {
  const { status, problem } = open.note
  // A problem in a note that hasn't failed is only told, without a retry. After a failure, an
  // empty reason is replaced by a general one.
  if (status !== 'failed') return <ProblemBanner text={problem} />
  return <Unsent open={open} text={problem || t('notes.writing.failedFallback')} />
}

/** What keeps a recording, or a part of it, from being written up. */
export function Unsent({ open: { note, mine, attempt }, text }: { open: OpenNote; text: string | null }) {
  // Only the note's owner gets the button; others just read the reason.
  return (
    <ProblemBanner text={text}>
      {mine && (
        <Button
          small
          look="primary"
          test="note-retry"
          onClick={() => attempt(ravvel.notes.retry(note.id), t('notes.error.retryWriting'))}
        >
          {t('common.retry')}
        </Button>
      )}
    </ProblemBanner>
  )
}

/**
 * Headings and the pixel widths of the bars under them. Both serve as keys, so a heading must not
 * come twice, nor a width twice under one heading.
 */
const SKELETON = [
  ['notes.section.summary', [420, 340]],
  ['notes.section.decisions', [380, 300]],
  ['notes.section.actionItems', [360, 250]],
] as const
