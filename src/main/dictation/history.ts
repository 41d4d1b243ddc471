import { t } from '../../shared/i18n'
import { messageOf } from '../message-of'
import type { DictationText } from '../service/dictation'
import type { Desk, DictationContext } from './context'
import type { DictationRecording } from './machine'
import { deleteSegments, forgetRecording } from './recordings'

/**
 * Keeps a finished dictation in History, and answers whether that worked. A failure keeps its note for later;
 * `createdAt` then tells when it was spoken.
 */
export async function saveToHistory(
  { deps }: Desk,
  context: DictationContext,
  recording: Partial<DictationRecording>,
  text: DictationText,
  createdAt?: number,
): Promise<boolean> {
  const { id, practice, feature } = context
  context.saved = true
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
      createdAt,
    })
    forgetRecording(context)
    void deleteSegments(context.path)
    if (recording.path && !practice && !context.secure && context.via !== 'stream') {
      deps.uploadRawAudio({
        dictationId: context.serviceId ?? id,
        audioPath: recording.path,
        startedAt: context.startedAt,
      })
    }
    deps.onSaved(item.id, feature)
    return true
  } catch (error) {
    deps.log(`saving to History failed: ${messageOf(error)}`)
    return false
  }
}
