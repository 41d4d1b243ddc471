/*
 * Runs one practice dictation, an email or a list depending on `kind`, and shows how it goes. The
 * practice is started and stopped through `ravvel.setup`; the outcome is read from
 * `practices.results[kind]`, while `useBar` tells what the bar does at the moment. From these two
 * the component decides whether it asks, follows the talking, reports a failure or is done, and
 * title, buttons, text and picture follow that decision. Two timed hooks add help when nobody
 * begins or when no sound arrives.
 */
import { useEffect, useState } from 'react'
import { t, tParts } from '../../../shared/i18n'
import type { PracticeKind } from '../../../shared/records/setup'
import type { Hotkey } from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useMicrophones } from '../settings/use-microphones'
import { KeyChip } from './key-chip'
import { CaptureMiss, DictationKeyHint, useKeyCapture } from './key-hint'
import { keyCapsOf, whereIsKey } from './key-texts'
import { microphoneName } from './microphone-name'
import { lacksHelper, SkipButton } from './microphone-step'
import { MailPracticeScene, NotesPracticeScene } from './pictures/scenes'
import { Pieces } from './pieces'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'
import { type DrawnBar, useBar } from './use-bar'

const IDLE_MS = 6000
const SILENT_MS = 2000
const LOOK_MS = 250
/**
 * A level has to be above this to count as heard; 0.02 itself is still silence.
 */
const HEARD_LEVEL = 0.02

/** The person says what is shown, and sees it written as it would be in a letter or a list. */
export function PracticeStep({
  kind,
  go,
  permissions,
  dictationKey,
  practices,
  setBusy,
}: StepProps & { kind: PracticeKind }) {
  const bar = useBar()
  const result = practices.results[kind]
  // A text result outranks the bar: once it is there, the step stays done even if the bar becomes
  // active again. A failure is weaker and hides while a new try is under way. So at most one of
  // `isDone`, `isTalking` and `hasFailed` is true, and with none of them the step asks.
  const isDone = result?.kind === 'text'
  const isTalking = !isDone && bar.state !== 'idle'
  const hasFailed = result?.kind === 'failed' && !isTalking
  const isWaiting = !isDone && !isTalking
  // `isWaiting` also covers a failed try, so the timer runs then too, but the key help stays
  // hidden behind `!hasFailed`. The skip button, offered for the email only, shows after a failure
  // at once, and otherwise while waiting when `isIdle` or `lacksHelper(permissions)` is true.
  const isIdle = useIdle(isWaiting)
  const isSilent = useSilent(bar)
  // The email leads on to `STEP.listen`. The list is a side trip that ends back at `STEP.email`,
  // and the button that opens it is gone once `practices.isListSeen` is true.
  const isEmail = kind === 'email'
  const microphones = useMicrophones()

  // The cleanup stops the practice when the step goes away or `kind` changes, and React runs it
  // before the next start. Both calls swallow a rejection, so a failure here shows nothing on the
  // step.
  useEffect(() => {
    void ravvel.setup.practiceStart(kind).catch(() => {})
    return () => void ravvel.setup.practiceStop().catch(() => {})
  }, [kind])

  // Shared by the offered key in the hint and by the capture, so both ways of choosing save alike.
  const pickKey = (hotkey: Hotkey) => void dictationKey.save({ hotkey }).catch(() => {})
  const capture = useKeyCapture(dictationKey.platform, pickKey, setBusy)

  const key = <KeyChip facts={dictationKey} />
  // The order of the checks carries the meaning: done comes first, then failure, then waiting, and
  // only the last two lines may assume an active bar. The waiting title comes from `tParts` with
  // the key chip inside it, which is why the result goes through `Pieces`.
  const title = () => {
    if (isDone) return t(`setup.practice.done.${kind}`)
    if (hasFailed) return result.message
    if (!isTalking)
      return tParts(isIdle ? 'setup.test.title.nothing' : `setup.practice.hold.${kind}`, { key })
    if (bar.state === 'think') return t('setup.practice.writing')
    return t(isSilent ? 'setup.test.title.silent' : 'setup.test.title.listening')
  }
  const view = isDone ? 'done' : hasFailed ? 'failed' : isTalking ? 'talk' : 'ask'
  // Only the plain button takes the focus. The quiet one appears beside the next button, which
  // already has `autoFocus`.
  const again = (look: 'plain' | 'quiet') => (
    <Button look={look} autoFocus={look === 'plain'} test="again" onClick={() => practices.retry(kind)}>
      {t('common.retry')}
    </Button>
  )
  const Scene = isEmail ? MailPracticeScene : NotesPracticeScene
  return (
    <StepView
      view={`${kind}-${view}`}
      isDone={isDone}
      title={<Pieces>{title()}</Pieces>}
      actions={
        <>
          {isDone && (
            <Button
              autoFocus
              look="primary"
              test="next"
              onClick={() => go(isEmail ? STEP.listen : STEP.email)}
            >
              {t(isEmail ? 'setup.continue' : 'common.done')}
            </Button>
          )}
          {isDone && isEmail && !practices.isListSeen && (
            <Button test="more" onClick={() => go(STEP.list)}>
              {t('setup.practice.tryList')}
            </Button>
          )}
          {isDone && again('quiet')}
          {hasFailed && again('plain')}
          {isEmail && (hasFailed || (isWaiting && (isIdle || lacksHelper(permissions)))) && (
            <SkipButton test="skip-practice" onClick={() => go(STEP.listen)} />
          )}
        </>
      }
      picture={
        <Scene
          isDone={isDone}
          bar={bar}
          text={isDone ? result.formatted : ''}
          caps={keyCapsOf(dictationKey)}
        />
      }
    >
      {isDone && <p className="visually-hidden">{result.formatted}</p>}
      {!isDone && (
        <blockquote>{t('setup.practice.quote', { text: t(`setup.practice.prompt.${kind}`) })}</blockquote>
      )}
      {hasFailed && result.heard && (
        <p data-test="practice-heard">{t('setup.practice.heard', { text: result.heard })}</p>
      )}
      {isTalking &&
        bar.state !== 'think' &&
        (isSilent ? (
          <p data-test="practice-silent">
            {t('setup.test.body.silent', {
              mic: microphoneName(microphones, dictationKey.settings?.microphone ?? null),
            })}
          </p>
        ) : (
          <p>{t('setup.practice.letGo')}</p>
        ))}
      {isIdle && !isTalking && !hasFailed && (
        <div data-test="practice-idle">
          {capture.state === 'off' ? (
            <>
              <p>
                <strong>{t('setup.key.cantFind')}</strong> {whereIsKey(dictationKey)}
              </p>
              <DictationKeyHint facts={dictationKey} onPick={pickKey} onCapture={capture.begin} />
            </>
          ) : (
            <>
              <p>
                <strong>{t('setup.key.capturing')}</strong>
              </p>
              <CaptureMiss facts={dictationKey} isMissed={capture.state === 'missed'} />
              <Button small test="capture-cancel" onClick={capture.end}>
                {t('common.cancel')}
              </Button>
            </>
          )}
        </div>
      )}
    </StepView>
  )
}

