/*
 * Shows the last setup step and ends the setup through `ravvel.setup.finish()`. One state drives
 * the button and the error text: it goes from ready to finishing, and to failed if the call
 * rejects, from where another press tries again.
 */
import { useState } from 'react'
import { t, tParts } from '../../../shared/i18n'
import { analytics, reportAppError } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { KeyChip } from './key-chip'
import { keyCapsOf } from './key-texts'
import { DesktopScene } from './pictures/scenes'
import { Pieces } from './pieces'
import { type StepProps, StepView } from './step-view'
import { progressOf, STEP } from './steps'

export function ReadyStep({ dictationKey }: StepProps) {
  const [state, setState] = useState<'ready' | 'finishing' | 'failed'>('ready')

  async function finish() {
    // `state` below is still the value from the render that was clicked, so the first press sees
    // `ready` and is counted. A press after a failure sees `failed` and isn't counted twice.
    setState('finishing')
    // It is counted first: the window closes with the answer.
    if (state === 'ready') analytics.onboardingFinished(progressOf(STEP.ready, ravvel.platform === 'darwin'))
    try {
      // Success sets no state, so the button stays busy until the window is gone.
      await ravvel.setup.finish()
    } catch (error) {
      reportAppError('setup', 'finish_failed', error)
      setState('failed')
    }
  }
  return (
    <StepView
      view="8"
      title={<Pieces>{tParts('setup.done.titleHold', { key: <KeyChip facts={dictationKey} /> })}</Pieces>}
      actions={
        <Button autoFocus look="primary" busy={state === 'finishing'} test="next" onClick={finish}>
          {t('setup.done.cta')}
        </Button>
      }
      picture={<DesktopScene caps={keyCapsOf(dictationKey)} />}
    >
      <p>{t('setup.done.bodyHold')}</p>
      {state === 'failed' && (
        <p role="alert" className="setup-error">
          {t('setup.done.finishFailed')}
        </p>
      )}
    </StepView>
  )
}
