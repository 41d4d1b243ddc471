import { useEffect } from 'react'
import { useFading } from './use-fading'

/** Left there, it would be read a second time, beside what it tells of. */
const SAID_MS = 3000

/** Tells screen readers, once for each text, what others see. */
export function Announcement({ text }: { text: string }) {
  const [said, say] = useFading<string>(SAID_MS)
  useEffect(() => {
    if (text) say(text)
  }, [text])
  return (
    <span className="visually-hidden" role="status">
      {/* Another element each time: of a changed text, only what differs would be said. */}
      <span key={said}>{said}</span>
    </span>
  )
}
