import { useEffect, useState } from 'react'
import { midnight } from './times'

const LOOK_MS = 60_000

/** Draws again when a new day has begun, so that "Today" is true also in a window that stayed open overnight. */
export function useToday(): void {
  const [, setToday] = useState(() => midnight(Date.now()))
  useEffect(() => {
    const timer = setInterval(() => setToday(midnight(Date.now())), LOOK_MS)
    return () => clearInterval(timer)
  }, [])
}
