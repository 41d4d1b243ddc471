/*
 * Answers requests to export the library, import words, delete the history and bring in data from
 * other apps. When an export or a word import fails, the details go to the log and the page gets a
 * general sentence.
 */
import { t } from '../../shared/i18n'
import type { createCompetitorImportService } from '../library/competitor-import'
import { exportAll, importWords, type LibraryFilesDeps } from '../library/library-files'
import { messageOf } from '../message-of'
import type { Answers } from './answer'

export interface DataChannelDeps {
  files: LibraryFilesDeps
  otherApps: ReturnType<typeof createCompetitorImportService>
}

/** What goes into files and comes out of them. */
export const dataAnswers = ({ files, otherApps }: DataChannelDeps) =>
  ({
    dataExport: () =>
      exportAll(files).catch((error) => {
        files.log(`export failed: ${messageOf(error)}`)
        return { ok: false, message: t('main.export.writeFailed') }
      }),
    dataImportWords: () =>
      importWords(files).catch((error) => {
        files.log(`import failed: ${messageOf(error)}`)
        return { ok: false, message: t('main.import.readFailed') }
      }),
    // Without a catch, a failure still reaches the page as a rejected call, but only after
    // `historyChanged` has run.
    async dataDeleteHistory() {
      try {
        return { ok: true, count: await files.store.deleteAllHistory() }
      } finally {
        // When it fails on the way, some are gone all the same.
        files.historyChanged()
      }
    },
    // What these three reject with is passed on as it is.
    competitorImportDetect: () => otherApps.detect(),
    competitorImportPickFolder: () => otherApps.pickFolder(),
    competitorImportRun: (_asker, request) => otherApps.run(request),
  }) satisfies Answers
