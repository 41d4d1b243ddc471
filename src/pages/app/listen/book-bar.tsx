/*
 * Shows where the reading is in a book and offers the ways to move through it: chapter buttons, a
 * contents panel with chapters, bookmarks and search, and a sleep menu. Places are character
 * positions in the whole book, and a jump goes up through onJump instead of being stored here. The
 * bar decides which panel is open; the contents panel keeps the picked tab and the search, while
 * its lists are built anew each time they are shown. Bookmarks and search hits come from the
 * service, whose failures appear as notes in place of the list.
 */
import './book-bar.css'
import {
  type ListenBookChapter,
  type ListenBookSearch,
  type ListenMark,
  listenSectionAt,
} from '@ravvel/contract/listen-books'
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { localeTag, t } from '../../../shared/i18n'
import { minutesWord } from '../../../shared/listen/times'
import type { OpenedBook } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import { Button, IconButton } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { useFading } from '../../kit/use-fading'
import { SleepMenu } from './dock'
import { type SleepSetting, sleepMinutes } from './sleep'

interface Props {
  book: OpenedBook
  /**
   * Bookmarks are read by this id, while the search uses the book's own.
   */
  itemId: string
  /** Where the reading is in the whole book. */
  position: number
  sleep: SleepSetting
  onSleep: (sleep: SleepSetting) => void
  onJump: (at: number) => void
  /** Answers whether it was saved. */
  onBookmark: () => Promise<boolean>
}

const SAID_MS = 1600
/** Farther into a chapter than this, going back means to its own beginning. */
const BEGUN_CHARS = 200

/** A file without headings has no chapters, and nothing here speaks of any then. */
export function BookBar({ book, itemId, position, sleep: set, onSleep, onJump, onBookmark }: Props) {
  const { title, chars, chapters } = book
  const hasChapters = chapters.length > 0
  // Without chapters, a setting to stop at the chapter's end is shown as off. The caller's setting
  // itself isn't changed.
  const sleep = set === 'chapter' && !hasChapters ? null : set
  // One value for both panels, so opening one closes the other.
  const [panel, setPanel] = useState<'contents' | 'sleep' | null>(null)
  // Three values: null while there is nothing to tell, then true or false for how the last save
  // went.
  const [saved, showSaved] = useFading<boolean>(SAID_MS)
  // Serves as the key of the bookmark list. A new number mounts the list again, which makes it
  // read the marks anew if it is open.
  const [marksRead, setMarksRead] = useState(0)
  const sleepButton = useRef<HTMLButtonElement>(null)
  const toggle = (which: typeof panel) => setPanel(panel === which ? null : which)
  const current = listenSectionAt(chapters, position)
  // The comparison is strict: with chapters at 0, 5000 and 9000, position 5000 leads to 9000. It
  // needs the chapters in order of their start.
  const next = chapterAfter(chapters, position)
  // A book of no characters counts as 0 instead of dividing by zero, and a position past the end
  // stays at 100%.
  const percent = formatPercent(chars > 0 ? Math.min(1, position / chars) : 0)

  // The save is awaited before the count goes up, so that the list is not read before the new mark
  // is there. The count rises after a failed save, too, which merely reads the same list again.
  async function bookmark() {
    showSaved(await onBookmark())
    setMarksRead((times) => times + 1)
  }

  // With no sleep setting this comes out falsy, and the button falls back to its general label.
  const minutes = sleepMinutes(sleep)
  const sleepText = sleep === 'chapter' ? t('listen.book.sleep.chapter') : minutes && minutesWord(minutes)
  // The contents panel is keyed by the item, so a different item starts without the picked tab and
  // search of the one before. Without chapters, the bar shows the book's title and the percentage
  // alone.
  return (
    <div className="book-bar" data-test="listen-book-bar">
      <div className="book-place">
        <strong dir="auto" data-test="listen-chapter">
          {chapters[current]?.title || title}
        </strong>
        <small>
          {hasChapters
            ? t('listen.book.chapterMeta', { percent, current: current + 1, total: chapters.length })
            : percent}
        </small>
      </div>
      {hasChapters && (
        <>
          <IconButton
            icon="chevronLeft"
            label={t('listen.book.prevChapter')}
            test="listen-chapter-back"
            onClick={() => onJump(chapterBefore(chapters, position))}
          />
          <IconButton
            icon="chevronRight"
            label={t('listen.book.nextChapter')}
            test="listen-chapter-next"
            disabled={!next}
            onClick={() => next && onJump(next.start)}
          />
        </>
      )}
      <Button
        small
        look="quiet"
        icon="bulletedList"
        title={t('listen.book.contentsTitle')}
        aria-expanded={panel === 'contents'}
        test="listen-contents"
        onClick={() => toggle('contents')}
      >
        {t('listen.book.contents')}
      </Button>
      <Button
        small
        look="quiet"
        icon={saved ? 'check' : 'bookmark'}
        title={t('listen.book.bookmarkTitle')}
        test="listen-bookmark"
        // The second press of a double click means the same place.
        onClick={({ detail }) => detail < 2 && bookmark()}
      >
        {t(bookmarkText(saved))}
      </Button>
      <Button
        ref={sleepButton}
        small
        look="quiet"
        icon="moon"
        title={t('listen.book.sleepTitle')}
        data-on={sleep ? true : undefined}
        aria-haspopup="menu"
        aria-expanded={panel === 'sleep'}
        test="listen-sleep"
        onClick={() => toggle('sleep')}
      >
        {sleepText || t('listen.book.sleep')}
      </Button>
      {panel === 'sleep' && (
        <SleepMenu
          trigger={sleepButton}
          setting={sleep}
          onChange={onSleep}
          hasChapters={hasChapters}
          test="listen-sleep"
          onClose={() => setPanel(null)}
        />
      )}
      <ContentsPanel
        key={itemId}
        hidden={panel !== 'contents'}
        book={book}
        itemId={itemId}
        position={position}
        marksRead={marksRead}
        onClose={() => setPanel(null)}
        onJump={(at) => {
          setPanel(null)
          onJump(at)
        }}
      />
    </div>
  )
}

