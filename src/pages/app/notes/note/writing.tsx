import './write-up.css'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button, Spinner } from '../../../kit/controls'
import type { OpenNote } from '../open-note'
import { ProblemBanner } from './problem'

/** A write-up that has not begun to come, or never will. */
export function Writing({ open }: { open: OpenNote }) {
  const { note } = open
  if (note.status === 'failed') {
    return <Unsent open={open} text={note.problem || t('notes.writing.failedFallback')} />
  }
  return (
    <div className="writing">
      <div role="status">
        <strong>
          <Spinner />
          {t('notes.writing.lead')}
        </strong>
        {t('notes.writing.sub')}
      </div>
      <ProblemBanner text={note.problem} />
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

/** What keeps a recording, or a part of it, from being written up. */
export function Unsent({ open: { note, mine, attempt }, text }: { open: OpenNote; text: string | null }) {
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

const SKELETON = [
  ['notes.section.summary', [420, 340]],
  ['notes.section.decisions', [380, 300]],
  ['notes.section.actionItems', [360, 250]],
] as const
