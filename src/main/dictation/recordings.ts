import { readFileSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../files'
import { messageOf } from '../message-of'
import type { TargetApp } from '../service/dictation'
import { type Desk, type DictationContext, targetOf } from './context'

/** What it takes to finish a dictation after a crash; it lies beside the recording until the text is safe. */
export interface RecordingNote {
  id: string
  personId?: string
  app?: TargetApp
  feature?: 'translate'
  /** It was spoken into a password field. */
  secure?: true
  startedAt: number
}

const ENDING = '.recording.json'

const noteOf = (wavPath: string): string => wavPath.replace(/\.wav$/, ENDING)

/** Writes the note, or renews it with what is known by now. Practices and edits are of no use later. */
export function noteRecording({ deps }: Desk, context: DictationContext): void {
  const { id, path, feature, secure, startedAt } = context
  if (context.practice || feature === 'edit') {
    forgetRecording(context)
    return
  }
  context.noted = true
  const personId = deps.person() ?? undefined
  const note: RecordingNote = {
    id,
    personId,
    app: targetOf(context) ?? undefined,
    feature,
    secure,
    startedAt,
  }
  try {
    replaceFile(noteOf(path), JSON.stringify(note), { flush: false })
  } catch (error) {
    deps.log(`dictation ${id}: its note could not be written: ${messageOf(error)}`)
  }
}

/** The dictation is saved, or nobody wants it. */
export function forgetRecording(context: Pick<DictationContext, 'path' | 'noted'>): void {
  context.noted = undefined
  rmSync(noteOf(context.path), { force: true })
}

export const segmentDirOf = (wavPath: string): string => wavPath.replace(/\.wav$/, '-seg')

/** Deletes what was cut from a recording. A file that can't be deleted stays. */
export const deleteSegments = (wavPath: string): Promise<void> =>
  rm(segmentDirOf(wavPath), { recursive: true, force: true }).catch(() => {})

/** Deletes a recording with all that belongs to it. */
export async function deleteRecording(wavPath: string): Promise<void> {
  rmSync(noteOf(wavPath), { force: true })
  await rm(wavPath, { force: true }).catch(() => {})
  await deleteSegments(wavPath)
}

/** The notes among the files in the folder of the recordings, oldest first. */
export function recordingNotes(dir: string, names: string[]): RecordingNote[] {
  return names
    .filter((name) => name.endsWith(ENDING))
    .flatMap((name) => readNote(join(dir, name)))
    .sort((a, b) => a.startedAt - b.startedAt)
}

function readNote(path: string): RecordingNote[] {
  try {
    const note = JSON.parse(readFileSync(path, 'utf8')) as RecordingNote
    return typeof note?.id === 'string' ? [note] : []
  } catch {
    return []
  }
}
