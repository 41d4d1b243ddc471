/*
 * Shows a note's Markdown as a static view first and swaps in the live editor once it is built.
 * SharedText then carries the text both ways: a new value goes in through take, and what people
 * write comes out through onChange. The effect events read the latest props, so the editor is
 * built once per mount, and later props reach it through the effects.
 */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { createEditor, writeAtEnd } from './create-editor'
import { FormatBubble } from './format-bubble'
import type { MarkdownEditorProps } from './markdown-editor'
import { StaticMarkdownView } from './markdown-view'
import { SharedText } from './shared-text'

/** The text can be read at once, and be written into as soon as the editor stands behind it. */
export default function EditorArea(props: MarkdownEditorProps) {
  const { value, readOnly = false, autoFocus = false, placeholder = '' } = props
  const [text, setText] = useState<SharedText | null>(null)
  const changed = useEffectEvent((markdown: string) => props.onChange?.(markdown))
  const blurred = useEffectEvent(() => props.onBlur?.())
  const hint = useEffectEvent(() => props.placeholder ?? '')
  const create = useEffectEvent(() => {
    const editor = createEditor({
      value,
      readOnly,
      placeholder: () => hint(),
      label: () => hint() || t('notes.editor.placeholder'),
      onBlur: () => blurred(),
    })
    return new SharedText(editor, value, (markdown) => changed(markdown))
  })

  useEffect(() => {
    let made: SharedText | null = null
    let timer = 0
    // A long note takes a moment: it is on the screen before its editor is built.
    const frame = requestAnimationFrame(() => {
      // A frame callback runs before the paint, so the timer puts the slow build after it.
      timer = window.setTimeout(() => {
        made = create()
        setText(made)
      })
    })
    // Unmounting can come before the frame, before the timer or after the build, so each stage is
    // undone; end also destroys the editor.
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      made?.end()
    }
  }, [])

  const editor = text?.editor
  // Kept the same between renders, as a new ref function would make React unmount and mount the
  // editor each time.
  const mount = useCallback(
    (element: HTMLDivElement) => {
      editor?.mount(element)
      return () => editor?.unmount()
    },
    [editor],
  )
  useEffect(() => {
    if (editor && autoFocus) writeAtEnd(editor)
  }, [editor])
  useEffect(() => text?.take(value), [text, value])
  // The false keeps this from being announced as an update of the text.
  useEffect(() => editor?.setEditable(!readOnly, false), [editor, readOnly])
  useEffect(() => {
    // The transaction changes no text; it only makes the editor ask for its placeholder again.
    editor?.view.dispatch(editor.state.tr.setMeta('ravvelPlaceholder', placeholder))
  }, [editor, placeholder])

  if (!editor) return <StaticMarkdownView value={value} placeholder={placeholder} />
  return (
    <>
      <div ref={mount} className="rv-mdedit-area" />
      {!readOnly && <FormatBubble editor={editor} />}
    </>
  )
}
