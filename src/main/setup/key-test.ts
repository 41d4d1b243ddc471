import type { KeyTest } from '../../shared/records/setup'

/** The test as it is told, with what only its own steps need. */
export interface Probe extends KeyTest {
  /** The key went down to end a hands-free stretch, so its release begins no new one. */
  ending?: boolean
}

export type ProbeEvent =
  { type: 'key'; down: boolean } | { type: 'level'; db: number; ms: number } | { type: 'tick'; ms: number }

/** A press shorter than this is a tap, after which the test listens hands-free. */
const TAP_THRESHOLD_MS = 450
const LOUD_DB = -50
const LEVEL_COUNT = 28

/** Takes what the key and the microphone do, and answers how the test stands then. */
export function probeStep(probe: Probe, event: ProbeEvent): Probe {
  if (probe.verdict === 'ok')
    return event.type === 'key' ? { ...probe, keyDown: event.down, toggledOn: false } : probe
  const next = { ...probe, ...changeBy(probe, event) }
  return { ...next, verdict: verdictOf(next) }
}

function changeBy(probe: Probe, event: ProbeEvent): Partial<Probe> {
  const { toggledOn, keyDown, heldMs, heardMs, heardHeldMs, elapsedMs } = probe
  const isActive = keyDown || toggledOn
  switch (event.type) {
    case 'key': {
      if (event.down) {
        // A key that is held down repeats itself.
        if (keyDown) return {}
        const pressed = { keyDown: true, keySeen: true, ending: toggledOn }
        return toggledOn ? { ...pressed, ...SILENT_AGAIN } : pressed
      }
      const isTap = keyDown && heldMs < TAP_THRESHOLD_MS && !probe.ending
      return isTap ? { keyDown: false, toggledOn: true } : { keyDown: false, ...SILENT_AGAIN }
    }
    case 'level': {
      const heard = event.db > LOUD_DB ? event.ms : 0
      return {
        heardMs: heardMs + heard,
        heardHeldMs: heardHeldMs + (isActive ? heard : 0),
        levels: [...probe.levels, levelOf(event.db)].slice(-LEVEL_COUNT),
      }
    }
    case 'tick':
      return { elapsedMs: elapsedMs + event.ms, heldMs: heldMs + (isActive ? event.ms : 0) }
  }
}

const SILENT_AGAIN = { toggledOn: false, heardHeldMs: 0, heldMs: 0 }

const levelOf = (db: number): number => Math.min(1, Math.max(0, (db + 60) / 50))

function verdictOf({ keySeen, heardHeldMs, heldMs, heardMs, elapsedMs, verdict }: Probe): Probe['verdict'] {
  if (keySeen && heardHeldMs >= 500) return 'ok'
  if (heldMs >= 2000 && heardHeldMs < 200) return 'quiet'
  if (!keySeen && heardMs >= 1500 && elapsedMs >= 5000) return 'nokey'
  return verdict
}
