import type { PlaceRules } from '../app'

/** The pages of Settings, in the groups and the order of the list. */
export const SETTINGS_GROUPS = [
  { heading: 'dictation', pages: ['shortcuts', 'microphone', 'languages'] },
  { heading: 'notesAndListen', pages: ['notifications', 'meetings', 'voice', 'sources', 'aiTools'] },
  { heading: 'accountAndData', pages: ['account', 'devices', 'data'] },
  { heading: 'about', pages: ['about'] },
] as const

export type SettingsGroup = (typeof SETTINGS_GROUPS)[number]
export type SettingsPageName = SettingsGroup['pages'][number]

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
