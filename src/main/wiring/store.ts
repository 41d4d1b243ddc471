import { join } from 'node:path'
import type { CoreModule } from '@ravvel/contract/core-module'
import { app, BrowserWindow, dialog } from 'electron'
import { t } from '../../shared/i18n'
import { parseDictionaryImport } from '../../shared/library'
import { deleteRecording } from '../dictation/recordings'
import type { Launch } from '../launch/launch'
import type { LibraryFilesDeps } from '../library/library-files'
import { log } from '../log'
import { StoreHub } from '../store/hub'
import { loadCoreModule } from '../store/module'
import { chooseExportFile, chooseImportFile } from './dialogs'
import { historyChanged, libraryChanged, type Parts } from './parts'

export const recordingsFolder = ({ dataDir }: Launch): string => join(dataDir, 'recordings')

/** Null leaves the application with its plain History file. */
export function findCoreModule({ packaged }: Launch): CoreModule | null {
  const { RAVVEL_STORE: store, RAVVEL_CORE_NODE: given } = process.env
  if (store === 'jsonl') return null
  const packagedModule = packaged ? join(process.resourcesPath, 'core-node/index.cjs') : undefined
  const core = loadCoreModule([given, packagedModule, join(app.getAppPath(), 'out/core/index.cjs')], log)
  if (!core && store === 'core') {
    log('RAVVEL_STORE=core but the core binding is not built: run "npm run build"; using history.jsonl')
  }
  return core
}

export function openStore(parts: Parts): StoreHub {
  const { launch, core, settings } = parts
  return new StoreHub({
    dataDir: launch.dataDir,
    mod: core,
    prefer: process.env.RAVVEL_STORE,
    workspace: () => settings.get().workspaceId,
    person: () => parts.account.person()?.personId ?? null,
    recordingsDir: recordingsFolder(launch),
    deleteRecording,
    onHistoryReturned: () => historyChanged(parts),
    onNewerFile: () => tellOfNewerFile(launch),
    log,
  })
}

/**
 * Without a word, the person would find an empty History. The notice waits for the window in which they look; behind
 * one that opens later, they would miss it.
 */
function tellOfNewerFile({ testing, headless }: Launch): void {
  if (testing || headless) return
  const tell = (window: BrowserWindow) =>
    void dialog.showMessageBox(window, {
      type: 'warning',
      message: t('main.store.newerMessage'),
      detail: t('main.store.newerDetail'),
    })
  const inFront = BrowserWindow.getFocusedWindow()
  if (inFront) tell(inFront)
  else app.once('browser-window-focus', (_event, window) => tell(window))
}

/** What goes out into files and comes in from them. */
export function wireFiles(parts: Parts): LibraryFilesDeps {
  const { store, settings } = parts
  return {
    store,
    keepHistory: () => settings.get().keepHistory,
    workspaceName: () => parts.account.view().workspace?.name ?? null,
    notes: async () => {
      const workspaceId = parts.account.activeWorkspaceId()
      return workspaceId ? parts.notes.store.list(workspaceId, { isWhole: true }) : []
    },
    parseWords: (text, isCsv) => parseDictionaryImport(text, isCsv ? 'csv' : 'text'),
    chooseExportFile,
    chooseImportFile,
    historyChanged: () => historyChanged(parts),
    libraryChanged: () => libraryChanged(parts),
    log,
  }
}
