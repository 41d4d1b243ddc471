import { dictationCalls } from './dictations'
import { DataFile, type Identity, type Scope } from './file'
import { homeCalls } from './home'
import { libraryCalls } from './library'
import { listenCalls } from './listen'
import { noteCalls } from './notes'
import { settingCalls } from './settings'

export type Handle = ReturnType<typeof handleOf>

/** Opens a database file, or makes it. Every call on the handle is synchronous, and every write one transaction. */
export const Store = {
  open: (path: string): Handle => handleOf(new DataFile(path)),
}

function handleOf(file: DataFile) {
  return {
    localIdentity: (): Identity => file.identity(),
    localScope(): Scope {
      const { personId, workspaceId } = file.identity()
      return { ownerId: personId, workspaceId }
    },
    ...dictationCalls(file),
    ...libraryCalls(file),
    ...settingCalls(file),
    ...listenCalls(file),
    ...noteCalls(file),
    ...homeCalls(file),
    close: (): void => file.close(),
  }
}
