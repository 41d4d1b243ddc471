/*
 * Tells the owner of a note that its recording was stopped by the app, and offers to dismiss the
 * notice. Resuming is offered too, unless the reason is 'longest'.
 */
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { useLive } from '../../../kit/live'
import { ProblemBanner } from '../note/problem'
import type { OpenNote } from '../open-note'

/** Says that the recording ended by itself, and takes it up again. */
export function AutoStopped({ open: { note, mine, attempt } }: { open: OpenNote }) {
  const { value } = useLive(ravvel.notes.autoStopped, { pushes: ravvel.notes.onAutoStopped })
  // The notice carries the id of one note, so it is compared with the open one; otherwise it would
  // appear on every note. Before a value arrives the ids differ as well, and nothing is drawn.
  if (!mine || value?.id !== note.id) return null
  return (
    <ProblemBanner text={value.message} test="autostopped-banner">
      {value.reason !== 'longest' && (
        <Button
          small
          look="primary"
          test="autostopped-resume"
          onClick={() => attempt(ravvel.notes.resumeAfterAutoStop(note.id), t('notes.error.resumeRecording'))}
        >
          {t('notes.live.resume')}
        </Button>
      )}
      <Button
        small
        look="quiet"
        test="autostopped-dismiss"
        onClick={() => ravvel.notes.dismissAutoStopped(note.id)}
      >
        {t('notes.prompt.dismiss')}
      </Button>
    </ProblemBanner>
  )
}
