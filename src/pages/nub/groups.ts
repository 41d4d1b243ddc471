/*
 * Folds a transcript into chat-like groups for the nub popover: mergeTurns first joins the lines,
 * then neighbouring turns from the same side share one group.
 */
import type { TranscriptLine } from '@ravvel/contract/notes'
import { t } from '../../shared/i18n'
import { mergeTurns } from '../../shared/notes/turns'

/** What one side of the call said until the other one spoke. */
export interface NubGroup {
  isMine: boolean
  label: string
  bubbles: Array<{ startMs: number; text: string }>
}

export function nubGroups(transcript: readonly TranscriptLine[], remoteSpeaker: string | null): NubGroup[] {
  const groups: NubGroup[] = []
  for (const { speaker, startMs, text } of mergeTurns(transcript)) {
    const isMine = speaker === 'You'
    const last = groups.at(-1)
    // On an empty list last is undefined, which equals neither true nor false, so the first turn
    // opens a group.
    if (last?.isMine === isMine) last.bubbles.push({ startMs, text })
    else {
      const label = isMine ? t('bar.nub.you') : (remoteSpeaker ?? t('bar.nub.them'))
      groups.push({ isMine, label, bubbles: [{ startMs, text }] })
    }
  }
  return groups
}
