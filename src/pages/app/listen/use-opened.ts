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
  /** Opens another place of a book. What shows stays until that has come. */
  jump: (at: number, autoplay: boolean) => void
  retitle: (id: string, title: string, originalTitle: string | null) => void
}

export function useOpened(id: string | null): Opened {
  const [shown, setShown] = useState<{ answer: OpenAnswer | null; time: number; jumped: boolean }>(NOTHING)
  const times = useRef(0)
  /** A jump that is still on its way was to play: the next one, which overtakes it, is as well. */
  const goesOn = useRef(false)

  async function open(at?: number, play = false): Promise<void> {
    const time = ++times.current
    const autoplay = play || (at !== undefined && goesOn.current)
    goesOn.current = autoplay
    if (at === undefined) setShown(NOTHING)
    if (!id) return
    const failed = { ok: false, message: t('listen.open.error') } as const
    const answer = await ravvel.listen.open(id, at, autoplay).catch(() => failed)
    if (time !== times.current) return
    goesOn.current = false
    setShown({ answer, time, jumped: at !== undefined })
  }
  useEffect(() => {
    open()
    return () => {
      times.current++
    }
  }, [id])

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

const NOTHING = { answer: null, time: 0, jumped: false }
