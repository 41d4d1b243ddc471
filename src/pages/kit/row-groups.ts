export type ListEntry<Item, Group> =
  | { kind: 'group'; key: string; group: Group; first: boolean }
  /** The rows of a group join into one card, of which these are the first and the last. */
  | { kind: 'row'; key: string; item: Item; top: boolean; bottom: boolean }

/**
 * Puts a heading above the items of each group; without `groupOf` they all form one card. `groupOf` is told the group
 * of the item before, which answers faster for most of a long list.
 */
export function groupRows<Item, Group>(
  items: Item[],
  keyOf: (item: Item) => string,
  groupOf?: (item: Item, before: Group | undefined) => Group,
): Array<ListEntry<Item, Group>> {
  const entries: Array<ListEntry<Item, Group>> = []
  let before: Group | undefined
  for (const item of items) {
    const key = keyOf(item)
    const group = groupOf?.(item, before)
    const last = entries.at(-1)
    const top = !last || group !== before
    if (top && last?.kind === 'row') last.bottom = true
    if (top && groupOf) entries.push({ kind: 'group', key: `group:${key}`, group: group!, first: !last })
    entries.push({ kind: 'row', key, item, top, bottom: false })
    before = group
  }
  const last = entries.at(-1)
  if (last?.kind === 'row') last.bottom = true
  return entries
}
