import type { Whole } from '@ravvel/contract/record'
import { t } from '../../shared/i18n'
import { messageOf } from '../message-of'
import type { DictationText } from '../service/dictation'
import type { HistoryInput } from '../store/core'
import type { Desk, DictationContext } from './context'
import { deleteSegments, forgetRecording } from './recordings'

/** Without a path when the sound is gone. */
export interface KeptRecording {
  durationMs: number
  path?: string
}

/**
 * Keeps a finished dictation in History, and answers whether that worked. A failure keeps its note for later;
 * `createdAt` then tells when it was spoken.
 */
export async function saveToHistory(
  { deps }: Desk,
  context: DictationContext,
  recording: KeptRecording,
  text: DictationText,
  createdAt?: number,
): Promise<boolean> {
  const { id, practice, feature } = context
  context.saved = true
  const app = practice ? { name: practice.capture?.name ?? t('bar.practice.appName') } : context.app
  const dictation: Whole<HistoryInput> = {
    formatted: text.formatted,
    raw: text.raw,
    language: text.language,
    styleKind: text.styleKind,
    appName: app?.name,
    appBundleId: app?.bundleId,
    durationMs: recording.durationMs,
    audioPath: recording.path,
    createdAt,
  }
  try {
    const item = await deps.store.add(dictation)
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
