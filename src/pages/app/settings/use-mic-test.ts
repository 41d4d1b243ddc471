/*
 * Runs a microphone test in the main application and mirrors its progress as a state for a card
 * with one button. A start makes a fresh id, and events or failures count only while that id is
 * the current probe, so late answers from an earlier test change nothing. The button's act chooses
 * between asking for the permission, stopping and starting, from the state and the probe.
 */
import { useEffect, useRef, useState } from 'react'
import type { MicTestProblem, MicTestState } from '../../../shared/records/settings'
import { ravvel } from '../../kit/bridge'

export interface MicTest {
  state: MicTestState
  active: boolean
  /** The system is asking the person for the permission. */
  requesting: boolean
  /** What the card's button does now. */
  act: () => void
}

const IDLE: MicTestState = { phase: 'idle' }
const failed = (problem: MicTestProblem): MicTestState => ({ phase: 'error', problem })
const ACTIVE = ['starting', 'testing', 'stopping']

/** One microphone test at a time; it ends when the page goes. */
export function useMicTest(): MicTest {
  const [state, setState] = useState(IDLE)
  const [requesting, setRequesting] = useState(false)
  // A ref and not a state, because the listener is set up once and must see the current probe, not
  // that of the first render.
  const probe = useRef<{ id: string; stopping: boolean } | null>(null)

  useEffect(() => {
    const ends = [
      ravvel.settings.onMicTest(({ probeId, state: told }) => {
        const { current } = probe
        // Without a current probe the ids differ, so the event is dropped. After a stop, a
        // "testing" still on its way would otherwise turn "stopping" back.
        if (current?.id !== probeId || (current.stopping && told.phase === 'testing')) return
        // A phase other than "testing" ends the probe, so the next press starts a new one.
        if (told.phase !== 'testing') probe.current = null
        setState(told)
      }),
      ravvel.permissions.onChanged(({ microphone }) =>
        setState((it) => (asksFor(it) ? afterPermission(microphone, it) : it)),
      ),
    ]
    return () => {
      for (const end of ends) end()
      // The page is gone, so a failing stop has nowhere to be shown.
      if (probe.current) ravvel.settings.micTestStop(probe.current.id).catch(() => {})
    }
  }, [])

  async function start(): Promise<void> {
    const id = crypto.randomUUID()
    // Set before the call, so that events which arrive ahead of its answer already match.
    probe.current = { id, stopping: false }
    setState({ phase: 'starting' })
    const problem = await ravvel.settings.micTestStart(id).catch(() => 'failed' as const)
    if (problem) fail(id, problem)
  }

  async function stop(id: string): Promise<void> {
    probe.current = { id, stopping: true }
    setState({ phase: 'stopping' })
    await ravvel.settings.micTestStop(id).catch(() => fail(id, 'failed'))
  }

  function fail(id: string, problem: MicTestProblem): void {
    // The probe may have ended or been replaced while the call was out; its failure then must not
    // overwrite the newer state.
    if (probe.current?.id !== id) return
    probe.current = null
    setState(failed(problem))
  }

  async function askForPermission(): Promise<void> {
    setRequesting(true)
    const now = await ravvel.permissions.request('microphone').catch(() => null)
    // A failed request gives null and leaves the state as it was.
    if (now) setState((it) => afterPermission(now.microphone, it))
    setRequesting(false)
  }

  return {
    state,
    requesting,
    active: ACTIVE.includes(state.phase),
    act() {
      if (requesting || state.phase === 'stopping') return
      if (asksFor(state)) void askForPermission()
      else if (probe.current) void stop(probe.current.id)
      else void start()
    },
  }
}

/** Whether the test waits for the permission. */
const asksFor = (state: MicTestState): boolean =>
  state.phase === 'error' && ['permissionNeeded', 'permissionDenied'].includes(state.problem)

/**
 * "granted" clears the error but starts no test; that takes another press. An answer other than
 * "granted" or "denied" keeps the state.
 */
function afterPermission(microphone: string, state: MicTestState): MicTestState {
  if (microphone === 'granted') return IDLE
  return microphone === 'denied' ? failed('permissionDenied') : state
}
