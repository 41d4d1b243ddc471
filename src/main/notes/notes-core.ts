import type { CoreHandle, Scope } from '@ravvel/contract/core-module'

const READS = [
  'getNote',
  'listNotes',
  'listNotesFiltered',
  'listNoteHeads',
  'countNotes',
  'deletedNotes',
  'listFolders',
] as const
const WRITES = [
  'addNote',
  'updateNote',
  'moveNote',
  'deleteNote',
  'addFolder',
  'renameFolder',
  'deleteFolder',
] as const

type Call = (typeof READS)[number] | (typeof WRITES)[number]

/** The calls of a person's file that notes are kept with. */
export interface NotesCore extends Pick<CoreHandle, Call> {
  personId: string
  scope: Scope
}

/** The same calls; `onWrite` runs after each one that wrote something, so that notes sync like everything else. */
export function wrapNotesCoreForSync(core: NotesCore, onWrite: () => void): NotesCore {
  const { personId, scope } = core
  const calls = core as unknown as Record<Call, ((...given: unknown[]) => unknown) | undefined>
  const wrapped = [...READS, ...WRITES]
    .filter((name) => calls[name])
    .map((name) => {
      const isWrite = (WRITES as readonly Call[]).includes(name)
      const call = (...given: unknown[]) => {
        const answer = calls[name]!(...given)
        if (isWrite) onWrite()
        return answer
      }
      return [name, call]
    })
  return { personId, scope, ...Object.fromEntries(wrapped) }
}
