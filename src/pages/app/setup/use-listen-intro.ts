/*
 * Drives one reading-state value from two sources: listen states pushed over the bridge, and a
 * bundled sample that the page plays itself. The bridge subscription lives as long as the
 * component, while each sample gets its own audio object, kept in a ref. Being in that ref is what
 * gives an audio object's events the right to change the state.
 */
import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { createAudio, type Sound } from '../../kit/audio'
import { ravvel } from '../../kit/bridge'
import { ended, followReading, LISTEN_START, type ListenIntro } from './listen-intro'
import sample from './sample.mp3'

/**
 * Stands in for the length while `audio.duration` is NaN or 0: 7.584 seconds in, progress is then
 * 0.5.
 */
const SAMPLE_SECONDS = 15.168

export const sampleParagraphs = (): string[] => [
  t('setup.listenIntro.sample.p1'),
  t('setup.listenIntro.sample.p2'),
  t('setup.listenIntro.sample.p3'),
]

/** While the step shows, the Listen shortcut reads what is selected in it. */
export function useListenIntro(): { intro: ListenIntro; toggleSample: () => void } {
  const [intro, setIntro] = useState(LISTEN_START)
  const sound = useRef<Sound | null>(null)

  useEffect(() => {
    ravvel.setup.listenArm(true)
    const end = ravvel.setup.onListen((state) => setIntro((before) => followReading(before, state)))
    return () => {
      end()
      ravvel.setup.listenArm(false)
      silence(sound)
    }
  }, [])

  // The sample also reaches the phase `reading`, so it is ruled out here and leaves the selection
  // alone.
  const isReading = intro.phase === 'reading' && !intro.isSample
  useEffect(() => {
    // The marked words would drown in it.
    if (isReading) getSelection()?.removeAllRanges()
  }, [isReading])

  function toggleSample() {
    if (sound.current) {
      silence(sound)
      setIntro(ended)
      return
    }
    const audio = createAudio(SAMPLE_SECONDS, sample)
    sound.current = audio
    // Drops events of a sample that was stopped or replaced, including a late rejection of
    // `play()`.
    const whenCurrent = (act: (before: ListenIntro) => ListenIntro) => () => {
      if (sound.current === audio) setIntro(act)
    }
    // The state changes first: once `silence` has emptied the ref, `whenCurrent` would ignore the
    // act.
    const finish = (act: (before: ListenIntro) => ListenIntro) => () => {
      whenCurrent(act)()
      if (sound.current === audio) silence(sound)
    }
    const fail = finish((before) => ({ ...before, isSample: false, phase: 'failed', progress: 0 }))
    audio.addEventListener(
      'playing',
      whenCurrent((before) => ({ ...before, phase: 'reading' })),
    )
    audio.addEventListener(
      'timeupdate',
      whenCurrent((before) => ({
        ...before,
        progress: audio.currentTime / (audio.duration || SAMPLE_SECONDS),
      })),
    )
    audio.addEventListener('ended', finish(ended))
    audio.addEventListener('error', fail)
    setIntro((before) => ({
      ...before,
      phase: 'starting',
      progress: 0,
      isSample: true,
      text: sampleParagraphs().join('\n\n'),
    }))
    audio.play().catch(fail)
  }
  return { intro, toggleSample }
}

/**
 * Empties the ref before touching the audio, so that events set off by the pause or the lost
 * source count as stale.
 */
function silence(sound: { current: Sound | null }): void {
  const audio = sound.current
  sound.current = null
  audio?.pause()
  audio?.removeAttribute('src')
}
