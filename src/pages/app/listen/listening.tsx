/*
 * Shows an open item's text with its playback controls and redraws as `Playback` reports what is
 * heard. Positions come from `playback.heard` and count within the open text; adding the section's
 * start gives the place in the whole book, which the chapter bar, bookmarks and sleep handling
 * use. Button presses go back to `playback`, whose listeners then cause the next draw. For a book
 * the sleep setting sits in the chapter bar, otherwise in the dock.
 */
import { useState, useSyncExternalStore } from 'react'
import { t } from '../../../shared/i18n'
import { listenSourceLabel } from '../../../shared/listen/rows'
import { durationWord } from '../../../shared/listen/times'
import type { OpenedListenItem } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { BookBar, chapterAfter, chapterBefore } from './book-bar'
import { formatClock, ListenDock } from './dock'
import { useMediaControls, useNextSection, useSleep, useTray } from './listening-effects'
import type { Heard, Playback } from './playback'
import { ListenReader } from './reader'
import type { SleepSetting } from './sleep'
import { changeSpeed, storedSpeed } from './speed'

export interface ListeningProps {
  opened: OpenedListenItem
  playback: Playback
  sleep: SleepSetting
  onSleep: (sleep: SleepSetting) => void
  onRename: (title: string) => void
}

const MOST_MARKED = 160

/** The text with its controls, which follow what is heard. */
export function Listening(props: ListeningProps) {
  const { opened, playback, sleep, onSleep, onRename } = props
  const { entry, chunks, book } = opened
  // `Playback` puts a new object in `heard` for each change and then calls its listeners, so
  // comparing references is enough here. Changing that object in place would leave the page as it
  // was.
  const heard = useSyncExternalStore(playback.subscribe, () => playback.heard)
  const [speed, setSpeed] = useState(storedSpeed)
  const { kind, source } = listenSourceLabel(entry.sourceUrl)
  // An item that isn't a book has no section start, so this equals `heard.position`. In a section
  // that starts at 5000, position 120 gives 5120.
  const place = (book?.sectionStart ?? 0) + heard.position

  useNextSection(props)
  useSleep(props, heard, place)
  useTray(entry, heard)
  useMediaControls(
    playback,
    heard.playing,
    { title: entry.title, artist: source },
    book?.chapters.length
      ? {
          // Both handlers pass `true`, so changing chapter starts playback even when it was
          // paused. After the last chapter there is nothing to go to, and the press does nothing.
          next: () => {
            const next = chapterAfter(book.chapters, place)
            if (next) playback.jump(next.start, true)
          },
          previous: () => playback.jump(chapterBefore(book.chapters, place), true),
        }
      : null,
  )

  async function bookmark(): Promise<boolean> {
    // Chunk offsets count within `bodyText`, the open section, while the mark itself is stored at
    // the whole-book `place`. Without a chunk the range is empty, and so is the text.
    const { start, end } = chunks[heard.index] ?? { start: 0, end: 0 }
    const text = entry.bodyText.slice(start, end).replace(/\s+/g, ' ').slice(0, MOST_MARKED)
    const mark = await ravvel.listen.addMark(entry.id, place, text).catch(() => null)
    // A rejected call has become null, and an answer that carries `ok` isn't a mark; both count as
    // failure.
    return mark !== null && !('ok' in mark)
  }

  return (
    <div className="open-item">
      {book && (
        <BookBar
          book={book}
          itemId={entry.id}
          position={place}
          sleep={sleep}
          onSleep={onSleep}
          onJump={playback.jump}
          onBookmark={bookmark}
        />
      )}
      <div className="open-item-text">
        <ListenReader
          title={entry.title || book?.title || ''}
          source={source}
          sourceUrl={entry.sourceUrl}
          kind={kind}
          bookId={book?.id ?? null}
          text={entry.bodyText}
          heard={heard}
          onWord={playback.seekTo}
          onRename={onRename}
        />
      </div>
      {heard.error && (
        <div className="play-error" role="alert" data-test="listen-play-error">
          <p>{heard.error}</p>
          <Button small test="listen-play-retry" onClick={playback.play}>
            {t('listen.reader.retry')}
          </Button>
        </div>
      )}
      <ListenDock
        heard={heard}
        {...clocks(opened, heard, place, speed)}
        speed={speed}
        onPlay={playback.toggle}
        onSkip={playback.skip}
        onSpeed={() => {
          const next = changeSpeed(speed)
          // The state changes the label and the time left; `setRate` changes the sound. Both are
          // needed, since `Playback` holds its own rate.
          setSpeed(next)
          playback.setRate(next)
        }}
        onSeek={playback.seekShare}
        sleep={book ? undefined : { setting: sleep, onChange: onSleep }}
      />
    </div>
  )
}

/** A book counts as a whole, although only one of its sections is open. */
function clocks({ book }: OpenedListenItem, { played, total }: Heard, place: number, speed: number) {
  if (book) {
    // The lower bound of 1 prevents dividing by zero for a book without characters, and the upper
    // one keeps the time left from going negative.
    const share = Math.min(1, place / Math.max(1, book.chars))
    // Only the time left depends on speed. A quarter into a 300-minute book at speed 1.5, 150
    // minutes are left, while the elapsed clock shows 75 minutes' worth.
    const left = durationWord((book.minutes * (1 - share)) / speed, true)
    return { elapsed: formatClock(book.minutes * 60 * share), left }
  }
  // Anything unfinished counts as at least one minute: 20 seconds left at speed 2 rounds to 0 and
  // is shown as 1. Zero appears only once `played` reaches `total`.
  const minutes = (seconds: number) => Math.max(1, Math.round(seconds / speed / 60))
  const left = played < total ? minutes(total - played) : 0
  return {
    elapsed: formatClock(played),
    left: t('listen.reader.timeLeftOf', { left, total: minutes(total) }),
  }
}
