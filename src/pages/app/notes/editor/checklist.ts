import { Fragment, type Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'

/**
 * Makes one item of a list an item to tick, where `at` lies in the item's first line. The items before and after it
 * stay lists of their own, and keep their numbers.
 */
export function convertListItemToTask(tr: Transaction, at: number, checked: boolean): void {
  const $at = tr.doc.resolve(at)
  const { taskList, taskItem } = tr.doc.type.schema.nodes
  const depth = $at.depth - 1
  const item = $at.node(depth)
  if (depth < 2 || item.type.name !== 'listItem' || !taskList || !taskItem) return

  const list = $at.node(depth - 1)
  const index = $at.index(depth - 1)
  const before = list.content.content.slice(0, index)
  const after = list.content.content.slice(index + 1)
  const start = Number(list.attrs.start) || 1
  const pieces: Node[] = [taskList.create(null, taskItem.create({ checked }, item.content))]
  if (before.length) pieces.unshift(list.type.create(list.attrs, before))
  if (after.length) {
    const attrs = list.type.name === 'orderedList' ? { ...list.attrs, start: start + index + 1 } : list.attrs
    pieces.push(list.type.create(attrs, after))
  }
  const from = $at.before(depth - 1)
  tr.replaceWith(from, from + list.nodeSize, Fragment.from(pieces))
  // Past the start of the list, of its item and of the line.
  const caret = from + (before.length ? pieces[0]!.nodeSize : 0) + 3
  tr.setSelection(TextSelection.create(tr.doc, caret))
}
