/*
 * Draws the first step of the setup: a greeting, a demo picture with the caps of the dictation
 * key, and a button that goes on to the microphone step. When other dictation applications with
 * data were found, a switch for importing it is added. The switch only records the choice through
 * `want`; no import starts here.
 */
import { t } from '../../../shared/i18n'
import { BrandMark } from '../../kit/brand'
import { Button, Toggle } from '../../kit/controls'
import { offerLine } from '../settings/import-texts'
import { keyCapsOf } from './key-texts'
import { ChatDemoScene } from './pictures/scenes'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'

export function WelcomeStep({ go, otherApps, dictationKey }: StepProps) {
  const { found, isWanted, want } = otherApps
  // Runs for an empty `found` too, since the length is only checked in the markup, so `offerLine`
  // has to accept an empty list.
  const { apps, summary } = offerLine(found)
  return (
    <StepView
      view="0"
      title={t('setup.start.title')}
      mark={
        <p className="setup-brand">
          <BrandMark size={28} tone="var(--brand-soft)" />
          Ravvel
        </p>
      }
      actions={
        <Button autoFocus look="primary" test="next" onClick={() => go(STEP.microphone)}>
          {t('setup.start.cta')}
        </Button>
      }
      picture={<ChatDemoScene caps={keyCapsOf(dictationKey)} />}
    >
      <p>{t('setup.start.body')}</p>
      {found.length > 0 && (
        <div className="setup-import" data-test="setup-competitor-import">
          <Toggle
            on={isWanted}
            onChange={want}
            label={t('setup.import.label', { apps })}
            test="setup-competitor-import-toggle"
          />
          <div>
            <strong>{t('setup.import.label', { apps })}</strong>
            <p>{summary}</p>
          </div>
        </div>
      )}
    </StepView>
  )
}
