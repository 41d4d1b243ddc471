import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n'

interface Props {
  title: string
  /** What the note is called while it has no title. */
  fallback: string
  /** Absent where the title can only be read. */
  onRename?: (title: string) => void
  test?: string
}

const LONGEST_TITLE = 200

/** The title is changed where it stands, and kept when the person leaves it. */
export function NoteTitleField({ title, fallback, onRename, test = 'note-title' }: Props) {
  const [text, setText] = useState(title)
  useEffect(() => setText(title), [title])
  if (!onRename) {
    return (
      <h1 className="note-title" dir="auto" data-test={test}>
        {title || fallback}
      </h1>
    )
  }
  const leave = () => {
    const wanted = text.trim()
    if (wanted && wanted !== title) onRename(wanted)
    else setText(title)
  }
  return (
    <textarea
      rows={1}
      className="note-title"
      dir="auto"
      value={text}
      placeholder={fallback}
      aria-label={t('notes.titleAriaLabel')}
      maxLength={LONGEST_TITLE}
      spellCheck={false}
      data-test={test}
      onChange={(event) => setText(event.target.value.replace(/\s*\n\s*/g, ' '))}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        event.currentTarget.blur()
      }}
      onBlur={leave}
    />
  )
}
