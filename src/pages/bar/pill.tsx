/*
 * Draws the pill and its tip purely from props; it holds no state and no timers. The phase of the
 * application is first reduced to a pill state by `PILL_STATES`, and `BarPill` picks a face from
 * that. All buttons come from one helper inside `BarPill`, which reports presses through `onPress`
 * and the pointer through `onTip`. The parent is expected to hand the reported name back as `tip`,
 * which marks the button and shows its explanation.
 */
import './pill.css'
import type { ReactNode } from 'react'
import { localeTag, type MessageKey, t } from '../../shared/i18n'
import type { BarPhase, BarView, ReadingView } from '../../shared/records/bar'
import { formatKeycap } from '../../shared/shortcuts'
import { ravvel } from '../kit/bridge'
import { keycapText, Spinner } from '../kit/controls'
import { Icon, type IconName } from '../kit/icons'
import { formatMinSec } from '../kit/times'
import { LevelWave } from './wave'

export type PillState = 'idle' | 'prep' | 'listen' | 'think' | 'read'

/**
 * Being a `Record` over `BarPhase`, it fails to compile when a phase is added without a state.
 * Polishing and inserting share one, so the face doesn't change between them.
 */
export const PILL_STATES: Record<BarPhase, PillState> = {
  ready: 'idle',
  preparing: 'prep',
  listening: 'listen',
  polishing: 'think',
  inserting: 'think',
  reading: 'read',
}

/**
 * These names are also written to `data-button` and used as keys in `TIPS` and `NO_TIP`, so
 * renaming one means changing it there too.
 */
export type PillButton =
  | 'notes'
  | 'dictate'
  | 'listen'
  | 'more'
  | 'cancel'
  | 'finish'
  | 'back'
  | 'play'
  | 'forward'
  | 'speed'
  | 'stop'

interface Props
  extends Pick<BarView, 'secs' | 'levels' | 'quiet' | 'hotkey' | 'listenKeys' | 'mode' | 'read'> {
  state: PillState
  /** The microphone has just begun to listen. */
  justReady?: boolean
  /** Other pages draw a livelier wave. */
  microphoneWave?: boolean
  /** How far the polishing seems to be, from 0 to 1. */
  progress?: number | null
  /** The button that the pointer is on. */
  tip?: string | null
  /**
   * Gets the button's name when the pointer enters and null when it leaves.
   */
  onTip?: (button: string | null) => void
  /** At rest: whether the buttons show. */
  open?: boolean
  onPress?: (button: PillButton) => void
  platform?: string
}

/** The dictation pill: one capsule whose face follows what the application is doing. */
export function BarPill(props: Props) {
  const { state, justReady, open, mode, tip = null, onTip, onPress, microphoneWave = true } = props
  // `open` counts only at rest: a pill that is listening keeps its recording face even if `open`
  // is still true.
  const face = state === 'idle' && open ? 'launcher' : state
  // A string is taken as the name of an icon; anything else, such as the spinner or the bold
  // speed, is drawn as it is. `disabled` serves the finish button, which can't be pressed until
  // listening has begun.
  const button = (name: PillButton, icon: IconName | ReactNode, label: string, disabled = false) => (
    <button
      type="button"
      key={name}
      data-button={name}
      data-on={tip === name || undefined}
      aria-label={label}
      disabled={disabled}
      onPointerEnter={() => onTip?.(name)}
      onPointerLeave={() => onTip?.(null)}
      onClick={() => onPress?.(name)}
    >
      {typeof icon === 'string' ? <Icon name={icon as IconName} size={15} /> : icon}
    </button>
  )

  return (
    <div className="pill" data-state={face} data-mode={mode || undefined} data-ready={justReady || undefined}>
      {face === 'launcher' && (
        <div className="pill-face">
          {button('notes', 'notes', t('bar.pill.notes'))}
          {button('dictate', 'mic', t('bar.pill.dictate'))}
          {button('listen', 'headphones', t('bar.pill.listen'))}
          <span className="pill-rule" />
          {button('more', 'more', t('bar.pill.more'))}
        </div>
      )}
      {(face === 'prep' || face === 'listen') && (
        <div className="pill-face" data-face="record">
          {button('cancel', 'close', t('common.cancel'))}
          <span className="pill-middle">
            <ModeIcon mode={mode} />
            {face === 'prep' ? (
              <>
                <Spinner size={11} />
                {t('bar.pill.starting')}
              </>
            ) : (
              <>
                <LevelWave levels={props.levels} live={!props.quiet} microphone={microphoneWave} />
                <time>{formatMinSec(props.secs)}</time>
              </>
            )}
          </span>
          {button('finish', 'check', t('bar.pill.finish'), face === 'prep')}
        </div>
      )}
      {face === 'think' && <Polishing progress={props.progress ?? null} />}
      {face === 'read' && props.read && <Reading read={props.read} button={button} />}
      <Tip {...props} />
    </div>
  )
}

/**
 * Any mode other than `edit` gets the translation icon; no mode, no icon.
 */
function ModeIcon({ mode }: { mode: BarView['mode'] }) {
  if (!mode) return null
  return <Icon name={mode === 'edit' ? 'pencil' : 'translate'} size={13} />
}

