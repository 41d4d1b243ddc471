/*
 * Draws the warnings above the recording's bar from separate parts of its state. The inactivity
 * countdown can stand beside one other warning: a coming stop, or else silence or a closed lid.
 * Going on is told to the recorder directly, while stopping and checking the microphone are left
 * to the caller.
 */
import { type ReactNode, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { Announcement } from '../../../kit/announcement'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { clockText } from '../../../kit/times'
import { useRecording } from './recording-state'

interface Props {
  id: string
  isPaused: boolean
  onStop: () => void
  onCheck: () => void
}

/** What may cost the person words, or ends the recording by itself. */
export function LiveWarnings({ id, isPaused, onStop, onCheck }: Props) {
  const quiet = useRecording(id, (it) => it.quiet)
  const isLidClosed = useRecording(id, (it) => it.clamshellClosed)
  const stopsIn = useRecording(id, (it) => it.autoStopCountdownSecs)
  const left = useRecording(id, (it) => it.inactivityWarning?.remainingSecs)
  // A countdown that has reached 0 is still a number and stays on screen, which a plain test for
  // truth would miss. Null and undefined both mean that no stop is coming.
  const isStopping = typeof stopsIn === 'number'
  // Silence goes before the closed lid, so only one of them is told. Seconds are rounded down:
  // 12.7 is told as 12. With neither, this is falsy and no warning is drawn.
  const problem =
    quiet === null
      ? isLidClosed && t('notes.live.lidClosed')
      : t('notes.live.noSoundFor', { count: Math.floor(quiet) })
  return (
    <>
      {typeof left === 'number' && (
        <Warning test="inactivity-warning" title={t('notes.live.inactivityTitle')}>
          <time data-test="inactivity-countdown">{clockText(left)}</time>
          <Button
            small
            look="primary"
            test="inactivity-still-here"
            onClick={() => ravvel.notes.confirmStillHere()}
          >
            {t('notes.live.stillHere')}
          </Button>
          <Button small test="inactivity-stop" onClick={onStop}>
            {t('notes.live.stopTranscribing')}
          </Button>
        </Warning>
      )}
      {problem && !isStopping && !isPaused && (
        <Warning
          key={quiet === null ? 'lid' : 'quiet'}
          test={quiet === null ? 'clamshell-notice' : 'note-quiet'}
          title={problem}
        >
          <Button small look="quiet" onClick={onCheck}>
            {t('notes.live.checkMic')}
          </Button>
        </Warning>
      )}
      {isStopping && (
        <Warning test="autostop-banner" title={t('notes.live.stoppingIn', { count: stopsIn })}>
          <Button small test="autostop-cancel" onClick={() => ravvel.notes.cancelAutoStop()}>
            {t('notes.live.keepGoing')}
          </Button>
        </Warning>
      )}
    </>
  )
}

interface WarningProps {
  test: string
  title: string
  children: ReactNode
}

/** Announced once when it comes, and not again with every second that it counts. */
function Warning({ test, title, children }: WarningProps) {
  // State keeps the title of the first drawing, so the visible text counts on while the
  // announcement stays as it was. A new cause needs a new component to be announced, which is why
  // LiveWarnings gives silence and the lid different keys.
  const [first] = useState(title)
  return (
    <div className="live-warning" data-test={test}>
      <Icon name="warning" />
      <p>{title}</p>
      {children}
      <Announcement text={first} />
    </div>
  )
}
