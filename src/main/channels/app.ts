/*
 * Answers what pages ask about their own window and about the application, and hears their wishes
 * to restart, report an error or record a shortcut. The window handlers act on the window that
 * holds the asking page and do nothing when there is none.
 */
import { WEB_DOMAIN } from '../../shared/build'
import { getLocale } from '../../shared/i18n'
import type { AnalyticsBoot, AppStatus } from '../../shared/records/app'
import type { Outside } from '../launch/outside'
import { resolvedTheme } from '../windows/open-windows'
import type { Answers, Listeners } from './answer'

export interface AppChannelDeps {
  status(): AppStatus
  analytics: AnalyticsBoot
  outside: Outside
  relaunch(): void
  reportFromPage(report: unknown): void
  recordShortcut(on: boolean): void
}

/**
 * The name goes into a web address, so only these exact values are let through; others are
 * ignored.
 */
const LEGAL_PAGES = ['privacy', 'terms']

/** The asking page's own window, and what every page asks about the application. */
export const appAnswers = ({ status, analytics, outside }: AppChannelDeps) =>
  ({
    windowMinimize: ({ window }) => window?.minimize(),
    windowMaximizeToggle({ window }) {
      if (!window) return false
      // The state is read before the change and the intended one returned, so the answer doesn't
      // depend on how soon the window follows.
      const maximize = !window.isMaximized()
      if (maximize) window.maximize()
      else window.unmaximize()
      return maximize
    },
    windowClose: ({ window }) => window?.close(),
    windowIsMaximized: ({ window }) => window?.isMaximized() ?? false,

    appStatus: status,
    themeChanged: resolvedTheme,
    uiLocale: getLocale,
    analyticsBoot: () => analytics,
    async appOpenLegal(_asker, doc) {
      if (LEGAL_PAGES.includes(doc)) await outside.open(`https://${WEB_DOMAIN}/${doc}`)
    },
  }) satisfies Answers

export const appListeners = ({ relaunch, reportFromPage, recordShortcut }: AppChannelDeps) =>
  ({
    appRelaunch: relaunch,
    reportError: (_asker, report) => reportFromPage(report),
    shortcutsRecording: (_asker, on) => recordShortcut(on === true),
  }) satisfies Listeners
