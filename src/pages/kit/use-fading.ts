import { useEffect, useRef, useState } from 'react'

/** Something that is said for a moment, and then goes by itself; null takes it away at once. */
export function useFading<Value>(ms: number): [value: Value | null, show: (value: Value | null) => void] {
  const [value, setValue] = useState<Value | null>(null)
  const timer = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])
  return [
    value,
    (next) => {
      clearTimeout(timer.current)
      setValue(next)
      timer.current = window.setTimeout(() => setValue(null), ms)
    },
  ]
}
