import { useSyncExternalStore } from 'react'
import type { MeetingLiveState } from '../../../../shared/records/meeting'
import { ravvel } from '../../../kit/bridge'
import { LiveValue } from '../../../kit/live'

/** Followed for as long as the page lives, so that no screen begins with a recording of which it knows nothing. */
const recording = new LiveValue(ravvel.notes.live, { pushes: ravvel.notes.onLive })
recording.start()

/**
 * A part of a note's recording, which has to be a plain value or belong to the state; null for another note. The state
 * arrives ten times a second: whoever shows a part of it draws again only when that part changes.
 */
export const useRecording = <Part>(id: string, part: (state: MeetingLiveState) => Part): Part | null =>
  useSyncExternalStore(recording.subscribe, () => {
    const { value } = recording.state
    return value?.id === id ? part(value) : null
  })

export const useIsRecording = (): boolean =>
  useSyncExternalStore(recording.subscribe, () => recording.state.value !== null)
