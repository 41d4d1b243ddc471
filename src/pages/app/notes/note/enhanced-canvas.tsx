/*
 * Draws the write-up as lines, with a field for further thoughts above them and the action items
 * and the chat address below. While a stream runs, the typed notes stand under the lines and a
 * pill tells the phase; the list of items and the chat address wait until it has ended. A thought
 * is merged into the typed notes and saved, and then a new write-up is offered.
 */
import './write-up.css'
import { mergeTexts } from '@ravvel/contract/merging'
import { typedLines } from '@ravvel/contract/note-text'
import { stripMarkdown } from '@ravvel/markdown'
import { useRef, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { Button, Spinner } from '../../../kit/controls'
import { useDraft } from '../../../kit/draft'
import { smoothly } from '../../../kit/motion'
import { useSavedField } from '../../../kit/saved-field'
import type { OpenNote } from '../open-note'
import { ActionItemsList } from './action-items'
import { ChatLink } from './chat-link'
import { dropActionItemsSection } from './enhanced-lines'
import { ProblemBanner } from './problem'
import type { WriteUp } from './use-write-up'

interface Props {
  open: OpenNote
  writeUp: WriteUp
}

/** The write-up line by line, also while it is still coming. */
export function EnhancedCanvas({ open, writeUp }: Props) {
  const { note, mine } = open
  const { stream, error, lines } = writeUp
  const end = useRef<HTMLDivElement>(null)
  // During a stream the lines keep their own section of action items. Once it has ended, that
  // section goes and the list with checkboxes takes its place, so the items never stand there
  // twice.
  const hasItems = !stream && Boolean(note.writeup?.actionItems.length)
  const shown = hasItems ? dropActionItemsSection(lines) : lines
  const typed = stream && typedLines(stripMarkdown(note.typed))
  return (
    <div className="write-up" data-test="enhanced-canvas">
      {mine && <Thoughts open={open} writeUp={writeUp} />}
      <ProblemBanner text={error} />
      <div className="enhanced-lines selectable" data-test="enhanced-lines">
        {shown.map(({ kind, text, from }, place) => {
          const Line = kind === 'heading' ? 'h2' : 'p'
          return (
            <Line
              key={place}
              className="enhanced-line"
              dir="auto"
              data-kind={kind}
              data-from={from}
              data-test="enhanced-line"
            >
              {text}
            </Line>
          )
        })}
      </div>
      {typed && typed.length > 0 && (
        <div className="dissolving" aria-hidden="true" data-test="dissolving-raw-notes">
          {typed.map((line, place) => (
            <p key={place} dir="auto">
              {line}
            </p>
          ))}
        </div>
      )}
      {stream && (
        <button
          type="button"
          className="enhancing"
          data-test="enhancing-pill"
          onClick={() => end.current?.scrollIntoView({ behavior: smoothly() })}
        >
          <Spinner />
          <span role="status">{phaseText(writeUp, typed)}</span>
        </button>
      )}
      <div ref={end} />
      {hasItems && <ActionItemsList open={open} />}
      {!stream && <ChatLink open={open} />}
    </div>
  )
}

function phaseText({ stream, lines }: WriteUp, typed: string[] | null): string {
  // Analyzing is said only until the first line is there. After that it depends on whether the
  // person had typed anything.
  if (stream?.phase === 'analyzing' && lines.length === 0) return t('notes.enhance.phase.analyzing')
  return t(typed?.length ? 'notes.enhance.phase.enhancing' : 'notes.enhance.phase.writing')
}

/** A thought joins the person's own notes, and the next write-up heeds it. */
function Thoughts({ open: { note, text }, writeUp: { enhance, stream, template } }: Props) {
  const thought = useDraft(`thought ${note.id}`, '')
  const [hasNew, setHasNew] = useState(false)
  /** The notes before and after they got a thought that somebody may still go on with. */
  const joined = useRef<{ before: string; after: string; thought: string } | null>(null)
  // Runs on Enter, on leaving the field and through useSavedField. While the thought isn't done,
  // joined keeps the notes as they were before it, so a later join replaces the earlier version:
  // with notes "A", the thought "b" makes "A\nb", and when it grows to "bc" the result is "A\nbc",
  // not "A\nb\nbc". A finished thought clears joined, and the next one starts from the notes as
  // they are then.
  async function join(isDone: boolean) {
    const { before, after } = joined.current ?? { before: text.value, after: text.value }
    const added = thought.value.trim()
    // The filter keeps empty notes from putting a blank line before the first thought. A thought
    // that was emptied again gives back the notes from before it.
    const notes = added ? [before.trimEnd(), added].filter(Boolean).join('\n') : before
    joined.current = isDone ? null : { before, after: notes, thought: added }
    if (isDone) thought.drop()
    if (isDone && added) setHasNew(true)
    // The merge gets the text as last joined beside the new and the current one, so it can tell
    // this thought from edits made to the notes in the meantime.
    text.change(mergeTexts(after, notes, text.value))
    await text.save()
  }
  // Only what differs from the last join counts as unsaved, so a thought that was already joined
  // when the window lost focus isn't pending any more.
  useSavedField(thought.value.trim() !== (joined.current?.thought ?? ''), () => join(true))
  return (
    <div className="thoughts" data-test="add-thoughts-row">
      <textarea
        rows={1}
        dir="auto"
        value={thought.value}
        placeholder={t('notes.enhance.addThoughtsPlaceholder')}
        aria-label={t('notes.enhance.addThoughtsAria')}
        data-test="add-thoughts-input"
        onChange={(event) => thought.write(event.target.value)}
        onKeyDown={(event) => {
          // Shift+Enter is left to make a new line, and an Enter during composition belongs to the
          // input method, which uses it to confirm characters.
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          join(true)
        }}
        // Whoever only looks something up in another window goes on with the same thought.
        onBlur={({ target }) => join(target !== document.activeElement)}
      />
      {hasNew && enhance && !stream && (
        <Button
          small
          icon="sparkle"
          test="thoughts-reenhance"
          onClick={async () => {
            setHasNew(false)
            // The save has to end before enhance starts, so that the new write-up is asked for
            // with the thought already in the saved notes.
            await text.save()
            enhance(template)
          }}
        >
          {t('notes.enhance.reenhance')}
        </Button>
      )}
    </div>
  )
}
