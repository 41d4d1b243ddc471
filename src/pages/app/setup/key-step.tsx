/*
 * Tests the dictation key and the microphone together, while the main application reports the
 * progress as a probe. The probe is reduced to one state that picks the title, the body and the
 * buttons, and a probe without a key press for long enough opens the help with choosing another
 * key. Picking a key or a microphone saves it and restarts the test, so that the verdict belongs
 * to the new choice. During a capture a separate view replaces the test.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t, tParts } from '../../../shared/i18n'
import { type KeyTest, PROBE_START } from '../../../shared/records/setup'
import type { Hotkey } from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { PermissionBanner, permissionNotice } from '../../kit/permission'
import { useMicrophones } from '../settings/use-microphones'
import { KeyChip } from './key-chip'
import { CaptureMiss, DictationKeyHint, useKeyCapture } from './key-hint'
import { isTwoKeys, whereIsKey } from './key-texts'
import { microphoneName } from './microphone-name'
import { lacksHelper, SkipButton } from './microphone-step'
import { KeyAndMicTest } from './pictures/key-and-mic-test'
import { Pieces } from './pieces'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'

export type KeyTestState = 'idle' | 'listening' | 'ok' | 'quiet' | 'nokey'

/**
 * A final verdict wins over a key that is held. A held or toggled key wins over "nokey": with the
 * verdict "nokey" and keyDown true the state is "listening", and it returns to "nokey" on release
 * if the verdict is still the same.
 */
const stateOf = ({ verdict, keyDown, toggledOn }: KeyTest): KeyTestState => {
  if (verdict === 'ok' || verdict === 'quiet') return verdict
  return keyDown || toggledOn ? 'listening' : verdict === 'nokey' ? verdict : 'idle'
}

/**
 * Milliseconds of a probe without a key press before the help shows.
 */
const STUCK_MS = 8000

