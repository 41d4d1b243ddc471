/*
 * Builds one self-contained HTML page from a note. The Markdown becomes a tree, forPaper() copies
 * that tree with addresses written out after its links, and docToHtml() renders the copy. The
 * title and the spoken lines bypass the Markdown and are escaped here instead.
 */
import {
  type Block,
  type Doc,
  docToHtml,
  escapeHtml,
  type Inline,
  type Item,
  markdownToDoc,
} from '@ravvel/markdown'
import { t } from '../../shared/i18n'

/**
 * A note as a page to print, with its title on top unless the text begins with it. What was said follows as it is:
 * three hours of it are too long to look for Markdown in them.
 */
export function noteHtml(title: string, markdown: string, said: string[] = []): string {
  const { content } = markdownToDoc(markdown)
  const [first] = content
  // The level of the heading doesn't matter, but its text must match exactly. An empty note has no
  // first block and gets the title.
  const hasTitle = first?.type === 'heading' && textOf(first.content) === title
  const doc: Doc = { type: 'doc', content: content.map(forPaper) }
  const heading = hasTitle ? '' : `<h1>${escapeHtml(title)}</h1>`
  // The lines share one paragraph; they stay apart only because the style for `p` has
  // `white-space: pre-line`.
  const transcript = said.length
    ? `<h2>${escapeHtml(t('main.notes.transcriptHeading'))}</h2><p>${escapeHtml(said.join('\n'))}</p>`
    : ''
  // The policy lets nothing load, neither scripts, images nor fonts, so the styles have to stay
  // inline.
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
</head>
<body>${heading}${docToHtml(doc)}${transcript}</body>
</html>`
}

const textOf = (nodes: Inline[] = []) =>
  nodes.map((node) => (node.type === 'text' ? node.text : ' ')).join('')

/** Nobody can click on paper, so links say where they lead. */
function forPaper<Node extends Block | Item>(node: Node): Node {
  switch (node.type) {
    case 'horizontalRule':
    case 'codeBlock':
      return node
    case 'paragraph':
    case 'heading':
      return { ...node, content: node.content?.flatMap(withAddress) }
    default:
      // Lists, items and quotes are walked down to their paragraphs. A new kind of block without
      // content needs a case above, or map() fails here.
      return { ...node, content: (node.content as Array<Block | Item>).map(forPaper) }
  }
}

function withAddress(node: Inline, place: number, line: Inline[]): Inline[] {
  const href = hrefOf(node)
  // A link whose text is partly bold is several nodes with one href, and only the last gets the
  // address. None is added where the text is the address itself, with or without `mailto:`.
  const isWhole =
    !href || hrefOf(line[place + 1]) === href || href.replace(/^mailto:/i, '') === textOf([node])
  return isWhole ? [node] : [node, { type: 'text', text: ` (${href})` }]
}

/**
 * The node may be missing, because withAddress() also asks about the one after the last.
 */
const hrefOf = (node?: Inline) =>
  node?.type === 'text' ? node.marks?.find((mark) => mark.type === 'link')?.attrs.href : undefined

/**
 * `overflow-wrap: anywhere` lets the long addresses that withAddress() adds break at the edge of
 * the paper.
 */
const STYLE = `
body { margin: 0; color: #111; font: 11pt/1.5 system-ui, -apple-system, "Segoe UI", "Noto Sans", "PingFang SC", "Hiragino Sans", "Yu Gothic", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; overflow-wrap: anywhere; }
h1, h2, h3 { margin: 1.2em 0 0.4em; line-height: 1.3; break-after: avoid; }
h1 { margin-top: 0; font-size: 20pt; }
h2 { font-size: 15pt; }
h3 { font-size: 13pt; }
p { margin: 0 0 0.6em; white-space: pre-line; }
ul, ol { margin: 0 0 0.6em; padding-inline-start: 18pt; }
li > p, li > div > p { margin: 0 0 0.2em; }
li ul, li ol { margin: 0; }
[data-type="taskList"] { padding: 0; list-style: none; }
[data-type="taskItem"] { display: flex; gap: 6pt; }
blockquote { margin: 0 0 0.6em; padding-inline-start: 10pt; border-inline-start: 2pt solid #ccc; }
pre, code { font-family: ui-monospace, "SF Mono", Consolas, "DejaVu Sans Mono", monospace; font-size: 10pt; }
pre { white-space: pre-wrap; }
hr { margin: 1.2em 0; border: 0; border-top: 1px solid #bbb; }
a { color: inherit; }
`
