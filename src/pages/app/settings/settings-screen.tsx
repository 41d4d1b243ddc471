import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const SettingsScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="settings" />
