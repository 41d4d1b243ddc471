import type { ComponentType } from 'react'
import type { App } from '../app'
import type { SettingsPageName } from './place'

export interface SettingsPageProps {
  app: App
  /** Opens another page of Settings. */
  open: (page: SettingsPageName) => void
}

/** What stands on each page, under its title. */
export const SETTINGS_PAGES: Partial<Record<SettingsPageName, ComponentType<SettingsPageProps>>> = {}
