/*
 * Draws the player's bar under an open text, together with the sleep timer menu that other screens
 * can use as well. What is heard comes in through `heard` and ready-made texts, and each press
 * goes back out through a callback, so the only state kept here is whether the timer menu is open.
 * `ListenDock` first works out whether sound is on its way and whether it is wanted, then hands
 * that to the play button and the status line so that both say the same. Skips travel as seconds
 * and places on the bar as shares, which leaves the owner to turn them into positions.
 */
import './dock.css'
import { type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { localeTag, t } from '../../../shared/i18n'
import { minutesWord } from '../../../shared/listen/times'
import { IconButton, Spinner } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { Menu, MenuItem, MenuRule } from '../../kit/menu'
import type { Heard } from './playback'
import { SLEEP_CHOICES, type SleepSetting, sleepAfter, sleepMinutes } from './sleep'

/**
 * In seconds, for the two buttons and the arrow keys alike. The icons and labels say 15
 * themselves, so they have to change along with this.
 */
const SKIP = 15

interface Props {
  heard: Heard
  /**
   * Finished text, shown as it is; `left` is also what a screen reader hears as the value of the
   * position bar.
   */
  elapsed: string
  left: string
  speed: number
  onPlay: () => void
  /**
   * Negative seconds go back.
   */
  onSkip: (seconds: number) => void
  /**
   * Carries no value: the owner decides which speed follows.
   */
  onSpeed: () => void
  /** To a share of what is open, from 0 to 1. */
  onSeek: (share: number) => void
  /** Absent for books, whose own bar has the timer. */
  sleep?: { setting: SleepSetting; onChange: (setting: SleepSetting) => void }
}

export function ListenDock({ heard, elapsed, left, speed, onPlay, onSkip, onSpeed, onSeek, sleep }: Props) {
  const { playing, loading, buffering, wantPlay, played, total } = heard
  // Either one replaces the time left with the status line and its spinner.
  const busy = loading || buffering
  // Busy alone is not enough: a text may load without anybody having pressed play, and then the
  // button keeps its play icon instead of a spinner.
  const starting = busy && wantPlay
  // Worked out on each drawing, but seen only while busy. Loading with `wantPlay` false gives
  // "preparing"; with `wantPlay` true it gives "buffering" if `buffering` is set, and "starting"
  // otherwise.
  const status = t(
    !starting ? 'listen.dock.preparing' : buffering ? 'listen.dock.buffering' : 'listen.dock.starting',
  )
  const speedText = speedLabel(speed)
  return (
    <div className="dock" data-test="listen-dock" data-played={played.toFixed(2)}>
      <div className="dock-line">
        <span data-test="listen-elapsed">{elapsed}</span>
        <PositionBar
          share={total > 0 ? Math.min(1, played / total) : 0}
          text={left}
          onSeek={onSeek}
          onSkip={onSkip}
        />
        {busy ? (
          <span className="dock-status" role="status" data-test="listen-status">
            <Spinner size={12} />
            {status}
          </span>
        ) : (
          <span>{left}</span>
        )}
      </div>
      <div className="dock-buttons">
        <div>
          <button
            type="button"
            className="dock-chip"
            title={t('listen.dock.speed')}
            aria-label={`${t('listen.dock.speed')} ${speedText}`}
            data-test="listen-speed"
            onClick={onSpeed}
          >
            {speedText}
          </button>
        </div>
        <IconButton
          icon="back15"
          label={t('listen.dock.back15')}
          test="listen-back"
          onClick={() => onSkip(-SKIP)}
        />
        <PlayButton playing={playing} busy={busy} starting={starting} status={status} onClick={onPlay} />
        <IconButton
          icon="forward15"
          label={t('listen.dock.forward15')}
          test="listen-forward"
          onClick={() => onSkip(SKIP)}
        />
        <div>{sleep && <SleepTimerMenu {...sleep} />}</div>
      </div>
    </div>
  )
}

/** "1.5×" */
function speedLabel(speed: number): string {
  // Formatted for the reader's language, so the decimal sign may be a comma. A speed of 1.25
  // becomes 12.5, rounds to 13 and shows as 1.3; a speed of 2 shows without decimals.
  const format = new Intl.NumberFormat(localeTag(), { maximumFractionDigits: 1 })
  return `${format.format(Math.round(speed * 10) / 10)}×`
}

/** "1:15", "1:02:05": of seconds that have begun, only the whole ones count. */
export function formatClock(seconds: number): string {
  // Anything below zero counts as 0 and gives "0:00". For 3725.9 seconds, `whole` is 3725: 1 hour,
  // 62 % 60 = 2 minutes and 5 seconds, so "1:02:05". Only the first part goes without a leading
  // zero.
  const whole = Math.floor(Math.max(0, seconds))
  const two = (value: number) => String(value).padStart(2, '0')
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60]
  return hours > 0 ? `${hours}:${two(minutes)}:${two(whole % 60)}` : `${minutes}:${two(whole % 60)}`
}

interface PlayButtonProps {
  playing: boolean
  busy: boolean
  starting: boolean
  /**
   * Read only while `starting`; otherwise the button has words of its own.
   */
  status: string
  onClick: () => void
}

