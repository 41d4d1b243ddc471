import { useEffect } from 'react'
import type { ActivityReport } from '../../shared/records/app'
import { ravvel } from './bridge'

const INPUT_EVERY_MS = 15_000
const INPUTS = ['keydown', 'pointerdown', 'wheel'] as const

/** What the main process was last told, so that it hears each change once. */
const told: Pick<ActivityReport, 'listenPlaying' | 'noteUnsaved'> = {}

/** For any view that an update must not interrupt: a playing item, an unsaved note. */
export function reportPageActivity(report: ActivityReport): void {
  const news = { ...report }
  for (const key of ['listenPlaying', 'noteUnsaved'] as const) {
    if (!(key in news)) continue
    if (news[key] === told[key] && !news.input) delete news[key]
    else told[key] = news[key]
  }
  if (Object.keys(news).length) ravvel.update.report(news)
}

/** Tells the main process where the person is and, now and then, that somebody is there. */
export function useActivityReport(page: string, sub: string | null): void {
  useEffect(() => reportPageActivity({ page, sub, input: true }), [page, sub])

  useEffect(() => {
    let last = Number.NEGATIVE_INFINITY
    const onInput = (event: Event) => {
      if (event.timeStamp - last < INPUT_EVERY_MS) return
      last = event.timeStamp
      reportPageActivity({ input: true })
    }
    for (const input of INPUTS) window.addEventListener(input, onInput, { capture: true, passive: true })
    return () => {
      for (const input of INPUTS) window.removeEventListener(input, onInput, { capture: true })
    }
  }, [])
}
