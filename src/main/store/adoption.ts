import { setImmediate as otherWork } from 'node:timers/promises'
import type { CoreHandle, DictationInput, ListenItemRow, SettingRow } from '@ravvel/contract/core-module'
import { dictationInput, readAll } from './core'
import type { JsonlStore } from './jsonl'

/** Rows between two moments in which the rest of the application gets its turn. */
const ROWS_AT_ONCE = 20

/**
 * Moves the rows of one database file into another, in that file's own workspace; answers how many it gained. A row
 * leaves the first file only when the second has it, so that neither a refusal nor a crash on the way loses it.
 */
export async function moveRows(from: CoreHandle, to: CoreHandle, wanted: () => boolean): Promise<number> {
  let gained = 0
  let rows = 0
  for (const move of moves(from, to)) {
    if (!wanted()) break
    if (move()) gained += 1
    rows += 1
    if (rows % ROWS_AT_ONCE === 0) await otherWork()
  }
  return gained
}

/** The same for History in the plain file. `to` answers the database that is current, which may change on the way. */
export async function moveHistory(from: JsonlStore, to: () => CoreHandle | undefined): Promise<number> {
  let moved = 0
  for (const item of await from.list(Infinity)) {
    const handle = to()
    if (!handle) break
    copyDictation(handle, dictationInput(item))
    await from.delete(item.id)
    moved += 1
    if (moved % ROWS_AT_ONCE === 0) await otherWork()
  }
  return moved
}

/** Adds the dictation, unless it is there since a crash on the way. */
function copyDictation(to: CoreHandle, dictation: DictationInput): void {
  const { createdAt = 0, rawText } = dictation
  const scope = to.localScope()
  const until = to.listDictations(scope, { limit: 5, before: createdAt + 1 })
  if (until.items.some((row) => row.createdAt === createdAt && row.rawText === rawText)) return
  to.addDictation(scope, dictation)
}

/** Each step moves one row and answers whether the second file gained by it. */
function* moves(from: CoreHandle, to: CoreHandle): Generator<() => boolean> {
  const source = from.localScope()
  const target = to.localScope()

  for (const row of readAll((page) => from.listDictations(source, page))) {
    yield () => {
      const { id, deviceId, deletedAt, ...dictation } = row
      copyDictation(to, withoutNulls(dictation))
      from.deleteDictation(id)
      return true
    }
  }

  for (const { id, text } of readAll((page) => from.listWords(source, page))) {
    yield () => {
      if (!hasAfter(() => to.addWord(target, text, 'private'))) return false
      from.deleteWord(id)
      return true
    }
  }

  for (const { id, phrase, expansion } of readAll((page) => from.listSnippets(source, page))) {
    yield () => {
      if (!hasAfter(() => to.addSnippet(target, phrase, expansion, 'private'))) return false
      from.deleteSnippet(id)
      return true
    }
  }

  const styled = new Set(to.listStyles(target).map(({ kind }) => kind))
  for (const { id, kind, tone, options } of from.listStyles(source)) {
    yield () => {
      if (!styled.has(kind)) to.setStyle(target, kind, tone, options)
      from.deleteStyle?.(id)
      return !styled.has(kind)
    }
  }

  const folderNamed = new Map(
    readAll((page) => to.listFolders(target, page)).map(({ id, name }) => [sameName(name), id]),
  )
  const folderFor = new Map<string, string>()
  const folders = readAll((page) => from.listFolders(source, page))
  for (const { id, name } of folders) {
    yield () => {
      const present = folderNamed.get(sameName(name))
      const folder = present ?? attempt(() => to.addFolder(target, name, 'private'))?.id
      if (!folder) return false
      folderNamed.set(sameName(name), folder)
      folderFor.set(id, folder)
      return !present
    }
  }

  for (const { id, kind, title, bodyText, transcript, startedAt, endedAt, folderId } of readAll((page) =>
    from.listNotes(source, page),
  )) {
    yield () => {
      const isThere = attempt(() => to.getNote(id)) !== null
      const folder = folderFor.get(folderId ?? '')
      const note = withoutNulls({ kind, title, bodyText, transcript, startedAt, endedAt, folderId: folder })
      if (!isThere && !attempt(() => to.addNote(target, note, id))) return false
      from.deleteNote(id)
      return !isThere
    }
  }

  const inUse = new Set(readAll((page) => from.listNotes(source, page)).map(({ folderId }) => folderId))
  for (const { id } of folders.filter((folder) => folderFor.has(folder.id) && !inUse.has(folder.id))) {
    yield () => {
      attempt(() => from.deleteFolder?.(id))
      return false
    }
  }

  if (to.addListenItem) {
    const present = new Set(readAll((page) => to.listListenItems(target, null, page)).map(signature))
    for (const item of readAll((page) => from.listListenItems(source, null, page))) {
      yield () => {
        const isNew = !present.has(signature(item))
        if (isNew && !copyListenItem(item)) return false
        present.add(signature(item))
        from.deleteListenItem?.(item.id)
        return isNew
      }
    }
  }

  const known = new Set((to.listSettings?.(target.ownerId) ?? []).map(({ key }) => key))
  const settings = from.listSettings?.(source.ownerId) ?? []
  for (const { key, value } of onePerKey(settings)) {
    yield () => {
      if (!known.has(key)) to.setSetting(target.ownerId, key, value, false)
      for (const row of settings) if (row.key === key) from.deleteSetting?.(row.id)
      return !known.has(key)
    }
  }

  function copyListenItem({ title, bodyText, sourceUrl, positionChars, finishedAt }: ListenItemRow): boolean {
    const copy = attempt(() => to.addListenItem?.(target, title, bodyText, sourceUrl ?? null))
    if (copy && (positionChars > 0 || finishedAt)) {
      to.setListenPosition?.(copy.id, positionChars, Boolean(finishedAt))
    }
    return Boolean(copy)
  }
}

/** A value for the whole account comes before one for a single device. */
function onePerKey(settings: SettingRow[]): SettingRow[] {
  const chosen = new Map<string, SettingRow>()
  for (const row of settings) {
    const held = chosen.get(row.key)
    if (!held || (held.deviceId && !row.deviceId)) chosen.set(row.key, row)
  }
  return [...chosen.values()]
}

/** Whether the entry is in the list now: added, or there before. */
function hasAfter(add: () => unknown): boolean {
  try {
    add()
    return true
  } catch (error) {
    return /^conflict/.test((error as Error).message)
  }
}

function attempt<T>(work: () => T): T | null {
  try {
    return work()
  } catch {
    return null
  }
}

function signature({ title, sourceUrl, bodyText }: ListenItemRow): string {
  return [title, sourceUrl ?? '', bodyText].join('\0')
}

function sameName(name: string): string {
  return name.trim().toLowerCase()
}

type WithoutNulls<T> = { [K in keyof T]: Exclude<T[K], null> }

function withoutNulls<T extends object>(row: T): WithoutNulls<T> {
  return Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as WithoutNulls<T>
}
