/*
 * Shows a card for a detected meeting, with a main button, a menu of other options and, for
 * impromptu calls, a countdown that dismisses it. The meeting is pushed in from outside;
 * usePromptGestures holds the hover, menu and drag state that decides what the card displays and
 * whether the countdown runs. Choices leave through act as a PromptAction, while closing, swiping
 * and running out of time all share dismiss. The card's measured height is sent back so that the
 * window fits it.
 */
import './prompt.css'
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { t } from '../../shared/i18n'
import { calendarColor, meetingBrief } from '../../shared/notes/brief'
import type { DetectedMeeting, PromptAction } from '../../shared/records/meeting'
import { BrandTile } from '../kit/app-icon'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { IconButton } from '../kit/controls'
import { Icon } from '../kit/icons'
import { useLayerKeys } from '../kit/layers'
import { MenuRule } from '../kit/menu'
import { keepPushed } from '../kit/pushed'
import { clockTime } from '../kit/times'
import { promptCta } from './cta'
import { usePromptGestures } from './gestures'

const useMeeting = keepPushed<DetectedMeeting | null>(ravvel.prompt.onMeeting, null)

/** Empty while there is no meeting to offer. */
export function Prompt() {
  const meeting = useMeeting()
  // A meeting with another key gets a new card, with its full countdown and no leftover drag or
  // dismissal.
  return meeting && <Card key={meeting.key} meeting={meeting} />
}

const CALL_GREEN = '#46a758'

function Card({ meeting }: { meeting: DetectedMeeting }) {
  const { title, isImpromptu, calendarColor: color, key } = meeting
  // The offset also fades the card: 90 px gives an opacity of 0.5, and from 144 px on it stays at
  // 0.2.
  const { isOver, isMenuOpen, setMenuOpen, offset, isGone, rest, dismiss, card } = usePromptGestures(key)
  const box = useHeight()
  // Only impromptu meetings count down. Hovering, an open menu or a dismissal under way holds the
  // clock.
  const countdown = useCountdown(isImpromptu && !isOver && !isMenuOpen && !isGone, dismiss)
  // The brief and the menu take turns, so the card never grows by both at once.
  const brief = isOver && !isMenuOpen ? meetingBrief(meeting) : null
  // A calendar colour wins even for an impromptu meeting; green is only for those without one.
  const accent = isImpromptu && !color ? CALL_GREEN : calendarColor(color)
  const cta = promptCta(meeting)
  // Resting first closes the menu and gives up the window's clicks before the action is sent.
  const act = (action: PromptAction) => {
    rest()
    ravvel.prompt.act(action)
  }

  return (
    <section
      ref={box}
      className="prompt-card"
      aria-label={title}
      data-open={isOver || isMenuOpen || undefined}
      data-gone={isGone || undefined}
      data-held={offset > 0 || undefined}
      style={offset ? { translate: `${offset}px`, opacity: Math.max(0.2, 1 - offset / 180) } : undefined}
      {...card}
    >
      <div className="prompt-row">
        <i className="prompt-accent" style={{ background: accent }} />
        <div className="prompt-text">
          <strong dir="auto">{title}</strong>
          <span>{subtitle(meeting)}</span>
        </div>
        <div className="prompt-cta">
          <button
            type="button"
            data-test="prompt-go"
            aria-label={t('notes.prompt.cta.ariaLabel', { top: cta.top, bottom: cta.bottom })}
            onClick={() => act({ kind: cta.does, meeting })}
          >
            <CtaIcon icon={cta.icon} />
            <span>
              <b>{cta.top}</b>
              <small>{cta.bottom}</small>
            </span>
          </button>
          <button
            type="button"
            data-test="prompt-more"
            aria-label={t('notes.prompt.moreOptions')}
            aria-expanded={isMenuOpen}
            onClick={() => setMenuOpen(!isMenuOpen)}
          >
            <Icon name="chevronDown" size={14} />
          </button>
        </div>
      </div>
      {brief && (
        <p className="prompt-brief" dir="auto">
          {brief.map(({ text, isBold }, place) => (isBold ? <b key={place}>{text}</b> : text))}
        </p>
      )}
      {isMenuOpen && <Options meeting={meeting} act={act} onClose={() => setMenuOpen(false)} />}
      <IconButton icon="close" label={t('notes.prompt.dismiss')} test="prompt-dismiss" onClick={dismiss} />
      {isImpromptu && <i ref={countdown} className="prompt-countdown" />}
    </section>
  )
}

