import './titles.css'
import { type KeyboardEvent, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useSavedField } from '../../kit/saved-field'
import { useFading } from '../../kit/use-fading'

const LONGEST_SHOWN = 56
const LONGEST_TITLE = 200
const UNDO_MS = 6000

/** The title on one line, cut between words where that leaves enough of it. */
export function clipTitle(title: string, longest = LONGEST_SHOWN): string {
  const line = title.replace(/\s+/g, ' ').trim()
  if (line.length <= longest) return line
  const blank = line.lastIndexOf(' ', longest - 1)
  return `${line.slice(0, blank > 20 ? blank : longest - 1).replace(/[\s.,;:…]+$/, '')}…`
}

interface FieldProps {
  value: string
  onSave: (title: string) => void
  onCancel: () => void
  test?: string
}

/** A title that is being changed where it stands. Leaving the field saves, too. */
export function ListenTitleField({ value, onSave, onCancel, test = 'listen-title-field' }: FieldProps) {
  const [text, setText] = useState(value)
  const isDone = useRef(false)
  const finish = (save: boolean) => {
    if (isDone.current) return
    isDone.current = true
    if (save && text !== value) onSave(text)
    else onCancel()
  }
  useSavedField(text !== value, () => text !== value && finish(true))
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    const { key, nativeEvent } = event
    if (nativeEvent.isComposing || (key !== 'Enter' && key !== 'Escape')) return
    event.preventDefault()
    finish(key === 'Enter')
  }
  return (
    <input
      className="listen-title-field"
      type="text"
      dir="auto"
      value={text}
      maxLength={LONGEST_TITLE}
      spellCheck={false}
      aria-label={t('listen.rename.field')}
      data-test={test}
      // biome-ignore lint/a11y/noAutofocus: the person has just asked to type here.
      autoFocus
      onFocus={(event) => event.target.select()}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      onClick={(event) => event.stopPropagation()}
      onBlur={() => finish(true)}
    />
  )
}

interface Titled {
  id: string
  title: string
  /** The title that it came with, when the person has given it another. */
  originalTitle: string | null
}

/** Gives items other titles, an empty one standing for the first, and offers for a moment to undo it. */
export function useRename(onRenamed: (item: Titled) => void, onFailure: (message: string) => void) {
  const [offer, setOffer] = useFading<{ id: string; undo: string }>(UNDO_MS)

  async function rename(item: Titled, title: string): Promise<void> {
    const answer = await ravvel.listen.rename(item.id, title).catch(() => null)
    if (!answer?.ok) return onFailure(answer?.message || t('listen.rename.failed'))
    const undo = item.originalTitle ? item.title : ''
    setOffer(answer.title === item.title ? null : { id: item.id, undo })
    onRenamed({ id: item.id, title: answer.title, originalTitle: answer.originalTitle })
  }

  async function undo(): Promise<void> {
    if (!offer) return
    setOffer(null)
    const answer = await ravvel.listen.rename(offer.id, offer.undo).catch(() => null)
    if (!answer?.ok) return onFailure(t('listen.rename.failed'))
    onRenamed({ id: offer.id, title: answer.title, originalTitle: answer.originalTitle })
  }

  const toast = offer && (
    <div className="listen-renamed" role="status" data-test="listen-renamed">
      {t('listen.rename.done')}
      <Button small look="quiet" test="listen-rename-undo" onClick={undo}>
        {t('listen.rename.undo')}
      </Button>
    </div>
  )
  return { rename, toast }
}
