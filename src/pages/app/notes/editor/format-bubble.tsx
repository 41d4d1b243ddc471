/*
 * Floats a toolbar of marks and blocks over the selected text of an editable editor. Visibility
 * and pressed buttons are read from the editor at each transaction, but React renders again only
 * when the answer differs. The position skips React: it is written straight to the bar's style at
 * each transaction and window resize. A button adds its toggle to a command chain that first
 * returns the focus to the editor.
 */
import './format-bubble.css'
import { type ChainedCommands, type Editor, posToDOMRect } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { type MessageKey, t } from '../../../../shared/i18n'
import { Icon, type IconName } from '../../../kit/icons'
import { scrollerOf } from '../../../kit/virtual-list'

/**
 * The name and attrs ask the editor whether the format is active, while toggle only extends a
 * chain that the caller runs.
 */
interface Format {
  icon: IconName
  label: MessageKey
  /** The node or mark that it makes. */
  name: string
  attrs?: object
  toggle: (chain: ChainedCommands) => ChainedCommands
}

const MARKS: Format[] = [
  { icon: 'bold', label: 'notes.editor.format.bold', name: 'bold', toggle: (it) => it.toggleBold() },
  { icon: 'italic', label: 'notes.editor.format.italic', name: 'italic', toggle: (it) => it.toggleItalic() },
  {
    icon: 'strikethrough',
    label: 'notes.editor.format.strikethrough',
    name: 'strike',
    toggle: (it) => it.toggleStrike(),
  },
  { icon: 'code', label: 'notes.editor.format.code', name: 'code', toggle: (it) => it.toggleCode() },
]

const BLOCKS: Format[] = [
  {
    icon: 'heading',
    label: 'notes.editor.format.heading',
    name: 'heading',
    attrs: { level: 2 },
    // The level has to equal the one in attrs. In a heading of level 1 the button is not pressed,
    // and using it makes level 2.
    toggle: (it) => it.toggleHeading({ level: 2 }),
  },
  {
    icon: 'bulletedList',
    label: 'notes.editor.format.bulletedList',
    name: 'bulletList',
    toggle: (it) => it.toggleBulletList(),
  },
  {
    icon: 'numberedList',
    label: 'notes.editor.format.numberedList',
    name: 'orderedList',
    toggle: (it) => it.toggleOrderedList(),
  },
  {
    icon: 'checklist',
    label: 'notes.editor.format.checklist',
    name: 'taskList',
    toggle: (it) => it.toggleTaskList(),
  },
]

const GAP = 8

/** The formats of the selected text, above it. */
export function FormatBubble({ editor }: { editor: Editor }) {
  const bar = useRef<HTMLDivElement>(null)
  const shown = useEditorState(editor, () => hasSelectedText(editor))
  // A layout effect, so that the bar is placed before it is first painted. It depends on shown
  // because the bar element exists only then.
  useLayoutEffect(() => {
    if (!shown) return
    // A transaction can empty the selection before React has removed the bar, so both are checked
    // at each call.
    const place = () => bar.current && hasSelectedText(editor) && placeAbove(bar.current, editor)
    place()
    editor.on('transaction', place)
    window.addEventListener('resize', place)
    return () => {
      editor.off('transaction', place)
      window.removeEventListener('resize', place)
    }
  }, [editor, shown])

  if (!shown) return null
  return (
    <div ref={bar} className="format-bubble" role="toolbar" aria-label={t('notes.editor.format.toolbar')}>
      <FormatButtons editor={editor} formats={MARKS} />
      <span className="format-bubble-rule" />
      <FormatButtons editor={editor} formats={BLOCKS} />
    </div>
  )
}

function FormatButtons({ editor, formats }: { editor: Editor; formats: Format[] }) {
  // One digit for each format, in their order: bold and code active gives "1001". A string
  // compares by value, whereas a fresh array would look like a change at every read.
  const pressed = useEditorState(editor, () =>
    formats.map(({ name, attrs }) => (editor.isActive(name, attrs) ? '1' : '0')).join(''),
  )
  return formats.map(({ icon, label, toggle }, place) => {
    const run = () => toggle(editor.chain().focus()).run()
    return (
      <button
        key={icon}
        type="button"
        className="icon-button"
        title={t(label)}
        aria-label={t(label)}
        aria-pressed={pressed[place] === '1'}
        // The press would take the selection away, and the click follows it.
        onMouseDown={(event) => {
          event.preventDefault()
          // A mouse press acts here. The click handler acts only at detail 0, which a click from
          // the keyboard has, so one mouse press doesn't toggle twice.
          if (event.button === 0) run()
        }}
        onClick={(event) => event.detail === 0 && run()}
      >
        <Icon name={icon} />
      </button>
    )
  })
}

/** Draws again only when the answer changes, not at every key. */
function useEditorState<Answer extends string | boolean>(editor: Editor, read: () => Answer): Answer {
  return useSyncExternalStore((changed) => {
    editor.on('transaction', changed)
    return () => {
      editor.off('transaction', changed)
    }
  }, read)
}

function hasSelectedText(editor: Editor): boolean {
  const { selection, doc } = editor.state
  if (selection.empty || !editor.isEditable || selection instanceof NodeSelection) return false
  if (selection.$head.parent.type.spec.code) return false
  // The space between blocks keeps their words apart, and a selection of nothing but spaces or
  // empty lines counts as no text.
  return doc.textBetween(selection.from, selection.to, ' ').trim() !== ''
}

/** Below the selection where there is no room above it. */
function placeAbove(bar: HTMLElement, editor: Editor): void {
  const { from, to } = editor.state.selection
  const text = posToDOMRect(editor.view, from, to)
  // The measured rectangles are relative to the window, but the style is relative to the offset
  // parent, so its corner is subtracted.
  const frame = bar.offsetParent!.getBoundingClientRect()
  const top = text.top - GAP - bar.offsetHeight
  // With the text at 100 and a bar 36 high, top is 100 - 8 - 36 = 56. If the scroller begins at
  // 60, the bar would be cut off and goes below.
  const fits = top >= Math.max(0, scrollerOf(bar).getBoundingClientRect().top)
  const left = (text.left + text.right - bar.offsetWidth) / 2 - frame.left
  bar.style.top = `${(fits ? top : text.bottom + GAP) - frame.top}px`
  // Keeps the bar inside the frame: in one 300 wide, a bar of 200 gets at most 100. If the bar is
  // wider than the frame, the outer max makes it start at 0.
  bar.style.left = `${Math.max(0, Math.min(left, frame.width - bar.offsetWidth))}px`
}
