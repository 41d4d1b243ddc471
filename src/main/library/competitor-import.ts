/*
 * Finds, previews and imports the data of two other dictation applications through calls that the
 * core may lack. `detect` looks in the usual places or in a set folder, `pickFolder` lets the
 * person choose one, and `run` checks an untyped request and reads the core's stream of reports
 * down to one result. `run` keeps a promise for each source under way, which lets a second request
 * join the first and lets `detect` mark that source. A failing core call is logged and doesn't
 * reach the caller as an exception.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import type {
  CompetitorChoice,
  CompetitorReport,
  CompetitorSource,
  DetectedSource,
} from '@ravvel/contract/core-module'
import { t } from '../../shared/i18n'
import type { Result } from '../../shared/records/result'
import { messageOf } from '../message-of'

export interface CompetitorImportDeps {
  /** The App Store edition can't read other applications' folders unasked. */
  appStore: boolean
  isSignedIn(): boolean
  /**
   * The three core calls are optional. Without them `detect` answers `available: false`, while
   * `pickFolder` and `run` refuse.
   */
  coreDetect?(): Promise<DetectedSource[]>
  coreInspectPath?(folder: string): Promise<DetectedSource[]>
  /** Tells again and again what it has taken over so far. */
  coreImport?(choice: CompetitorChoice): AsyncIterable<CompetitorReport>
  openFolderDialog(title: string, defaultFolder: string): Promise<string | null>
  onLibraryChanged(): void
  onNotesChanged(): void
  onHistoryChanged(): void
  /** Something was written that syncs. */
  onSyncedWrite(): void
  platform?: NodeJS.Platform
  env?: Record<string, string | undefined>
  homeDir?: string
  log?(line: string): void
}

export interface CompetitorDetection {
  sources: Array<DetectedSource & { isImporting?: boolean }>
  /** The person must show where the data is. */
  needsFolderPick: boolean
  available: boolean
}

type FolderPick = Result<{ cancelled: boolean; path?: string; sources: DetectedSource[] }>

const SOURCES: readonly CompetitorSource[] = ['wispr_flow', 'typeless']

