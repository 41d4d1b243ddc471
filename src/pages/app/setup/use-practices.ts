import { useEffect, useState } from 'react'
import type { PracticeEvent, PracticeKind } from '../../../shared/records/setup'
import { ravvel } from '../../kit/bridge'

export interface Practices {
  /** What became of each; absent until something was said. */
  results: Partial<Record<PracticeKind, PracticeEvent>>
  /** The person has been to the second one. */
  isListSeen: boolean
  leaveList: () => void
  retry: (kind: PracticeKind) => void
}

export function usePractices(): Practices {
  const [results, setResults] = useState<Practices['results']>({})
  const [isListSeen, setListSeen] = useState(false)
  const set = (kind: PracticeKind, result?: PracticeEvent) =>
    setResults((before) => ({ ...before, [kind]: result }))

  useEffect(() => ravvel.setup.onPractice((event) => set(event.practice, event)), [])
  return { results, isListSeen, leaveList: () => setListSeen(true), retry: (kind) => set(kind) }
}
