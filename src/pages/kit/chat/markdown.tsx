import { Fragment, type ReactNode } from 'react'
import { type ChatBlock, parseChatMarkdown } from './parse'

/** An answer with its headings, lists and emphasis. Everything in it is drawn as text, never as HTML. */
export const ChatMarkdown = ({ text }: { text: string }) => (
  <div className="chat-text selectable" dir="auto">
    {parseChatMarkdown(text).map((block, place) => (
      <Block key={place} block={block} />
    ))}
  </div>
)

function Block({ block }: { block: ChatBlock }) {
  if (block.kind === 'code') {
    return (
      <pre data-lang={block.lang || undefined}>
        <code>{block.code}</code>
      </pre>
    )
  }
  if (block.kind === 'heading') return <h4>{inline(block.text)}</h4>
  if (block.kind === 'paragraph') {
    return (
      <p>
        {block.lines.map((line, place) => (
          <Fragment key={place}>
            {place > 0 && <br />}
            {inline(line)}
          </Fragment>
        ))}
      </p>
    )
  }
  const List = block.kind === 'bullets' ? 'ul' : 'ol'
  return (
    <List>
      {block.items.map((item, place) => (
        <li key={place}>{inline(item)}</li>
      ))}
    </List>
  )
}

type Layer = [pattern: RegExp, draw: (text: string) => ReactNode]

/** Each layer formats what the ones before it have left. */
const LAYERS: Layer[] = [
  [/`([^`\n]+)`/, (text) => <code>{text}</code>],
  [/\*\*([^*\s](?:[^\n]*?[^*\s])?)\*\*/, (text) => <strong>{inline(text, 2)}</strong>],
  [/\*([^*\s](?:[^*\n]*[^*\s])?)\*/, (text) => <em>{text}</em>],
]

function inline(text: string, depth = 0): ReactNode {
  const layer = LAYERS[depth]
  if (!layer) return text
  const [pattern, draw] = layer
  // Every other part is what the pattern found.
  return text
    .split(pattern)
    .map((part, place) => <Fragment key={place}>{place % 2 ? draw(part) : inline(part, depth + 1)}</Fragment>)
}
