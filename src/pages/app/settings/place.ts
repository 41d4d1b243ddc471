import { SETTINGS_GROUPS, type SettingsPageName } from '../../../shared/settings-pages'
import type { PlaceRules } from '../app'

export interface SettingsPlace {
  /** The open page of Settings; null for the list of them. */
  sub: string | null
}

export const settingsPlace: PlaceRules<SettingsPlace> = {
  start: { sub: null },
  enter: (_own, sub) => ({ sub }),
}

const NAMES: readonly string[] = SETTINGS_GROUPS.flatMap(({ pages }) => pages)

/** A link can name a page that there isn't: it leads to the list. */
export const settingsPageOf = ({ sub }: SettingsPlace): SettingsPageName | null =>
  NAMES.includes(sub ?? '') ? (sub as SettingsPageName) : null
