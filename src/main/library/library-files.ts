import { readFile } from 'node:fs/promises'
import { setImmediate as otherWork } from 'node:timers/promises'
import { textOf } from '@ravvel/contract/text-file'
import { t } from '../../shared/i18n'
import type { HistoryItem } from '../../shared/records/history'
import type { Result } from '../../shared/records/result'
import type { KeepHistory } from '../../shared/records/settings'
import { replaceLongFile } from '../files'
import { messageOf } from '../message-of'
import { KEEP_MS } from '../settings'
import { coreMessage } from '../store/core'
import type { LongJob, StoreHub } from '../store/hub'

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

/** Words added between two moments in which the rest of the application gets its turn. */
const WORDS_AT_ONCE = 20

/** Deletes the dictations that `now` are older than the person keeps them, wherever they are; answers how many. */
export async function pruneHistory(deps: LibraryFilesDeps, now: number): Promise<number> {
  const kept = KEEP_MS[deps.keepHistory()]
  if (!Number.isFinite(kept)) return 0
  const deleted = await deps.store.deleteOldHistory(now - kept)
  if (deleted > 0) {
    deps.log(`history: ${deleted} dictations older than the kept time deleted`)
    deps.historyChanged()
  }
  return deleted
}

/** Writes notes, History and library to one file that the person picks. */
export async function exportAll(deps: LibraryFilesDeps): Promise<Result<{ path: string; count: number }>> {
  const { store, workspaceName, notes, chooseExportFile } = deps
  const library = store.longJob()?.store
  const history: Omit<HistoryItem, 'audioPath'>[] = []
  for await (const items of store.historyPages()) {
    history.push(...items.map(({ audioPath: _, ...item }) => item))
  }
  const everything = {
    exportedAt: new Date().toISOString(),
    workspace: workspaceName() ?? t('main.workspace.personal'),
    notes: await notes(),
    history,
    words: library?.listWords() ?? [],
    snippets: library?.listSnippets() ?? [],
    styles: library?.listStyles() ?? [],
  }
  const name = `Ravvel export ${everything.exportedAt.slice(0, 10)}.json`
  const path = await chooseExportFile(t('main.export.dataTitle'), name)
  if (!path) return { ok: false, message: t('main.export.cancelled'), cancelled: true }
  await replaceLongFile(path, jsonPieces(everything))
  return { ok: true, path, count: history.length }
}

/** An object as indented JSON; each entry of its lists is a piece of its own. */
function* jsonPieces(record: object): Generator<string> {
  const json = (value: unknown, indent: string) =>
    JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`)
  let before = '{'
  for (const [name, value] of Object.entries(record)) {
    yield `${before}\n  ${JSON.stringify(name)}: `
    before = ','
    if (!Array.isArray(value) || value.length === 0) {
      yield json(value, '  ')
      continue
    }
    for (const [index, entry] of value.entries()) yield `${index ? ',' : '['}\n    ${json(entry, '    ')}`
    yield '\n  ]'
  }
  yield '\n}'
}

/** Adds the words of a file that aren't in the dictionary yet. */
export async function importWords(deps: LibraryFilesDeps): Promise<Result<{ count: number }>> {
  const { store, parseWords, chooseImportFile, libraryChanged, log } = deps
  const job = store.longJob()
  const path = await chooseImportFile()
  if (!path) return { ok: false, message: t('main.import.cancelled'), cancelled: true }
  if (!job) return { ok: false, message: t('main.import.storeUnavailable') }
  const words = parseWords(textOf(await readFile(path)), /\.csv$/i.test(path))
  let count = 0
  try {
    const known = new Set(job.store.listWords().map((word) => word.text.toLowerCase()))
    for (const text of words) {
      if (known.has(text.toLowerCase())) continue
      known.add(text.toLowerCase())
      if (!addWord(job.store, text)) continue
      count += 1
      if (count % WORDS_AT_ONCE === 0) await otherWork()
    }
  } catch (error) {
    log(`import stopped after ${count} words: ${messageOf(error)}`)
    return { ok: false, message: coreMessage(error) }
  } finally {
    libraryChanged()
  }
  return { ok: true, count }
}

/** In a very long dictionary, some words are known that weren't among those listed. */
function addWord(store: LongJob['store'], text: string): boolean {
  try {
    store.addWord(text, 'private')
    return true
  } catch (error) {
    if (/^conflict/.test(messageOf(error))) return false
    throw error
  }
}