/** The person presses the key and says something: then both the key and the microphone work. */
export function KeyStep({ go, permissions, dictationKey, setBusy }: StepProps) {
  const { settings, save, platform, isFirstRun, hotkey } = dictationKey
  const { probe, restart } = useProbe()
  const microphones = useMicrophones()
  const [isMenuOpen, setMenuOpen] = useState(false)
  const [hasPickFailed, setPickFailed] = useState(false)
  const chooseMic = useRef<HTMLButtonElement>(null)

  async function pickKey(key: Hotkey) {
    // A failed save is swallowed and the test restarts all the same, with whichever key is then in
    // force.
    await save({ hotkey: key }).catch(() => {})
    restart()
  }
  async function pickMic(microphone: string | null) {
    const saved = await save({ microphone }).catch(() => null)
    // Compares what was stored with what was asked for. A failed save gives undefined here, which
    // differs even from a picked null, so it counts as a failure as well.
    const hasFailed = saved?.microphone !== microphone
    setPickFailed(hasFailed)
    // After a failure the probe stays as it is, since the microphone hasn't changed.
    if (!hasFailed) restart()
  }
  const capture = useKeyCapture(platform, pickKey, setBusy)
  const isCapturing = capture.state !== 'off'
  // The capture takes the key presses, so an open microphone menu couldn't be used with the
  // keyboard.
  useEffect(() => {
    if (isCapturing) setMenuOpen(false)
  }, [isCapturing])

  // Keyboards of other makers have no fn key.
  const lacksKey = isFirstRun && dictationKey.isForeign && hotkey === 'fn'
  // An effect event, so that the effect depends on lacksKey alone. It runs when that turns true,
  // and a save that fails isn't repeated in a loop.
  const replaceKey = useEffectEvent(() => pickKey('rightOption'))
  useEffect(() => {
    if (lacksKey) replaceKey()
  }, [lacksKey])

  const state = stateOf(probe)
  // At 7999 ms the usual hint still shows, at 8000 the help does. Once the probe has seen a key,
  // it doesn't count as stuck, however long it takes.
  const isStuck = (state === 'idle' || state === 'nokey') && !probe.keySeen && probe.elapsedMs >= STUCK_MS
  // Built once for both views below, so the picture stays the same when a capture starts or ends.
  const picture = (
    <KeyAndMicTest
      state={state}
      probe={probe}
      facts={dictationKey}
      isCapturing={isCapturing}
      microphones={microphones}
      chosen={settings?.microphone ?? null}
      showsPicker={hasPickFailed}
      isMenuOpen={isMenuOpen}
      onMenu={setMenuOpen}
      onPick={pickMic}
    />
  )
  // The test isn't stopped during a capture; only its titles and buttons give way to the cancel
  // button.
  if (isCapturing) {
    return (
      <StepView
        view="3-capture"
        title={t('setup.key.capturing')}
        titleTest="capture-title"
        actions={
          <Button test="capture-cancel" onClick={capture.end}>
            {t('common.cancel')}
          </Button>
        }
        picture={picture}
        isLive
      >
        <CaptureMiss facts={dictationKey} isMissed={capture.state === 'missed'} />
      </StepView>
    )
  }

  const key = <KeyChip facts={dictationKey} />
  const two = isTwoKeys(dictationKey)
  // Functions, so that only the current state's title is translated. Some give plain text and
  // others pieces with the key chip inside, and Pieces takes both.
  const titles = {
    ok: () => t(two ? 'setup.test.title.okKeys' : 'setup.test.title.ok'),
    quiet: () => t('setup.test.title.silent'),
    listening: () => t('setup.test.title.keepTalking'),
    nokey: () => tParts('setup.test.title.nothing', { key }),
    idle: () => tParts('setup.test.title.hold', { key }),
  }
  // This window hears the key even where most others don't.
  const notice = platform === 'linux' ? permissionNotice(permissions.value) : null
  // The skip button appears only where the test can't be passed or something is wrong, so that in
  // an ordinary run the person tries the key first.
  const needsWayOn = state === 'quiet' || isStuck || hasPickFailed || lacksHelper(permissions)
  return (
    <StepView
      view={`3-${state}`}
      isDone={state === 'ok'}
      title={<Pieces>{titles[state]()}</Pieces>}
      actions={
        <>
          {hasPickFailed && (
            <Button ref={chooseMic} test="choose-mic" onClick={() => setMenuOpen(true)}>
              {t('setup.test.chooseMic')}
            </Button>
          )}
          {state === 'ok' && !hasPickFailed && (
            <Button autoFocus look="primary" test="next" onClick={() => go(STEP.email)}>
              {t('setup.continue')}
            </Button>
          )}
          {needsWayOn && <SkipButton onClick={() => go(STEP.email)} />}
        </>
      }
      picture={picture}
      isLive
    >
      {hasPickFailed ? (
        <p role="alert" className="setup-error">
          {t('setup.test.micSelectionFailed')}
        </p>
      ) : (
        <>
          {state === 'quiet' && (
            <p data-test="mic-silent">
              {probe.keyDown || probe.toggledOn ? (
                <Pieces>{tParts('setup.test.body.silentNext', { key })}</Pieces>
              ) : (
                t('setup.test.body.silent', {
                  mic: microphoneName(microphones, settings?.microphone ?? null),
                })
              )}
            </p>
          )}
          {isStuck && (
            <>
              <p data-test="key-stuck">
                <strong>{t('setup.key.cantFind')}</strong> {whereIsKey(dictationKey)}
              </p>
              <p data-test="say-hint">{t('setup.test.body.sayAnything')}</p>
              <DictationKeyHint facts={dictationKey} onPick={pickKey} onCapture={capture.begin} />
            </>
          )}
          {state === 'nokey' && !isStuck && <p>{t(noKeyBody(platform, two))}</p>}
          {state === 'listening' && <p data-test="say-hint">{t('setup.test.body.sayAnything')}</p>}
          {state === 'idle' && !isStuck && (
            <>
              <p data-test="key-where">{whereIsKey(dictationKey)}</p>
              {two && <p data-test="both-keys">{t('setup.key.bothWinLogo')}</p>}
              <p data-test="press-again">{t(two ? 'setup.test.body.holdKeys' : 'setup.test.body.hold')}</p>
              <p data-test="hold-tip" className="setup-tip">
                {t('setup.test.tipHold')}
              </p>
            </>
          )}
          {notice?.permission === 'inputMonitoring' && <PermissionBanner notice={notice} />}
        </>
      )}
    </StepView>
  )
}

/**
 * Linux has its own text whether the hotkey is one key or two, so the platform is asked first.
 */
const noKeyBody = (platform: string, two: boolean) =>
  platform === 'linux'
    ? 'setup.test.body.nokey.linux'
    : two
      ? 'setup.test.body.nothingKeys'
      : 'setup.test.body.nothing'

/** The test runs for as long as its step shows. */
function useProbe() {
  const [probe, setProbe] = useState<KeyTest>(PROBE_START)
  // A start that fails isn't reported; the probe then stays at its starting value unless an event
  // comes.
  const start = () => void ravvel.setup.testStart().catch(() => {})
  useEffect(() => {
    // Listens before it starts, so that the first events of the test aren't missed.
    const end = ravvel.setup.onTest(setProbe)
    start()
    return () => {
      // Stops listening first, so that nothing told during the stop reaches a step that is gone.
      end()
      void ravvel.setup.testStop().catch(() => {})
    }
  }, [])
  const restart = () => {
    // Clears the old verdict and elapsed time at once; otherwise a former "ok" or the help for a
    // stuck person would stay until the new test's first event.
    setProbe(PROBE_START)
    start()
  }
  return { probe, restart }
}