/** Brings over what a person has in another dictation application. */
export function createCompetitorImportService(deps: CompetitorImportDeps) {
  const { platform = process.platform, env = process.env, homeDir = homedir(), log = () => {} } = deps
  // Read again at each use; a value of nothing but spaces becomes `undefined`, as if it were not
  // set.
  const overrideFolder = () => env.RAVVEL_COMPETITOR_DIR?.trim() || undefined
  const storeUnavailable = () => refusal(t('main.import.storeUnavailable'))
  // Keyed by source, so the two sources can be imported side by side, but neither twice at once.
  const running = new Map<CompetitorSource, Promise<Result<CompetitorReport>>>()

  return {
    async detect(): Promise<CompetitorDetection> {
      const { coreDetect, coreInspectPath, appStore } = deps
      if (!coreDetect || !coreInspectPath) return { sources: [], needsFolderPick: appStore, available: false }
      const folder = overrideFolder()
      // A set folder lifts the restriction of the App Store edition, because then only that folder
      // is inspected.
      if (appStore && !folder) return { sources: [], needsFolderPick: true, available: true }
      const found = { needsFolderPick: false, available: true }
      try {
        const sources = await (folder ? coreInspectPath(folder) : coreDetect())
        // `running` is looked up after the core has answered, so the mark tells the state at the
        // end of the search, not at its beginning.
        return { ...found, sources: sources.map((it) => ({ ...it, isImporting: running.has(it.source) })) }
      } catch (error) {
        log(`competitor ${folder ? 'inspect' : 'detect'} failed: ${messageOf(error)}`)
        return { ...found, sources: [] }
      }
    },

    async pickFolder(): Promise<FolderPick> {
      if (!deps.coreInspectPath) return storeUnavailable()
      try {
        const path = await deps.openFolderDialog(
          t('main.competitorImport.pickTitle'),
          defaultCompetitorRoot(platform, env, homeDir),
        )
        // Closing the dialog is no failure: the page gets `ok: true` with `cancelled`, and no
        // message to show.
        if (!path) return { ok: true, cancelled: true, sources: [] }
        return { ok: true, cancelled: false, path, sources: await deps.coreInspectPath(path) }
      } catch (error) {
        log(`competitor folder pick failed: ${messageOf(error)}`)
        return refusal(t('main.import.readFailed'))
      }
    },

    /** The request comes from a page and is checked here. Whoever asks while it runs waits for the same import. */
    async run(
      request: Partial<Record<keyof CompetitorChoice, unknown>> | null | undefined,
    ): Promise<Result<CompetitorReport>> {
      if (!deps.isSignedIn()) return refusal(t('main.auth.signInFirst'))
      if (!deps.coreImport) return storeUnavailable()
      // Comparing with the known list turns an unknown value into a typed source; a `null` request
      // matches nothing and is refused below.
      const source = SOURCES.find((known) => known === request?.source)
      if (!request || !source) return refusal(t('main.store.invalid'))
      const picked = typeof request.customDir === 'string' ? request.customDir.trim() : ''
      // Built field by field, so nothing else in the request reaches the core. A picked folder
      // goes before the set one, and a missing flag means no.
      const choice = {
        source,
        customDir: picked || overrideFolder(),
        includeDictionary: Boolean(request.includeDictionary),
        includeSnippets: Boolean(request.includeSnippets),
        includeNotes: Boolean(request.includeNotes),
        includeHistory: Boolean(request.includeHistory),
      }
      // There must be no `await` between this look-up and the `set` below, or two requests could
      // both find nothing and start twice. Whoever joins gets the result of the first choice;
      // their own is dropped.
      const run = running.get(source) ?? take(deps.coreImport(choice), source)
      running.set(source, run)
      // The entry is gone before the caller gets the answer, so a `detect` after it no longer
      // shows the import as running.
      return run.finally(() => running.delete(source))
    },
  }

  async function take(
    taken: AsyncIterable<CompetitorReport>,
    source: CompetitorSource,
  ): Promise<Result<CompetitorReport>> {
    // Starts with zeros, so a failure before the first report announces nothing.
    let report = { source, wordsImported: 0, snippetsImported: 0, notesImported: 0, historyImported: 0 }
    try {
      // The loop needs no body: each round assigns to the outer `report`. Reports are running
      // totals, so after 200 and then 400 the last one is the whole result, and after an error it
      // still tells how far the import came.
      for await (report of taken);
      return { ok: true, ...report }
    } catch (error) {
      log(`competitor import (${source}) failed: ${messageOf(error)}`)
      return refusal(t('main.import.readFailed'))
    } finally {
      // Also when it broke off: what has come by then stays.
      announce(report)
    }
  }

  function announce({
    wordsImported,
    snippetsImported,
    notesImported,
    historyImported,
  }: CompetitorReport): void {
    if (wordsImported + snippetsImported > 0) deps.onLibraryChanged()
    if (notesImported > 0) deps.onNotesChanged()
    if (historyImported > 0) deps.onHistoryChanged()
    // History is left out here: an import of 2 dictations and nothing else calls
    // `onHistoryChanged` alone.
    if (wordsImported + snippetsImported + notesImported > 0) deps.onSyncedWrite()
  }
}

/** Where applications keep their data: the folder in which the picker opens. */
export function defaultCompetitorRoot(
  platform: NodeJS.Platform,
  env: Record<string, string | undefined>,
  home: string,
): string {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support')
  // `||` and not `??`, so that an empty variable is passed over like a missing one.
  if (platform === 'win32') return env.APPDATA || join(env.USERPROFILE || home, 'AppData', 'Roaming')
  return env.XDG_CONFIG_HOME || join(home, '.config')
}

function refusal(message: string): { ok: false; message: string } {
  return { ok: false, message }
}
