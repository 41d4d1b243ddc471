import { useEffect, useState } from 'react'
import type { BarView } from '../../../shared/records/bar'
import { PILL_STATES, type PillState } from '../../bar/pill'
import { ravvel } from '../../kit/bridge'

export interface DrawnBar extends Pick<BarView, 'secs' | 'levels'> {
  state: Exclude<PillState, 'read'>
}

export const IDLE_BAR: DrawnBar = { state: 'idle', secs: 0, levels: [] }

/** The floating bar as the person sees it now, for the pictures that have it, too. */
export function useBar(): DrawnBar {
  const [bar, setBar] = useState(IDLE_BAR)
  useEffect(
    () =>
      ravvel.bar.onView(({ phase, secs, levels }) => {
        const state = PILL_STATES[phase]
        setBar({ state: state === 'read' ? 'idle' : state, secs, levels })
      }),
    [],
  )
  return bar
}