/** Whether the person has done nothing for a while. */
function useIdle(isWaiting: boolean): boolean {
  // The cleanup does two jobs when waiting ends: it cancels a timer that hasn't fired, and it
  // takes back an idle state that has. The next wait therefore gets its full 6000 ms again.
  const [isIdle, setIdle] = useState(false)
  useEffect(() => {
    if (!isWaiting) return
    const timer = setTimeout(() => setIdle(true), IDLE_MS)
    return () => {
      clearTimeout(timer)
      setIdle(false)
    }
  }, [isWaiting])
  return isIdle
}

/** Whether the bar listens and hears nothing. */
function useSilent({ state, levels }: DrawnBar): boolean {
  const [isSilent, setSilent] = useState(false)
  const [heardAt, setHeardAt] = useState(0)
  const isListening = state === 'listen'
  useEffect(() => {
    // Only the newest level matters, and an empty list counts as 0. The effect depends on the
    // identity of the array, so it needs a new array for each reading.
    if ((levels.at(-1) ?? 0) > HEARD_LEVEL) setHeardAt(performance.now())
  }, [levels])
  useEffect(() => {
    // The start of listening counts as a sound, so the person gets the full two seconds before
    // being told that nothing is heard.
    if (isListening) setHeardAt(performance.now())
  }, [isListening])
  useEffect(() => {
    if (!isListening) return
    // Passing time causes no render, hence the interval. With the last sound at 10000 ms, a look
    // at 11750 finds 1750 and stays quiet, while one at 12000 finds 2000 and reports silence. A
    // new `heardAt` restarts the effect, and its immediate `look` takes the report back without
    // waiting for the next tick.
    const look = () => setSilent(performance.now() - heardAt >= SILENT_MS)
    look()
    const timer = setInterval(look, LOOK_MS)
    return () => clearInterval(timer)
  }, [isListening, heardAt])
  // `isSilent` keeps its last value when the listening ends, so it is masked here.
  return isListening && isSilent
}
