/*
 * Shows a note's transcript as speech bubbles that can be searched, copied and scrolled to a given
 * moment. The stored pieces are merged into turns, the turns are filtered and decorated into rows,
 * and the virtual list estimates and draws those rows. A row keeps the place of its turn in the
 * unfiltered list as its key, and a jump finds its row by that key. While the note is live, the
 * search and copy tools are left out, speakers can't be named, and the view follows the newest
 * words.
 */
import '../../../kit/search.css'
import './transcript.css'
import { useEffect, useMemo, useRef, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { speakerOf } from '../../../../shared/notes/speakers'
import { mergeTurns, type Turn } from '../../../../shared/notes/turns'
import type { LocalNote } from '../../../../shared/records/notes'
import { search } from '../../../../shared/search'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { followEnd } from '../../../kit/follow-end'
import { Icon } from '../../../kit/icons'
import { clockText } from '../../../kit/times'
import { useFading } from '../../../kit/use-fading'
import { scrollerOf, VirtualList } from '../../../kit/virtual-list'
import type { Jump } from '../open-note'
import { SpeakerName } from './speaker-name'

interface Props {
  note: LocalNote
  /** It still grows. */
  live?: boolean
  jump: Jump | null
  /** The person may name who speaks. */
  canName?: boolean
}

/** What was said, as a conversation. */
export function Transcript({ note, live = false, jump, canName = false }: Props) {
  // Kept as typed and trimmed only where it is used, so that a space at the end stays in the field
  // while the person goes on typing.
  const [query, setQuery] = useState('')
  // A moment to show may be one that the search left out.
  useEffect(() => setQuery(''), [jump])
  const turns = useMemo(() => mergeTurns(note.transcript), [note.transcript])
  // The turn that was being spoken at the asked moment, which is the last one that began at or
  // before it. With turns starting at 0, 5000 and 9000 ms, a jump to 7000 marks place 1. A moment
  // before the first turn finds -1, which is raised to 0. Without a jump this is null, and no row
  // is marked.
  const marked =
    jump &&
    Math.max(
      0,
      turns.findLastIndex(({ startMs }) => startMs <= jump.ms),
    )
  const rows = useMemo(
    () => rowsOf(turns, { note, query: query.trim(), marked, canName: canName && !live }),
    [turns, note, query, marked, canName, live],
  )
  // The element around the list exists only once there are turns. The flag passed below turns true
  // with the first turn of a live note, which runs the effect again when the element is there to
  // be followed.
  const end = useRef<HTMLDivElement>(null)
  useFollowedEnd(end, live && turns.length > 0, jump)

  // Asks about the turns and not the rows: a search without a match must keep its field on the
  // page, or it couldn't be changed.
  if (turns.length === 0) {
    return (
      <p className="transcript-none" data-test="transcript-empty">
        {t(live ? 'notes.transcript.emptyLive' : 'notes.transcript.emptyDone')}
      </p>
    )
  }
  return (
    <div className="transcript" data-test="transcript">
      {!live && (
        <div className="transcript-tools">
          <FindField value={query} onChange={setQuery} />
          <CopyTranscript note={note} turns={turns} />
        </div>
      )}
      {rows.length === 0 && (
        <p className="transcript-none" role="status" data-test="transcript-nomatch">
          {t('notes.bubbles.noMatch', { query: query.trim() })}
        </p>
      )}
      <div ref={end}>
        <VirtualList
          rows={rows}
          estimate={heightOf}
          draw={drawTurn}
          goTo={jump && { key: String(marked), seq: jump.seq }}
          label={t('notes.pane.transcript')}
        />
        {note.status === 'recording' && (
          <span
            className="listening"
            role="img"
            aria-label={t('notes.status.recording')}
            data-test="transcript-listening"
          >
            <span />
            <span />
            <span />
          </span>
        )}
      </div>
      <p className="ai-disclaimer" data-test="transcript-ai">
        {t('notes.aiDisclaimer')}
      </p>
    </div>
  )
}

interface TurnRow {
  /**
   * The place among all turns, also while a search hides some. It has to stay the same text as
   * `String(marked)`, which the list is told to go to.
   */
  key: string
  turn: Turn
  who: string
  /** Somebody else spoke before. */
  isNewSpeaker: boolean
  /**
   * Counted among the rows that show, so a search can move it to a later turn. It decides whether
   * the name gets its hint.
   */
  isFirstOfSpeaker: boolean
  isMarked: boolean
  query: string
  /** Only where the speaker can be named. */
  note: LocalNote | null
}

interface Wanted {
  note: LocalNote
  query: string
  marked: number | null
  /**
   * Already false for a live note, whatever the page allows.
   */
  canName: boolean
}

/**
 * Makes one row for each turn that matches, or for every turn when the query is empty. A turn that
 * is left out changes neither `last` nor `met`, so names follow what is visible: if A, B and A
 * spoke and B is filtered out, the second A follows the first without a new name.
 */
function rowsOf(turns: Turn[], { note, query, marked, canName }: Wanted): TurnRow[] {
  const wanted = query.toLocaleLowerCase()
  const met = new Set<string>()
  let last: string | null = null
  return turns.flatMap((turn, place) => {
    const who = speakerOf(turn, note)
    // The name is searched as well, so typing a speaker's name finds all of their turns. The line
    // break between the two keeps a match from running out of the name into the text.
    if (wanted && !`${who}\n${turn.text}`.toLocaleLowerCase().includes(wanted)) return []
    // A voice tells people apart more finely than the speaker does: two voices under the same
    // speaker count as two people here.
    const speaker = turn.voice ?? turn.speaker
    const row: TurnRow = {
      key: String(place),
      turn,
      who,
      isNewSpeaker: speaker !== last,
      isFirstOfSpeaker: !met.has(speaker),
      isMarked: place === marked,
      query,
      note: canName ? note : null,
    }
    last = speaker
    met.add(speaker)
    return row
  })
}

/**
 * A rough guess that serves only the estimated height. A turn of 100 characters counts as 2 lines,
 * so 2 × 22 + 54 = 98 with a speaker's name above it, and 68 without.
 */
const CHARS_IN_A_LINE = 72

/** Before it was drawn: its lines, and its speaker. */
const heightOf = ({ turn, isNewSpeaker }: TurnRow) =>
  Math.ceil(turn.text.length / CHARS_IN_A_LINE) * 22 + (isNewSpeaker ? 54 : 24)

/**
 * Stands outside the component, so the list gets the same function at each render.
 */
const drawTurn = (row: TurnRow) => <TurnBubble {...row} />

function TurnBubble({ turn, who, isNewSpeaker, isFirstOfSpeaker, isMarked, query, note }: TurnRow) {
  // Decides the side of the bubble, and whether a name without a voice can be changed: the
  // person's own can't.
  const isMe = turn.speaker === 'You'
  return (
    <div className="turn" data-side={isMe ? 'me' : 'them'} data-test={`turn-${turn.speaker}`}>
      {isNewSpeaker &&
        // In one room, the person has said which voice is theirs, and can take that back.
        (note && (!isMe || turn.voice) ? (
          <SpeakerName note={note} voice={turn.voice} label={who} hint={isFirstOfSpeaker} />
        ) : (
          <span className="turn-who" data-test={isMe ? 'speaker-you' : 'speaker-name'}>
            {who}
          </span>
        ))}
      <p
        className="turn-said selectable"
        dir="auto"
        title={clockText(turn.startMs / 1000)}
        data-marked={isMarked || undefined}
      >
        <Found text={turn.text} query={query} />
      </p>
    </div>
  )
}

/** The words that were searched for stand together here, unlike in other lists. */
const Found = ({ text, query }: { text: string; query: string }) =>
  query
    ? search
        .parts(text, [search.prepare(query).n])
        .map(({ text: part, hit }, place) => (hit ? <mark key={place}>{part}</mark> : part))
    : text

const FindField = ({ value, onChange }: { value: string; onChange: (query: string) => void }) => (
  <label className="search-field">
    <Icon name="search" />
    <input
      type="text"
      dir="auto"
      value={value}
      placeholder={t('notes.bubbles.search')}
      aria-label={t('notes.bubbles.search')}
      spellCheck={false}
      data-test="transcript-find"
      onChange={(event) => onChange(event.target.value)}
    />
  </label>
)

const COPIED_MS = 1600

/** Copies all of it, also while only what was found shows. */
function CopyTranscript({ note, turns }: { note: LocalNote; turns: Turn[] }) {
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  async function copy() {
    // Uses the same names and times as the bubbles, with an empty line between turns.
    const said = turns.map(
      (turn) => `${speakerOf(turn, note)} (${clockText(turn.startMs / 1000)}): ${turn.text}`,
    )
    // The check mark waits for the copy to succeed. A failure is swallowed by the button's
    // handler, which then simply stays as it was.
    await ravvel.history.copy(said.join('\n\n'))
    showCopied(true)
  }
  return (
    <Button icon={copied ? 'check' : 'copy'} test="transcript-copy" onClick={() => copy().catch(() => {})}>
      {t(copied ? 'notes.bubbles.copied' : 'notes.bubbles.copy')}
    </Button>
  )
}

/** Somebody who scrolled further up than this reads there. */
const NEAR_END = 120

/** Keeps the newest words in view while the text grows, unless a moment is shown instead. */
function useFollowedEnd(
  content: React.RefObject<HTMLElement | null>,
  follows: boolean,
  jump: Jump | null,
): void {
  useEffect(() => {
    if (!follows || !content.current) return
    // What `followEnd` returns becomes the effect's cleanup, so the old following ends before a
    // new jump or a changed `follows` starts another. With a jump, the view doesn't begin at the
    // end, which would take it away from the moment asked for.
    return followEnd(scrollerOf(content.current), { near: NEAR_END, startsAtEnd: !jump })
  }, [content, follows, jump])
}
