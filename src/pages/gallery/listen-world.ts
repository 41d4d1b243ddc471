/*
 * Plays a listening library in memory: texts, books, voices, marks and downloads, all made up. The
 * items are copied from fixed data when the answers are made, and later changes alter those copies
 * and call `changed`. Opening an item cuts the section at the wanted place into chunks and
 * remembers them, and timings can be had only for chunks remembered this way. Positions are
 * counted in characters, over the whole text for progress and search, but within a section for
 * chunks.
 */
import { type ListenChunk, type ListenVoice, listenBookOf, listenSourceOf } from '@ravvel/contract/listen'
import { type ListenBookChapter, type ListenMark, listenSectionAt } from '@ravvel/contract/listen-books'
import type {
  ListenDownloadState,
  ListenGroupName,
  ListenPage,
  ListenRow,
  OpenedListenItem,
} from '../../shared/records/listen'
import type { Answers } from './fake-bridge'

/**
 * Both the voices and the estimated lengths use this rate, so the two agree.
 */
const WORDS_PER_MINUTE = 165
const DAY = 86_400_000

/**
 * Blank lines part the paragraphs, which makes three chunks of it.
 */
const RIVER = [
  'A river that runs across a plain never stays straight for long. A fallen tree or a harder patch of clay pushes the water aside, and from then on the bend feeds itself.',
  'On the outside of the bend the water runs faster and takes soil away. On the inside it runs slowly and puts soil down. Year after year the loop grows wider, until the river meets itself again and cuts the loop off.',
  'What is left behind is a lake in the shape of a horseshoe. From the air you can count them beside almost every old river, like the rings of a tree.',
].join('\n\n')

/** Long enough to scroll. */
const RIVERS = Array(12).fill(RIVER).join('\n\n')

/**
 * Each month ends in a blank line of its own, because sections are joined with nothing between
 * them. The first line serves as the title of the chapter.
 */
const KEEPER = [
  'January\n\nThe boat came on the third, with flour, lamp oil and two letters. After that the sea was closed to us for five weeks. I wound the clockwork every four hours and wrote down the wind.',
  'April\n\nThe terns are back, and nobody on this rock sleeps after three in the morning. I have painted the gallery rail, which the winter had taken down to the iron.',
  'September\n\nA fog so thick that I heard the ship before I saw her lamp. We rang the bell until noon. Her captain sent over a basket of oranges, the first since spring.',
].map((month) => `${month}\n\n`)

interface Item {
  id: string
  title: string
  /**
   * Null until the item is renamed; then it keeps the title it had at first.
   */
  originalTitle: string | null
  /**
   * Tells the kind of an item by its form: a web address, a `ravvel:` address for books, PDFs and
   * notes, or null for pasted text.
   */
  sourceUrl: string | null
  /** The sections of a book; everything else has one. */
  texts: string[]
  /** From 0 to 1. */
  heard: number
  /**
   * Absent when nothing has been downloaded or begun.
   */
  download?: ListenDownloadState
}

const BOOK = '0b8f6c1e-4a57-4c1b-9d53-6f2a7e90c114'

/**
 * The order counts, since ids are made from the places: the first item becomes `l-0`, the id that
 * the home page's "Why rivers bend" carries.
 */
const ITEMS: Array<Omit<Item, 'id' | 'originalTitle'>> = [
  {
    title: 'Why rivers bend',
    sourceUrl: 'https://www.example.org/why-rivers-bend',
    texts: [RIVERS],
    heard: 0.4,
  },
  {
    title: 'A year at the lighthouse',
    sourceUrl: `ravvel:book/epub/${BOOK}`,
    texts: KEEPER,
    heard: 0.5,
    download: { state: 'downloading', percent: 62 },
  },
  {
    title: 'Harbour study, second draft, with the remarks of everybody who was at the meeting in Gothenburg',
    sourceUrl: 'ravvel:pdf/harbour-study.pdf',
    texts: [RIVER],
    heard: 0,
    download: { state: 'paused', percent: 30, reason: 'limit' },
  },
  { title: 'Planning the spring exhibition', sourceUrl: 'ravvel:note/meeting/n-1', texts: [RIVER], heard: 0 },
  { title: 'Packing list', sourceUrl: null, texts: ['Tent, two mats, the small stove.'], heard: 0 },
  {
    title: 'نزهة على ضفة النهر',
    sourceUrl: 'https://example.com/river-walk',
    texts: ['خرجنا في الصباح الباكر ومشينا على ضفة النهر حتى وصلنا إلى الجسر القديم.'],
    heard: 0,
    download: { state: 'downloaded', device: true },
  },
  {
    title: 'How to read a tide table',
    sourceUrl: 'https://sailing.example.com/tides',
    texts: [RIVER],
    heard: 1,
    download: { state: 'downloaded', device: false },
  },
]

