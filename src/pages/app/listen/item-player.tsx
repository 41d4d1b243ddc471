import { type ListenBookChapter, listenSectionAt } from '@ravvel/contract/listen-books'
import { type ReactNode, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { t } from '../../../shared/i18n'
import { readsOnDevice } from '../../../shared/listen/ids'
import { listenSourceLabel } from '../../../shared/listen/rows'
import { durationWord, nextSpeed } from '../../../shared/listen/times'
import type { OpenedListenItem } from '../../../shared/records/listen'
import { reportPageActivity } from '../../kit/activity'
import { analytics } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { readStored, writeStored } from '../../kit/storage'
import { ListenAskWindow } from './ask-window'
import { BookBar, chapterBefore } from './book-bar'
import { formatClock, ListenDock } from './dock'
import { type Heard, Playback } from './playback'
import { ListenReader } from './reader'
import { ReaderTools } from './reader-tools'
import type { SleepSetting } from './sleep'
import { languageName } from './voices'

interface Props {
  opened: OpenedListenItem
  /** The person went to this place of a book, and didn't just open it. */
  jumped: boolean
  onJump: (at: number, play: boolean) => void
  sleep: SleepSetting
  onSleep: (sleep: SleepSetting) => void
  onRename: (title: string) => void
  /** Somebody elsewhere asked to hear it; `onAutoplay` says that it plays. */
  autoplay: boolean
  onAutoplay: () => void
  /** Draws the screen around the text, with the tools in its top bar. */
  frame: (tools: ReactNode, body: ReactNode) => ReactNode
}

const SPEED_KEY = 'ravvel.listenSpeed'
const MOST_MARKED = 160

/** The text of an open item, what plays it, and all that belongs to listening to it. */
export function ItemPlayer(props: Props) {
  const { opened, jumped, onJump, sleep, onSleep, onRename, frame } = props
  const { entry, chunks, book, voices, defaults } = opened
  const [voiceId, setVoiceId] = useState(opened.voice)
  const [rate, setRate] = useState(() => Number(readStored(SPEED_KEY)) || 1)
  const [playback] = useState(() => new Playback(opened, opened.voice, rate, jumped))
  const heard = useSyncExternalStore(playback.subscribe, () => playback.heard)
  const download = useLive(() => ravvel.listen.downloadState(entry.id), {
    changes: [ravvel.listen.onChanged],
  }).value
  const [asking, setAsking] = useState(false)
  const { kind, source } = listenSourceLabel(entry.sourceUrl)
  const place = (book?.sectionStart ?? 0) + heard.position
  const jump = (at: number, play = heard.wantPlay) => {
    playback.pause()
    onJump(at, play)
  }

  usePlaying(playback, props)
  useNextSection(playback, props)
  useSleep(playback, heard, place, props)
  useTray(entry, heard)
  useMediaControls(
    playback,
    heard.playing,
    { title: entry.title, artist: source },
    book && {
      next: () => {
        const next = book.chapters[listenSectionAt(book.chapters, place) + 1]
        if (next) jump(next.start, true)
      },
      previous: () => jump(chapterBefore(book.chapters, place), true),
    },
  )

  function changeSpeed() {
    const readRate = nextSpeed(rate)
    setRate(readRate)
    playback.setRate(readRate)
    writeStored(SPEED_KEY, String(readRate))
    analytics.settingsChanged({ readRate })
    ravvel.settings.set({ readRate }).catch(() => {})
  }

  async function bookmark(): Promise<boolean> {
    const { start, end } = chunks[heard.index] ?? { start: 0, end: 0 }
    const text = entry.bodyText.slice(start, end).replace(/\s+/g, ' ').slice(0, MOST_MARKED)
    const mark = await ravvel.listen.addMark(entry.id, place, text).catch(() => null)
    return mark !== null && !('ok' in mark)
  }

  const language = chunks[0]?.language ?? 'en'
  const onDevice = readsOnDevice(language)
  const voice = (!onDevice && voices.find(({ id }) => id === voiceId)) || null
  const deviceVoice = () => t('listen.voice.deviceVoice', { language: languageName(language.split('-')[0]!) })

  return frame(
    <ReaderTools
      voice={voice}
      voiceName={onDevice ? deviceVoice() : (voice?.name ?? voiceId)}
      voices={{
        voices,
        defaults,
        selectedId: voiceId,
        onSelect: ({ id }) => {
          setVoiceId(id)
          playback.setVoice(id)
          ravvel.listen.setVoice(id)
        },
        onBeforePreview: () => heard.playing && playback.pause(),
      }}
      onAsk={() => setAsking(true)}
      download={download}
      onDownload={() => {
        if (download?.state === 'downloading') ravvel.listen.downloadStop(entry.id)
        else if (download?.state !== 'downloaded') ravvel.listen.download(entry.id)
      }}
    />,
    <div className="open-item">
      {book && (
        <BookBar
          book={book}
          itemId={entry.id}
          position={place}
          sleep={sleep}
          onSleep={onSleep}
          onJump={jump}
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
        {...clocks(opened, heard, place, rate)}
        speed={rate}
        onPlay={playback.toggle}
        onSkip={playback.skip}
        onSpeed={changeSpeed}
        onSeek={playback.seekShare}
        sleep={book ? undefined : { setting: sleep, onChange: onSleep }}
      />
      {asking && (
        <ListenAskWindow
          title={book?.title ?? entry.title}
          text={entry.bodyText}
          offset={book?.sectionStart ?? 0}
          onJump={({ start }) => {
            playback.seekTo(Math.max(0, start - (book?.sectionStart ?? 0)))
            playback.play()
          }}
          onClose={() => setAsking(false)}
        />
      )}
    </div>,
  )
}

/** A book counts as a whole, although only one of its sections is open. */
function clocks({ book }: OpenedListenItem, { played, total }: Heard, place: number, rate: number) {
  if (book) {
    const share = Math.min(1, place / Math.max(1, book.chars))
    const left = durationWord((book.minutes * (1 - share)) / rate, true)
    return { elapsed: formatClock(book.minutes * 60 * share), left }
  }
  const minutes = (seconds: number) => Math.max(1, Math.round(Math.max(0, seconds) / rate / 60))
  const left = t('listen.reader.timeLeftOf', { left: minutes(total - played), total: minutes(total) })
  return { elapsed: formatClock(played), left }
}

/** Starts where the item was left, follows the tray, and ends with the view. */
function usePlaying(playback: Playback, { opened, autoplay, onAutoplay }: Props): void {
  useEffect(() => {
    playback.begin(autoplay || opened.autoplay === true)
    const ends = [
      ravvel.listen.onControl((what) => (what === 'pause' ? playback.pause() : playback.play())),
      playback.subscribe(() => {
        const { playing, wantPlay } = playback.heard
        reportPageActivity({ listenPlaying: playing || wantPlay })
      }),
    ]
    return () => {
      for (const end of ends) end()
      playback.end()
      reportPageActivity({ listenPlaying: false })
    }
  }, [playback])

  const play = useEffectEvent(() => {
    if (!autoplay) return
    // An item that is open already is asked for once more.
    if (!playback.heard.wantPlay) playback.play()
    onAutoplay()
  })
  useEffect(() => play(), [autoplay])
}

const READ_ON_MS = 3000

/** A book goes on with its next section, also when that is still being read. */
function useNextSection(playback: Playback, { opened, onJump, sleep, onSleep }: Props): void {
  const { entry, book } = opened
  const go = useEffectEvent((at: number) => {
    const endsChapter = book!.chapters.some(({ end }) => end === at)
    if (sleep !== 'chapter' || !endsChapter) return onJump(at, true)
    onSleep(null)
    ravvel.listen.progress(entry.id, at, false)
  })
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const waitFor = (at: number) => {
      timer = setTimeout(async () => {
        const answer = await ravvel.listen.open(entry.id, at).catch(() => null)
        const now = answer?.ok ? answer.book : null
        if (now && now.chars > at) go(at)
        else if (!now || now.processing) waitFor(at)
        else ravvel.listen.progress(entry.id, at, true)
      }, READ_ON_MS)
    }
    playback.onEnded = () => {
      playback.save(true)
      const next = book?.sections[book.sectionIndex + 1]
      if (next) go(next.start)
      else if (book?.processing) waitFor(book.sectionStart + entry.bodyText.length)
    }
    return () => clearTimeout(timer)
  }, [playback])
}

/** Pauses at the time that was set, or at the end of the chapter that is heard. */
function useSleep(
  playback: Playback,
  { playing }: Heard,
  place: number,
  { opened, sleep, onSleep }: Props,
): void {
  const { book } = opened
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

  const chapters: readonly ListenBookChapter[] = book?.chapters ?? []
  const end = chapters[listenSectionAt(chapters, place)]?.end
  const opening = chapters[listenSectionAt(chapters, book?.positionChars ?? 0)]
  const isOver = !!book && !!opening && !!end && end < book.chars && place >= end - 1 && end > opening.start
  useEffect(() => {
    if (sleep === 'chapter' && playing && isOver) stop()
  }, [sleep, playing, isOver])
}

function useTray({ id, title }: OpenedListenItem['entry'], { playing, wantPlay, played }: Heard): void {
  const [wasHeard, setWasHeard] = useState(false)
  useEffect(() => {
    if (playing || wantPlay) setWasHeard(true)
  }, [playing, wantPlay])
  const idle = wasHeard || played > 0 ? 'paused' : null
  const status = playing ? 'playing' : wantPlay ? 'loading' : idle
  useEffect(() => ravvel.listen.playback(status && { id, title, status }), [id, title, status])
  useEffect(() => () => ravvel.listen.playback(null), [])
}

interface Chapters {
  next: () => void
  previous: () => void
}

/** The keys of the keyboard and the controls of the desktop. */
function useMediaControls(
  playback: Playback,
  playing: boolean,
  { title, artist }: { title: string; artist: string },
  chapters: Chapters | undefined,
): void {
  const session = navigator.mediaSession
  const step = useEffectEvent((which: keyof Chapters) => chapters?.[which]())
  useEffect(() => {
    const actions: Array<[MediaSessionAction, () => void]> = [
      ['play', playback.play],
      ['pause', playback.pause],
      ['seekbackward', () => playback.skip(-15)],
      ['seekforward', () => playback.skip(15)],
    ]
    if (chapters) actions.push(['nexttrack', () => step('next')], ['previoustrack', () => step('previous')])
    for (const [action, act] of actions) session.setActionHandler(action, act)
    return () => {
      for (const [action] of actions) session.setActionHandler(action, null)
      session.metadata = null
      session.playbackState = 'none'
    }
  }, [playback])
  useEffect(() => {
    session.metadata = new MediaMetadata({ title, artist, album: 'Ravvel' })
  }, [title, artist])
  useEffect(() => {
    session.playbackState = playing ? 'playing' : 'paused'
  }, [playing])
}
