import { useLayoutEffect, useRef, useState } from 'react'
import type { Refusal } from '../../../shared/records/result'

/** What was done, or why it wasn't. */
export interface Message {
  text: string
  ok: boolean
  action?: { label: string; run: () => void }
}

export interface Messages {
  message: Message | null
  /** Replaces the one that shows. What went well goes by itself; a failure stays. */
  say: (message: Message | null) => void
  /** Waits for a change; should it be refused or fail, says why and answers null. */
  attempt: <Done>(
    change: Promise<({ ok: true } & Done) | Refusal>,
    failure: string,
  ) => Promise<({ ok: true } & Done) | null>
}

const SHOWN_MS = 4000
const SHOWN_WITH_ACTION_MS = 7000

/**
 * The one line in which the screen says such things. It is about what is open, and goes with it: an answer that comes
 * later says nothing any more.
 */
export function useMessages(about: string | null): Messages {
  const [message, setMessage] = useState<Message | null>(null)
  const timer = useRef<number>(undefined)
  const current = useRef<{ about: string | null } | null>(null)
  useLayoutEffect(() => {
    current.current = { about }
    return () => {
      current.current = null
      clearTimeout(timer.current)
      setMessage(null)
    }
  }, [about])

  function say(next: Message | null): void {
    if (current.current?.about !== about) return
    clearTimeout(timer.current)
    setMessage(next)
    if (!next?.ok) return
    const shown = next.action ? SHOWN_WITH_ACTION_MS : SHOWN_MS
    timer.current = window.setTimeout(() => setMessage(null), shown)
  }

  return {
    message,
    say,
    async attempt(change, failure) {
      const answer = await change.catch((): Refusal => ({ ok: false, message: failure }))
      if (answer.ok) return answer
      say({ text: answer.message || failure, ok: answer.cancelled === true })
      return null
    },
  }
}
