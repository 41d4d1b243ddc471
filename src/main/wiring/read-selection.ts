/*
 * Reads a selection aloud: the reader gets its text through a bridge to the helper, its speech
 * from the Listen engine, and shows itself by commands to the bar. Each change it reports goes on
 * to the item voice, the bar, the tray and the setup's practice. `item` and `practice` are made
 * after the reader, so its `onChange` must not run before both exist.
 */
import type { ListenEngine } from '../listen/engine'
import { sentenceOf } from '../listen/sentences'
import { log } from '../log'
import { ReadAlong } from '../read-selection/along'
import { ReadAloud } from '../read-selection/aloud'
import { ItemVoice } from '../read-selection/item-voice'
import { ListenPractice } from '../read-selection/practice'
import { createSelectionBridge } from '../read-selection/selection-bridge'
import { push } from '../windows/push'
import type { Parts } from './parts'

export type Reading = ReturnType<typeof wireReading>

/** What is selected in any application, read aloud in the bar. */
export function wireReading(parts: Parts, engine: ListenEngine) {
  const { helper, settings, windows } = parts
  const { api, library, sounds, stream, voices } = engine
  const selection = createSelectionBridge(helper.link)
  const along =
    process.platform === 'darwin'
      ? new ReadAlong({ helper: helper.link, timings: (...chunk) => sounds.timings(...chunk), log })
      : null

  const reader = new ReadAloud({
    helper: selection.helper,
    along,
    async speak(text, wanted) {
      const { chunks, voice, response } = await api.speakStream(text, wanted)
      // The response carries the speech of the first chunk, while the second is warmed ahead with
      // the third, if there is one, named as what follows. Without chunks nobody would read the
      // body, so it is cancelled.
      const [first, second, third] = chunks
      if (first) stream.ingest(first.id, voice, response)
      else void response.body?.cancel()
      if (second) stream.warm(second.id, voice, third && [third.id])
      return { chunks, voice }
    },
    voice: () => voices.current(),
    speed: () => settings.get().readRate,
    send: (command) => push(windows.bar, 'barRead', command),
    onChange() {
      item.follow()
      parts.bar.send()
      refreshTray()
      practice.follow()
    },
    sentence: sentenceOf,
    // The text is stored as a book at once; the returned function opens it and starts it when
    // called.
    async keepLongText(text) {
      const { id } = await library.add(() => api.addText(text, undefined, voices.current()))
      log(`${text.length}-character selection went to Listen as a book`)
      return () => windows.openApp('listen', 'focus', `play:${id}`)
    },
    log,
  })

  const item = new ItemVoice({
    reader: () => reader,
    playback: () => library.playback,
    control: (what) => push(windows.app, 'listenControl', what),
  })

  const practice = new ListenPractice({
    reader,
    selection,
    selected: () => windows.setup?.webContents.executeJavaScript('String(getSelection())') ?? null,
    tell: (state) => push(windows.setup, 'setupListen', state),
    log,
  })

  /** The tray shows less than the bar, which changes four times a second. */
  let inTray = ''
  // Compares a short text of what the tray shows. Pausing turns 'false Title' into 'true Title'
  // and refreshes it; mere progress leaves the text alike and costs nothing.
  function refreshTray(): void {
    const now = reader.active ? `${reader.paused} ${reader.title}` : ''
    if (now !== inTray) parts.tray?.refresh()
    inTray = now
  }

  if (along) {
    helper.manager.on('readAlongSeek', ({ offset }) => reader.seekToOffset(offset))
    helper.manager.on('readAlongState', ({ reason }) => log(`read-along overlay hidden: ${reason}`))
  }
  return { reader, item, selection, practice }
}
