import './write-up.css'
import { typedLines } from '@ravvel/contract/note-text'
import { stripMarkdown } from '@ravvel/markdown'
import { useRef, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { Button, Spinner } from '../../../kit/controls'
import { smoothly } from '../../../kit/motion'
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
  if (stream?.phase === 'analyzing' && lines.length === 0) return t('notes.enhance.phase.analyzing')
  return t(typed?.length ? 'notes.enhance.phase.enhancing' : 'notes.enhance.phase.writing')
}

/** A thought joins the person's own notes, and the next write-up heeds it. */
function Thoughts({ open: { text }, writeUp: { enhance, stream, template } }: Props) {
  const [thought, setThought] = useState('')
  const [hasNew, setHasNew] = useState(false)
  function add() {
    const added = thought.trim()
    if (!added) return
    const before = text.value.trimEnd()
    text.change(before ? `${before}\n${added}` : added)
    text.save()
    setThought('')
    setHasNew(true)
  }
  return (
    <div className="thoughts" data-test="add-thoughts-row">
      <textarea
        rows={1}
        dir="auto"
        value={thought}
        placeholder={t('notes.enhance.addThoughtsPlaceholder')}
        aria-label={t('notes.enhance.addThoughtsAria')}
        data-test="add-thoughts-input"
        onChange={(event) => setThought(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
          event.preventDefault()
          add()
        }}
      />
      {hasNew && enhance && !stream && (
        <Button
          small
          icon="sparkle"
          test="thoughts-reenhance"
          onClick={async () => {
            setHasNew(false)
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
