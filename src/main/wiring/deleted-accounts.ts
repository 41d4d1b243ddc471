import { existsSync, readFileSync, rmSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { deleteRecording, recordingNotes } from '../dictation/recordings'
import { insist, remove, replaceFile } from '../files'
import { log } from '../log'
import { messageOf } from '../message-of'
import { NotesFile } from '../notes/notes-file'
import type { Parts } from './parts'
import { recordingsFolder } from './store'

/**
 * Deletes what this computer keeps of accounts that are gone. They stand in a list until nothing is left: whatever is
 * still in use, as files often are on Windows, goes at the next start.
 */
export async function eraseAccounts(parts: Parts, ...deleted: string[]): Promise<void> {
  const path = join(parts.launch.dataDir, 'deleted-accounts.json')
  const waiting = new Set([...listIn(path), ...deleted])
  if (waiting.size === 0) return
  const save = () => replaceFile(path, JSON.stringify([...waiting]))
  try {
    save()
    for (const personId of [...waiting]) {
      await erase(parts, personId)
      waiting.delete(personId)
      save()
    }
    insist(() => rmSync(path))
  } catch (error) {
    log(`what is left of a deleted account goes at the next start: ${messageOf(error)}`)
  }
}

function listIn(path: string): string[] {
  try {
    const list = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : []
    return Array.isArray(list) ? list.filter((id) => typeof id === 'string') : []
  } catch {
    return []
  }
}

/** Only what names the person as its owner: what names nobody may be somebody else's. */
async function erase(parts: Parts, personId: string): Promise<void> {
  const { launch, store, listen } = parts
  await listen.downloads.removeAllOf(personId)

  const recordings = recordingsFolder(launch)
  const names = await readdir(recordings).catch(() => [])
  for (const note of recordingNotes(recordings, names))
    if (note.personId === personId) await deleteRecording(join(recordings, `${note.id}.wav`))

  const meetings = join(launch.dataDir, 'meetings')
  const deleteMeetings = async (isTheirs: (noteId: string) => boolean) => {
    for (const id of await readdir(meetings).catch(() => []))
      if (isTheirs(id)) await remove(join(meetings, id))
  }
  const notes = new NotesFile(join(launch.dataDir, 'notes'), personId, log)
  const kept = notes.read()
  const unfinished = new Set([...kept.pending, ...kept.notes].map(({ id }) => id))
  await deleteMeetings((id) => unfinished.has(id))
  await store.forgetPerson(personId, (theirs) =>
    deleteMeetings((id) => ownerOf(() => theirs.getNote(id)) === personId),
  )
  notes.delete()
  log('what this computer kept of a deleted account is gone')
}

function ownerOf(note: () => { ownerId: string }): string | null {
  try {
    return note().ownerId
  } catch {
    return null
  }
}
