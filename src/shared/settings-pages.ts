/** The pages of Settings, in the groups and the order of the list. */
export const SETTINGS_GROUPS = [
  { heading: 'dictation', pages: ['shortcuts', 'microphone', 'languages'] },
  { heading: 'notesAndListen', pages: ['notifications', 'meetings', 'voice', 'sources', 'aiTools'] },
  { heading: 'accountAndData', pages: ['account', 'devices', 'data'] },
  { heading: 'about', pages: ['about'] },
] as const

export type SettingsGroup = (typeof SETTINGS_GROUPS)[number]
export type SettingsPageName = SettingsGroup['pages'][number]
