/*
 * Gives a page a search field that opens from a button or a shortcut, and the pieces that show
 * what came of a query. Typing changes `text` at once, while `onChange` hears of it after a pause
 * or as soon as a key needs the rows; the owner hands the query back as `value`. The result rows
 * are not held here: they are looked up by their data attributes at a key press, and the chosen
 * one is marked on its element. Enter may come before its rows, and then waits until the list
 * names its query.
 */
import './search.css'
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../shared/i18n'
import { search } from '../../shared/search'
import { ravvel } from './bridge'
import { Button, IconButton, KeyCap } from './controls'
import { Icon } from './icons'

interface Props {
  label: string
  value: string
  onChange: (query: string) => void
  test?: string
  /** The element whose result rows the arrow keys walk through. */
  results?: () => ParentNode | null
}

const QUIET_MS = 120
/**
 * Asked anew at a key press rather than kept, so a `main` that was drawn later is found too.
 */
const pageResults = () => document.querySelector('main') ?? document

/**
 * A button that opens into a search field. Rows marked `data-search-result` can be chosen from the field with the
 * arrow keys; Enter clicks the chosen one, or what it holds marked `data-search-open`. A list that takes a while to
 * find its rows says in `data-search-for` to which query they belong.
 */
export function PageSearchField({
  label,
  value,
  onChange,
  test = 'page-search',
  results = pageResults,
}: Props) {
  const [open, setOpen] = useState(value !== '')
  const [text, setText] = useState(value)
  // The running timer, or undefined once nothing typed is left to report. Both `followValue` and
  // `onKeyDown` test it, so whatever ends the timer has to reset it.
  const waiting = useRef<number>(undefined)
  const input = useRef<HTMLInputElement>(null)
  const opener = useRef<HTMLButtonElement>(null)
  const chosen = useRef<HTMLElement | null>(null)
  /** Ends the wait of an Enter that came before its rows. */
  const forget = useRef(() => {})

  // The old mark goes before the new one is set; the other way round, choosing the same row again
  // would leave it unmarked.
  const choose = (row: HTMLElement | null) => {
    chosen.current?.removeAttribute('data-search-sel')
    row?.setAttribute('data-search-sel', 'true')
    row?.scrollIntoView({ block: 'nearest' })
    chosen.current = row
  }

  // Reports without the pause. `flushSync` has React draw the rows of the new query before this
  // returns, so that the same key press can read them.
  const reportNow = (query: string) => {
    clearTimeout(waiting.current)
    waiting.current = undefined
    if (query !== value) flushSync(() => onChange(query))
  }
  const type = (query: string) => {
    setText(query)
    // An Enter that still waits was meant for the text before this letter.
    forget.current()
    clearTimeout(waiting.current)
    waiting.current = window.setTimeout(() => {
      waiting.current = undefined
      onChange(query)
    }, QUIET_MS)
  }
  const clear = () => {
    setText('')
    reportNow('')
  }
  const show = useEffectEvent(() => {
    // At once: what is typed next belongs in the field.
    flushSync(() => setOpen(true))
    input.current?.focus()
    input.current?.select()
  })
  const hide = () => {
    // The opener is only drawn while the field is closed, so the closing must be done before it
    // can take the focus.
    flushSync(() => setOpen(false))
    opener.current?.focus()
  }

  // A new `value` drops the chosen row, as the rows change with it. While a timer runs the field
  // is ahead of its owner: if "ab" comes back when "abc" is already typed, "abc" stays. An empty
  // value does not close the field.
  const followValue = useEffectEvent(() => {
    choose(null)
    if (waiting.current) return
    setText(value)
    if (value) setOpen(true)
  })
  useEffect(() => followValue(), [value])
  useEffect(
    () => () => {
      clearTimeout(waiting.current)
      forget.current()
    },
    [],
  )

  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      // Under an open modal dialog the shortcut is neither used nor kept from its default.
      if (!isSearchShortcut(event) || document.querySelector('[aria-modal="true"]')) return
      event.preventDefault()
      show()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it.
    if (event.nativeEvent.isComposing) return
    // Typed text that still waits is reported first, or these keys would act on the rows of the
    // query before.
    if (waiting.current && ['ArrowDown', 'Enter'].includes(event.key)) reportNow(text)
    const rows = rowsOf(results())
    // Also -1 when the chosen row has left the list, which makes the arrows start over.
    const place = chosen.current ? rows.indexOf(chosen.current) : -1
    if (event.key === 'Escape') {
      event.stopPropagation()
      // The first Escape empties the field, the next one closes it. Blanks count as text here.
      if (text) clear()
      else hide()
    } else if (event.key === 'ArrowDown') {
      // From -1 this takes row 0. On the last of three rows, `Math.min(3, 2)` stays at 2; without
      // rows the index is -1, which finds nothing and chooses null.
      choose(rows[Math.min(place + 1, rows.length - 1)] ?? null)
    } else if (event.key === 'ArrowUp') {
      // Above row 0 there is no row, so the choice is dropped and Enter means the first row again.
      choose(rows[place - 1] ?? null)
    } else if (event.key === 'Enter') {
      forget.current = whenFound(results(), text.trim(), () => {
        // Read again, since the wait may have replaced the rows. A chosen row that is gone gives
        // way to the first.
        const found = rowsOf(results())
        openRow(found.find((it) => it === chosen.current) ?? found[0])
      })
    } else return
    // Other keys have returned by now and keep their default, such as moving the caret or typing.
    event.preventDefault()
  }

  if (!open) {
    return (
      <IconButton
        ref={opener}
        icon="search"
        label={t('shell.search.openTitle', { label, shortcut: searchShortcut() })}
        test={`${test}-open`}
        onClick={show}
      />
    )
  }
  return (
    <div className="search-field">
      <Icon name="search" />
      <input
        ref={input}
        type="text"
        dir="auto"
        value={text}
        placeholder={label}
        aria-label={label}
        spellCheck={false}
        data-test={test}
        onChange={(event) => type(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => {
          if (text.trim()) return
          clear()
          // Not `hide()`, which would pull the focus back from where it has just gone.
          setOpen(false)
        }}
      />
      {text ? (
        <IconButton
          icon="close"
          label={t('shell.search.clear')}
          test={`${test}-clear`}
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => {
            clear()
            input.current?.focus()
          }}
        />
      ) : (
        <KeyCap>{searchShortcut()}</KeyCap>
      )}
    </div>
  )
}

