import { useEffect, useRef, useState } from 'react'
import { createAudio, type Sound } from '../../kit/audio'
import { ravvel } from '../../kit/bridge'

/** So near to its end a recording counts as played. */
const END_SECONDS = 0.05

/** One recording, and how far it has been played. */
export function usePlayback(recording: string, expectedSeconds: number) {
  const sound = useRef<Sound>(null)
  /** Set while the person drags the position: whether it plays on afterwards. */
  const scrubbing = useRef<{ resume: boolean } | null>(null)
  const [playing, setPlaying] = useState(false)
  const [seconds, setSeconds] = useState(0)
  const [duration, setDuration] = useState(expectedSeconds)
  const [failed, setFailed] = useState(false)

  useEffect(
    () => () => {
      const element = sound.current
      sound.current = null
      element?.pause()
      element?.removeAttribute('src')
      element?.remove()
    },
    [],
  )

  // Somebody dictates, or has a text read aloud.
  useEffect(() => ravvel.listen.onControl((what) => what === 'pause' && sound.current?.pause()), [])

  /** The element is made when it is first needed. */
  function element(): Sound {
    if (sound.current) return sound.current
    const made = createAudio(expectedSeconds, recording)
    sound.current = made
    const current = (react: () => void) => () => sound.current === made && react()
    const readDuration = () => {
      if (Number.isFinite(made.duration) && made.duration > 0) setDuration(made.duration)
    }
    made.addEventListener('loadedmetadata', current(readDuration))
    made.addEventListener(
      'timeupdate',
      current(() => {
        if (scrubbing.current) return
        readDuration()
        setSeconds(made.currentTime)
      }),
    )
    made.addEventListener(
      'ended',
      current(() => {
        if (!scrubbing.current) setSeconds(0)
      }),
    )
    // The keyboard's media keys reach the sound without asking.
    for (const event of ['playing', 'pause']) {
      made.addEventListener(
        event,
        current(() => setPlaying(event === 'playing')),
      )
    }
    return made
  }

  const atEnd = () => duration > 0 && element().currentTime >= duration - END_SECONDS
  const rewind = () => {
    element().currentTime = 0
    setSeconds(0)
  }

  async function play() {
    const made = element()
    setFailed(false)
    if (atEnd()) rewind()
    const started = await made.play().then(
      () => true,
      () => false,
    )
    if (sound.current === made) setFailed(!started)
  }

  const pause = () => element().pause()

  function seek(fraction: number) {
    if (duration <= 0) return
    const wanted = Math.min(1, Math.max(0, fraction))
    // A little before the end, so that playing doesn't end by itself.
    element().currentTime = wanted === 1 ? Math.max(0, duration - 0.02) : wanted * duration
    setSeconds(wanted * duration)
  }

  function scrub() {
    scrubbing.current = { resume: playing }
    if (playing) pause()
  }

  function endScrubbing() {
    const { resume } = scrubbing.current ?? {}
    scrubbing.current = null
    if (!resume) return
    if (atEnd()) rewind()
    else play()
  }

  return { playing, seconds, duration, failed, play, pause, seek, scrubbing, scrub, endScrubbing }
}
