/*
 * Fetches a dictation's recording over the bridge and then draws a play button, a waveform that
 * doubles as a slider, and the time. The outer component owns loading and its failure; `Player`
 * mounts only once there is a recording and takes its state from `usePlayback` and its bar heights
 * from `useWaveform`. Pointer and keys both end in `seek` with a fraction of the length, and
 * `progress` turns the position back into lit bars.
 */
import './audio-player.css'
import { type KeyboardEvent, type PointerEvent, useEffect, useState } from 'react'
import { type MessageKey, t } from '../../../shared/i18n'
import type { HistoryItem } from '../../../shared/records/history'
import { ravvel } from '../../kit/bridge'
import { Icon } from '../../kit/icons'
import { formatMinSec } from '../../kit/times'
import { usePlayback } from './use-playback'
import { useWaveform, WAVEFORM_BARS } from './waveform'

/** Plays the recording of a dictation; shows nothing for one that has none. */
export function DictationAudioPlayer({ item }: { item: HistoryItem }) {
  const { id, audioPath, durationMs } = item
  // `undefined` means that the answer is still out and keeps the place free; `null` means that
  // there is no recording and draws nothing.
  const [recording, setRecording] = useState<string | null | undefined>()
  const [failed, setFailed] = useState(false)

  // Neither state is cleared here when the item changes. The detail page's key, made of id, path
  // and length, mounts a fresh player instead.
  useEffect(() => {
    if (!audioPath) return
    // The cleanup sets this, so an answer that comes after unmounting or for an earlier item is
    // dropped.
    let late = false
    ravvel.history.audio(id).then(
      (dataUrl) => late || setRecording(dataUrl),
      () => late || setFailed(true),
    )
    return () => {
      late = true
    }
  }, [id, audioPath])

  if (failed) return <PlayerError text="library.dictation.audio.loadError" />
  // Keeps the place of the player free, so that the text doesn't move when it comes.
  if (audioPath && recording === undefined) return <div className="player-place" />
  // A negative length counts as 0; 2500 ms become 2.5 seconds.
  return recording && <Player recording={recording} expectedSeconds={Math.max(0, durationMs) / 1000} />
}

const PlayerError = ({ text }: { text: MessageKey }) => (
  <p className="player-error" role="alert" data-test="dictation-audio-error">
    {t(text)}
  </p>
)

function Player({ recording, expectedSeconds }: { recording: string; expectedSeconds: number }) {
  const bars = useWaveform(recording)
  const playback = usePlayback(recording, expectedSeconds)
  const { playing, seconds, duration, failed, play, pause, seek, scrubbing } = playback
  // Runs from 0 to 1. A length of 0 gives 0 instead of a division by zero, and a position slightly
  // past the end, such as 10.2 of 10 seconds, stays at 1.
  const progress = duration > 0 ? Math.min(1, seconds / duration) : 0

  // A press 50 px into a waveform 200 px wide seeks to 0.25. The fraction isn't clamped here: a
  // captured pointer beyond an edge gives a value below 0 or above 1.
  const seekTo = ({ clientX, currentTarget }: PointerEvent) => {
    const { left, width } = currentTarget.getBoundingClientRect()
    if (width > 0) seek((clientX - left) / width)
  }

  // Serves pointer up, cancel and lost capture. Releasing the capture brings on the lost-capture
  // event, so this runs again for the same drag, and `endScrubbing` can be called more than once.
  function release({ currentTarget, pointerId }: PointerEvent) {
    if (currentTarget.hasPointerCapture(pointerId)) currentTarget.releasePointerCapture(pointerId)
    playback.endScrubbing()
  }

  function onKeyDown(event: KeyboardEvent) {
    // An arrow key moves five seconds, held between 5% and 15% of the length: 0.1 for 50 seconds,
    // 0.05 for 200, and 0.15 for 20, where five seconds would be 0.25.
    const step = Math.min(0.15, Math.max(0.05, 5 / duration))
    const targets: Record<string, number> = {
      ArrowRight: progress + step,
      ArrowUp: progress + step,
      ArrowLeft: progress - step,
      ArrowDown: progress - step,
      Home: 0,
      End: 1,
    }
    const target = targets[event.key]
    // Other keys keep their default action, so Tab still leaves the slider. For the handled ones
    // the default is stopped, or the page would scroll as well.
    if (target === undefined || duration <= 0) return
    event.preventDefault()
    seek(target)
  }

  // Without this the first bar would be lit before any playing, because its share, 0, is not above
  // a `progress` of 0.
  const begun = playing || progress > 0
  const total = duration > 0 ? formatMinSec(duration, 'total') : '0:00'
  const label = t(playing ? 'library.dictation.audio.pause' : 'library.dictation.audio.play')
  return (
    <>
      <div className="player" data-test="dictation-audio">
        <button
          type="button"
          className="player-button"
          title={label}
          aria-label={label}
          data-test="dictation-play"
          onClick={playing ? pause : play}
        >
          <Icon name={playing ? 'pause' : 'play'} />
        </button>
        <div
          className="waveform"
          role="slider"
          tabIndex={0}
          aria-label={t('library.dictation.audio.sliderAria')}
          aria-valuemin={0}
          aria-valuemax={Math.max(1, Math.floor(duration))}
          aria-valuenow={Math.floor(seconds)}
          aria-valuetext={formatMinSec(seconds)}
          data-test="dictation-waveform"
          onKeyDown={onKeyDown}
          onPointerDown={(event) => {
            if (event.pointerType === 'mouse' && event.button !== 0) return
            playback.scrub()
            // Capture keeps the moves coming here when the pointer leaves the waveform during a
            // drag.
            event.currentTarget.setPointerCapture(event.pointerId)
            seekTo(event)
          }}
          onPointerMove={(event) => {
            // Mere hovering also sends moves; they must not seek.
            if (!scrubbing.current) return
            // The button was let go outside the window.
            if (event.pointerType === 'mouse' && !(event.buttons & 1)) scrubbing.current = null
            else seekTo(event)
          }}
          onPointerUp={release}
          onPointerCancel={release}
          onLostPointerCapture={release}
        >
          {Array.from({ length: WAVEFORM_BARS }, (_, bar) => (
            <span
              key={bar}
              data-on={(begun && bar / (WAVEFORM_BARS - 1) <= progress) || undefined}
              style={{ height: Math.round(4 + 22 * (bars?.[bar] ?? 0.08)) }}
            />
          ))}
        </div>
        <span className="player-time">{begun ? `${formatMinSec(seconds)} / ${total}` : total}</span>
      </div>
      {failed && <PlayerError text="library.dictation.audio.playError" />}
    </>
  )
}
