import { join } from 'node:path'
import { app } from 'electron'
import { deleteRecording } from '../dictation/recordings'
import type { Launch } from '../launch'
import type { SettingsFile } from '../settings'
import { StoreHub } from '../store/hub'
import { type CoreModule, loadCoreModule } from '../store/module'

export const recordingsFolder = ({ dataDir }: Launch): string => join(dataDir, 'recordings')

/** Null leaves the application with its plain History file. */
export function findCoreModule({ packaged }: Launch, log: (line: string) => void): CoreModule | null {
  const { RAVVEL_STORE: store, RAVVEL_CORE_NODE: given } = process.env
  if (store === 'jsonl') return null
  const packagedModule = packaged ? join(process.resourcesPath, 'core-node/index.cjs') : undefined
  const core = loadCoreModule([given, packagedModule, join(app.getAppPath(), 'out/core/index.cjs')], log)
  if (!core && store === 'core') {
    log('RAVVEL_STORE=core but the core binding is not built: run "npm run build"; using history.jsonl')
  }
  return core
}

export const openStore = (
  launch: Launch,
  core: CoreModule | null,
  settings: SettingsFile,
  log: (line: string) => void,
): StoreHub =>
  new StoreHub({
    dataDir: launch.dataDir,
    mod: core,
    prefer: process.env.RAVVEL_STORE,
    workspace: () => settings.get().workspaceId,
    recordingsDir: recordingsFolder(launch),
    deleteRecording,
    log,
  })
