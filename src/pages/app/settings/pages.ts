import type { ComponentType } from 'react'
import type { App } from '../app'
import { DevicesPage } from './devices-page'
import { LanguagesPage } from './languages-page'
import { MeetingsPage } from './meetings-page'
import { MicrophonePage } from './microphone-page'
import { NotificationsPage } from './notifications-page'
import type { SettingsPageName } from './place'
import { ShortcutsPage } from './shortcuts-page'

export interface SettingsPageProps {
  app: App
  /** Opens another page of Settings. */
  open: (page: SettingsPageName) => void
}

/** What stands on each page, under its title. */
export const SETTINGS_PAGES: Partial<Record<SettingsPageName, ComponentType<SettingsPageProps>>> = {
  shortcuts: ShortcutsPage,
  microphone: MicrophonePage,
  languages: LanguagesPage,
  notifications: NotificationsPage,
  meetings: MeetingsPage,
  devices: DevicesPage,
}
