/*
 * Draws the nub shown during a recording: a pill with moving dots, and on hover a popover with the
 * transcript and the controls. State is pushed in from outside and flows down as props; nothing
 * here changes the recording itself. Buttons go the other way, through act, as a NubAction sent
 * over the bridge. Hovering also switches whether the window takes clicks, so the popover's
 * visibility and setInteractive must change together.
 */
import './nub.css'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { NubAction, NubState } from '../../shared/records/meeting'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { Button, IconButton } from '../kit/controls'
import { Icon } from '../kit/icons'
import { keepPushed } from '../kit/pushed'
import { clockText } from '../kit/times'
import { nubGroups } from './groups'

const useNubState = keepPushed<NubState | null>(ravvel.nub.onState, null)

/** Empty while nothing is recorded. */
export function NubPage() {
  const state = useNubState()
  // The key remounts Nub for another id, so an open popover and its scroll position don't carry
  // over.
  return state && <Nub key={state.id} state={state} />
}

const LEAVE_MS = 180
const REST = 0.14

/**
 * Gives five levels whatever the input, newest last, with REST filling the left. For [0.5, 0.8]
 * the first three indexes are negative, so the result is [0.14, 0.14, 0.14, 0.5, 0.8].
 */
const lastFive = (levels: number[]) =>
  Array.from({ length: 5 }, (_, place) => levels[levels.length - 5 + place] ?? REST)

/**
 * The first match wins: a closed lid hides the inactivity prompt, which hides the silence notice.
 * Only null means not quiet, so 0 seconds still gives a warning.
 */
function warningIn({ clamshellClosed, inactivityWarning, quiet }: NubState): string | null {
  if (clamshellClosed) return t('bar.nub.lidClosed')
  if (inactivityWarning) return t('bar.nub.stillTherePrompt')
  return quiet === null ? null : t('bar.nub.noAudioFor', { seconds: quiet })
}

function Nub({ state }: { state: NubState }) {
  const { isOpen, close, area } = useHover()
  // Opening or stopping closes the popover first, which also gives up the window's clicks.
  // Pausing, resuming and answering a prompt leave it open.
  const act = (action: NubAction) => {
    if (action === 'open' || action === 'stop') close()
    ravvel.nub.act(action)
  }
  const { paused, autoStopCountdownSecs } = state
  // The most urgent condition wins: a running auto-stop countdown outranks a warning, and a
  // warning outranks the pause.
  const mood =
    autoStopCountdownSecs !== null
      ? 'stopping'
      : warningIn(state)
        ? 'warning'
        : paused
          ? 'paused'
          : 'recording'
  return (
    <div className="nub" data-mood={mood} {...area}>
      {isOpen && (
        <>
          <Popover state={state} act={act} />
          <div className="nub-bridge" />
        </>
      )}
      <button
        type="button"
        className="nub-pill"
        aria-label={t('bar.nub.openLiveMeetingAria')}
        onClick={() => act('open')}
      >
        <BrandMark size={26} />
        <span className="nub-dots">
          {lastFive(state.levels)
            .slice(1, 4)
            .map((level, place) => (
              <i key={place} style={{ height: paused ? 5 : dotHeight(level, place === 1 ? 10 : 7) }} />
            ))}
        </span>
      </button>
    </div>
  )
}

/**
 * The cap keeps loud levels inside the pill: level 1 with a rise of 10 would be 15 and becomes 14,
 * while level 0.5 gives 10.
 */
const dotHeight = (level: number, rise: number) => Math.min(14, 5 + level * rise)

/** The popover stays a moment longer than the pointer; the window takes clicks just as long. */
function useHover() {
  const [isOpen, setOpen] = useState(false)
  // The pending close timer sits in a ref, so a new render neither loses it nor is caused by it.
  const leaving = useRef<number>(undefined)
  const close = () => {
    clearTimeout(leaving.current)
    setOpen(false)
    ravvel.nub.setInteractive(false)
  }
  // Unmounting runs close too, so no timer outlives the nub and the window doesn't go on taking
  // clicks. The close from the first render is good enough, as it uses only the ref, the setter
  // and the bridge.
  useEffect(() => close, [])
  return {
    isOpen,
    close,
    area: {
      onPointerEnter() {
        // Coming back within LEAVE_MS cancels the pending close, so a brief slip off the nub
        // doesn't shut the popover.
        clearTimeout(leaving.current)
        setOpen(true)
        ravvel.nub.setInteractive(true)
      },
      onPointerLeave() {
        leaving.current = window.setTimeout(close, LEAVE_MS)
      },
    },
  }
}

interface PopoverProps {
  state: NubState
  act: (action: NubAction) => void
}

