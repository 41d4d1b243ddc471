import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const DictionaryScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="dictionary" />
