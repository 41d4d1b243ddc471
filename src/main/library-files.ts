import { readFile } from 'node:fs/promises'
import { t } from '../shared/i18n'
import type { Result } from '../shared/records/result'
import type { KeepHistory } from '../shared/records/settings'
import { replaceFile } from './files'
import { KEEP_MS } from './settings'
import type { StoreHub } from './store/hub'

export interface LibraryFilesDeps {
  store: StoreHub
  keepHistory(): KeepHistory
  workspaceName(): string | null
  /** Every note of the active workspace. */
  notes(): Promise<unknown[]>
  /** The entries of a list of words, as text or as CSV. */
  parseWords(text: string, isCsv: boolean): string[]
  /** Null when the person changed their mind. */
  chooseExportFile(title: string, name: string): Promise<string | null>
  chooseImportFile(): Promise<string | null>
  historyChanged(): void
  libraryChanged(): void
  log(line: string): void
}

const AT_MOST = 100_000

/** Deletes the dictations that are older than the person keeps them; answers how many. */
export async function pruneHistory(deps: LibraryFilesDeps): Promise<number> {
  const kept = KEEP_MS[deps.keepHistory()]
  if (!Number.isFinite(kept)) return 0
  const limit = Date.now() - kept
  const old = (await deps.store.list(AT_MOST)).filter((item) => item.createdAt < limit)
  for (const item of old) await deps.store.delete(item.id)
  if (old.length > 0) {
    deps.log(`history: ${old.length} dictations older than the kept time deleted`)
    deps.historyChanged()
  }
  return old.length
}

/** Writes notes, History and library to one file that the person picks. */
export async function exportAll(deps: LibraryFilesDeps): Promise<Result<{ path: string; count: number }>> {
  const { store, workspaceName, notes, chooseExportFile } = deps
  const history = await store.list(AT_MOST)
  const everything = {
    exportedAt: new Date().toISOString(),
    workspace: workspaceName() ?? t('main.workspace.personal'),
    notes: await notes(),
    history: history.map(({ audioPath: _, ...item }) => item),
    words: store.listWords(),
    snippets: store.listSnippets(),
    styles: store.listStyles(),
  }
  const name = `Ravvel export ${everything.exportedAt.slice(0, 10)}.json`
  const path = await chooseExportFile(t('main.export.dataTitle'), name)
  if (!path) return { ok: false, message: t('main.export.cancelled') }
  replaceFile(path, JSON.stringify(everything, null, 2))
  return { ok: true, path, count: history.length }
}

/** Adds the words of a file that aren't in the dictionary yet. */
export async function importWords(deps: LibraryFilesDeps): Promise<Result<{ count: number }>> {
  const { store, parseWords, chooseImportFile, libraryChanged } = deps
  const path = await chooseImportFile()
  if (!path) return { ok: false, message: t('main.import.cancelled') }
  if (!store.available) return { ok: false, message: t('main.import.storeUnavailable') }
  const known = new Set(store.listWords().map((word) => word.text.toLowerCase()))
  let count = 0
  for (const text of parseWords(await readFile(path, 'utf8'), /\.csv$/i.test(path))) {
    if (known.has(text.toLowerCase())) continue
    store.addWord(text, 'private')
    known.add(text.toLowerCase())
    count += 1
  }
  libraryChanged()
  return { ok: true, count }
}
