import { messageOf } from '../message-of'
import type { DictationText } from '../service/dictation'
import { ServiceFailed } from '../service/failure'
import type { DictationSessionClient } from '../service/segment-session'
import { type Desk, newContext } from './context'
import { saveToHistory } from './history'
import type { DictationRecording } from './machine'
import { deleteRecording, type RecordingNote, recordingNotes } from './recordings'
import { textOf } from './session-route'
import { upload } from './uploads'
import { salvage } from './wav'

/**
 * Finishes what a crash, a quit or a lost network left behind, for the person it belongs to. The place where it
 * was dictated is gone, so the text goes to History alone. Answers how many dictations were saved.
 */
export async function finishLeftovers(desk: Desk, isOnScreen: (id: string) => boolean): Promise<number> {
  const { deps } = desk
  if (!deps.signedIn()) return 0
  const sessions = new Map(pendingSessions(desk).map((session) => [session.id, session]))
  const notes = recordingNotes(deps.recordingsDir)
  for (const id of sessions.keys()) {
    if (!notes.some((note) => note.id === id)) notes.push({ id, startedAt: desk.clock.now() })
  }
  // What is on the screen now may be saved by the time its turn would come.
  const left = notes.filter(({ id }) => !isOnScreen(id))
  let saved = 0
  for (const note of left) {
    if (note.personId && note.personId !== deps.person()) continue
    try {
      if (await finish(desk, note, sessions.get(note.id))) saved += 1
    } catch (error) {
      deps.log(`finishing a dictation left by a restart failed: ${messageOf(error)}`)
    }
  }
  return saved
}

function pendingSessions({ deps }: Desk): DictationSessionClient[] {
  const api = deps.sessions()
  if (!api) return []
  return deps.pendingSessions({
    api: () => deps.sessions() ?? api,
    dir: deps.recordingsDir,
    log: deps.log,
    personId: deps.person() ?? undefined,
    meta: () => Promise.reject(new Error('no metadata')),
  })
}

async function finish(desk: Desk, note: RecordingNote, session?: DictationSessionClient): Promise<boolean> {
  const { deps } = desk
  const { id, app, feature, secure, startedAt } = note
  const person = deps.person()
  const save = (recording: Partial<DictationRecording>, text: DictationText) => {
    if (deps.person() !== person) throw new Error('somebody else is signed in by now')
    deps.log('a dictation left by a restart was finished, kept in History')
    return saveToHistory(desk, context, recording, text)
  }
  const context = { ...newContext(desk, id, null), app: app ?? null, feature, secure, startedAt }
  const { path } = context
  const durationMs = await salvage(path)
  if (durationMs === null && session) {
    const result = await session.finish(session.segmentCount, () => {})
    return save({ durationMs: result.durationMs }, textOf(result, feature))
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
