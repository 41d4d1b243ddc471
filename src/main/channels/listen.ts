/*
 * Answers what pages ask of the listen engine and passes on what they report about playback.
 * Values from pages are checked at run time: `text`, `place` and `voiceOr` replace a wrong type
 * with a usable default, while ids for sounds and covers are refused when they don't fit. Work on
 * a known item goes through `onItem` and new items through `add`; both turn a failure into `{ ok:
 * false, message }`, so the page has a sentence to show. `listenListeners` is the part without
 * answers, and heeds playback reports from the app window alone.
 */
import { t } from '../../shared/i18n'
import { isSound, isValidVoiceId } from '../../shared/listen/ids'
import { looksLikeLink } from '../../shared/listen/links'
import { leftAt } from '../../shared/listen/place'
import type { ListenPlayback } from '../../shared/records/listen'
import type { Refusal } from '../../shared/records/result'
import type { ListenEngine } from '../listen/engine'
import { fileSentenceOf, sentenceOf } from '../listen/sentences'
import { isBookId } from '../listen/thumbs'
import { messageOf } from '../message-of'
import type { OpenWindows } from '../windows/open-windows'
import type { Answers, Listeners } from './answer'

export interface ListenChannelDeps {
  listen: ListenEngine & { followPlayback(playback: ListenPlayback | null): void }
  /**
   * Read by `listenListeners`, which needs to know the window a report came from.
   */
  windows: Pick<OpenWindows, 'app'>
  /** Which voice reads is one of the person's settings. */
  setVoice(voice: string): Promise<void>
  launch: { testing: boolean }
  log(line: string): void
}

/**
 * Longer input is cut to these lengths, not refused; the last one counts chunks instead of
 * characters.
 */
const MOST_TITLE = 300
const MOST_QUESTION = 1000
const MOST_MARKED = 500
const MOST_QUERY = 200
const MOST_NEXT = 2

/**
 * Gives an empty string for everything that is no string, so callers need only one test for blank
 * input.
 */
const text = (value: unknown): string => (typeof value === 'string' ? value : '')
/** Places in a text are whole numbers. */
const place = (value: unknown): number =>
  typeof value === 'number' ? Math.max(0, Math.round(value) || 0) : 0

/**
 * Made on each call, so that the sentence is in the language in use at that moment.
 */
const itemGone = (): Refusal => ({ ok: false, message: t('main.listen.itemGone') })

