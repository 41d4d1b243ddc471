/** Where a place in a text is heard: the chunk, and the share of its sound to skip. */
export interface HeardPlace {
  index: number
  fraction: number
}

export function seekTo(chunks: readonly { start: number; end: number }[], position: number): HeardPlace {
  const index = Math.max(
    0,
    chunks.findLastIndex(({ start }) => start <= position),
  )
  const chunk = chunks[index]
  if (!chunk) return { index: 0, fraction: 0 }
  // Between two chunks nothing is spoken.
  if (position >= chunk.end && chunks[index + 1]) return { index: index + 1, fraction: 0 }
  const fraction = (position - chunk.start) / Math.max(1, chunk.end - chunk.start)
  return { index, fraction: Math.min(1, Math.max(0, fraction)) }
}

/** Where an item goes on: one that was heard to its end begins anew. */
export const leftAt = (item: { finishedAt: number | null; positionChars: number }): number =>
  item.finishedAt === null ? item.positionChars : 0