/** The word, and the word again in dark inside the fill that runs over it. */
function Polishing({ progress }: { progress: number | null }) {
  const word = t('bar.pill.polishing')
  // The share to cut off from the right, in percent: a progress of 0.4 gives 60, so the left 40%
  // of the dark word shows. Values outside 0 to 1 are clamped, so 1.2 gives 0 and the word is
  // fully covered. Without a progress there is no inline clip, and `data-timed` leaves the fill to
  // the stylesheet.
  const hidden = progress === null ? undefined : 100 - Math.min(1, Math.max(0, progress)) * 100
  return (
    <div className="pill-polishing" role="status">
      {word}
      <span
        aria-hidden="true"
        data-timed={hidden === undefined || undefined}
        style={hidden === undefined ? undefined : { clipPath: `inset(0 ${hidden.toFixed(2)}% 0 0)` }}
      >
        {word}
      </span>
    </div>
  )
}

type DrawButton = (name: PillButton, icon: IconName | ReactNode, label: string) => ReactNode

/**
 * An explicit status wins over `playing`, which only tells playing from paused when there is none.
 */
export const readingStatus = (read: ReadingView) => read.status ?? (read.playing ? 'playing' : 'paused')

/**
 * The middle button keeps the name `play` in every status, so its press means play or pause
 * depending on the reading, and the receiver has to work out which.
 */
function Reading({ read, button }: { read: ReadingView; button: DrawButton }) {
  const status = readingStatus(read)
  const busy = status === 'loading' || status === 'buffering'
  // Always one decimal, in the notation of the person's language: in English, 1.5 becomes 1.5× and
  // 2 becomes 2.0×.
  const rate = `${new Intl.NumberFormat(localeTag(), { minimumFractionDigits: 1, maximumFractionDigits: 1 }).format(read.rate)}×`
  return (
    <div className="pill-face" data-face="read">
      {button('back', 'back10', t('bar.pill.back10'))}
      {busy
        ? button(
            'play',
            <Spinner size={13} />,
            t(status === 'loading' ? 'bar.pill.loadingAudio' : 'bar.pill.bufferingAudio'),
          )
        : status === 'paused'
          ? button('play', 'play', t('bar.pill.play'))
          : button('play', 'pause', t('bar.pill.pause'))}
      <span className="pill-middle">
        {status === 'playing' ? <Equaliser /> : <Icon name="headphones" size={13} />}
        <span className="pill-track" data-busy={busy || undefined}>
          <span style={{ width: `${Math.round((read.progress ?? 0) * 100)}%` }} />
        </span>
        <time>
          {busy ? t(status === 'loading' ? 'bar.pill.loading' : 'bar.pill.buffering') : (read.left ?? '0:00')}
        </time>
      </span>
      {button('forward', 'forward10', t('bar.pill.forward10'))}
      {button('speed', <b>{rate}</b>, t('bar.pill.playbackSpeedAria', { speed: rate }))}
      {button('stop', 'stop', t('bar.pill.stop'))}
    </div>
  )
}

const Equaliser = () => (
  <span className="equaliser" aria-hidden="true">
    <i />
    <i />
    <i />
  </span>
)

/**
 * Besides buttons it holds `quiet`, which no button has: `Tip` shows that one by itself. The texts
 * may differ from a button's own label, as for `notes`.
 */
const TIPS: Record<string, MessageKey> = {
  cancel: 'common.cancel',
  finish: 'bar.pill.finish',
  quiet: 'bar.pill.quiet',
  notes: 'bar.pill.newMeetingNote',
  listen: 'bar.pill.listen',
  speed: 'bar.pill.playbackSpeed',
  back: 'bar.pill.back10',
  forward: 'bar.pill.forward10',
  more: 'bar.pill.more',
  dictate: 'bar.pill.dictate',
}

/**
 * These buttons show no tip. While the pointer is on one of them, a reading's note is hidden too,
 * since the tip takes its place before this set is asked.
 */
const NO_TIP = new Set(['play', 'stop'])

function Tip({
  state,
  tip,
  quiet,
  read,
  hotkey,
  listenKeys = ['fn', 'L'],
  platform = ravvel.platform,
}: Props) {
  const note = state === 'read' ? read?.note : undefined
  // The button under the pointer comes first, then the warning about a quiet microphone while
  // listening, then the note of a reading.
  const shown = tip ?? (quiet && state === 'listen' ? 'quiet' : note ? 'note' : null)
  if (!shown || NO_TIP.has(shown)) return null
  // Keys drawn after the text, for the tips that have a shortcut; the others find nothing here and
  // show text alone.
  const caps: Record<string, string[]> = {
    cancel: [platform === 'darwin' ? 'esc' : 'Esc'],
    finish: [hotkey],
    dictate: [hotkey],
    listen: listenKeys.map((key) => formatKeycap(key, platform)),
  }
  // Only a message that appears by itself is a `status`, which screen readers announce; a tip
  // under the pointer isn't, as its button already has a label.
  return (
    <div className="pill-tip" role={tip ? undefined : 'status'} data-tip={shown}>
      {shown === 'note' ? note : t(TIPS[shown] ?? 'bar.pill.dictate')}
      {caps[shown]?.map((cap) => (
        <kbd key={cap}>{keycapText(cap)}</kbd>
      ))}
    </div>
  )
}
