/*
 * Remembers which Listen items were dismissed, by id and last-played time. Reading drops entries
 * that aren't positive numbers and gives an empty record for broken JSON. Dismissing stores the
 * newest 50 and returns that same record for the next check.
 */
import { isRecord } from '@ravvel/contract/record'
import type { HomeResume } from '../../../shared/records/home'
import { readStored, writeStored } from '../../kit/storage'

/** When each dismissed Listen item had last been played: once it is played again, Home offers it again. */
export type ResumeDismissals = Record<string, number>

const KEY = 'ravvel.home.resume.dismissed'
const MOST = 50

export function readResumeDismissals(): ResumeDismissals {
  try {
    const stored: unknown = JSON.parse(readStored(KEY) ?? '{}')
    if (!isRecord(stored)) return {}
    return Object.fromEntries(
      Object.entries(stored).filter(
        (it): it is [string, number] => Number.isFinite(it[1]) && Number(it[1]) > 0,
      ),
    )
  } catch {
    return {}
  }
}

export const isResumeDismissed = (dismissals: ResumeDismissals, { id, updatedAt }: HomeResume): boolean =>
  (dismissals[id] ?? 0) >= updatedAt

export function dismissResume(dismissals: ResumeDismissals, { id, updatedAt }: HomeResume): ResumeDismissals {
  // `Math.max` keeps an older copy of the item from moving its dismissal back: with 200 stored,
  // passing 150 leaves 200.
  const all = { ...dismissals, [id]: Math.max(dismissals[id] ?? 0, updatedAt) }
  const newest = Object.entries(all)
    .sort(([, a], [, b]) => b - a)
    .slice(0, MOST)
  const kept = Object.fromEntries(newest)
  writeStored(KEY, JSON.stringify(kept))
  return kept
}
