/*
 * Joins the listening engine and the bar's reader into one object, and serves the pages, opened
 * PDFs and the tray menu from it. wireListen makes that object; the other functions find it as
 * parts.listen, so it has to be set before they run. The Listen page and the bar's reader are
 * separate players, and the tray's commands go to whichever playbackOf names at the click.
 */
import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { ListenDraft } from '@ravvel/contract/listen'
import { clipboard } from 'electron'
import { t } from '../../shared/i18n'
import type { ReadingChunk } from '../../shared/records/bar'
import type { ListenPlayback } from '../../shared/records/listen'
import { type ListenEngine, openListen } from '../listen/engine'
import { registerListenProtocol } from '../listen/listen-scheme'
import { fileSentenceOf } from '../listen/sentences'
import {
  buildListenItems,
  copiedLinkOf,
  currentPlayback,
  readCopiedLink,
  type TrayListenActions,
  type TrayPlayback,
} from '../listen/tray-items'
import { log } from '../log'
import { messageOf } from '../message-of'
import type { BarReader } from '../read-selection/reader'
import type { MenuItems } from '../tray/menu'
import { push } from '../windows/push'
import { isSignedIn, type Parts } from './parts'
import { type Reading, wireReading } from './read-selection'

/** Reading aloud as the shell uses it. */
export interface Listen extends ListenEngine, Reading {
  /** The player of the Listen screen told what it is doing. */
  followPlayback(playback: ListenPlayback | null): void
  /** The chunks whose sound was asked of the service, for test runs. */
  asked: string[]
}

const TEST_PERSON = 'test-person'
const TEST_AUTH = { headers: async () => ({ Authorization: 'Bearer test' }), recover: async () => false }

export function wireListen(parts: Parts): Listen {
  const { launch, service, settings, store, sync, windows } = parts
  const { testing, testPerson, dataDir } = launch
  const asked: string[] = []
  const engine = openListen({
    service: testPerson ? { ...service, auth: TEST_AUTH } : service,
    dataDir,
    store: () => store.listen(),
    longJob: () => store.longJob(),
    isSignedIn: () => isSignedIn(parts),
    // A real account comes first; the test person steps in where there is none, and an ordinary
    // run without an account gets null.
    personId: () => parts.account.person()?.personId ?? (testPerson ? TEST_PERSON : null),
    settings: () => settings.get(),
    changed: () => windows.broadcast('listenChanged'),
    pokeSync: () => sync.poke(),
    fetchAhead: process.env.RAVVEL_FAKE_AUDIO !== '1',
    onAudio: testing ? (chunkId) => asked.push(chunkId) : undefined,
    log,
  })
  const reading = wireReading(parts, engine)
  // The later spread wins: a member of reading would replace one of the same name in engine.
  return {
    ...engine,
    ...reading,
    // The library takes in the news first, because the tray's items are built from
    // library.playback and would otherwise show the state before it. There may be no tray yet.
    followPlayback(playback) {
      engine.library.followPlayback(playback)
      reading.item.follow()
      parts.tray?.refresh()
    },
    asked,
  }
}

/**
 * Both timers start together, so the work runs after 5 seconds, then at 300, 600 and so on.
 */
const RESUME_AFTER_MS = 5000
const RESUME_EVERY_MS = 300_000

/** The pages can play from now on, and downloads go on by themselves. */
export function serveListen({ listen }: Parts): void {
  const { stream, previews, icons, thumbs, voices, downloads, library } = listen
  registerListenProtocol({ stream, previews, icons, thumbs, currentVoice: () => voices.current(), log })
  const resume = () => {
    library.noteBookLengths()
    void downloads.resumeAll()
  }
  setTimeout(resume, RESUME_AFTER_MS).unref()
  setInterval(resume, RESUME_EVERY_MS).unref()
}