/**
 * Null has to be told from false here, since false means that a save has just failed.
 */
function bookmarkText(saved: boolean | null) {
  if (saved === null) return 'listen.book.bookmark'
  return saved ? 'listen.book.bookmarked' : 'listen.book.bookmarkFailed'
}

const formatPercent = (share: number): string =>
  new Intl.NumberFormat(localeTag(), { style: 'percent', maximumFractionDigits: 0 }).format(share)

/** Null in the last one. Before the first one, a book may have other pages. */
export const chapterAfter = (
  chapters: readonly ListenBookChapter[],
  position: number,
): ListenBookChapter | null => chapters.find(({ start }) => start > position) ?? null

/** To the beginning of the chapter, or from there to the one before. */
export function chapterBefore(chapters: readonly ListenBookChapter[], position: number): number {
  const index = listenSectionAt(chapters, position)
  const start = chapters[index]?.start ?? 0
  // On pages before the first chapter there is no chapter to return to, so the way back leads to
  // the beginning of the book.
  if (position < start) return 0
  // With chapters at 0, 5000 and 9000, position 5300 is 300 characters in and goes to 5000, while
  // 5150 is just 150 in and goes to 0. In the first chapter the index is held at 0, so the answer
  // is that chapter's own start.
  return position - start > BEGUN_CHARS ? start : (chapters[Math.max(0, index - 1)]?.start ?? 0)
}

/**
 * The order matters: the first tab that remains is the one shown until another is picked.
 */
const TABS = ['chapters', 'bookmarks', 'search'] as const

interface PanelProps {
  hidden: boolean
  book: OpenedBook
  itemId: string
  position: number
  /** Changes whenever a bookmark was added. */
  marksRead: number
  onClose: () => void
  onJump: (at: number) => void
}

