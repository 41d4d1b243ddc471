import type { PlaceRules } from '../app'

export interface SettingsPlace {
  /** The open page of Settings; null for the list of them. */
  sub: string | null
}

export const settingsPlace: PlaceRules<SettingsPlace> = {
  start: { sub: null },
  enter: (_own, sub) => ({ sub }),
}
