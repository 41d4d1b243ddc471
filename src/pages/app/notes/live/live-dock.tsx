/*
 * Draws the bar that controls a running recording, with the warnings and the question drawer above
 * it. What changes by itself is read by id from the shared recording state in small parts, so that
 * levels and clock redraw without the rest. Stopping and the open menu are held in the dock,
 * because the warnings set them off as well as the bar's own buttons.
 */
import './live-dock.css'
import { useState } from 'react'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { MenuButton } from '../../../kit/menu'
import { clockText } from '../../../kit/times'
import { AskDrawer } from '../ask/ask-drawer'
import type { OpenNote } from '../open-note'
import { RecordingMenu } from './recording-menu'
import { useRecording } from './recording-state'
import { LiveWarnings } from './warnings'

/** The recording's controls, at the foot of its note. */
export function LiveDock({ open }: { open: OpenNote }) {
  const { note, pane, setPane, jumpTo, ask, attempt } = open
  const { id } = note
  // The state gives null for another note, or before it has arrived; both count as not paused.
  const isPaused = useRecording(id, (it) => it.paused) ?? false
  const [isStopping, setStopping] = useState(false)
  const [isMenuOpen, setMenuOpen] = useState(false)

  async function stop(): Promise<void> {
    // The stop button of the inactivity warning shows no sign of being busy, so a further press is
    // turned away here.
    if (isStopping) return
    setStopping(true)
    // Goes on until the note shows that it has ended, and this with it.
    if (!(await attempt(ravvel.notes.stop(), t('notes.error.stopRecording')))) setStopping(false)
  }

  return (
    <div className="note-dock" data-test="note-dock">
      {ask.view !== 'closed' && (
        <AskDrawer
          live
          ask={ask}
          onClose={() => ask.show('closed')}
          onSource={(ms) => {
            // The transcript is drawn only while its pane is chosen: without the switch, a jump
            // from the notes would have nowhere to land.
            ask.show('closed')
            setPane('transcript')
            jumpTo(ms)
          }}
        />
      )}
      <LiveWarnings
        id={id}
        isPaused={isPaused}
        onStop={stop}
        // It lists the microphones beside their sound; they can't be tested while one records.
        onCheck={() => setMenuOpen(true)}
      />
      <div className="live-bar" data-test="meeting-control">
        <div className="live-state">
          <span
            role="status"
            aria-label={t(isPaused ? 'notes.live.paused' : 'notes.status.recording')}
            title={isPaused ? undefined : t('notes.status.recording')}
            data-test={isPaused ? 'note-paused' : 'note-recording'}
          >
            {isPaused ? t('notes.live.paused') : <Levels id={id} />}
          </span>
          <Clock id={id} />
        </div>
        {isPaused && (
          <Button
            test="note-resume"
            onClick={() => attempt(ravvel.notes.resume(), t('notes.error.resumeRecording'))}
          >
            {t('notes.live.resume')}
          </Button>
        )}
        <Button
          look="quiet"
          aria-pressed={pane === 'transcript'}
          test="toggle-transcript"
          onClick={() => setPane(pane === 'transcript' ? 'notes' : 'transcript')}
        >
          {t(pane === 'transcript' ? 'notes.transcript.hide' : 'notes.transcript.show')}
        </Button>
        <Button
          look="primary"
          icon="stop"
          title={t('notes.live.stopTitle')}
          busy={isStopping}
          test="note-stop"
          onClick={stop}
        >
          {t('notes.live.stopAndWriteUp')}
        </Button>
        <MenuButton label={t('notes.live.more')} test="note-more" open={isMenuOpen} onOpen={setMenuOpen}>
          {(choose) => <RecordingMenu open={open} isPaused={isPaused} choose={choose} />}
        </MenuButton>
      </div>
    </div>
  )
}

/**
 * A component of its own, so that a new second redraws the clock and not the dock. It shows zero
 * until the state is known.
 */
const Clock = ({ id }: { id: string }) => (
  <time data-test="note-clock">{clockText(useRecording(id, (it) => it.secs) ?? 0)}</time>
)

const BARS = 5
const BAR_HEIGHT = 14
/**
 * One array for every use: the store's snapshots are compared by identity, and a new empty array
 * at each reading would count as a change each time.
 */
const NO_LEVELS: number[] = []

/** They lie flat while nothing is heard. */
function Levels({ id }: { id: string }) {
  const levels = useRecording(id, (it) => (it.quiet === null ? it.levels : NO_LEVELS)) ?? NO_LEVELS
  return (
    <span className="live-levels" aria-hidden="true">
      {Array.from({ length: BARS }, (_, place) => {
        // The newest levels fill the bars from the right. With only three levels, places 0 and 1
        // look up -2 and -1, find nothing and count as 0, while place 2 takes the first level.
        const level = levels[levels.length - BARS + place] ?? 0
        // Silence would give 14 × 0.12, rounded to 2, and is raised to 3 so that a bar stays
        // visible. A level of 0.5 gives 8, and 1 gives the full 14.
        const height = Math.max(3, Math.round(BAR_HEIGHT * (0.12 + 0.88 * level)))
        return <span key={place} style={{ height }} />
      })}
    </span>
  )
}
