import { t } from '../../shared/i18n'
import type { Answers } from '../channels'
import type { StoreHub } from '../store/hub'

export interface DataChannelDeps {
  store: Pick<StoreHub, 'deleteAllHistory'>
  historyChanged(): void
}

export const dataAnswers = ({ store, historyChanged }: DataChannelDeps) =>
  ({
    dataExport: () => ({ ok: false, message: t('main.export.writeFailed') }),
    dataImportWords: () => ({ ok: false, message: t('main.import.readFailed') }),
    async dataDeleteHistory() {
      const count = await store.deleteAllHistory()
      historyChanged()
      return { ok: true, count }
    },
    competitorImportDetect: () => [],
    competitorImportPickFolder: () => ({ ok: false }),
    competitorImportRun: () => ({ ok: false }),
  }) satisfies Answers
