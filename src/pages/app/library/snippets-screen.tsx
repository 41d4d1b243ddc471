import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const SnippetsScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="snippets" />