const rowsOf = (results: ParentNode | null) =>
  Array.from(results?.querySelectorAll<HTMLElement>('[data-search-result]') ?? [])

function openRow(row: HTMLElement | undefined): void {
  const target = row?.querySelector<HTMLElement>('[data-search-open]') ?? row
  target?.click()
}

/** Runs as soon as the rows are those of the query; answers what ends the wait. */
function whenFound(results: ParentNode | null, query: string, run: () => void): () => void {
  // A list without `data-search-for` makes no claim about its query and counts as ready.
  const isFound = () => {
    const list = results?.querySelector<HTMLElement>('[data-search-for]')
    return !list || list.dataset.searchFor === query
  }
  if (!results || isFound()) {
    run()
    return () => {}
  }
  const changes = new MutationObserver(() => {
    if (!isFound()) return
    // Stops before `run`, whose click may change the page and would set the observer off again.
    changes.disconnect()
    run()
  })
  // `childList` is needed beside the attribute, as the list may be replaced or removed instead of
  // being given a new query.
  changes.observe(results, { subtree: true, childList: true, attributeFilter: ['data-search-for'] })
  return () => changes.disconnect()
}

const searchShortcut = () => (ravvel.platform === 'darwin' ? '⌘F' : 'Ctrl F')

function isSearchShortcut(event: globalThis.KeyboardEvent): boolean {
  // The other modifier must be up, so Ctrl F on a Mac is left alone.
  const [wanted, other] =
    ravvel.platform === 'darwin' ? [event.metaKey, event.ctrlKey] : [event.ctrlKey, event.metaKey]
  return wanted && !other && !event.altKey && !event.shiftKey && event.key.toLowerCase() === 'f'
}

interface NoMatchesProps {
  /** What is listed, in the plural. */
  what: string
  query: string
  scope?: string
  test?: string
  onClear: () => void
}

export function SearchNoMatches({ what, query, scope, test = 'search-none', onClear }: NoMatchesProps) {
  const shown = { what, query: shortQuery(query) }
  return (
    <div className="search-none" role="status" data-test={test}>
      <p>{scope ? t('shell.search.noMatchesIn', { ...shown, scope }) : t('shell.search.noMatches', shown)}</p>
      <Button
        small
        test={`${test}-clear`}
        onClick={() => {
          // The button goes with the text, and the next search begins in the field.
          document.querySelector<HTMLElement>('.search-field input')?.focus()
          onClear()
        }}
      >
        {t('shell.search.clear')}
      </Button>
    </div>
  )
}

const LONGEST_QUERY = 40

/** A long query is cut between words where that leaves enough of it. */
function shortQuery(query: string): string {
  const text = query.trim()
  if (text.length <= LONGEST_QUERY) return text
  const start = text.slice(0, LONGEST_QUERY)
  const blank = start.lastIndexOf(' ')
  // With the last blank at 35, 35 characters stay. With it at 12, or with none (-1), the cut falls
  // at 40 inside a word, as too little would be left otherwise.
  return `${start.slice(0, blank > 20 ? blank : undefined).trimEnd()}…`
}

/** The text with everything that the query found in it marked. */
export function SearchHighlight({ text, query }: { text: string; query: string }): ReactNode {
  const parts = search.parts(text, search.terms(query))
  // The place serves as key because the same text can be marked more than once.
  return parts.map(({ text: part, hit }, place) => (hit ? <mark key={place}>{part}</mark> : part))
}

interface CountProps {
  count: number
  /** There may be more than were counted. */
  more: boolean
  scope?: string
}

/**
 * As a `status`, a changed count can be read out by a screen reader while the focus stays in the
 * field.
 */
export function SearchResultCount({ count, more, scope }: CountProps) {
  return (
    <p className="search-count" role="status" data-test="search-count">
      {scope
        ? t(more ? 'shell.search.resultsMoreIn' : 'shell.search.resultsIn', { count, scope })
        : t(more ? 'shell.search.resultsMore' : 'shell.search.results', { count })}
    </p>
  )
}