type VoiceFacts = [
  id: string,
  language: ListenVoice['language'],
  accent: string,
  gender: 'female' | 'male',
  tone: string,
]
const VOICES: VoiceFacts[] = [
  ['claire', 'en', 'US', 'female', 'Warm & calm'],
  ['oliver', 'en', 'UK', 'male', 'Deep & steady'],
  ['maeve', 'en', 'IE', 'female', 'Bright & articulate'],
  ['lucia', 'es', 'ES', 'female', 'Clear & friendly'],
  ['mateo', 'es', 'MX', 'male', 'Warm & expressive'],
  ['hanna', 'de', 'DE', 'female', 'Calm & clear'],
]
/**
 * The name is the id with a capital, so "claire" is shown as "Claire".
 */
const voices: ListenVoice[] = VOICES.map(([id, language, accent, gender, tone]) => ({
  id,
  name: id[0]!.toUpperCase() + id.slice(1),
  language,
  accent,
  gender,
  tone,
  model: 'made-up',
  wordsPerMinute: WORDS_PER_MINUTE,
}))
/**
 * Each has to be the id of a voice above that speaks the language.
 */
const defaults = { en: 'claire', es: 'lucia', de: 'hanna' }

/**
 * Joined without a separator, so that the lengths of the sections add up to places in the whole
 * text.
 */
const textOf = ({ texts }: Item) => texts.join('')
/**
 * A finished item starts again from 0 instead of at its end. With 0.4 heard of 1,000 characters
 * the place is 400.
 */
const placeOf = (item: Item) => Math.round((item.heard === 1 ? 0 : item.heard) * textOf(item).length)
/**
 * `match` gives null when there is no word, which counts as 0 here.
 */
const wordsIn = (text: string) => text.match(/\S+/g)?.length ?? 0
const minutesOf = (item: Item) => wordsIn(textOf(item)) / WORDS_PER_MINUTE

/**
 * Finished means exactly 1; anything between is in progress, however near the end.
 */
function groupOf({ heard }: Item): ListenGroupName {
  if (heard === 1) return 'Finished'
  return heard > 0 ? 'In progress' : 'Not started'
}

function rowOf(item: Item): ListenRow {
  const { id, title, originalTitle, sourceUrl, heard, download } = item
  const { kind, source } = listenSourceOf(sourceUrl)
  const book = listenBookOf(sourceUrl)
  const group = groupOf(item)
  const isPlaying = group === 'In progress'
  // For an item in progress this is what remains, otherwise the whole length, and never less than
  // a minute. The packing list has 6 words, 0.04 minutes, which would round to 0 and is shown as
  // 1.
  const minutes = Math.max(1, Math.round(minutesOf(item) * (isPlaying ? 1 - heard : 1)))
  return {
    id,
    title,
    originalTitle,
    sourceUrl,
    kind,
    from: `${source} · Mar 12`,
    host: kind === 'article' ? source : null,
    faviconUrl: null,
    at: isPlaying ? Math.round(heard * 100) : null,
    left: isPlaying ? `${minutes} min left` : `${minutes} min`,
    group,
    ...(book && { bookId: book.id, cover: false }),
    ...(download && { download }),
  }
}

/** Each is a section of its own. */
function chaptersOf({ texts }: Item): ListenBookChapter[] {
  // Runs along with the sections, so each begins where the one before ended. Lengths of 200 and
  // 180 give 0 to 200 and 200 to 380, with the end not included.
  let end = 0
  return texts.map((text) => {
    const start = end
    end += text.length
    return { title: text.split('\n')[0]!, start, end, depth: 0 }
  })
}

