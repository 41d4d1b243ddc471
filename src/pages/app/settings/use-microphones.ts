import type { Microphone } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { onWindowFocus, useLive } from '../../kit/live'

const NONE: Microphone[] = []

/** The computer's inputs, null until they are known; one that is plugged in shows when the person comes back to the window. */
export const useKnownMicrophones = (): Microphone[] | null =>
  useLive(ravvel.settings.devices, { changes: [onWindowFocus] }).value

export const useMicrophones = (): Microphone[] => useKnownMicrophones() ?? NONE
