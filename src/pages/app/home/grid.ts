import type { CSSProperties } from 'react'

/** How many columns a grid of cards has where there is room for them. */
export const columns = (count: number): CSSProperties => ({ '--columns': count }) as CSSProperties
