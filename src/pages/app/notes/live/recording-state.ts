import { useSyncExternalStore } from 'react'
import type { MeetingLiveState } from '../../../../shared/records/meeting'
import { ravvel } from '../../../kit/bridge'

/** The state arrives ten times a second: whoever shows a part of it draws again only when that part changes. */
let latest: MeetingLiveState | null = null
let end = () => {}
const listeners = new Set<() => void>()

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  if (listeners.size === 1) {
    end = ravvel.notes.onLive((state) => {
      latest = state
      for (const each of [...listeners]) each()
    })
  }
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    end()
    latest = null
  }
}

/** A part of a note's recording, which has to be a plain value or belong to the state; null for another note. */
export const useRecording = <Part>(id: string, part: (state: MeetingLiveState) => Part): Part | null =>
  useSyncExternalStore(subscribe, () => (latest?.id === id ? part(latest) : null))
