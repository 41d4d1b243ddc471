import './grouped-list.css'
import type { ComponentProps, ReactNode } from 'react'
import type { ListEntry } from './row-groups'
import { VirtualList } from './virtual-list'

interface Props<Item, Group>
  extends Pick<ComponentProps<typeof VirtualList>, 'label' | 'hasMore' | 'onEnd' | 'memoryKey' | 'test'> {
  /** What `groupRows` made of the items; keep it while they are the same. */
  entries: Array<ListEntry<Item, Group>>
  heading?: (group: Group) => ReactNode
  /** About how high a row is that was never drawn. */
  rowHeight: number
  /** Draws what an item is, mostly a `ListRow`. */
  draw: (item: Item) => ReactNode
}

const FIRST_HEADING = 26
const HEADING = 50

/** A list of any length whose rows lie in cards, each under its heading. */
export function GroupedList<Item, Group>(props: Props<Item, Group>) {
  const { entries, heading, rowHeight, draw, ...rest } = props
  return (
    <VirtualList
      rows={entries}
      estimate={(entry) => (entry.kind === 'row' ? rowHeight : entry.first ? FIRST_HEADING : HEADING)}
      draw={(entry) =>
        entry.kind === 'group' ? (
          <h2 className="list-heading" data-first={entry.first || undefined}>
            {heading?.(entry.group)}
          </h2>
        ) : (
          <div
            className="list-card"
            data-top={entry.top || undefined}
            data-bottom={entry.bottom || undefined}
          >
            {draw(entry.item)}
          </div>
        )
      }
      {...rest}
    />
  )
}