/** Stays while it is closed, and with it what was searched for. */
function ContentsPanel({ hidden, book, itemId, position, marksRead, onClose, onJump }: PanelProps) {
  // Without chapters, bookmarks come first and are what the panel opens with.
  const tabs = TABS.filter((it) => it !== 'chapters' || book.chapters.length > 0)
  const [picked, pick] = useState<(typeof TABS)[number] | null>(null)
  const tab = picked ?? tabs[0]
  // Kept here and not in BookSearch, which is unmounted whenever another tab is shown or the panel
  // is hidden.
  const [found, setFound] = useState<Found>({ query: '', hits: null })
  // Comes after the hooks, which must run in the same order on every render. The component stays
  // mounted with its state, but the lists inside go, so reopening scrolls to the current chapter
  // or reads the bookmarks again.
  if (hidden) return null
  return (
    <div
      className="contents"
      role="dialog"
      aria-label={t('listen.book.contents')}
      data-test="listen-contents-panel"
    >
      <div className="contents-tabs" role="tablist">
        {tabs.map((it) => (
          <button
            key={it}
            type="button"
            role="tab"
            aria-selected={it === tab}
            data-test={`listen-tab-${it}`}
            onClick={() => pick(it)}
          >
            {t(`listen.book.tab.${it}`)}
          </button>
        ))}
        <IconButton icon="close" label={t('common.close')} test="listen-contents-close" onClick={onClose} />
      </div>
      {tab === 'chapters' && <Chapters chapters={book.chapters} position={position} onJump={onJump} />}
      {tab === 'bookmarks' && (
        <Bookmarks key={marksRead} itemId={itemId} chapters={book.chapters} onJump={onJump} />
      )}
      {tab === 'search' && <BookSearch bookId={book.id} found={found} onFound={setFound} onJump={onJump} />}
    </div>
  )
}

interface ChaptersProps {
  chapters: readonly ListenBookChapter[]
  position: number
  onJump: (at: number) => void
}

function Chapters({ chapters, position, onJump }: ChaptersProps) {
  const current = listenSectionAt(chapters, position)
  const list = useRef<HTMLUListElement>(null)
  // Brings the current chapter into view once, when the list appears. Following the position as
  // well would pull the list away from someone scrolling through it during playback.
  useEffect(() => {
    list.current?.querySelector('[data-on]')?.scrollIntoView({ block: 'center' })
  }, [])
  return (
    <ul ref={list} className="contents-list" data-test="listen-chapters">
      {chapters.map(({ title, start, end, depth }, index) => {
        // The end belongs to what follows: a position equal to it marks the chapter as done.
        const isDone = position >= end
        // From 2000 to 6000 with the position at 3000, this is 25%. The limits keep chapters still
        // ahead from going below zero and an empty chapter from dividing by zero. The figure is
        // shown for the current chapter alone.
        const heard = formatPercent(Math.max(0, position - start) / Math.max(1, end - start))
        return (
          <li key={start + title} data-on={index === current || undefined} data-done={isDone || undefined}>
            <button type="button" data-depth={depth || undefined} onClick={() => onJump(start)}>
              <span dir="auto">{title || t('listen.book.partFallback', { number: index + 1 })}</span>
              <small>{isDone ? '✓' : index === current && heard}</small>
            </button>
          </li>
        )
      })}
    </ul>
  )
}

interface BookmarksProps {
  itemId: string
  chapters: readonly ListenBookChapter[]
  onJump: (at: number) => void
}

function Bookmarks({ itemId, chapters, onJump }: BookmarksProps) {
  // Null until the marks have been read, which is different from an empty list.
  const [marks, setMarks] = useState<ListenMark[] | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => {
    // A rejected call takes the shape of a refusal. The list of marks has no 'ok', so that
    // property tells a failure from a result below.
    const failed = { ok: false, message: t('listen.error.offline') } as const
    ravvel.listen
      .marks(itemId)
      .catch(() => failed)
      .then((answer) => ('ok' in answer ? setProblem(answer.message) : setMarks(answer)))
  }, [itemId])

  // Waits for the service's answer before the row goes. Filtering the latest list lets two
  // removals under way at once both take effect.
  async function remove(id: string) {
    const answer = await ravvel.listen.removeMark(id).catch(() => null)
    // One that the service still keeps stays here, too.
    if (answer?.ok) setMarks((all) => all?.filter((it) => it.id !== id) ?? null)
  }

  // A failed reading leaves marks null, so its message takes the place of the loading text.
  if (!marks) return <Note test="listen-bookmarks">{problem ?? t('listen.book.loading')}</Note>
  if (marks.length === 0) return <Note test="listen-bookmarks">{t('listen.book.bookmarksEmpty')}</Note>
  // Each mark also names the chapter it lies in, looked up from its start. One without text is
  // labelled with the general word for a bookmark.
  return (
    <ul className="contents-list" data-test="listen-bookmarks">
      {marks.map(({ id, start, text }) => (
        <li key={id}>
          <button type="button" onClick={() => onJump(start)}>
            <span dir="auto">
              {text || t('listen.book.bookmark')}
              <small>{chapters[listenSectionAt(chapters, start)]?.title}</small>
            </span>
          </button>
          <IconButton
            icon="close"
            label={t('listen.book.removeBookmark')}
            test="listen-remove-bookmark"
            onClick={() => remove(id)}
          />
        </li>
      ))}
    </ul>
  )
}

