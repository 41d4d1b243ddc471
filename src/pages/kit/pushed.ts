import { useSyncExternalStore } from 'react'

/**
 * Keeps the newest push from the page's first moment on, since one may come before anything is drawn. Answers the hook
 * that reads it.
 */
export function keepPushed<Value>(subscribe: (take: (value: Value) => void) => unknown, first: Value) {
  const listeners = new Set<() => void>()
  let value = first
  subscribe((next) => {
    value = next
    for (const listener of [...listeners]) listener()
  })
  const listen = (listener: () => void) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  }
  return () => useSyncExternalStore(listen, () => value)
}