function Popover({ state, act }: PopoverProps) {
  const { paused, levels, transcript, secs, autoStopCountdownSecs: stopsIn, inactivityWarning } = state
  const isStopping = stopsIn !== null
  // During the auto-stop countdown the warning gives way, and the time and main button speak only
  // of stopping.
  const warning = isStopping ? null : warningIn(state)
  // This looks at inactivityWarning directly, not at the warning shown. With the lid closed as
  // well, the icon speaks of the lid while the button still answers the inactivity prompt and the
  // time shows its remaining seconds.
  const main = isStopping ? 'cancelAutoStop' : inactivityWarning ? 'stillHere' : 'open'
  return (
    <section className="nub-popover" aria-label={state.title}>
      {transcript.length > 0 ? (
        <Transcript state={state} />
      ) : (
        <div className="nub-empty">
          <Bars
            heights={lastFive(levels).map((level) => Math.max(5, Math.round(18 * (0.22 + 0.78 * level))))}
          />
          <strong>{t(paused ? 'bar.nub.recordingPaused' : 'bar.nub.listening')}</strong>
          <p>{t('bar.nub.liveTranscriptHint')}</p>
        </div>
      )}
      <footer>
        <Bars
          heights={lastFive(levels).map((level) =>
            paused ? 4 : Math.max(4, Math.round(15 * (0.2 + 0.8 * level))),
          )}
        />
        {warning && (
          <span className="nub-warning" role="img" aria-label={warning} title={warning}>
            <Icon name="warning" />
          </span>
        )}
        <time>
          {isStopping
            ? t('bar.nub.stoppingIn', { seconds: stopsIn })
            : clockText(inactivityWarning?.remainingSecs ?? secs)}
        </time>
        <Button small test="nub-main" onClick={() => act(main)}>
          {t(MAIN[main])}
        </Button>
        {!isStopping && (
          <IconButton
            icon={paused ? 'play' : 'pause'}
            label={t(paused ? 'bar.nub.resumeRecording' : 'bar.nub.pauseRecording')}
            test="nub-pause"
            onClick={() => act(paused ? 'resume' : 'pause')}
          />
        )}
        <Button
          small
          look="danger"
          title={t('bar.nub.stopTitle')}
          test="nub-stop"
          onClick={() => act('stop')}
        >
          {t('bar.pill.stop')}
        </Button>
      </footer>
    </section>
  )
}

/**
 * The keys are the actions that main can take. Keeping the values literal lets them pass as
 * message keys.
 */
const MAIN = {
  cancelAutoStop: 'bar.nub.keep',
  stillHere: 'bar.nub.stillHere',
  open: 'bar.nub.open',
} as const

const Bars = ({ heights }: { heights: number[] }) => (
  <span className="nub-bars" aria-hidden="true">
    {heights.map((height, place) => (
      <i key={place} style={{ height }} />
    ))}
  </span>
)

/** Whoever reads further up is left in peace. */
const NEAR_END_PX = 28

function Transcript({ state: { transcript, remoteSpeaker, paused } }: { state: NubState }) {
  const list = useRef<HTMLDivElement>(null)
  // A ref is enough, since scrolling needn't render anything. It starts true, so a newly opened
  // transcript shows its newest line.
  const isAtEnd = useRef(true)
  const groups = nubGroups(transcript, remoteSpeaker)
  // Taken from the same groups that are drawn below: the live dots are placed by object identity,
  // and nubGroups builds new bubbles on every render.
  const last = groups.at(-1)?.bubbles.at(-1)
  // Runs before the paint, so new text never shows unscrolled first. Watching the text as well as
  // the start catches a last bubble that grows in place.
  useLayoutEffect(() => {
    if (isAtEnd.current) list.current!.scrollTop = list.current!.scrollHeight
  }, [last?.startMs, last?.text])
  return (
    <div
      ref={list}
      className="nub-transcript"
      role="log"
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With 600 px of content in a 200 px box, a scrollTop of 380 leaves 20 and keeps
        // following; 360 leaves 40 and stops it.
        isAtEnd.current = scrollHeight - scrollTop - clientHeight <= NEAR_END_PX
      }}
    >
      {groups.map(({ isMine, label, bubbles }) => (
        <div key={bubbles[0]!.startMs} className="nub-group" data-mine={isMine || undefined}>
          <small dir="auto">{label}</small>
          {bubbles.map((bubble) => (
            <p key={bubble.startMs} dir="auto">
              {bubble.text}
              {bubble === last && !paused && (
                <span className="nub-live" aria-hidden="true">
                  <i />
                  <i />
                  <i />
                </span>
              )}
            </p>
          ))}
        </div>
      ))}
    </div>
  )
}
