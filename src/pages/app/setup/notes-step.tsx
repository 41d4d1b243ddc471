/*
 * Shows the meeting walkthrough with a short how-to and a note on privacy; nothing moves on until
 * the button leads to STEP.ready. The how-to has one wording for macOS and one for all other
 * platforms, filled with the same two labels.
 */
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { MeetingWalkthrough } from './pictures/meeting-walkthrough'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'

export const NotesStep = ({ go }: StepProps) => (
  <StepView
    view="7"
    title={t('setup.notes.title')}
    actions={
      <Button autoFocus look="primary" test="next" onClick={() => go(STEP.ready)}>
        {t('setup.continue')}
      </Button>
    }
    picture={<MeetingWalkthrough />}
  >
    <p>
      {t(ravvel.platform === 'darwin' ? 'setup.notes.howTo' : 'setup.notes.howToPc', {
        start: t('notes.prompt.cta.startTakingNotes'),
        record: t('notes.action.recordMeeting'),
      })}
    </p>
    <p>{t('setup.notes.privacy')}</p>
  </StepView>
)
