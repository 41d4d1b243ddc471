import { t } from '../../shared/i18n'
import type { DictationText } from '../service/dictation'
import { messageOf } from '../service/failure'
import type { Desk, DictationContext } from './context'
import type { DictationRecording } from './machine'
import { deleteSegments } from './wav'

/** Keeps a finished dictation in History. A failure costs the person nothing but the entry. */
export async function saveToHistory(
  { deps }: Desk,
  context: DictationContext,
  recording: DictationRecording,
  text: DictationText,
): Promise<void> {
  const { id, practice, feature } = context
  const app = practice ? { name: practice.capture?.name ?? t('bar.practice.appName') } : context.app
  try {
    const item = await deps.store.add({
      formatted: text.formatted,
      raw: text.raw,
      language: text.language,
      styleKind: text.styleKind,
      appName: app?.name,
      appBundleId: app?.bundleId,
      durationMs: recording.durationMs,
      audioPath: recording.path,
    })
    await deleteSegments(recording.path)
    if (!practice && !context.secure && context.via !== 'stream') {
      deps.uploadRawAudio({ dictationId: id, audioPath: recording.path, startedAt: context.startedAt })
    }
    deps.onSaved(item.id, feature)
  } catch (error) {
    deps.log(`saving to History failed: ${messageOf(error)}`)
  }
}
