/*
 * Shows the row of tools for an open item: a button that names the voice and opens a popover for
 * choosing another, a button for questions, and one for the offline copy. Whether the popover is
 * open is the state held here; the item, its voices and its download come from the parent, and
 * presses go back through callbacks. The popover is drawn into the document's body and shares the
 * voice button's ref, which it needs to place itself and to return the focus.
 */
import type { ListenVoice } from '@ravvel/contract/listen'
import { type ComponentProps, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../../shared/i18n'
import type { ListenDownloadState } from '../../../shared/records/listen'
import { Button } from '../../kit/controls'
import { Scrim } from '../../kit/dialog'
import { Icon } from '../../kit/icons'
import { useLayerKeys } from '../../kit/layers'
import { DownloadBadge } from './art'
import { VoiceFace } from './voice-face'
import { VoiceLibrary } from './voice-library'

interface Props {
  /** Null when the computer's own voice reads, which can't be chosen here. */
  voice: ListenVoice | null
  voiceName: string
  voices: Omit<ComponentProps<typeof VoiceLibrary>, 'onClose'>
  onAsk: () => void
  download: ListenDownloadState | null
  onDownload: () => void
}

/** What belongs to an open item besides its player: the voice, questions to the text, the copy for offline. */
export function ReaderTools({ voice, voiceName, voices, onAsk, download, onDownload }: Props) {
  const chip = useRef<HTMLButtonElement>(null)
  const [choosing, setChoosing] = useState(false)
  const downloadText = downloadTitle(download)
  return (
    <div className="reader-tools" data-test="listen-reader-tools">
      <button
        ref={chip}
        type="button"
        className="dock-chip"
        title={t('listen.dock.voice')}
        aria-label={`${t('listen.dock.voice')}: ${voiceName}`}
        aria-haspopup="dialog"
        aria-expanded={choosing}
        disabled={!voice}
        data-test="listen-voice"
        onClick={() => setChoosing(!choosing)}
      >
        {voice && <VoiceFace voice={voice} size={20} />}
        {voiceName}
        {voice && <Icon name="chevronDown" size={14} />}
      </button>
      <Button
        small
        look="quiet"
        icon="sparkle"
        title={t('listenask.open')}
        aria-label={t('listenask.open')}
        test="listen-ask"
        onClick={onAsk}
      >
        {t('listen.reader.ask')}
      </Button>
      <button
        type="button"
        className="icon-button"
        title={downloadText}
        aria-label={downloadText}
        data-test="listen-reader-download"
        onClick={onDownload}
      >
        {download ? <DownloadBadge download={download} /> : <Icon name="download" />}
      </button>
      {choosing && (
        <VoicePopover
          {...voices}
          trigger={chip}
          onSelect={(chosen) => {
            // The popover closes in the same step in which the choice is reported, so it doesn't
            // wait for the parent to take up the new voice.
            setChoosing(false)
            voices.onSelect(chosen)
          }}
          onClose={() => setChoosing(false)}
        />
      )}
    </div>
  )
}

function downloadTitle(download: ListenDownloadState | null): string {
  if (download?.state === 'downloading')
    return t('listen.download.downloading', { percent: download.percent })
  // Null and any state but the two named ones offer the download; at this point `download` can't
  // be null any more for the line below.
  if (download?.state !== 'downloaded') return t('listen.download.download')
  return t(download.device ? 'listen.download.device' : 'listen.download.downloaded')
}

/**
 * `onClose` is required here, though the library takes it as optional: the layer's keys and the
 * scrim both call it.
 */
interface PopoverProps extends ComponentProps<typeof VoiceLibrary> {
  trigger: React.RefObject<HTMLElement | null>
  onClose: () => void
}

/** Hangs under its button, which gets the focus back. */
function VoicePopover({ trigger, ...voices }: PopoverProps) {
  const box = useRef<HTMLDivElement>(null)
  const [right, setRight] = useState(0)
  useLayerKeys(voices.onClose)
  useLayoutEffect(() => {
    // Aligns the right edges, but stays 8 pixels from the window's. In a window 1000 wide, a
    // button ending at 900 gives 100, and one ending at 996 gives 8 instead of 4. A layout effect
    // measures before the first paint, so the popover isn't seen jumping.
    setRight(Math.max(8, window.innerWidth - trigger.current!.getBoundingClientRect().right))
    // The library's search field is its first input, so typing filters at once.
    box.current!.querySelector('input')?.focus()
  }, [trigger])
  // Runs when the popover goes, whichever way it was closed. The button may have left the page
  // with it, hence the optional call.
  useEffect(() => () => trigger.current?.focus(), [trigger])
  return createPortal(
    <>
      <Scrim clear onPress={voices.onClose} />
      <div
        ref={box}
        className="voices-popover"
        role="dialog"
        aria-label={t('settings.voiceLibrary.title')}
        style={{ right }}
      >
        <VoiceLibrary {...voices} />
      </div>
    </>,
    document.body,
  )
}