/** A paragraph is a chunk; `place` makes the ids differ from those of other texts. */
function chunksOf(text: string, place: string): ListenChunk[] {
  // A chunk is a run without line breaks, so the breaks between belong to none. Starts and ends
  // count within the text handed in, which is one section and not the whole book.
  return [...text.matchAll(/[^\n]+/g)].map(([paragraph], index, all) => {
    // The parameter named `index` is the place in the list; the offset in the text has to be
    // fetched from the match itself.
    const start = all[index]!.index
    // Words give the length in time: 33 words at 165 a minute are 12 seconds.
    const words = wordsIn(paragraph)
    return {
      id: `${place}${index}`.padStart(32, '0'),
      index,
      start,
      end: start + paragraph.length,
      words,
      seconds: (words / WORDS_PER_MINUTE) * 60,
      language: 'en',
    }
  })
}

/** Every word takes as long as it has letters. */
function timingsOf({ id, start, end, seconds }: ListenChunk, text: string, voice: string) {
  const spoken = text.slice(start, end)
  const durationMs = Math.round(seconds * 1000)
  // Spreads the time evenly over the characters, spaces included. In a chunk of 100 characters and
  // 12,000 ms, offset 25 is at 3,000 ms.
  const at = (offset: number) => Math.round((offset / spoken.length) * durationMs)
  // `s` and `e` are milliseconds and `cs` and `ce` are characters, all counted from the start of
  // the chunk.
  const words = [...spoken.matchAll(/\S+/g)].map(({ 0: w, index }) => {
    const end = index + w.length
    return { w, s: at(index), e: at(end), cs: index, ce: end }
  })
  return { chunkId: id, voice, durationMs, source: 'estimated' as const, words }
}

/**
 * A library with an item of every kind and state; `?listen=long` has a text of 20,000 words, `empty` none, and `unavailable` no database.
 * Playing needs `fakeAudio` in the page's address, too.
 */
