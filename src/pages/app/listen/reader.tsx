/*
 * Shows an item's title, source and text, and keeps the text in step with the player. The text is
 * split into words once, and a word's index in the flat list ties together its span, the marks and
 * a press on it. React draws the spans; after that, effects set and remove attributes on them
 * directly as `heard` changes. Marking has to come before scrolling, because the scrolling looks
 * for the marked span.
 */
import './reader.css'
import type { ListenKind } from '@ravvel/contract/listen'
import {
  type MouseEvent,
  memo,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { t } from '../../../shared/i18n'
import { useCaughtFocus } from '../../kit/focus'
import { smoothly } from '../../kit/motion'
import { ListenArt } from './art'
import type { Heard } from './playback'
import { ListenTitleField } from './titles'
import { type Marks, marksOf, paragraphWords, type Word } from './words'

interface Props {
  title: string
  source: string
  sourceUrl: string | null
  kind: ListenKind
  bookId: string | null
  text: string
  heard: Heard
  onWord: (at: number) => void
  onRename: (title: string) => void
}

/** The text, in which the word that is heard is marked. A press on a word goes on from there. */
export function ListenReader({
  title,
  source,
  sourceUrl,
  kind,
  bookId,
  text,
  heard,
  onWord,
  onRename,
}: Props) {
  // Both lists keep their identity until the text changes. That lets the memoized `Paragraphs`
  // skip drawing while `heard` moves on.
  const paragraphs = useMemo(() => paragraphWords(text), [text])
  const words = useMemo(() => paragraphs.flat(), [paragraphs])
  const article = useCaughtFocus<HTMLElement>()
  const body = useRef<HTMLDivElement>(null)
  const marks = marksOf(words, heard)
  // Layout effects of one component run in the order of their hooks, so this one must stay first:
  // on opening, the next looks for `data-on`, which is set here.
  useMarkedWords(body, marks)
  useFollowedWord(body, marks.spoken, heard.playing)

  const onClick = ({ target }: MouseEvent) => {
    // Whoever selects words to copy them isn't pressing one.
    if (!window.getSelection()?.isCollapsed) return
    // What follows a word stands outside its span, so a press there finds no word and does
    // nothing.
    const word = (target as Element).closest<HTMLElement>('[data-word]')
    if (word) onWord(words[Number(word.dataset.word)]!.at)
  }
  return (
    <article ref={article} className="reader" tabIndex={-1} aria-label={title} data-test="listen-reader">
      <ReaderTitle title={title} onRename={onRename} />
      <p className="reader-source">
        <ListenArt kind={kind} bookId={bookId} sourceUrl={sourceUrl} host={source} size={22} />
        {source}
      </p>
      {/* biome-ignore lint/a11y: by keyboard, the controls below go to any place. */}
      <div ref={body} className="reader-text selectable" onClick={onClick}>
        <Paragraphs paragraphs={paragraphs} />
      </div>
    </article>
  )
}

/**
 * A paragraph must hold at least one word, as the first one's `at` is its key.
 */
const Paragraphs = memo(({ paragraphs }: { paragraphs: Word[][] }) => {
  // Counts on across paragraphs, to match the flat list: after a first paragraph of three words, 0
  // to 2, the second begins at 3. It starts from 0 in each drawing.
  let place = 0
  return paragraphs.map((words) => (
    <p key={words[0]!.at} dir="auto">
      {words.flatMap(({ text, tail, at }) => [
        <span key={at} data-word={place++}>
          {text}
        </span>,
        tail,
      ])}
    </p>
  ))
})

/** Marks the words where they stand: drawing a book's text anew for every word would take longer than a frame. */
function useMarkedWords(body: RefObject<HTMLElement | null>, { read, spoken }: Marks): void {
  // What the spans show now, changed in place without a render. A `spoken` of -1 stands for no
  // word, and the lookups below then find nothing.
  const drawn = useRef({ words: [] as Element[], read: 0, spoken: -1 }).current
  useLayoutEffect(() => {
    // Collects the spans when none are remembered or the first has left the page. Newly drawn ones
    // carry no marks, so the count of read words starts over.
    if (drawn.words[0]?.isConnected !== true) {
      drawn.words = Array.from(body.current!.querySelectorAll('[data-word]'))
      drawn.read = 0
    }
    const { words } = drawn
    // Touches just the difference. From 5 to 8 read words, this marks 5, 6 and 7; back from 8 to
    // 3, the next loop clears 3 to 7.
    for (let at = drawn.read; at < read; at++) words[at]?.setAttribute('data-read', '')
    for (let at = read; at < drawn.read; at++) words[at]?.removeAttribute('data-read')
    // Removing comes first: when `spoken` hasn't changed, the same word loses the mark and gets it
    // back. The other way round it would end up without.
    words[drawn.spoken]?.removeAttribute('data-on')
    words[spoken]?.setAttribute('data-on', '')
    Object.assign(drawn, { read, spoken })
  }, [read, spoken])
}

const NEAR_TOP = 96
const NEAR_BOTTOM = 160

/** Keeps the spoken word in view. Who comes back to a text finds it where they left it. */
function useFollowedWord(body: RefObject<HTMLElement | null>, spoken: number, playing: boolean): void {
  const follow = (behavior: ScrollBehavior) => {
    const word = body.current!.querySelector('[data-on]')
    if (!word) return
    const { top, bottom } = word.getBoundingClientRect()
    // In a window 800 high, a word between 96 and 640 is left alone, so the text moves now and
    // then rather than with each word.
    if (top >= NEAR_TOP && bottom <= window.innerHeight - NEAR_BOTTOM) return
    word.scrollIntoView({ block: 'center', behavior })
  }
  useLayoutEffect(() => follow('instant'), [])
  // While paused nothing scrolls, so the reader can look around in the text.
  useEffect(() => {
    if (playing) follow(smoothly())
  }, [spoken, playing])
}

function ReaderTitle({ title, onRename }: Pick<Props, 'title' | 'onRename'>) {
  const [editing, setEditing] = useState(false)
  // The field is mounted anew for each edit and so starts from the current title.
  if (editing) {
    return (
      <h1>
        <ListenTitleField
          value={title}
          test="listen-reader-title-field"
          onSave={(typed) => {
            setEditing(false)
            onRename(typed)
          }}
          onCancel={() => setEditing(false)}
        />
      </h1>
    )
  }
  return (
    <h1>
      <button
        type="button"
        dir="auto"
        title={t('listen.rename.click')}
        data-test="listen-reader-title"
        onClick={() => setEditing(true)}
        onKeyDown={({ key }) => key === 'F2' && setEditing(true)}
      >
        {title}
      </button>
    </h1>
  )
}
