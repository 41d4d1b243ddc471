/*
 * Shows the setup step for having a selection read aloud, and builds its title, text, button and
 * picture from the phase that useListenIntro reports. The step's body and ListenIntroCard draw
 * from the same intro object, so they can't disagree; the card also gets toggleSample for its
 * sample button. Going on is left to the person: the button leads to STEP.notes in each phase and
 * merely looks stronger once a selection has been read.
 */
import { useEffect, useState } from 'react'
import { t, tParts } from '../../../shared/i18n'
import { defaultShortcutsForPlatform, formatKeycaps } from '../../../shared/shortcuts'
import { Button } from '../../kit/controls'
import { KeycapHint } from '../../kit/keyboard-hint'
import type { KeyFacts } from './key-texts'
import { ListenIntroCard } from './pictures/listen-card'
import { Pieces } from './pieces'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'
import { useListenIntro } from './use-listen-intro'

const STUCK_MS = 8000

/** The person selects a text and has it read aloud; who can't, hears the sample. */
export function ListenStep({ go, dictationKey }: StepProps) {
  const { platform, settings } = dictationKey
  const { intro, toggleSample } = useListenIntro()
  const { phase, isUsed } = intro
  // Until the settings have a listen shortcut to show, the platform's default stands in.
  const caps = settings?.shortcuts.listen ?? defaultShortcutsForPlatform(platform).listen
  const keys = <KeycapHint keys={formatKeycaps(caps, platform)} />
  // Whoever has had a selection read once knows the keys and gets no hint.
  const isStuck = useStuck(phase === 'waiting' && !isUsed)
  const where = whereIsFirst(caps[0], dictationKey)

  const status = (test: string, key: 'setup.listen.done' | 'setup.listen.noSelection') => (
    <p role="status" data-test={test}>
      <Pieces>{tParts(key, { keys })}</Pieces>
    </p>
  )
  return (
    <StepView
      view={`6-${phase}`}
      isDone={phase === 'done'}
      title={
        phase === 'done' ? (
          t('setup.listen.doneTitle')
        ) : (
          <Pieces>{tParts('setup.listen.title', { keys })}</Pieces>
        )
      }
      actions={
        <Button look={isUsed ? 'primary' : 'plain'} test="next" onClick={() => go(STEP.notes)}>
          {t('setup.continue')}
        </Button>
      }
      picture={<ListenIntroCard intro={intro} keys={keys} onSample={toggleSample} />}
      isLive
    >
      {phase === 'done' ? (
        status('listen-done', 'setup.listen.done')
      ) : phase === 'noSelection' ? (
        status('listen-no-selection', 'setup.listen.noSelection')
      ) : phase === 'failed' ? (
        <p role="status" data-test="listen-failed">
          {t('setup.listen.failed')}
        </p>
      ) : (
        <p>{t('setup.listen.body')}</p>
      )}
      {isStuck && where && (
        <p data-test="listen-stuck">
          <strong>{t('setup.key.cantFind')}</strong> {where}{' '}
          {t('setup.listen.together', { letter: caps.at(-1) ?? 'L' })}
        </p>
      )}
    </StepView>
  )
}

/**
 * Compares the raw cap names of the shortcut, before formatKeycaps has changed them. A first cap
 * other than these two gives null, and then the hint stays away.
 */
function whereIsFirst(cap: string | undefined, { isForeign }: KeyFacts): string | null {
  if (cap === 'right ⌥') return t('setup.key.where.rightOption')
  if (cap !== 'right Alt') return null
  return t(isForeign ? 'setup.key.where.rightAltMac' : 'setup.key.where.rightAlt')
}

function useStuck(isWaiting: boolean): boolean {
  const [isStuck, setStuck] = useState(false)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setStuck(true), STUCK_MS)
    // Runs when the wait ends too, so the hint goes away at once and a later wait gets its full 8
    // seconds again.
    return () => {
      clearTimeout(timer)
      setStuck(false)
    }
  }, [isWaiting])
  return isStuck
}
