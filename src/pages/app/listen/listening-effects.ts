/*
 * Hooks that tie a `Playback` to what lies around it: the next section of a book, the sleep timer,
 * the tray and the media keys. Each follows the state of the player through effects and undoes its
 * own part when the view goes. The sleep setting is shared: both the move to the next section and
 * the timer can end it, and they clear it through `onSleep`.
 */
import { listenSectionAt } from '@ravvel/contract/listen-books'
import { useEffect, useEffectEvent, useState } from 'react'
import type { OpenedListenItem } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import type { ListeningProps } from './listening'
import type { Heard, Playback } from './playback'

const READ_ON_MS = 3000

/** A book goes on with its next section, also when that is still being read. */
export function useNextSection({ opened, playback, sleep, onSleep }: ListeningProps): void {
  const { entry, book } = opened
  // A section found by waiting brings its own newer `book`, whose chapters may not be in the one
  // opened first. If the timer is set to the chapter's end and `at` is where a chapter starts, the
  // player still moves there but stays silent, and the timer is cleared.
  const go = useEffectEvent((at: number, { chapters } = book!) => {
    const isEnough = sleep === 'chapter' && chapters.some(({ start }) => start === at)
    if (isEnough) onSleep(null)
    playback.jump(at, !isEnough)
  })
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const waitFor = (at: number) => {
      // Each wait is set only after the last answer, so a slow one never has a second request
      // beside it. A failed call counts as no answer yet and is tried again.
      timer = setTimeout(async () => {
        const answer = await ravvel.listen.open(entry.id, at).catch(() => null)
        const now = answer?.ok ? answer.book : null
        if (now && now.chars > at) go(at, now)
        else if (!now || now.processing) waitFor(at)
        else ravvel.listen.progress(entry.id, at, true)
      }, READ_ON_MS)
    }
    // A known next section wins; only without one is the item saved as finished. If the book is
    // still being read, waiting starts at the end of this section: a start of 12000 and 3000
    // characters give 15000, and it goes on once `chars` is above that.
    playback.onEnded = () => {
      const next = book?.sections[book.sectionIndex + 1]
      if (next) return go(next.start)
      playback.save(true)
      if (book?.processing) waitFor(book.sectionStart + entry.bodyText.length)
    }
    return () => clearTimeout(timer)
  }, [playback])
}

/** Pauses at the time that was set, or at the end of the chapter that is heard. */
export function useSleep(
  { opened, playback, sleep, onSleep }: ListeningProps,
  { playing }: Heard,
  place: number,
): void {
  const { book } = opened
  // An effect event, so the running interval reaches the newest `onSleep` without being started
  // again.
  const stop = useEffectEvent(() => {
    playback.pause()
    onSleep(null)
  })
  const until = sleep === null || sleep === 'chapter' ? null : sleep.until
  useEffect(() => {
    if (until === null) return
    // Not one long timer: those stand still while the computer sleeps.
    const timer = setInterval(() => Date.now() >= until && stop(), 1000)
    return () => clearInterval(timer)
  }, [until])

  // Remembers the place at which the timer was set. It is renewed while drawing, so the chapter's
  // end is not worked out from an older place, and the comparison keeps that from repeating
  // endlessly.
  const [timer, setTimer] = useState({ sleep, place })
  if (timer.sleep !== sleep) setTimer({ sleep, place })
  const chapters = book?.chapters ?? []
  // Whoever goes on to a later chapter wants to hear that one to its end.
  const heardFrom = Math.max(timer.place, (book?.sectionStart ?? 0) + playback.from)
  const end = chapters[listenSectionAt(chapters, heardFrom)]?.end
  // With a chapter end of 2500 in a book of 9000 characters, it is over from place 2500 on. An end
  // equal to `chars` does not count: there the book simply runs out.
  const isOver = !!book && !!end && end < book.chars && place >= end
  useEffect(() => {
    if (sleep === 'chapter' && playing && isOver) stop()
  }, [sleep, playing, isOver])
}

export function useTray(
  { id, title }: OpenedListenItem['entry'],
  { playing, wantPlay, played }: Heard,
): void {
  const [wasHeard, setWasHeard] = useState(false)
  useEffect(() => {
    if (playing || wantPlay) setWasHeard(true)
  }, [playing, wantPlay])
  // An item that was opened but never heard stays out of the tray.
  const idle = wasHeard || played > 0 ? 'paused' : null
  const status = playing ? 'playing' : wantPlay ? 'loading' : idle
  useEffect(() => ravvel.listen.playback(status && { id, title, status }), [id, title, status])
  // Apart from the effect above, so that the tray is cleared when the view goes and not at each
  // change of status.
  useEffect(() => () => ravvel.listen.playback(null), [])
}

interface Chapters {
  next: () => void
  previous: () => void
}

/** The keys of the keyboard and the controls of the desktop. */
export function useMediaControls(
  playback: Playback,
  playing: boolean,
  { title, artist }: { title: string; artist: string },
  chapters: Chapters | null,
): void {
  const session = navigator.mediaSession
  const hasChapters = chapters !== null
  // Reads the newest `chapters` at each press, so the handlers are registered again only when
  // chapters appear or vanish.
  const step = useEffectEvent((which: keyof Chapters) => chapters?.[which]())
  useEffect(() => {
    // `play` and `pause` are passed without their object, so they must work when called on their
    // own.
    const actions: Array<[MediaSessionAction, () => void]> = [
      ['play', playback.play],
      ['pause', playback.pause],
      ['seekbackward', () => playback.skip(-15)],
      ['seekforward', () => playback.skip(15)],
    ]
    if (hasChapters) {
      actions.push(['nexttrack', () => step('next')], ['previoustrack', () => step('previous')])
    }
    for (const [action, act] of actions) session.setActionHandler(action, act)
    // The session belongs to the whole page, so handlers left behind would go on steering a player
    // that is gone.
    return () => {
      for (const [action] of actions) session.setActionHandler(action, null)
    }
  }, [playback, hasChapters])
  useEffect(() => {
    session.metadata = new MediaMetadata({ title, artist, album: 'Ravvel' })
    return () => {
      session.metadata = null
    }
  }, [title, artist])
  useEffect(() => {
    session.playbackState = playing ? 'playing' : 'paused'
    return () => {
      session.playbackState = 'none'
    }
  }, [playing])
}
