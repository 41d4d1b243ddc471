import type { ReactNode } from 'react'
import type { AppPage } from '../../shared/ipc'
import { HistoryScreen } from './history/history-screen'
import type { App } from './root'

/** The screen of each page; a page that isn't listed says what it will hold. */
export const SCREENS: Partial<Record<AppPage, (app: App) => ReactNode>> = {
  history: (app) => <HistoryScreen app={app} />,
}
