import { lazy, Suspense } from 'react'
import { StaticMarkdownView } from './markdown-view'

export interface MarkdownEditorProps {
  /** Markdown. A text that the editor handed out earlier changes nothing, so it can lag behind. */
  value: string
  onChange?: (markdown: string) => void
  onBlur?: () => void
  readOnly?: boolean
  placeholder?: string
  /** Puts the caret at the end of the text. */
  autoFocus?: boolean
  className?: string
  testId?: string
}

// The editor weighs as much as the rest of the window, and is needed only once a note opens.
const EditorArea = lazy(() => import('./editor-area'))

/** Where people write in notes: rich text on the screen, Markdown for everybody else. */
export function MarkdownEditor(props: MarkdownEditorProps) {
  const { value, placeholder, className, testId } = props
  return (
    <div
      className={className ? `rv-mdedit ${className}` : 'rv-mdedit'}
      data-test={testId}
      data-placeholder={placeholder || undefined}
    >
      <Suspense fallback={<StaticMarkdownView value={value} placeholder={placeholder} />}>
        <EditorArea {...props} />
      </Suspense>
    </div>
  )
}