/** Never disabled: pressed while the sound is still on its way, it starts or stops it in advance. */
function PlayButton({ playing, busy, starting, status, onClick }: PlayButtonProps) {
  // The label names what a press does, except while starting, when it tells the state and the hint
  // in `title` explains that a press cancels.
  const label = starting ? status : t(playing ? 'listen.dock.pause' : 'listen.dock.play')
  const hint = starting ? t('listen.dock.cancelHint', { status }) : t('listen.dock.preparingHint')
  return (
    <button
      type="button"
      className="dock-play"
      title={busy ? hint : label}
      aria-label={label}
      aria-busy={busy}
      data-starting={starting || undefined}
      data-test="listen-play"
      onClick={onClick}
    >
      {starting ? (
        <span data-test="listen-play-spinner">
          <Spinner size={18} />
        </span>
      ) : (
        <Icon name={playing ? 'pause' : 'play'} size={18} />
      )}
    </button>
  )
}

interface PositionBarProps {
  share: number
  text: string
  onSeek: (share: number) => void
  onSkip: (seconds: number) => void
}

function PositionBar({ share, text, onSeek, onSkip }: PositionBarProps) {
  // A share of 0.4567 becomes 457 and then 45.7, so the bar moves in steps of a tenth of a
  // percent.
  const percent = Math.round(share * 1000) / 10
  const onClick = ({ currentTarget, clientX }: MouseEvent) => {
    // Measured on the bar itself, not on `target`, since a click can land on the knob or the
    // filled part. With the bar's left edge at 100, a width of 400 and a click at 300, the share
    // is 0.5.
    const { left, width } = currentTarget.getBoundingClientRect()
    onSeek((clientX - left) / width)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Other keys find nothing here and return before `preventDefault`, so Tab still moves the
    // focus on.
    const step = { ArrowLeft: -SKIP, ArrowRight: SKIP }[event.key]
    if (!step) return
    event.preventDefault()
    onSkip(step)
  }
  return (
    <div
      className="dock-bar"
      role="slider"
      tabIndex={0}
      aria-label={t('listen.dock.position')}
      aria-valuemin={0}
      aria-valuemax={100}
      // Screen readers say each change, and this one never rests.
      aria-valuenow={Math.floor(percent / 10) * 10}
      aria-valuetext={text}
      data-test="listen-position"
      onClick={onClick}
      onKeyDown={onKeyDown}
    >
      {/* Moved without laying out anything, for it moves all the time. */}
      <span style={{ transform: `scaleX(${percent / 100})` }} />
      <span className="dock-knob" style={{ transform: `translateX(${percent}%)` }} />
    </div>
  )
}

interface SleepProps {
  setting: SleepSetting
  onChange: (setting: SleepSetting) => void
}

function SleepTimerMenu({ setting, onChange }: SleepProps) {
  const trigger = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const minutes = sleepMinutes(setting)
  // Null leaves the chip with its moon alone, and without the minutes in its label.
  const left = minutes === null ? null : minutesWord(minutes)
  const title = t('listen.book.sleepTitle')
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="dock-chip"
        title={title}
        aria-label={left ? `${title}: ${left}` : title}
        aria-haspopup="menu"
        aria-expanded={open}
        data-on={left ? true : undefined}
        data-test="listen-dock-sleep"
        onClick={() => setOpen(!open)}
      >
        <Icon name="moon" />
        {left}
      </button>
      {open && (
        <SleepMenu
          trigger={trigger}
          setting={setting}
          onChange={onChange}
          hasChapters={false}
          test="listen-dock-sleep"
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

interface SleepMenuProps extends SleepProps {
  trigger: React.RefObject<HTMLElement | null>
  hasChapters: boolean
  /**
   * Start of the test names of the entries, so that two places which show this menu can be told
   * apart.
   */
  test: string
  onClose: () => void
}

export function SleepMenu({ trigger, setting, onChange, hasChapters, test, onClose }: SleepMenuProps) {
  // Gives back a handler and does nothing until that is called. Entries with a time call
  // `sleepAfter` inside the click, so the time counts from the choice and not from when the menu
  // was drawn.
  const choose = (next: SleepSetting) => () => {
    onClose()
    onChange(next)
  }
  // Entries are compared by their translated text, so a setting's `label` has to match the text of
  // its choice for the check mark to appear. Without a setting this is undefined and no entry is
  // checked.
  const chosen = setting === 'chapter' ? t('listen.book.sleep.chapter') : setting?.label
  return (
    <Menu trigger={trigger} label={t('listen.book.sleepTitle')} onClose={onClose}>
      {SLEEP_CHOICES.filter(([, it]) => it !== 'chapter' || hasChapters).map(([text, minutes]) => (
        <MenuItem
          key={text}
          checked={t(text) === chosen}
          test={`${test}-${minutes}`}
          onClick={() => choose(sleepAfter(minutes, text))()}
        >
          {t(text)}
        </MenuItem>
      ))}
      {setting && (
        <>
          <MenuRule />
          <MenuItem icon="close" test={`${test}-off`} onClick={choose(null)}>
            {t('listen.book.sleep.turnOff')}
          </MenuItem>
        </>
      )}
    </Menu>
  )
}
