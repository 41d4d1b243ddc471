import { useEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { OpenedListenItem } from '../../../shared/records/listen'
import type { Refusal } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'

/** An item as it was opened, or why it couldn't be. */
type OpenAnswer = ({ ok: true } & OpenedListenItem) | Refusal

export interface Opened {
  /** Null while it is being prepared. */
  answer: OpenAnswer | null
  /** Differs for each answer, so that every one gets a player of its own. */
  time: number
  /** Whether the person asked for the place where it is open, and didn't just open the item. */
  jumped: boolean
  again: () => void
  /** Opens another place of a book. What shows stays until that has come, and `wantsPlay` is asked then. */
  jump: (at: number, wantsPlay: () => boolean) => void
  retitle: (id: string, title: string, originalTitle: string | null) => void
}

export function useOpened(id: string | null): Opened {
  const [shown, setShown] = useState<{ answer: OpenAnswer | null; time: number; jumped: boolean }>(NOTHING)
  const times = useRef(0)

  async function open(at?: number, wantsPlay = () => false): Promise<void> {
    const time = ++times.current
    if (at === undefined) setShown(NOTHING)
    if (!id) return
    const answer = await ravvel.listen.open(id, at, wantsPlay()).catch(() => failed())
    if (time !== times.current) return
    const current = answer.ok ? { ...answer, autoplay: wantsPlay() } : answer
    setShown({ answer: current, time, jumped: at !== undefined })
  }
  useEffect(() => {
    open()
    return () => {
      times.current++
    }
  }, [id])

  // The service still reads a long book: its chapters and its length grow, and the player stays.
  const { answer, time } = shown
  const growing = answer?.ok && answer.book?.processing ? answer.book : null
  useEffect(() => {
    if (!id || !growing) return
    let timer: ReturnType<typeof setTimeout>
    const look = async () => {
      const now = await ravvel.listen.open(id, growing.sectionStart).catch(() => failed())
      if (time !== times.current) return
      if (!now.ok || !now.book) return wait()
      const { sectionIndex, sectionStart, positionChars } = growing
      const book = { ...now.book, sectionIndex, sectionStart, positionChars }
      setShown((it) => (it.time === time && it.answer?.ok ? { ...it, answer: { ...it.answer, book } } : it))
    }
    const wait = () => {
      timer = setTimeout(look, GROWS_MS)
    }
    wait()
    return () => clearTimeout(timer)
  }, [growing])

  return {
    ...shown,
    again: () => open(),
    jump: open,
    retitle: (renamed, title, originalTitle) =>
      setShown((now) => {
        if (!now.answer?.ok || now.answer.entry.id !== renamed) return now
        const entry = { ...now.answer.entry, title, originalTitle }
        return { ...now, answer: { ...now.answer, entry } }
      }),
  }
}

const GROWS_MS = 3000
const failed = () => ({ ok: false, message: t('listen.open.error') }) as const
const NOTHING = { answer: null, time: 0, jumped: false }