function subtitle({ startsAt, endsAt, presence, source, appName: app }: DetectedMeeting): string {
  // Both ends are needed for a range. With only one of them the text falls back to the lobby,
  // calendar or active call wording.
  if (startsAt && endsAt) {
    return t('notes.prompt.timeRange', { start: clockTime(startsAt), end: clockTime(endsAt) })
  }
  if (presence === 'lobby') return t('notes.prompt.subtitle.lobby', { app })
  if (source === 'calendar') return t('notes.prompt.subtitle.startingSoon')
  return t('notes.prompt.subtitle.activeCall', { app })
}

/**
 * Only Zoom and Meet have a brand tile here; the other kinds share the video icon.
 */
function CtaIcon({ icon }: { icon: ReturnType<typeof promptCta>['icon'] }) {
  if (icon === 'ravvel') return <BrandMark size={22} />
  if (icon === 'zoom') return <BrandTile brand="zoom" size={20} />
  return icon === 'meet' ? <BrandTile brand="googleMeet" size={20} /> : <Icon name="video" size={18} />
}

interface OptionsProps {
  meeting: DetectedMeeting
  act: (action: PromptAction) => void
  onClose: () => void
}

function Options({ meeting, act, onClose }: OptionsProps) {
  useLayerKeys(onClose)
  const { bundleId, appName, meetingUrl, key } = meeting
  // Each row's test id is its action kind. Below, joining needs a link and silencing needs a
  // bundleId, so either row may be absent.
  const option = (label: string, action: PromptAction) => (
    <button type="button" className="menu-item" data-test={action.kind} onClick={() => act(action)}>
      {label}
    </button>
  )
  return (
    <div className="prompt-options">
      {meetingUrl && option(t('notes.prompt.cta.joinMeeting'), { kind: 'join-only', meeting })}
      {option(t('notes.prompt.cta.openRavvel'), { kind: 'open-only', meeting })}
      {bundleId &&
        option(t('notes.prompt.dontNotifyApp', { app: appName }), { kind: 'silence-app', key, bundleId })}
      <MenuRule />
      {option(t('notes.prompt.changeNotificationSettings'), { kind: 'open-settings' })}
    </div>
  )
}

/** Room for the shadow, above and below. */
const MARGINS = 30
/**
 * A floor for the whole window, margins included: a 70.2 px card gives 71 + 30 = 101 and becomes
 * 108, while 100.4 px gives 131.
 */
const LEAST = 108

/** Has the window grow and shrink with the card. */
function useHeight(): RefObject<HTMLElement | null> {
  const box = useRef<HTMLElement>(null)
  useEffect(() => {
    const observer = new ResizeObserver(([card]) => {
      // `offsetHeight` would round down.
      const height = card!.borderBoxSize[0]!.blockSize
      ravvel.prompt.resize(Math.max(LEAST, Math.ceil(height) + MARGINS))
    })
    // Observing reports the current size once at the start, so the window is fitted without
    // waiting for a change.
    observer.observe(box.current!)
    return () => observer.disconnect()
  }, [])
  return box
}

const COUNTDOWN_MS = 20_000

/** Draws the time that is left into an element; it stands still while the person looks at the card. */
function useCountdown(isRunning: boolean, onEnd: () => void): RefObject<HTMLElement | null> {
  const bar = useRef<HTMLElement>(null)
  // Kept in a ref, the remaining time survives each pause without a render per frame. After 5
  // seconds 15,000 ms are left and the bar stands at 0.75.
  const left = useRef(COUNTDOWN_MS)
  // The loop calls the latest onEnd through this, so a new dismiss on each render doesn't restart
  // the effect.
  const end = useEffectEvent(onEnd)
  useEffect(() => {
    if (!isRunning) return
    // Taken afresh on every start, so the time spent paused isn't subtracted.
    let before = performance.now()
    const step = (now: number) => {
      // A frame's timestamp can lie slightly before performance.now(); the clamp keeps that from
      // adding time.
      left.current -= Math.max(0, now - before)
      before = now
      if (bar.current) bar.current.style.scale = `${Math.max(0, left.current / COUNTDOWN_MS)} 1`
      // At zero no further frame is requested, so this run calls end once.
      if (left.current <= 0) end()
      else frame = requestAnimationFrame(step)
    }
    let frame = requestAnimationFrame(step)
    // Stops the loop on a pause as well as on unmount; frame holds the latest request, since step
    // reassigns it.
    return () => cancelAnimationFrame(frame)
  }, [isRunning])
  return bar
}
