import type { Microphone } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'
import { onWindowFocus, useLive } from '../../kit/live'

const NONE: Microphone[] = []

/** The computer's inputs; one that is plugged in shows when the person comes back to the window. */
export const useMicrophones = (): Microphone[] =>
  useLive(ravvel.settings.devices, { changes: [onWindowFocus] }).value ?? NONE
