import type { App } from '../app'
import { PlaceholderScreen } from '../placeholder'

export const StyleScreen = ({ app }: { app: App }) => <PlaceholderScreen app={app} page="style" />