export function listenAnswers(wish: URLSearchParams, changed: () => void): Answers {
  const state = wish.get('listen')
  // 200 repeats make one item so long that slow drawing would show.
  const all = state === 'long' ? [{ ...ITEMS[0]!, texts: [Array(200).fill(RIVER).join('\n\n')] }] : ITEMS
  // The items are copied because changes are assigned onto them, and the fixed list has to stay as
  // it was. "empty" and "unavailable" both give no items; they differ in the `available` of the
  // list.
  let items: Item[] =
    state && state !== 'long'
      ? []
      : all.map((item, place) => ({ ...item, id: `l-${place}`, originalTitle: null }))
  let marks: ListenMark[] = []
  let voice = 'claire'
  // Only goes up, so an id isn't given out again after an item is removed.
  let added = 0
  // Timings are asked for by the id of a chunk alone, so its text has to be kept from the opening.
  const opened = new Map<string, { chunk: ListenChunk; text: string }>()

  const gone = { ok: false as const, message: 'This item is gone.' }

  // Shared by the answers that alter one item. An unknown id changes nothing, calls nobody and
  // gives the refusal.
  function change(id: string, changes: Partial<Item>) {
    const item = items.find((it) => it.id === id)
    if (!item) return gone
    Object.assign(item, changes)
    changed()
    return { ok: true as const }
  }

  // Whatever is added gets the same river text; title and address are all that differ.
  function add(title: string, sourceUrl: string | null) {
    const id = `l-new-${added++}`
    items.push({ id, title, originalTitle: null, sourceUrl, texts: [RIVER], heard: 0 })
    changed()
    return { ok: true as const, id }
  }

  function list(query = ''): ListenPage {
    // An empty query is part of every title, so it lets all items through.
    const rows = items.filter((it) => it.title.toLowerCase().includes(query.toLowerCase())).map(rowOf)
    const order: ListenGroupName[] = ['In progress', 'Not started', 'Finished']
    // Sorting is stable, so items of one group stay in the order in which they were added.
    rows.sort((one, other) => order.indexOf(one.group) - order.indexOf(other.group))
    return { signedIn: true, available: state !== 'unavailable', rows, nextCursor: null }
  }

  // `at` is a place in the whole text and overrides what was heard so far.
  function open(item: Item, at?: number, autoplay = false): OpenedListenItem {
    const { id, title, originalTitle, sourceUrl, texts, heard } = item
    const whole = textOf(item)
    const position = at ?? placeOf(item)
    const chapters = chaptersOf(item)
    // Every item has at least one section, and the place decides which one is sent.
    const sectionIndex = listenSectionAt(chapters, position)
    const { start: sectionStart } = chapters[sectionIndex]!
    const text = texts[sectionIndex]!
    // The item's and the section's place go into the ids: item 1, section 2 and paragraph 0 give
    // "120", filled up with zeros to 32 characters.
    const chunks = chunksOf(text, `${items.indexOf(item)}${sectionIndex}`)
    for (const chunk of chunks) opened.set(chunk.id, { chunk, text })

    // Text and position belong to the section, but the word count to the whole. With a place of
    // 250 in a section that starts at 200, `positionChars` is 50 here, while the book below says
    // 250. A finished item opened at a given place is not marked as finished.
    const entry = {
      id,
      title,
      originalTitle,
      sourceUrl,
      bodyText: text,
      wordCount: wordsIn(whole),
      positionChars: position - sectionStart,
      finishedAt: heard === 1 && at === undefined ? Date.now() - DAY : null,
      createdAt: Date.now() - 9 * DAY,
      updatedAt: Date.now() - DAY,
    }
    const stored = listenBookOf(sourceUrl)
    // Anything but a book ends here; it has one section, so the places in section and whole are
    // the same.
    if (!stored) return { entry, chunks, voice, voices, defaults }
    const book = {
      ...stored,
      title,
      author: 'Ines Holm',
      chars: whole.length,
      minutes: minutesOf(item),
      cover: false,
      chapters,
      sections: chapters.map(({ start, end }) => ({ start, end })),
      sectionIndex,
      sectionStart,
      positionChars: position,
    }
    return { entry, chunks, voice, voices, defaults, autoplay, book }
  }

  return {
    listenPage: ({ query }) => list(query),
    listenList: (query) => list(query),
    // Opening leaves the items as they are, so `changed` isn't called.
    listenOpen(id, at, autoplay) {
      const item = items.find((it) => it.id === id)
      return item ? { ok: true, ...open(item, at, autoplay) } : gone
    },
    // Text that begins with http: or https: is added as an article; other text lends its first 60
    // characters to the title.
    listenAdd: (text) => (/^https?:/.test(text) ? add('A new article', text) : add(text.slice(0, 60), null)),
    listenAddFile: (name) => add(name, `ravvel:pdf/${name}`),
    listenAddPdf: (name) => add(name, `ravvel:pdf/${name}`),
    listenAddNote: (id) => add('A new note', `ravvel:note/meeting/${id}`),
    listenInbox: () => 'mira.k7f2@listen.example.com',
    listenAsk: ({ text, offset = 0, question }) => {
      // The quote is the first sentence with its full stop. If that stands at 62 and the offset is
      // 200, the source runs from 200 to 263. Without a full stop the quote is empty.
      const end = text.indexOf('.') + 1
      return {
        ok: true,
        answer: {
          kind: question ? 'answer' : 'summary',
          answer: question
            ? 'The text says so at its beginning.'
            : '- It begins small.\n- Then it feeds itself.',
          sources: [{ start: offset, end: offset + end, quote: text.slice(0, end) }],
        },
      }
    },
    listenCover: () => null,
    // The book has to exist. The search ignores case and reports the first hit alone.
    listenSearch(bookId, query) {
      const book = items.find((it) => listenBookOf(it.sourceUrl)?.id === bookId)!
      const text = textOf(book)
      const start = text.toLowerCase().indexOf(query.toLowerCase())
      if (start < 0) return { hits: [], more: false }
      // The snippet begins up to 40 characters before the hit, and `at` tells where the hit is
      // within it: a hit at 100 gives 60 and 40, one at 10 gives 0 and 10.
      const from = Math.max(0, start - 40)
      const snippet = text.slice(from, start + 80)
      const chapters = chaptersOf(book)
      const chapter = chapters[listenSectionAt(chapters, start)]!.title
      const hit = { start, end: start + query.length, snippet, at: start - from, chapter }
      return { hits: [hit], more: false }
    },
    listenMarks: (itemId) => marks.filter((it) => it.itemId === itemId),
    listenAddMark(itemId, at, text) {
      // A bookmark marks a point, so start and end are the same.
      const place = { itemId, start: at, end: at, text, note: '' }
      const mark: ListenMark = { id: crypto.randomUUID(), kind: 'bookmark', createdAt: Date.now(), ...place }
      marks.push(mark)
      return mark
    },
    listenRemoveMark: (id) => {
      marks = marks.filter((it) => it.id !== id)
      return { ok: true }
    },
    listenAudio: () => new Uint8Array(1),
    listenPreview: () => new Uint8Array(1),
    listenLastError: () => null,
    // The default is worked out at each call, so it follows the voice chosen last.
    listenTimings(id, spokenBy = voice) {
      const known = opened.get(id)
      if (!known) return { status: 'missing' }
      return { status: 'ok', timings: timingsOf(known.chunk, known.text, spokenBy) }
    },
    // Null means there is no such item; 0 is a real place, the beginning.
    listenPlace(id) {
      const item = items.find((it) => it.id === id)
      return item ? placeOf(item) : null
    },
    // Progress stops at 0.99 unless the caller says finished, because 1 would move the item to the
    // finished group. The answer tells whether the item still exists.
    listenProgress(id, position, finished) {
      const item = items.find((it) => it.id === id)
      if (item) change(id, { heard: finished ? 1 : Math.min(0.99, position / textOf(item).length) })
      return item !== undefined
    },
    listenRestart: (id) => change(id, { heard: 0 }),
    listenRemove(id) {
      items = items.filter((it) => it.id !== id)
      changed()
      return { ok: true }
    },
    // The first title survives any number of renames. "Packing list" renamed to "Tent" keeps
    // "Packing list" as the original; a blank name or the first title typed again brings it back
    // and clears the original to null.
    listenRename(id, typed) {
      const item = items.find((it) => it.id === id)
      if (!item) return gone
      const first = item.originalTitle ?? item.title
      const title = typed.trim() || first
      const originalTitle = title === first ? null : first
      return { ...change(id, { title, originalTitle }), title, originalTitle }
    },
    listenVoices: () => ({ voices, defaults, current: voice }),
    listenSetVoice: (id) => {
      voice = id
    },
    // A download is complete at once, without passing through "downloading".
    listenDownload: (id) => change(id, { download: { state: 'downloaded', device: false } }),
    // `void` drops the result, so the caller isn't told when the item is gone.
    listenDownloadStop: (id) =>
      void change(id, { download: { state: 'paused', percent: 62, reason: 'failed' } }),
    // The key stays with the value undefined, which the tests for a download below treat like a
    // missing one.
    listenDownloadRemove: (id) => void change(id, { download: undefined }),
    listenDownloadState: (id) => items.find((it) => it.id === id)?.download ?? null,
    // Running and paused downloads count as well, each with the same made-up size. At the start
    // that is 4 items with 16,800,000 bytes and 3 missing with 12,600,000. Finished items are not
    // counted as missing.
    listenDownloads() {
      const missing = items.filter((it) => !it.download && it.heard < 1).length
      const count = items.filter((it) => it.download).length
      const bytes = 4_200_000
      return {
        count,
        usedBytes: count * bytes,
        missing: { items: missing, bytes: missing * bytes },
        auto: false,
        removeFinished: true,
      }
    },
    listenDownloadAll() {
      // Items with a download of any state keep it, so a paused one stays paused.
      for (const item of items) item.download ??= { state: 'downloaded', device: false }
      changed()
    },
    listenDownloadRemoveAll() {
      for (const item of items) delete item.download
      changed()
    },
  }
}
