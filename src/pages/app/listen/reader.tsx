import './reader.css'
import type { ListenKind } from '@ravvel/contract/listen'
import { type MouseEvent, memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { smoothly } from '../../kit/motion'
import { ListenArt } from './art'
import type { Heard } from './playback'
import { ListenTitleField } from './titles'
import { marksOf, type Run, readerText } from './words'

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
  const { paragraphs, words } = useMemo(() => readerText(text), [text])
  const { read, spoken } = marksOf(words, heard)
  const article = useRef<HTMLElement>(null)
  useFollowedWord(article, spoken, heard.playing)

  const onClick = ({ target }: MouseEvent) => {
    // Whoever selects words to copy them isn't pressing one.
    if (!window.getSelection()?.isCollapsed) return
    const word = (target as Element).closest<HTMLElement>('[data-word]')
    if (word) onWord(words[Number(word.dataset.word)]!.at)
  }
  return (
    <article ref={article} className="reader" data-test="listen-reader">
      <ReaderTitle title={title} onRename={onRename} />
      <p className="reader-source">
        <ListenArt kind={kind} bookId={bookId} sourceUrl={sourceUrl} host={source} size={22} />
        {source}
      </p>
      {/* biome-ignore lint/a11y: by keyboard, the controls below go to any place. */}
      <div className="reader-text selectable" onClick={onClick}>
        {paragraphs.map((runs) => (
          <p key={runs[0]!.first} dir="auto">
            {runs.map((run) => (
              <Words
                key={run.first}
                run={run}
                read={within(run, read)}
                spoken={run.words[spoken - run.first] ? spoken - run.first : -1}
              />
            ))}
          </p>
        ))}
      </div>
    </article>
  )
}

const within = ({ first, words }: Run, count: number) => Math.max(0, Math.min(words.length, count - first))

const Words = memo(({ run, read, spoken }: { run: Run; read: number; spoken: number }) =>
  run.words.map(({ text, tail }, place) => (
    <span key={place}>
      <span
        data-word={run.first + place}
        data-read={place < read || place === spoken || undefined}
        data-on={place === spoken || undefined}
        data-test={place === spoken ? 'listen-word' : undefined}
      >
        {text}
      </span>
      {`${tail} `}
    </span>
  )),
)

const NEAR_TOP = 96
const NEAR_BOTTOM = 160

/** Keeps the spoken word in view. Who comes back to a text finds it where they left it. */
function useFollowedWord(
  article: React.RefObject<HTMLElement | null>,
  spoken: number,
  playing: boolean,
): void {
  const follow = (behavior: ScrollBehavior) => {
    const word = article.current?.querySelector('[data-on]')
    const { top, bottom } = word?.getBoundingClientRect() ?? {}
    if (top === undefined || bottom === undefined) return
    if (top >= NEAR_TOP && bottom <= window.innerHeight - NEAR_BOTTOM) return
    word!.scrollIntoView({ block: 'center', behavior })
  }
  useLayoutEffect(() => follow('instant'), [])
  useEffect(() => {
    if (playing) follow(smoothly())
  }, [spoken, playing])
}

function ReaderTitle({ title, onRename }: Pick<Props, 'title' | 'onRename'>) {
  const [editing, setEditing] = useState(false)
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
    <h1 dir="auto">
      <button
        type="button"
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
