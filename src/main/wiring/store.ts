import { join } from 'node:path'
import type { CoreModule } from '@ravvel/contract/core-module'
import { app, BrowserWindow, dialog, type MessageBoxOptions, shell } from 'electron'
import { t } from '../../shared/i18n'
import { parseDictionaryImport } from '../../shared/library'
import { deleteRecording } from '../dictation/recordings'
import type { Launch } from '../launch/launch'
import type { LibraryFilesDeps } from '../library/library-files'
import { log } from '../log'
import { StoreHub } from '../store/hub'
import { lacksRuntime, loadCoreModule } from '../store/module'
import { chooseExportFile, chooseImportFile } from './dialogs'
import { historyChanged, libraryChanged, type Parts } from './parts'

export const recordingsFolder = ({ dataDir }: Launch): string => join(dataDir, 'recordings')

/** Null leaves the application with its plain History file. */
export function findCoreModule(launch: Launch): CoreModule | null {
  const { RAVVEL_STORE: store, RAVVEL_CORE_NODE: given } = process.env
  if (store === 'jsonl') return null
  const packagedModule = launch.packaged ? join(process.resourcesPath, 'core-node/index.cjs') : undefined
  const paths = [given, packagedModule, join(app.getAppPath(), 'out/core/index.cjs')]
  const core = loadCoreModule(paths, log, (error) => {
    if (lacksRuntime(error, process.platform)) tellOfRuntime(launch)
  })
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
    onClosedFile: (why) => warn(launch, CLOSED_FILE[why]),
    log,
  })
}

/** Without a word, the person would find an empty History. */
const CLOSED_FILE = {
  newer: () => ({ message: t('main.store.newerMessage'), detail: t('main.store.newerDetail') }),
  diskFull: () => ({ message: t('bar.toast.diskFull') }),
}

const RUNTIME = 'https://aka.ms/vs/17/release/vc_redist.x64.exe'

function tellOfRuntime(launch: Launch): void {
  log(`the database needs Microsoft’s Visual C++ runtime: ${RUNTIME}`)
  const words = () => ({
    message: t('main.store.noRuntimeMessage'),
    detail: t('main.store.noRuntimeDetail'),
    buttons: [t('main.store.noRuntimeAction'), t('main.dialog.notNow')],
    cancelId: 1,
  })
  warn(launch, words, () => void shell.openExternal(RUNTIME))
}

/** Waits for the window in which the person looks; behind one that opens later, they would miss it. */
function warn({ testing, headless }: Launch, words: () => MessageBoxOptions, onAction?: () => void): void {
  if (testing || headless) return
  const tell = async (window: BrowserWindow) => {
    const { response } = await dialog.showMessageBox(window, { type: 'warning', ...words() })
    if (response === 0) onAction?.()
  }
  const inFront = BrowserWindow.getFocusedWindow()
  if (inFront) void tell(inFront)
  else app.once('browser-window-focus', (_event, window) => void tell(window))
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
