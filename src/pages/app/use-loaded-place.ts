import { type ComponentType, useEffect, useReducer, useRef } from 'react'
import type { ScreenEntry, ScreenName, ScreenProps } from './app'
import type { Place } from './place'
import { SCREENS } from './screens'

type AnyScreen = ComponentType<ScreenProps<unknown>>

const loaded = new Map<ScreenName, AnyScreen>()

/** Null until somebody has gone there and its code has arrived. */
export const loadedScreen = (name: ScreenName): AnyScreen | null => loaded.get(name) ?? null

/** The place to draw: until the code of a new screen has arrived the window stays as it was, with nothing blank between. */
export function useLoadedPlace(place: Place): Place {
  const [, drawAgain] = useReducer((times: number) => times + 1, 0)
  const last = useRef(place)
  const { screen } = place
  const isThere = loaded.has(screen)
  useEffect(() => {
    if (isThere) last.current = place
  })
  useEffect(() => {
    if (!isThere) load(screen).then(drawAgain)
  }, [screen, isThere])
  return isThere ? place : last.current
}

async function load(name: ScreenName): Promise<void> {
  const { load } = SCREENS[name] as unknown as ScreenEntry<unknown>
  loaded.set(name, await load())
}
