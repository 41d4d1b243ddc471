/*
 * Asks for the microphone permission, then looks whether a device is there, and moves on by itself
 * once both are settled. One state word, worked out at each render from the permission, the device
 * list and a running request, picks the title, text, buttons and picture. The answer to a request
 * goes back into the shared permissions through take, and the new state follows from that. The
 * skip button, the helper check and the timed move are exported as well.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { onWindowFocus, useLive } from '../../kit/live'
import { PrivacySettingsPane } from '../../kit/privacy-settings-pane'
import { MicPermissionAlert } from './pictures/alerts'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'

/** How long a step that is done stays, before the next one comes by itself. */
const MOVING_ON_MS = 1300

/** One may be plugged in at any moment. */
const devicesNews = {
  changes: [
    onWindowFocus,
    (again: () => void) => {
      // Window focus alone would miss a microphone plugged in while the person stays here, so the
      // list is read again every 2 seconds.
      const timer = setInterval(again, 2000)
      return () => clearInterval(timer)
    },
  ],
}

const OS = { darwin: 'mac', win32: 'win', linux: 'linux' } as const
/**
 * A platform missing from OS is treated as a Mac.
 */
const osOf = (platform: string) => OS[platform as keyof typeof OS] ?? 'mac'

export function MicrophoneStep({ go, permissions }: StepProps) {
  const os = osOf(ravvel.platform)
  const next = os === 'mac' ? STEP.accessibility : STEP.keyTest
  const [isAsking, setAsking] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const microphone = permissions.value?.microphone
  const problem = microphone === 'granted' ? null : error
  const devices = useLive(ravvel.settings.devices, devicesNews)
  // A failed device query counts as known too: with no value there is no length of 0, so granted
  // becomes 'ok' and an unreadable list doesn't hold the person up.
  const isKnown = devices.value !== null || devices.error !== null
  const granted = !isKnown ? 'waiting' : devices.value?.length === 0 ? 'none' : 'ok'
  // The device list matters only once the permission is granted; 'denied' stays 'denied' whether
  // or not a microphone is plugged in.
  const state =
    microphone === 'granted' ? granted : microphone === 'denied' ? 'denied' : isAsking ? 'waiting' : 'ask'
  useMovingOn(state === 'ok', () => go(next))

  async function allow() {
    setError(null)
    setAsking(true)
    try {
      const answer = await ravvel.permissions.request('microphone')
      permissions.take(answer)
      if (answer.microphone === 'restricted') setError(t(`setup.mic.error.restricted.${os}`))
      else if (answer.microphone === 'unknown') setError(t('setup.mic.error.checkFailed'))
    } catch {
      setError(t('setup.mic.error.checkFailed'))
    }
    // Runs after a failure as well; otherwise the state could stay at 'waiting', which has no
    // buttons.
    setAsking(false)
  }

  const openSettings =
    os === 'mac'
      ? t('setup.openSystemSettings')
      : t(os === 'linux' ? 'setup.mic.denied.checkLinux' : 'setup.permissions.mic.openSettings.win')
  return (
    <StepView
      view={`1-${state}`}
      isDone={state === 'ok'}
      title={
        state === 'none' ? t('bar.toast.noMic') : t(`setup.mic.title.${state === 'waiting' ? 'ask' : state}`)
      }
      actions={
        (state === 'ask' || state === 'denied' || state === 'none') && (
          <>
            <Button autoFocus look="primary" test="next" onClick={state === 'none' ? devices.again : allow}>
              {state === 'none'
                ? t('setup.mic.denied.checkLinux')
                : state === 'ask'
                  ? t('setup.permissions.mic.allowAction')
                  : openSettings}
            </Button>
            {(state !== 'ask' || problem) && <SkipButton onClick={() => go(next)} />}
          </>
        )
      }
      picture={
        state === 'denied' ? (
          <PrivacySettingsPane state="ask" pane="microphone" />
        ) : (
          <>
            <p>{t(os === 'mac' ? 'setup.mic.preview' : 'setup.mic.previewMaybe')}</p>
            <MicPermissionAlert isPressed={state === 'ok'} />
          </>
        )
      }
    >
      <p>{BODIES[state](os)}</p>
      {problem && (
        <p role="alert" className="setup-error">
          {problem}
        </p>
      )}
    </StepView>
  )
}

const BODIES = {
  ok: () => t('setup.continuing'),
  none: () => t('setup.permissions.mic.notDetermined.default'),
  denied: (os: 'mac' | 'win' | 'linux') => t(`setup.mic.denied.${os}`),
  waiting: (os: 'mac' | 'win' | 'linux') => t(`setup.mic.waiting.${os}`),
  ask: () => t('setup.mic.ask.default'),
}

/** Without the helper nobody hears the key or the microphone, and only it can say what the system allows. */
export const lacksHelper = ({ value }: StepProps['permissions']) => value?.microphone === 'unknown'

/** Nobody has to stay where something can't be had. */
export const SkipButton = ({ onClick, test = 'skip' }: { onClick: () => void; test?: string }) => (
  <Button look="quiet" test={test} onClick={onClick}>
    {t('setup.practice.skip')}
  </Button>
)

/** `isHere` tells a slow `next` whether the person is still at the step. */
export function useMovingOn(isDone: boolean, next: (isHere: () => boolean) => void): void {
  // Calls the newest next without making it a dependency, so a new render doesn't start the 1.3
  // seconds over.
  const go = useEffectEvent(next)
  useEffect(() => {
    if (!isDone) return
    let isHere = true
    const timer = setTimeout(() => go(() => isHere), MOVING_ON_MS)
    return () => {
      // A next that is still awaiting something learns from this that the step was left or is no
      // longer done. A timer that hasn't fired is cancelled, as when the microphone is unplugged
      // within the 1.3 seconds.
      isHere = false
      clearTimeout(timer)
    }
  }, [isDone])
}
