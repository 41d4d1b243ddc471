import { useEffect, useRef, useState } from 'react'

const SEARCH_DELAY_MS = 150

/** The query to search for: the typed one when the typing pauses, an empty one at once. */
export function useApplied(typed: string): string {
  const wanted = typed.trim()
  const [applied, setApplied] = useState(wanted)
  useEffect(() => {
    if (!wanted) return setApplied('')
    const timer = setTimeout(() => setApplied(wanted), SEARCH_DELAY_MS)
    return () => clearTimeout(timer)
  }, [wanted])
  return wanted && applied
}

interface Results {
  scope: string | null
  items: unknown[] | null
}

/** While a new search loads, the results of the one before stay, so that nothing blinks at every letter. */
export function useLastLoaded<Found extends Results>(found: Found): Found {
  const last = useRef(found)
  useEffect(() => {
    if (found.items) last.current = found
  })
  return found.items || last.current.scope !== found.scope ? found : last.current
}