export function listenAnswers({ listen, setVoice, launch, log }: ListenChannelDeps) {
  const { api, books, voices, library, sounds, stream, downloads, previews } = listen
  // A voice that isn't valid means the current one, read at call time because the person can
  // change it.
  const voiceOr = (voice: unknown): string => (isValidVoiceId(voice) ? voice.trim() : voices.current())

  // The log gets the error's own message, the page only the sentence. A caller with better words
  // for its case passes them as `sentence`.
  function refused(what: string, error: unknown, sentence = sentenceOf(error)): Refusal {
    log(`listen ${what} refused: ${messageOf(error)}`)
    return { ok: false, message: sentence }
  }

  /** For actions on an item that may be gone, here or with its whole database. */
  async function onItem<T extends object>(id: unknown, act: (id: string) => T | null | Promise<T | null>) {
    try {
      // An unknown id stops before `act` runs, and a null from `act` also means gone. An empty
      // object is truthy, so an action with nothing to tell returns `{}` and the page gets `{ ok:
      // true }`.
      const answer = library.get(text(id)) && (await act(text(id)))
      return answer ? { ok: true as const, ...answer } : itemGone()
    } catch {
      // A database that has gone makes the lookup itself throw, which to the page is the same as a
      // missing item.
      return itemGone()
    }
  }

  // Takes a function and not a promise, so `library.add` decides whether the request is made at
  // all: with no store, nothing is sent to the service.
  const add = async (what: string, make: () => ReturnType<typeof api.addText>, sentence = sentenceOf) => {
    try {
      return { ok: true as const, ...(await library.add(make)) }
    } catch (error) {
      return refused(what, error, sentence(error))
    }
  }

  return {
    listenPage: (_asker, request) =>
      library.page({ query: text(request?.query), cursor: text(request?.cursor) }),
    listenList: (_asker, query) => library.list(text(query)),
    async listenOpen(_asker, id, at, autoplay) {
      const item = library.get(text(id))
      if (!item) return itemGone()
      try {
        // Undefined means that the page named no place, which differs from 0, the very beginning;
        // `library.open` gets to see the difference.
        const asked = typeof at === 'number' ? place(at) : undefined
        return { ok: true, ...(await library.open(item, asked, autoplay === true)) }
      } catch (error) {
        return refused('open', error)
      }
    },

    async listenAdd(_asker, given) {
      const linkOrText = text(given)
      // Trimming is only for the test; the text goes on as it was given.
      if (!linkOrText.trim()) return { ok: false, message: t('main.listen.pasteLinkOrText') }
      return add('add', () =>
        looksLikeLink(linkOrText)
          ? api.addLink(linkOrText, voices.current())
          : api.addText(linkOrText, undefined, voices.current()),
      )
    },
    listenAddPdf: (_asker, name, bytes) => add('pdf', () => api.addPdf(bytes, text(name), voices.current())),
    listenAddFile: (_asker, name, bytes) =>
      add('file', () => api.addFile(bytes, text(name), voices.current()), fileSentenceOf),
    listenAddNote: (_asker, id) => add('note', () => api.addNote(text(id), voices.current())),
    async listenInbox() {
      // A failed request becomes a null address, which has no '@' and so ends as null: the page
      // needn't tell a failure from having no address.
      const { address } = await api.inbox().catch((error) => {
        log(`listen inbox unavailable: ${messageOf(error)}`)
        return { address: null }
      })
      return text(address).includes('@') ? text(address) : null
    },

    async listenAsk(_asker, request) {
      const body = text(request?.text)
      // A missing request has no text either and leaves here, which is why the lines below can
      // read `request` without `?.`.
      if (!body.trim()) return { ok: false, message: t('listenask.noText') }
      const offset = place(request.offset)
      const title = text(request.title).slice(0, MOST_TITLE)
      const question = text(request.question).trim().slice(0, MOST_QUESTION)
      // Spreading 0 or an empty string adds no key, so `{ text: 'Text', offset: 0 }` is sent as
      // the text alone.
      const given = { ...(offset && { offset }), ...(title && { title }), ...(question && { question }) }
      try {
        return { ok: true, answer: await api.ask({ text: body, ...given }) }
      } catch (error) {
        return refused('ask', error)
      }
    },

    listenCover: (_asker, id) => (isBookId(id) ? books.cover(id) : null),
    async listenSearch(_asker, id, query) {
      try {
        return await api.search(text(id), text(query).slice(0, MOST_QUERY))
      } catch (error) {
        return refused('search', error)
      }
    },
    listenMarks: (_asker, itemId) => api.marks(text(itemId)).catch((error) => refused('marks', error)),
    async listenAddMark(_asker, itemId, at, marked) {
      // A bookmark is a point, so start and end are the same place: 12.6 gives 13 for both.
      const mark = { itemId: text(itemId), kind: 'bookmark' as const, start: place(at), end: place(at) }
      try {
        return await api.addMark({ ...mark, text: text(marked).slice(0, MOST_MARKED) })
      } catch (error) {
        return refused('mark', error)
      }
    },
    listenRemoveMark: (_asker, id) =>
      api.removeMark(text(id)).then(
        () => ({ ok: true }),
        (error) => refused('removing a mark', error),
      ),

    async listenAudio(_asker, chunkId, voice, next) {
      // The voice falls back to the current one before the check, but a chunk id has no fallback
      // and is refused when it doesn't fit.
      if (!isSound(chunkId, voiceOr(voice))) return { ok: false, message: t('listen.error.generic') }
      // Empty entries go before the cut, so they take no room: [null, 'a', 'b', 'c'] leaves 'a'
      // and 'b'.
      const following = Array.isArray(next) ? next.filter(Boolean).slice(0, MOST_NEXT) : []
      const start = Date.now()
      try {
        const answer = await sounds.fetch(chunkId, voiceOr(voice), following)
        const bytes = new Uint8Array(await answer.arrayBuffer())
        const took = `${bytes.length} bytes in ${Date.now() - start} ms`
        if (launch.testing) log(`listen audio ${chunkId.slice(0, 8)}: ${took}`)
        return bytes
      } catch (error) {
        return refused(`audio ${chunkId.slice(0, 8)}`, error)
      }
    },
    listenTimings: (_asker, chunkId, voice) => sounds.timings(chunkId, voiceOr(voice)),
    listenLastError: (_asker, chunkId, voice) => stream.lastError(chunkId, voiceOr(voice)),

    async listenVoices() {
      const list = await voices.list().catch(() => null)
      // A list that can't be loaded is answered with null. The current voice is read after the
      // wait, so a change made meanwhile is in it.
      return list && { ...list, current: voices.current() }
    },
    async listenSetVoice(_asker, voice) {
      // A voice that isn't valid is dropped without a word, and the setting stays.
      if (isValidVoiceId(voice)) await setVoice(voice.trim())
    },
    async listenPreview(_asker, voice) {
      const refusal = { ok: false as const, message: t('main.listen.previewFailed') }
      if (!isValidVoiceId(voice)) return refusal
      return previews.bytes(voice.trim()).catch((error) => {
        log(`voice preview failed: ${messageOf(error)}`)
        return refusal
      })
    },

    listenPlace(_asker, id) {
      const item = library.get(text(id))
      // An unknown item is passed on as the lookup gave it, so a page can tell it from place 0.
      return item && leftAt(item)
    },
    async listenProgress(_asker, id, position, finished) {
      try {
        await library.saveProgress(text(id), place(position), finished === true)
        // Progress is saved in passing, so a failure is logged and told as false, with no sentence
        // to show.
        return true
      } catch (error) {
        log(`listen progress: ${messageOf(error)}`)
        return false
      }
    },
    // `library.restart` and `library.remove` are handed over without their object, so neither may
    // rely on `this`.
    listenRestart: (_asker, id) => onItem(id, library.restart),
    listenRemove: (_asker, id) => onItem(id, library.remove),
    listenRename: (_asker, id, title) => onItem(id, (known) => library.rename(known, text(title))),

    listenDownload: (_asker, id) =>
      onItem(id, (known) => {
        // Not awaited: `ok` says that the download was started, and `listenDownloadState` tells
        // how it goes on.
        void downloads.download(known)
        return {}
      }),
    listenDownloadStop: (_asker, id) => downloads.stop(text(id)),
    listenDownloadRemove: (_asker, id) => downloads.remove(text(id)),
    listenDownloadRemoveAll: () => downloads.removeAll(),
    listenDownloadState: (_asker, id) => downloads.stateOf(text(id)),
    listenDownloads: () => library.downloadsView(),
    listenDownloadAll() {
      void library.downloadAll()
    },
  } satisfies Answers
}

/**
 * Typed as unknown so that `includes` takes whatever a page sent.
 */
const STATUSES: readonly unknown[] = ['loading', 'playing', 'paused']

/** Null for everything that is no report: then nothing plays. */
function playbackOf(report: ListenPlayback | null): ListenPlayback | null {
  // A null report becomes an empty object and then fails the check on `id`.
  const { id, title, status } = report ?? {}
  if (typeof id !== 'string' || typeof title !== 'string' || !STATUSES.includes(status)) return null
  return { id, title: title.slice(0, MOST_TITLE), status: status! }
}

export function listenListeners({ listen, windows }: Pick<ListenChannelDeps, 'listen' | 'windows'>) {
  const { stream, voices } = listen
  return {
    // Chooses the voice as `voiceOr` does, so that what is warmed is the sound `listenAudio` would
    // be asked for.
    listenWarm: (_asker, chunkId, voice) =>
      stream.warm(chunkId, isValidVoiceId(voice) ? voice.trim() : voices.current()),
    listenPlayback({ window }, report) {
      // A report from another window is ignored entirely; it must not count as null, which would
      // end what the app window is playing.
      if (window === windows.app) listen.followPlayback(playbackOf(report))
    },
  } satisfies Listeners
}
