import { useLayoutEffect, useState } from 'react'
import type { BarPhase } from '../../shared/records/bar'

/** Runs ahead quickly, then ever more slowly, and never arrives by itself. */
function thinkProgressAt(seconds: number): number {
  const passed = Number.isFinite(seconds) && seconds > 0 ? seconds : 0
  return Math.min(0.985, 0.06 + (0.925 * passed) / (passed + 0.5))
}

/** How far the polishing seems to be; null while nothing is polished. */
export function useThinkProgress(phase: BarPhase): number | null {
  const [progress, setProgress] = useState(thinkProgressAt(0))
  // Before the first frame, which would else show where the last polishing ended.
  useLayoutEffect(() => {
    if (phase !== 'polishing') return
    const start = performance.now()
    let frame = 0
    const draw = () => {
      setProgress(thinkProgressAt((performance.now() - start) / 1000))
      frame = requestAnimationFrame(draw)
    }
    draw()
    return () => cancelAnimationFrame(frame)
  }, [phase])
  if (phase === 'inserting') return 1
  return phase === 'polishing' ? progress : null
}
