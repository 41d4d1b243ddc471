import { isSafeHref } from '@ravvel/markdown'
import {
  type Editor,
  Extension,
  type Extensions,
  InputRule,
  Mark,
  markInputRule,
  type Node,
} from '@tiptap/core'
import { Link } from '@tiptap/extension-link'
import { TaskItem, TaskList } from '@tiptap/extension-list'
import { Placeholder } from '@tiptap/extensions'
import { StarterKit } from '@tiptap/starter-kit'
import { convertListItemToTask } from './checklist'

/** What is typed around words to mark them. The kit's own rules would also take the stars out of "3 * 4 * 5". */
const TYPED_MARKS: Record<string, RegExp[]> = {
  bold: [/(?:^|\s)(\*\*(?!\s)([^*]*[^*\s])\*\*)$/, /(?:^|\s)(__(?!\s)([^_]*[^_\s])__)$/],
  italic: [/(?:^|\s)(\*(?!\s)([^*]*[^*\s])\*)$/, /(?:^|\s)(_(?!\s)([^_]*[^_\s])_)$/],
  strike: [/(?:^|\s)(~~(?!\s)([^~]*[^~\s])~~)$/],
  code: [/(?<!`)(`(?!\s)([^`]*[^`\s])`)$/],
}

/** The lines of a pasted table keep their tabs. */
const tabbedParagraph = (paragraph: Node) =>
  paragraph.extend({
    parseHTML: () => [{ tag: 'p[data-tabs]', preserveWhitespace: 'full' }, { tag: 'p' }],
  })

const Kit = StarterKit.extend({
  addExtensions() {
    return this.parent!().map((extension) => {
      if (extension.name === 'paragraph') return tabbedParagraph(extension as Node)
      const signs = TYPED_MARKS[extension.name]
      if (!signs || !(extension instanceof Mark)) return extension
      return extension.extend({
        addInputRules() {
          return signs.map((find) => markInputRule({ find, type: this.type }))
        },
      })
    })
  },
})

export const markdownEditorExtensions = (placeholder: () => string): Extensions => [
  Kit.configure({ heading: { levels: [1, 2, 3] }, underline: false, link: false }),
  TaskList,
  // Its own rule for boxes would also wrap paragraphs inside items.
  TaskItem.extend({ addInputRules: () => [] }).configure({
    nested: true,
    a11y: { checkboxLabel: (node) => node.firstChild?.textContent || ' ' },
  }),
  Link.configure({
    openOnClick: false,
    isAllowedUri: (url, { defaultValidate }) => isSafeHref(url) && defaultValidate(url),
  }),
  Placeholder.configure({ placeholder }),
  markdownShortcuts,
  listTabTrap,
  textDirection,
]

/** The signs of lists and quotes stand where their text begins. */
const textDirection = Extension.create({
  name: 'ravvelTextDirection',
  addGlobalAttributes: () => [
    {
      types: ['bulletList', 'orderedList', 'taskList', 'blockquote'],
      attributes: { dir: { default: 'auto', parseHTML: () => 'auto' } },
    },
  ],
})

/** A box typed at the start of a line makes it an item to tick. */
const markdownShortcuts = Extension.create({
  name: 'ravvelMarkdownShortcuts',
  priority: 1000,
  addInputRules: () => [
    new InputRule({
      find: /^\s*\[([ xX]?)\]\s$/,
      handler({ state, range, match, chain }) {
        const checked = /x/i.test(match[1] ?? '')
        const $from = state.doc.resolve(range.from)
        const around = $from.depth > 1 ? $from.node(-1).type.name : ''
        if (around === 'taskItem' || (around === 'listItem' && $from.index(-1) > 0)) return null
        if (around === 'listItem') {
          state.tr.delete(range.from, range.to)
          convertListItemToTask(state.tr, range.from, checked)
        } else {
          chain().deleteRange(range).toggleTaskList().updateAttributes('taskItem', { checked }).run()
        }
      },
    }),
  ],
})

/** Inside a list, Tab never takes the focus away, even where nothing can be indented further. */
const listTabTrap = Extension.create({
  name: 'ravvelListTabTrap',
  priority: 50,
  addKeyboardShortcuts() {
    return { Tab: () => isInList(this.editor), 'Shift-Tab': () => isInList(this.editor) }
  },
})

const isInList = (editor: Editor) => editor.isActive('listItem') || editor.isActive('taskItem')
