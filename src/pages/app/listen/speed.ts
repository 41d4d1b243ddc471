import { nextSpeed } from '../../../shared/listen/times'
import { analytics } from '../../kit/analytics'
import { ravvel } from '../../kit/bridge'
import { readStored, writeStored } from '../../kit/storage'

const KEY = 'ravvel.listenSpeed'

/** The page's own speed; the one of the settings is for what is read aloud over other applications. */
export const storedSpeed = (): number => Number(readStored(KEY)) || 1

/** Answers the speed after this one, from now on that of the next items, too. */
export function changeSpeed(speed: number): number {
  const readRate = nextSpeed(speed)
  writeStored(KEY, String(readRate))
  analytics.settingsChanged({ readRate })
  ravvel.settings.set({ readRate }).catch(() => {})
  return readRate
}
