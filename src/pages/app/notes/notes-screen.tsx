import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const NotesScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="notes" />
