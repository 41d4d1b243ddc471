import { useState } from 'react'
import { t } from '../../../../shared/i18n'
import { useSavedField } from '../../../kit/saved-field'

interface Props {
  title: string
  /** What the note is called while it has no title. */
  fallback: string
  /** Absent where the title can only be read. */
  onRename?: (title: string) => Promise<void>
  test?: string
}

const LONGEST_TITLE = 200

/** The title is changed where it stands, and kept when the person leaves it. */
export function NoteTitleField({ title, fallback, onRename, test = 'note-title' }: Props) {
  /** What somebody is making of it: whatever it is called elsewhere meanwhile, this stays. */
  const [typed, setTyped] = useState<string | null>(null)
  async function save() {
    const wanted = typed?.trim()
    setTyped(null)
    if (wanted && wanted !== title) await onRename?.(wanted)
  }
  useSavedField(typed !== null, save)
  if (!onRename) {
    return (
      <h1 className="note-title" dir="auto" data-test={test}>
        {title || fallback}
      </h1>
    )
  }
  return (
    <textarea
      rows={1}
      className="note-title"
      dir="auto"
      value={typed ?? title}
      placeholder={fallback}
      aria-label={t('notes.titleAriaLabel')}
      maxLength={LONGEST_TITLE}
      spellCheck={false}
      data-test={test}
      onChange={(event) => setTyped(event.target.value.replace(/\s*\n\s*/g, ' '))}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        event.currentTarget.blur()
      }}
      onBlur={save}
    />
  )
}
