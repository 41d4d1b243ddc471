/*
 * Turns the error that kept a recording from starting into a refusal with a translated sentence.
 * The error's `code` is checked case by case, and a full disk is recognised by isDiskFull;
 * whatever is left gets the general sentence.
 */
import { type MessageKey, t } from '../../shared/i18n'
import type { StartNoteAnswer } from '../../shared/records/meeting'
import { isDiskFull } from '../files'

const AUDIO_STATES: Partial<Record<string, 'notDetermined' | 'denied' | 'unknown'>> = {
  systemAudioNotDetermined: 'notDetermined',
  systemAudioDenied: 'denied',
  systemAudioUnknown: 'unknown',
}

/** Why nothing is recorded, in a sentence, and what the person can allow. */
export function startRefusal(
  error: unknown,
  platform: string,
  bundleChanged: () => boolean,
): StartNoteAnswer {
  // An error without a code gets an empty one, which matches no case below. The error itself must
  // not be null or undefined.
  const { code = '' } = error as { code?: string }
  const refuse = (key: MessageKey) => ({ ok: false as const, message: t(key) })
  const state = AUDIO_STATES[code]
  if (state) {
    // Only these refusals carry `needs`, which names the permission and its state.
    return { ...refuse('notes.meeting.error.needsSystemAudio'), needs: { permission: 'systemAudio', state } }
  }
  if (code === 'permissionDenied') {
    // The same code gets another sentence when the app's bundle has changed, so bundleChanged() is
    // asked only here.
    return refuse(bundleChanged() ? 'bar.toast.updating' : 'notes.meeting.error.micDenied')
  }
  if (isDiskFull(error)) return refuse('bar.toast.diskFull')
  if (code === 'unsupportedOS') {
    return refuse(`notes.meeting.error.unsupportedOs.${platform === 'darwin' ? 'mac' : 'other'}`)
  }
  return refuse('notes.meeting.error.startFailed')
}
