import { readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { insist, remove, replaceFile } from '../files'
import { messageOf } from '../message-of'
import type { TargetApp } from '../service/dictation'
import { type Desk, type DictationContext, targetOf } from './context'

/**
 * What becomes of a recording after a crash, and what it takes to finish the dictation. It lies beside the recording
 * until the text is safe.
 */
export interface RecordingNote {
  id: string
  /** Nobody has a use for it later: it is deleted, whoever is signed in. */
  unwanted?: true
  personId?: string
  app?: TargetApp
  feature?: 'translate'
  /** It was spoken into a password field. */
  secure?: true
  /** The note that it was spoken into. */
  noteId?: string
  startedAt: number
}

const ENDING = '.recording.json'

const noteOf = (wavPath: string): string => wavPath.replace(/\.wav$/, ENDING)

/** Writes the note, or renews it with what is known by now. Setup practices and edits are of no use later. */
export function noteRecording(desk: Desk, context: DictationContext): void {
  const { id, personId, feature, secure, startedAt, practice } = context
  if ((practice && !practice.capture) || feature === 'edit') {
    giveUpRecording(desk, context)
    return
  }
  context.noted = true
  writeNote(desk, context, {
    id,
    personId,
    app: targetOf(context) ?? undefined,
    feature,
    secure,
    noteId: practice?.capture?.noteId,
    startedAt,
  })
}

/** It is of no use once this dictation is over, and goes at the latest when the application starts again. */
export function giveUpRecording(desk: Desk, context: DictationContext): void {
  const { id, startedAt } = context
  context.noted = undefined
  writeNote(desk, context, { id, startedAt, unwanted: true })
}

function writeNote({ deps }: Desk, { id, path }: DictationContext, note: RecordingNote): void {
  try {
    replaceFile(noteOf(path), JSON.stringify(note), { flush: false })
  } catch (error) {
    deps.log(`dictation ${id}: its note could not be written: ${messageOf(error)}`)
  }
}

/** The dictation is saved, or nobody wants it. */
export function forgetRecording(context: Pick<DictationContext, 'path' | 'noted'>): void {
  context.noted = undefined
  insist(() => rmSync(noteOf(context.path), { force: true }))
}

export const segmentDirOf = (wavPath: string): string => wavPath.replace(/\.wav$/, '-seg')

/** Deletes what was cut from a recording. What can't be deleted now goes with the recording. */
export const deleteSegments = (wavPath: string): Promise<void> =>
  remove(segmentDirOf(wavPath)).catch(() => {})

/** Deletes a recording with all that belongs to it; what can't be deleted now goes with the next leftovers. */
export async function deleteRecording(wavPath: string): Promise<void> {
  const note = noteOf(wavPath)
  try {
    await Promise.all([remove(wavPath), remove(segmentDirOf(wavPath))])
    insist(() => rmSync(note, { force: true }))
  } catch {
    const unwanted: RecordingNote = { id: basename(wavPath, '.wav'), unwanted: true, startedAt: 0 }
    replaceFile(note, JSON.stringify(unwanted))
  }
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
