/*
 * Plays a looping picture of a call, from the offer to take notes through the recording to the
 * finished notes. useWalk steps a timer through fixed moments and turns the time reached into a
 * phase and a count of seconds, from which Frame draws the rest. With reduced motion the timer
 * stays off and three fixed frames appear instead.
 */
import './meeting-walkthrough.css'
import { useEffect, useState, useSyncExternalStore } from 'react'
import { t } from '../../../../shared/i18n'
import { BrandMark } from '../../../kit/brand'
import { Icon } from '../../../kit/icons'
import { MockPointer, MockWindow } from '../../../kit/mock-window'
import { formatMinSec } from '../../../kit/times'

/** What happens when a call begins, and after how many milliseconds of the loop. */
const PHASES = [
  ['call', 0],
  ['prompt', 600],
  ['aim', 1500],
  ['press', 2400],
  ['record', 3000],
  ['note', 5300],
] as const
const LOOP_MS = 8000

type Phase = (typeof PHASES)[number][0]

/** A call, the offer to take notes, and the notes, over and over; as three still pictures for whoever prefers that. */
export function MeetingWalkthrough() {
  const isStill = useReducedMotion()
  const { phase, seconds } = useWalk(!isStill)
  if (!isStill) return <Frame phase={phase} seconds={seconds} />
  return (
    <div className="walk-still" data-test="walk-still">
      <Frame phase="press" seconds={0} />
      <Frame phase="record" seconds={3} />
      <Frame phase="note" seconds={3} />
    </div>
  )
}

function useWalk(isOn: boolean): { phase: Phase; seconds: number } {
  const [elapsed, setElapsed] = useState(0)
  useEffect(() => {
    if (!isOn) return
    // The moments to draw again: the starts of the phases, 4000 and 5000, where the recording
    // clock ticks, and the loop's end. Sorted they are 0, 600, 1500, 2400, 3000, 4000, 5000, 5300
    // and 8000.
    const marks = [...PHASES.map(([, at]) => at as number), 4000, 5000, LOOP_MS].sort((a, b) => a - b)
    let timer: ReturnType<typeof setTimeout>
    const go = (place: number) => {
      // The last mark, 8000, is set as 0 and so is already the first frame of the next round.
      // There next is 0, and the walk goes on at place 1 after 600 milliseconds instead of drawing
      // mark 0 a second time.
      const next = (place + 1) % marks.length
      setElapsed(marks[place]! % LOOP_MS)
      timer = setTimeout(() => go(next || 1), next ? marks[next]! - marks[place]! : PHASES[1][1])
    }
    go(0)
    // timer is overwritten at each step, so this clears the one now pending.
    return () => clearTimeout(timer)
  }, [isOn])
  // 'call' starts at 0, so there is always a match.
  const phase = PHASES.findLast(([, at]) => at <= elapsed)![0]
  // Counts from the start of 'record' at 3000 and stops at 5300: 2400 gives 0, 4000 gives 1 and
  // 5300 gives 2.
  return { phase, seconds: Math.floor(Math.max(0, Math.min(elapsed, 5300) - 3000) / 1000) }
}

/**
 * One query serves both the subscription and the snapshot, so a change of the setting swaps the
 * loop and the still pictures while they are on screen.
 */
const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')

const useReducedMotion = (): boolean =>
  useSyncExternalStore(
    (changed) => {
      reducedMotion.addEventListener('change', changed)
      return () => reducedMotion.removeEventListener('change', changed)
    },
    () => reducedMotion.matches,
  )

const Frame = ({ phase, seconds }: { phase: Phase; seconds: number }) => (
  <div className="walk" data-phase={phase}>
    <MockWindow title="Zoom" className="walk-call">
      <div className="walk-tiles">
        {['M', 'J', 'P', 'A'].map((letter) => (
          <span key={letter}>
            <i>{letter}</i>
          </span>
        ))}
      </div>
    </MockWindow>
    {['prompt', 'aim', 'press'].includes(phase) && <MeetingPromptMock phase={phase} />}
    {phase === 'record' && (
      <div className="walk-pill" data-test="walk-pill">
        <i />
        {t('bar.nub.listening')}
        <time>{formatMinSec(seconds)}</time>
      </div>
    )}
    {phase === 'note' && <MeetingNotesPreview />}
  </div>
)

/**
 * The pointer comes with 'aim' and stays for 'press', the phase that also marks the button as
 * pressed.
 */
const MeetingPromptMock = ({ phase }: { phase: Phase }) => (
  <div className="walk-prompt" data-test="walk-prompt">
    <BrandMark size={32} tone="var(--brand-soft)" />
    <p>
      <strong>{t('notes.prompt.preview.title')}</strong>
      <small>{t('notes.prompt.subtitle.activeCall', { app: 'Zoom' })}</small>
    </p>
    <span className="walk-cta" data-test="walk-cta" data-pressed={phase === 'press' || undefined}>
      <small>{t('notes.prompt.cta.openRavvel')}</small>
      {t('notes.prompt.cta.startTakingNotes')}
      {phase !== 'prompt' && <MockPointer />}
    </span>
  </div>
)

const MeetingNotesPreview = () => (
  <MockWindow title={t('setup.notesIntro.windowTitle')} className="walk-note">
    <div data-test="meeting-notes-preview">
      <small>{t('setup.notesIntro.meta')}</small>
      <h2>{t('notes.prompt.preview.title')}</h2>
      <h3>{t('setup.notesIntro.decisions.title')}</h3>
      <p>{t('setup.notesIntro.decisions.body')}</p>
      <h3>{t('setup.notesIntro.actions.title')}</h3>
      <Task owner={t('setup.notesIntro.actions.inviteOwner')}>{t('setup.notesIntro.actions.invite')}</Task>
      <Task owner={t('setup.notesIntro.actions.guideOwner')}>{t('setup.notesIntro.actions.guide')}</Task>
    </div>
  </MockWindow>
)

const Task = ({ owner, children }: { owner: string; children: string }) => (
  <p className="walk-task">
    <Icon name="checklist" size={14} />
    <span>{children}</span>
    <small>{owner}</small>
  </p>
)
