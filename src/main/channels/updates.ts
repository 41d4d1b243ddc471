/*
 * Lets pages ask how an update stands, check for one, install it and read what is new. Questions
 * get an answer, while the listeners only take reports in. Both work on the one `updates` object,
 * so they share its state.
 */
import { t } from '../../shared/i18n'
import type { Updates } from '../updates/updates'
import type { Answers, Listeners } from './answer'

export interface UpdateChannelDeps {
  appStore: boolean
  updates: Updates
  openDownloadPage(): Promise<void>
}

export const updateAnswers = (deps: UpdateChannelDeps) => {
  const { appStore, updates } = deps
  const { updater, host, shown } = updates
  return {
    updateGet: shown,
    async updateCheck() {
      if (appStore) return { state: 'error', message: t('main.update.appStoreManaged') }
      if (!updates.feedUrl()) return { state: 'error', message: t('main.update.noFeedConfigured') }
      // The state is read again after the check, so the page gets its outcome.
      await updater.check(true)
      return shown()
    },
    updateInstall: () => updates.restartToUpdate('pressed Restart'),
    updateDownload: deps.openDownloadPage,
    updateWhatsNew: () => host.whatsNew(),
    updateCurrentNotes: () => host.currentNotes(),
  } satisfies Answers
}

export const updateListeners = ({ updates: { host } }: Pick<UpdateChannelDeps, 'updates'>) =>
  ({
    updateWhatsNewSeen: () => host.markWhatsNewSeen(),
    updateReport(_asker, activity) {
      // `typeof null` is 'object' too, hence the second test.
      if (typeof activity === 'object' && activity !== null) host.report(activity)
    },
  }) satisfies Listeners
