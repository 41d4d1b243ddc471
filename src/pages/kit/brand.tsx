import type { CSSProperties } from 'react'

/** Top and bottom of each bar on a grid of 24; the mark is symmetric about the middle one. */
const BARS: Array<[top: number, bottom: number]> = [
  [3, 17],
  [12, 21],
  [7.5, 19],
  [12, 21],
  [3, 17],
]

export function BrandMark({ size = 20, tone }: { size?: number; tone?: string }) {
  const style: CSSProperties = { width: size, height: size, borderRadius: size * 0.3, background: tone }
  return (
    <span className="brand-mark" style={style} aria-hidden="true">
      <FiveBars size={size * 0.72} />
    </span>
  )
}

function FiveBars({ size }: { size: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">
      {BARS.map(([top, bottom], place) => (
        <rect key={place} x={1.6 + place * 4.5} y={top} width={2.8} height={bottom - top} rx={1.4} />
      ))}
    </svg>
  )
}
