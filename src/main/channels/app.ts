import { WEB_DOMAIN } from '../../shared/build'
import type { AnalyticsBoot, AppStatus } from '../../shared/records/app'
import type { Answers } from '../channels'
import { resolvedTheme } from '../open-windows'

export interface AppChannelDeps {
  status(): AppStatus
  analytics: AnalyticsBoot
  open(address: string): Promise<void>
}

const LEGAL_PAGES = ['privacy', 'terms']

/** The asking page's own window, and what every page asks about the application. */
export const appAnswers = ({ status, analytics, open }: AppChannelDeps) =>
  ({
    windowMinimize: ({ window }) => window?.minimize(),
    windowMaximizeToggle({ window }) {
      if (!window) return false
      const maximize = !window.isMaximized()
      if (maximize) window.maximize()
      else window.unmaximize()
      return maximize
    },
    windowClose: ({ window }) => window?.close(),
    windowIsMaximized: ({ window }) => window?.isMaximized() ?? false,

    appStatus: status,
    themeChanged: resolvedTheme,
    analyticsBoot: () => analytics,
    async appOpenLegal(_asker, doc) {
      if (LEGAL_PAGES.includes(doc)) await open(`https://${WEB_DOMAIN}/${doc}`)
    },
  }) satisfies Answers
