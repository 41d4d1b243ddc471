/*
 * Draws the test of the microphone: a button, a meter of segments and a line that says what is
 * going on. It keeps no state of its own but derives all of it from the phase of the test that it
 * is given. One button serves for starting, stopping and asking for permission, so its text and
 * the hint are chosen by separate functions from the same state.
 */
import './mic-test-card.css'
import { t } from '../../../shared/i18n'
import type { MicTestProblem, MicTestState } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { osOf } from '../../kit/shortcut-rules'
import type { MicTest } from './use-mic-test'

interface Props {
  test: MicTest
  /** The microphone that is tested, as a line under the title. */
  device: string
  /**
   * The page sets this while a choice of microphone is being saved, so that no test starts in
   * between.
   */
  disabled: boolean
}

/**
 * The numbers from 0 to 23 serve as places and as React keys, and their count sets how fine the
 * meter is.
 */
const SEGMENTS = Array.from({ length: 24 }, (_, place) => place)

export function MicTestCard({ test: { state, requesting, act }, device, disabled }: Props) {
  const { phase } = state
  // Just the testing phase carries a level, so in the others the meter stands at zero.
  const level = phase === 'testing' ? state.level : 0
  // Rounding up lets the faintest sound light a segment: 0.01 of 24 is 0.24 and lights one, 0.5
  // lights twelve, and silence lights none.
  const lit = Math.ceil(level * SEGMENTS.length)
  return (
    <section className="mic-test" aria-label={t('settings.micTest.regionLabel')} data-test="mic-test">
      <header>
        <Icon name="mic" size={20} />
        <div>
          <strong>{t('settings.micTest.title')}</strong>
          <p dir="auto" data-test="mic-test-device">
            {device}
          </p>
        </div>
        <Button
          look={phase === 'starting' || phase === 'testing' ? 'plain' : 'primary'}
          disabled={disabled}
          busy={requesting || phase === 'stopping'}
          test="mic-test-action"
          onClick={act}
        >
          {requesting ? t('settings.micTest.waiting') : actionOf(state)}
        </Button>
      </header>
      {/* biome-ignore lint/a11y/useSemanticElements: a meter element can't be drawn in segments. */}
      <div
        role="meter"
        className="mic-meter"
        aria-label={t('settings.micTest.inputLevel')}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={Math.round(level * 100)}
        data-test="mic-test-level"
      >
        {SEGMENTS.map((place) => (
          <span key={place} data-lit={place < lit || undefined} />
        ))}
      </div>
      <p role="status" data-problem={phase === 'error' || undefined} data-test="mic-test-hint">
        {hintOf(state)}
      </p>
      <small>{t(`settings.micTest.privacy.${osOf(ravvel.platform)}`)}</small>
    </section>
  )
}

/**
 * The order matters: running phases come first, then the two problems that a permission can solve.
 * Other problems end at the usual start text, which makes the button a second try.
 */
function actionOf(state: MicTestState): string {
  if (state.phase === 'stopping') return t('settings.micTest.stopping')
  if (state.phase === 'starting' || state.phase === 'testing') return t('settings.micTest.stop')
  const problem = state.phase === 'error' && state.problem
  if (problem === 'permissionNeeded') return t('settings.micTest.allowMic')
  if (problem === 'permissionDenied') return t(`settings.micTest.openSettings.${osOf(ravvel.platform)}`)
  return t('settings.micTest.start')
}

/**
 * Errors and testing have several texts each. For the remaining phases the name of the phase is
 * part of the key, so a new phase needs a text under its name.
 */
function hintOf(state: MicTestState): string {
  if (state.phase === 'error') return micTestProblemText(state.problem, ravvel.platform)
  if (state.phase === 'testing') return t(`settings.micTest.hint.${state.quiet ? 'quiet' : 'speaking'}`)
  return t(`settings.micTest.hint.${state.phase}`)
}

/**
 * What to do about a refused or restricted permission differs between systems, so these two have a
 * text per system. The other problems have one for all.
 */
function micTestProblemText(problem: MicTestProblem, platform: string): string {
  const isSystems = problem === 'permissionDenied' || problem === 'permissionRestricted'
  return t(
    isSystems
      ? `settings.micTest.problem.${problem}.${osOf(platform)}`
      : `settings.micTest.problem.${problem}`,
  )
}
