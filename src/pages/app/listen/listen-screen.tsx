import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const ListenScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="listen" />
