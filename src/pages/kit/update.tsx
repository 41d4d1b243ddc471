/*
 * Shows the state of updates: a pill that offers to install or download one, a notice after an
 * update, and a text for the time of the last check. The pill is drawn from a small model derived
 * from the update state, and leaves the action itself to its caller. The notice asks once when it
 * is mounted, marks the answer as seen, and hands it to a toast that closes by itself.
 */
import './update.css'
import { useEffect, useEffectEvent, useState } from 'react'
import { type MessageKey, t } from '../../shared/i18n'
import type { ReleaseNotes, UpdateState } from '../../shared/records/app'
import { ravvel } from './bridge'
import { IconButton } from './controls'
import { Icon } from './icons'
import { useLive } from './live'
import { clockTime } from './times'

/**
 * Counts as idle until the first answer is there, so callers need no case for a missing state.
 */
export const useUpdateState = (): UpdateState =>
  useLive(ravvel.update.get, { pushes: ravvel.update.onChanged }).value ?? { state: 'idle' }

interface PillModel {
  title: MessageKey
  /** A short and a long label, of which the room decides. */
  action: [short: MessageKey, long: MessageKey] | null
  critical: boolean
  kind: 'install' | 'download'
}

/** Null while there is nothing that the person could do, or should know. */
function updatePillModel(update: UpdateState): PillModel | null {
  // Not every state has this field, hence the test with "in" before it is read.
  const critical = 'critical' in update && update.critical === true
  if (update.state === 'downloaded')
    return {
      title: critical ? 'shell.updates.securityUpdate' : 'shell.updates.updateReady',
      action: ['shell.updates.installShort', 'shell.updates.install'],
      critical,
      kind: 'install',
    }
  if (update.state === 'installing')
    return { title: 'shell.updates.installing', action: null, critical: false, kind: 'install' }
  // An available update gets a pill only when it has to be downloaded by hand; otherwise the pill
  // waits for the downloaded state.
  if (update.state === 'available' && update.manual)
    return {
      title: critical ? 'shell.updates.securityUpdate' : 'shell.updates.updateAvailable',
      action: ['shell.updates.downloadShort', 'shell.updates.download'],
      critical,
      kind: 'download',
    }
  return null
}

interface PillProps {
  update: UpdateState
  onRestart: () => void
  onDownload: () => void
}

export function UpdatePill({ update, onRestart, onDownload }: PillProps) {
  const model = updatePillModel(update)
  if (!model) return null
  // The model of this state has the kind install, so the button would still call onRestart; being
  // disabled keeps a second press from doing so.
  const installing = update.state === 'installing'
  const version = 'version' in update ? (update.version ?? '') : ''
  return (
    <button
      type="button"
      className="update-pill"
      data-test="update-pill"
      data-critical={model.critical || undefined}
      disabled={installing}
      aria-busy={installing || undefined}
      title={t(model.kind === 'download' ? 'shell.updates.downloadTitle' : 'shell.updates.installTitle', {
        version,
      })}
      onClick={model.kind === 'download' ? onDownload : onRestart}
    >
      <span className="update-dot" />
      <span className="update-text">
        <span className="update-title">{t(model.title)}</span>
        {version && !installing && <span className="update-version">{version}</span>}
      </span>
      {model.action && (
        <span className="update-action">
          <span className="update-short">{t(model.action[0])}</span>
          <span className="update-long">{t(model.action[1])}</span>
        </span>
      )}
    </button>
  )
}

/** Says once, after an update, which version runs now and what is new in it. */
export function WhatsNewNotice({ onMore }: { onMore?: () => void }) {
  const [release, setRelease] = useState<ReleaseNotes | null>(null)
  useEffect(() => {
    let gone = false
    async function ask() {
      // A failed request counts as no news, and the notice just stays away.
      const answer = await ravvel.update.whatsNew().catch(() => null)
      // An answer that comes after unmounting must not be marked as seen, since nobody saw it.
      // This also covers StrictMode, which in development runs the effect, its cleanup and the
      // effect again: the first request is then ignored.
      if (gone || !answer) return
      setRelease(answer)
      ravvel.update.whatsNewSeen()
    }
    ask()
    return () => {
      gone = true
    }
  }, [])
  return release && <WhatsNewToast release={release} onMore={onMore} onClose={() => setRelease(null)} />
}

const TOAST_MS = 8000

interface ToastProps {
  release: ReleaseNotes
  onMore?: () => void
  onClose: () => void
}

export function WhatsNewToast({ release, onMore, onClose }: ToastProps) {
  const [resting, setResting] = useState(false)
  // Callers may pass a new onClose with every drawing. As an effect event it stays out of the
  // dependencies, so drawing again doesn't restart the timer.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    // While the pointer is over the toast no timer runs. Leaving starts the full time anew:
    // entering after 7 seconds and leaving again gives another 8.
    if (resting) return
    const timer = setTimeout(() => close(), TOAST_MS)
    return () => clearTimeout(timer)
  }, [resting])

  return (
    <div
      className="whats-new"
      role="status"
      data-test="whats-new"
      onPointerEnter={() => setResting(true)}
      onPointerLeave={() => setResting(false)}
    >
      <Icon name="check" />
      <div className="whats-new-text">
        <strong>{t('shell.updates.updatedTo', { version: release.version })}</strong>
        {release.notes.length > 0 && (
          <ul>
            {release.notes.slice(0, 3).map((note) => (
              <li key={note}>{note}</li>
            ))}
          </ul>
        )}
        {onMore && (
          <button
            type="button"
            className="link"
            onClick={() => {
              onClose()
              onMore()
            }}
          >
            {t('shell.updates.whatsNew')}
          </button>
        )}
      </div>
      <IconButton icon="close" label={t('shell.updates.dismiss')} onClick={onClose} />
    </div>
  )
}

const MINUTE = 60_000

/**
 * Null when no check is known. Minutes are rounded down: 59,999 ms ago is still just now, 60,000
 * ms is 1 minute, and from 3,600,000 ms on the clock time is shown instead. A check that seems to
 * lie in the future, as after the clock was set back, gives negative minutes and so also reads as
 * just now.
 */
export function updateCheckedText(checkedAt: number | undefined, now: number): string | null {
  if (!checkedAt) return null
  const minutes = Math.floor((now - checkedAt) / MINUTE)
  if (minutes < 1) return t('shell.updates.checkedJustNow')
  if (minutes < 60) return t('shell.updates.checkedMinutesAgo', { count: minutes })
  const time = clockTime(checkedAt)
  return t('shell.updates.checkedAt', { time })
}
