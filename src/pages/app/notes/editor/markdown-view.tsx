import './markdown.css'
import { markdownToHtml } from '@ravvel/markdown'
import { useMemo } from 'react'

interface ViewProps {
  value: string
  className?: string
  testId?: string
}

/** A note's text to read. The HTML is made of other people's texts, so it holds only what the writer of it knows. */
export function MarkdownView({ value, className, testId }: ViewProps) {
  const html = useMemo(() => ({ __html: markdownToHtml(value, { interactive: false }) }), [value])
  return (
    <div
      className={className ? `rv-md ${className}` : 'rv-md'}
      data-test={testId}
      dangerouslySetInnerHTML={html}
    />
  )
}

/** What the editor will look like, for as long as there is none. */
export function StaticMarkdownView({ placeholder, ...view }: ViewProps & { placeholder?: string }) {
  if (view.value.trim()) return <MarkdownView {...view} />
  return (
    <div className={view.className ? `rv-md ${view.className}` : 'rv-md'} data-test={view.testId}>
      <p className="is-editor-empty" data-placeholder={placeholder} />
    </div>
  )
}