/** A PDF that the person opened with the application. */
export async function openPdf(parts: Parts, path: string): Promise<void> {
  const { api, library, voices } = parts.listen
  const open = (item?: string) => parts.windows.openApp('listen', 'focus', item)
  // Without an account nothing is read or sent; the Listen screen just opens.
  if (!isSignedIn(parts)) return open()
  try {
    // The name is empty for a path such as "/", and the fallback takes its place.
    const name = basename(path) || 'Document.pdf'
    // The file is read inside the function given to library.add, so an unreadable file and a
    // refused upload take the same way to the catch below.
    const { id } = await library.add(async () => api.addFile(await readFile(path), name, voices.current()))
    open(id)
  } catch (error) {
    const sentence = fileSentenceOf(error)
    log(`opening a PDF failed: ${sentence}`)
    // The refusal travels in the argument that otherwise holds an item's id; the prefix tells the
    // two apart.
    open(`refused:${sentence}`)
  }
}

export async function trayListenItems(parts: Parts): Promise<MenuItems> {
  const { platform } = process
  // The async function turns an error thrown by the clipboard into a rejection, so readCopiedLink
  // meets it as a failed promise.
  const copiedLink = await readCopiedLink(async () => clipboard.readText(), log)
  const readShortcut = parts.settings.get().shortcuts.listen
  return buildListenItems(
    { copiedLink, playback: playbackOf(parts), readShortcut },
    trayActions(parts),
    platform,
  )
}

function playbackOf({ listen }: Parts): TrayPlayback | null {
  const { reader, library } = listen
  // A view without a status gets one from playing: true gives 'playing', and false or nothing
  // gives 'paused'. With no view at all these values go unused, as null is passed on below.
  const { playing = false, status = playing ? 'playing' : 'paused' } = reader.view ?? {}
  const title = reader.title ?? t('main.tray.selectedText')
  return currentPlayback(reader.view ? { status, title } : null, library.playback)
}

function trayActions(parts: Parts): TrayListenActions {
  const { windows, listen } = parts
  const control = (what: 'pause' | 'resume') => push(windows.app, 'listenControl', what)
  // Asked at the click and not when the menu is built, so a command reaches the player that is
  // current by then.
  const isPage = () => playbackOf(parts)?.source === 'page'
  // Wraps an action so that, without an account, the click activates the windows instead.
  const withReader = (act: (reader: BarReader) => void) => () =>
    isSignedIn(parts) ? act(listen.reader) : windows.activate()
  return {
    listenToLink: (url) => withReader((reader) => listenToCopiedLink(listen, reader, url))(),
    readSelection: withReader((reader) => reader.start()),
    pauseListen: () => (isPage() ? control('pause') : listen.reader.pause()),
    resumeListen: () => (isPage() ? control('resume') : listen.reader.resume()),
    // If the page is the one playing, its window is shown as it stands, without being sent to the
    // Listen screen again.
    openListen: () => (isPage() && windows.app ? windows.show(windows.app) : windows.openApp('listen')),
    addArticle: () => (isSignedIn(parts) ? windows.openApp('listen', 'focus', 'add') : windows.activate()),
  }
}

/** Reads a link aloud in the bar, and keeps it in Listen. */
function listenToCopiedLink({ api, library, stream, voices }: Listen, reader: BarReader, url: string): void {
  // The link's host serves as the title while the draft is being made; an address that
  // copiedLinkOf doesn't take is shown whole.
  reader.play(copiedLinkOf(url)?.host ?? url, async () => {
    // There may be no keeper, as without a database; the reading then goes on without being kept.
    const keep = library.keeper()
    const draft = await api.addLink(url, voices.current())
    try {
      keep?.(draft)
    } catch (error) {
      // A link that can't be saved can still be heard, so the error stops here.
      log(`listen link not saved: ${messageOf(error)}`)
    }
    const voice = draft.voice || voices.current()
    const [first, second] = draft.chunks
    // Asks for the first chunk's sound before the player does, and names the second as the one to
    // follow. A draft without chunks has nothing to warm.
    if (first) stream.warm(first.id, voice, second ? [second.id] : [])
    return { title: draft.title, voice, chunks: draft.chunks.map(readingChunk) }
  })
}

/**
 * The bar needs lengths, not positions: a chunk from 120 to 200 has 80 chars.
 */
const readingChunk = ({ id, start, end, seconds }: ListenDraft['chunks'][number]): ReadingChunk => ({
  id,
  chars: end - start,
  seconds,
})
