/*
 * Maps each page name of Settings to the component drawn under its title, and defines the props
 * they all get. The `Record` type makes a name without a component a type error. Pages may import
 * the props type back from here, as the sources page does, because a type import leaves no cycle
 * at run time.
 */
import type { ComponentType } from 'react'
import type { SettingsPageName } from '../../../shared/settings-pages'
import type { App } from '../app'
import { AboutPage } from './about-page'
import { AccountPage } from './account-page'
import { AiToolsPage } from './ai-tools-page'
import { DataPage } from './data-page'
import { DevicesPage } from './devices-page'
import { LanguagesPage } from './languages-page'
import { MeetingsPage } from './meetings-page'
import { MicrophonePage } from './microphone-page'
import { NotificationsPage } from './notifications-page'
import { ShortcutsPage } from './shortcuts-page'
import { SourcesPage } from './sources-page'
import { VoicePage } from './voice-page'

/**
 * A page that needs neither prop, such as `NotificationsPage`, can simply take no parameters.
 */
export interface SettingsPageProps {
  app: App
  /** Opens another page of Settings. */
  open: (page: SettingsPageName) => void
}

/** What stands on each page, under its title. */
export const SETTINGS_PAGES: Record<SettingsPageName, ComponentType<SettingsPageProps>> = {
  shortcuts: ShortcutsPage,
  microphone: MicrophonePage,
  languages: LanguagesPage,
  notifications: NotificationsPage,
  meetings: MeetingsPage,
  voice: VoicePage,
  sources: SourcesPage,
  aiTools: AiToolsPage,
  account: AccountPage,
  devices: DevicesPage,
  data: DataPage,
  about: AboutPage,
}
