import { type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../shared/i18n'
import { readsOnDevice } from '../../../shared/listen/ids'
import { reportPageActivity } from '../../kit/activity'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import { ListenAskWindow } from './ask-window'
import { Listening, type ListeningProps } from './listening'
import { Playback } from './playback'
import { ReaderTools } from './reader-tools'
import { storedSpeed } from './speed'
import type { Opened } from './use-opened'
import { languageName, voiceReading } from './voices'

interface Props extends Omit<ListeningProps, 'playback'> {
  /** The person went to this place of a book, and didn't just open it. */
  jumped: boolean
  onJump: Opened['jump']
  /** Somebody elsewhere asked to hear it; `onAutoplay` says that it plays. */
  autoplay: boolean
  onAutoplay: () => void
  /** Draws the screen around the text, with the tools in its top bar. */
  frame: (tools: ReactNode, body: ReactNode) => ReactNode
}

/** An open item: its player, its text, and the tools for both. Draws nothing anew while a text is heard. */
export function ItemPlayer({ jumped, onJump, autoplay, onAutoplay, frame, ...listening }: Props) {
  const { opened } = listening
  const { entry, chunks, book, voices, defaults } = opened
  const [voiceId, setVoiceId] = useState(opened.voice)
  const [playback] = useState(() => new Playback(opened, opened.voice, storedSpeed(), jumped, onJump))
  const [asking, setAsking] = useState(false)
  const download = useLive(() => ravvel.listen.downloadState(entry.id), {
    changes: [ravvel.listen.onChanged],
  }).value
  usePlaying(playback, autoplay, onAutoplay, opened.autoplay)

  const language = chunks[0]?.language ?? 'en'
  const onDevice = readsOnDevice(language)
  const voice = voiceReading(language, voiceId, opened)
  const deviceVoice = () => t('listen.voice.deviceVoice', { language: languageName(language.split('-')[0]!) })
  const sectionStart = book?.sectionStart ?? 0

  return (
    <>
      {frame(
        <ReaderTools
          voice={voice}
          voiceName={onDevice ? deviceVoice() : (voice?.name ?? t('listen.dock.voice'))}
          voices={{
            voices,
            defaults,
            selectedId: voice?.id ?? voiceId,
            onSelect: ({ id }) => {
              setVoiceId(id)
              playback.setVoice(id)
              ravvel.listen.setVoice(id)
            },
            onBeforePreview: () => playback.heard.playing && playback.pause(),
          }}
          onAsk={() => setAsking(true)}
          download={download}
          onDownload={() => {
            if (download?.state === 'downloading') ravvel.listen.downloadStop(entry.id)
            else if (download?.state !== 'downloaded') ravvel.listen.download(entry.id)
          }}
        />,
        <Listening {...listening} playback={playback} />,
      )}
      {asking && (
        <ListenAskWindow
          id={entry.id}
          title={book?.title ?? entry.title}
          text={entry.bodyText}
          offset={sectionStart}
          onJump={({ start }) => {
            playback.seekTo(Math.max(0, start - sectionStart))
            playback.play()
          }}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  )
}

/** Starts where the item was left, follows the tray, and ends with the view. */
function usePlaying(playback: Playback, autoplay: boolean, onAutoplay: () => void, goesOn = false): void {
  useEffect(() => {
    playback.begin(autoplay || goesOn)
    const ends = [
      ravvel.listen.onControl((what) => (what === 'pause' ? playback.pause() : playback.play())),
      playback.subscribe(() => {
        const { playing, wantPlay } = playback.heard
        reportPageActivity({ listenPlaying: playing || wantPlay })
      }),
    ]
    const leave = () => playback.end()
    window.addEventListener('pagehide', leave)
    return () => {
      window.removeEventListener('pagehide', leave)
      for (const end of ends) end()
      leave()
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
