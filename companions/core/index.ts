/*
 * Puts one handle together from the groups of calls in the other modules, all bound to the same
 * `DataFile`. Opening a store remembers which file stands behind the handle, and creating a sync
 * client looks it up again, so a caller needs only the handle for both.
 */
import type { CoreHandle, SyncConfig } from '@ravvel/contract/core-module'
import { DataFile } from '@ravvel/database/file'
import { homeCalls } from '@ravvel/database/home'
import { importCalls } from './competitors'
import { dictationCalls } from './dictations'
import { libraryCalls } from './library'
import { listenCalls } from './listen'
import { noteCalls } from './notes'
import { settingCalls } from './settings'
import { SyncClient as Client } from './sync'

export { detectCompetitors, inspectCompetitorPath } from './competitors'

export type Handle = Required<CoreHandle>

/**
 * Keyed by the handle object itself, so a spread copy of a handle is not found and
 * `SyncClient.create` refuses it. The weak keys let an abandoned handle be collected.
 */
const files = new WeakMap<object, DataFile>()

/** Opens a database file, or makes it. Every call on the handle is synchronous, and every write one transaction. */
export const Store = {
  open(path: string): Handle {
    const file = new DataFile(path)
    const handle = handleOf(file)
    files.set(handle, file)
    return handle
  },
}

/** Refuses, with a conflict, a file that holds another person's rows. */
export const SyncClient = {
  create(handle: object, config: SyncConfig): Client {
    const file = files.get(handle)
    if (!file) throw new Error('invalid: this is no handle of an open file')
    return new Client(file, config)
  },
}

function handleOf(file: DataFile): Handle {
  return {
    localIdentity: () => ({ ...file.identity(), account: file.about('account') }),
    localScope() {
      const { personId, workspaceId } = file.identity()
      return { ownerId: personId, workspaceId }
    },
    ...dictationCalls(file),
    ...libraryCalls(file),
    ...settingCalls(file),
    ...listenCalls(file),
    ...noteCalls(file),
    ...homeCalls(file),
    ...importCalls(file),
    close: () => file.close(),
  }
}
