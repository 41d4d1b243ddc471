import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '../message-of'
import { type DictationText, dictationText } from '../service/dictation'
import type { DictationSessionClient } from '../service/dictation-session'
import { ServiceFailed } from '../service/failure'
import { type Desk, newContext } from './context'
import { type KeptRecording, saveToHistory } from './history'
import { deleteRecording, type RecordingNote, recordingNotes } from './recordings'
import { finished, upload } from './uploads'
import { salvage } from './wav'

/** A dictation that the service or History refused is left alone for this long, then for twice as long, and so on. */
const FIRST_PAUSE_MS = 60_000

/**
 * Finishes what a crash, a quit, a lost network or a full disk left behind, for the person it belongs to. The notes
 * beside the recordings tell what there is. The field where it was dictated is gone, so the text goes to History alone,
 * but a note is still there.
 */
export class Leftovers {
  private readonly pauses = new Map<string, { until: number; ms: number }>()

  constructor(
    private readonly desk: Desk,
    private readonly isOnScreen: (id: string) => boolean,
  ) {}

  /** Answers how many dictations were saved. */
  async finish(): Promise<number> {
    const { deps, clock } = this.desk
    const names = await readdir(deps.recordingsDir)
    const known = recordingNotes(deps.recordingsDir, names).filter(({ id }) => !this.isOnScreen(id))
    for (const { id, unwanted } of known) {
      if (unwanted) await deleteRecording(join(deps.recordingsDir, `${id}.wav`))
    }
    if (!deps.signedIn()) return 0
    const sessions = new Map(pendingSessions(this.desk, names).map((session) => [session.id, session]))
    const notes = known.filter(({ unwanted }) => !unwanted)
    for (const id of sessions.keys()) {
      if (!notes.some((note) => note.id === id)) notes.push({ id, startedAt: clock.now() })
    }
    // What is on the screen now may be saved by the time its turn would come.
    const left = notes.filter(({ id }) => !this.isOnScreen(id))
    let saved = 0
    for (const note of left) {
      if (note.personId && note.personId !== deps.person()) continue
      if ((this.pauses.get(note.id)?.until ?? 0) > clock.elapsed()) continue
      try {
        if (await finish(this.desk, note, sessions.get(note.id))) saved += 1
        else this.pause(note.id)
      } catch (error) {
        deps.log(`finishing a dictation that was left behind failed: ${messageOf(error)}`)
        if (error instanceof ServiceFailed && error.failure !== 'offline') this.pause(note.id)
      }
    }
    return saved
  }

  private pause(id: string): void {
    const ms = (this.pauses.get(id)?.ms ?? FIRST_PAUSE_MS / 2) * 2
    this.pauses.set(id, { until: this.desk.clock.elapsed() + ms, ms })
  }
}

function pendingSessions({ deps }: Desk, names: string[]): DictationSessionClient[] {
  const api = deps.sessions()
  if (!api) return []
  const session = {
    api: () => deps.sessions() ?? api,
    dir: deps.recordingsDir,
    log: deps.log,
    personId: deps.person() ?? undefined,
    meta: () => Promise.reject(new Error('no metadata')),
  }
  return deps.pendingSessions(session, names)
}

async function finish(desk: Desk, note: RecordingNote, session?: DictationSessionClient): Promise<boolean> {
  const { deps } = desk
  const { id, app, feature, secure, startedAt, noteId } = note
  const person = deps.person()
  const save = async (recording: KeptRecording, heard: DictationText) => {
    const text = await finished(desk, context, heard)
    if (deps.person() !== person) throw new Error('somebody else is signed in by now')
    deps.log('a dictation that was left behind was finished, kept in History')
    const isSaved = await saveToHistory(desk, context, recording, text, startedAt)
    if (isSaved && noteId) deps.addToNote(noteId, text.formatted)
    return isSaved
  }
  const context = { ...newContext(desk, id, null), app: app ?? null, feature, secure, startedAt }
  const { path } = context
  const durationMs = await salvage(path)
  if (durationMs === null && session) {
    const result = await session.finish(session.segmentCount, () => {})
    return save({ durationMs: result.durationMs }, dictationText(result, feature === 'translate'))
  }
  if (durationMs === null) {
    await deleteRecording(path)
    return false
  }
  // The recording has what was said after the last segment, too.
  const recording = { path, durationMs }
  const { signal } = new AbortController()
  const text = await upload(desk, { context, recording, feature, signal }).catch(unheard)
  await session?.open().catch(() => false)
  await session?.cancel()
  if (text) return save(recording, text)
  await deleteRecording(path)
  return false
}

/** Null for a recording without a word in it. */
function unheard(error: unknown): null {
  if (error instanceof ServiceFailed && error.failure === 'no_speech') return null
  throw error
}
