import { type Block, docToMarkdown, type Written } from '@ravvel/markdown'
import type { Node } from '@tiptap/pm/model'

/** Nodes never change, so what was written for one holds as long as it stands: a key costs only its own block. */
export class MarkdownWriter {
  #plain = new WeakMap<Node, Block>()
  #written: Written = new WeakMap()

  write(doc: Node): string {
    return docToMarkdown({ type: 'doc', content: doc.children.map(this.#plainOf) }, this.#written)
  }

  /** Writes all blocks while nobody waits, so that the first key finds them written. */
  prepare(doc: Node): void {
    let next = 0
    const go = (idle: IdleDeadline) => {
      while (next < doc.childCount && idle.timeRemaining() > 1) {
        docToMarkdown(this.#plainOf(doc.child(next++)), this.#written)
      }
      if (next < doc.childCount) requestIdleCallback(go)
    }
    requestIdleCallback(go)
  }

  #plainOf = (node: Node): Block => {
    let plain = this.#plain.get(node)
    if (!plain) {
      plain = {
        type: node.type.name,
        attrs: node.attrs,
        text: node.text,
        marks: node.marks.map((mark) => ({ type: mark.type.name, attrs: mark.attrs })),
        content: node.children.map(this.#plainOf),
      } as unknown as Block
      this.#plain.set(node, plain)
    }
    return plain
  }
}
