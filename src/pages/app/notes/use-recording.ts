import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { MeetingContext, SystemAudioNeed } from '../../../shared/records/meeting'
import type { NoteKind } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { ALL_NOTES, type FolderScope, UNFILED } from './place'
import type { Messages } from './use-message'

/** A recording that can't begin before the person lets the other side of the call be heard. */
export interface BlockedRecording {
  state: SystemAudioNeed['state']
  context: MeetingContext | null
}

interface Needs extends Pick<Messages, 'say'> {
  /** Where the new note belongs. */
  scope: FolderScope
  /** Null when the person has something to allow first. */
  onAnswer: (note: string | null) => void
}

export function useRecording({ scope, say, onAnswer }: Needs) {
  const [blocked, setBlocked] = useState<BlockedRecording | null>(null)

  async function start(kind: NoteKind, context: MeetingContext | null): Promise<void> {
    say(null)
    const { title, calendarEvent } = context ?? {}
    const failure = { ok: false, message: t('notes.error.startRecording'), needs: undefined } as const
    const answer = await ravvel.notes.start(kind, title, calendarEvent, folderOf(scope)).catch(() => failure)
    if (answer.ok) {
      setBlocked(null)
      onAnswer(answer.id)
    } else if (answer.needs) {
      setBlocked({ state: answer.needs.state, context })
      onAnswer(null)
    } else say({ text: answer.message, ok: false })
  }

  return { start, blocked, setBlocked }
}

/** The folder that a new note goes to. */
export const folderOf = (scope: FolderScope): string | null =>
  scope === ALL_NOTES || scope === UNFILED ? null : scope