/**
 * The status role lets screen readers announce loading, failures and empty results without moving
 * the focus.
 */
const Note = ({ test, children }: { test: string; children: ReactNode }) => (
  <p className="contents-note" role="status" data-test={test}>
    {children}
  </p>
)

/**
 * The query follows the input field, so after further typing the hits can belong to an earlier one
 * until the form is sent again.
 */
interface Found {
  query: string
  /** Null before the first search. */
  hits: ListenBookSearch['hits'] | null
  /** Why the last search couldn't be made. */
  problem?: string
}

interface SearchProps {
  bookId: string
  found: Found
  onFound: (found: Found) => void
  onJump: (at: number) => void
}

/**
 * Counted after trimming, so a single letter with spaces around it starts no search.
 */
const SHORTEST_QUERY = 2
/**
 * Limits how many rows are drawn; further hits in the answer are dropped without a note.
 */
const MOST_HITS = 100

function BookSearch({ bookId, found, onFound, onJump }: SearchProps) {
  const { query, hits, problem } = found
  const [searching, setSearching] = useState(false)

  async function search(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would load a page.
    event.preventDefault()
    const wanted = query.trim()
    if (wanted.length < SHORTEST_QUERY) return
    setSearching(true)
    const failed = { ok: false, message: t('listen.error.offline') } as const
    const answer = await ravvel.listen.search(bookId, wanted).catch(() => failed)
    setSearching(false)
    // Both cases build a new object instead of spreading the old one. A success thus clears an
    // earlier problem, and a failure clears earlier hits.
    onFound(
      'hits' in answer
        ? { query, hits: answer.hits.slice(0, MOST_HITS) }
        : { query, hits: null, problem: answer.message },
    )
  }

  // In a hit, start and end are places in the book, while at is a place in the snippet. With start
  // 5200, end 5206 and at 40, the marked part is characters 40 up to 46 of the snippet. The notes
  // and the list exclude one another, and earlier results are hidden while a search runs.
  return (
    <>
      <form className="contents-search" onSubmit={search}>
        <Icon name="search" />
        <input
          type="text"
          dir="auto"
          value={query}
          placeholder={t('listen.book.searchPlaceholder')}
          aria-label={t('listen.book.searchPlaceholder')}
          spellCheck={false}
          data-test="listen-book-search"
          // biome-ignore lint/a11y/noAutofocus: who opens the search is about to type.
          autoFocus
          onChange={(event) => onFound({ ...found, query: event.target.value })}
        />
      </form>
      {searching && <Note test="listen-search-hits">{t('listen.book.searching')}</Note>}
      {!searching && problem && <Note test="listen-search-hits">{problem}</Note>}
      {!searching && hits?.length === 0 && (
        <Note test="listen-search-hits">{t('listen.book.noMatches')}</Note>
      )}
      {!searching && !!hits?.length && (
        <ul className="contents-list" data-test="listen-search-hits">
          {hits.map(({ start, end, snippet, at, chapter }) => (
            <li key={start}>
              <button type="button" onClick={() => onJump(start)}>
                <span dir="auto">
                  <small>{chapter}</small>
                  {snippet.slice(0, at)}
                  <mark>{snippet.slice(at, at + end - start)}</mark>
                  {snippet.slice(at + end - start)}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </>
  )
}
