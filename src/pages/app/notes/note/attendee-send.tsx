import type { AttendeeSendState } from '@ravvel/contract/notes'
import { useEffect } from 'react'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { useLive } from '../../../kit/live'
import { clockTime } from '../../../kit/times'
import type { OpenNote } from '../open-note'
import { attendeeRefreshDelay, attendeeSendLine } from './attendee-line'

/** Whether the meeting's guests get its notes, and what can still be done about it. */
export function useAttendeeSend({ note, mine }: OpenNote) {
  const { id, kind, status } = note
  const isWanted = mine && kind === 'meeting' && status === 'done'
  const { value, again, take } = useLive(
    async () => (isWanted ? ravvel.notes.attendeeSend(id) : null),
    {},
    `${id} ${isWanted}`,
  )
  const sendAt = value?.status === 'scheduled' ? value.sendAt : null
  useEffect(() => {
    if (!sendAt) return
    const timer = setTimeout(again, attendeeRefreshDelay(sendAt, Date.now()))
    return () => clearTimeout(timer)
  }, [sendAt, again])

  // Whoever closes the note, or resets its link, ends the guests' links with it.
  useEffect(again, [note.shareVisibility, note.shareToken])

  /** Shows the change at once, and takes it back when it failed. */
  async function change(shown: AttendeeSendState | null, request: Promise<AttendeeSendState | null>) {
    take(shown)
    take((await request.catch(() => null)) ?? value)
  }

  return {
    line: attendeeSendLine(value, clockTime),
    cancel: () => change(null, ravvel.notes.cancelAttendeeSend(id)),
    turnLinksOff: () => change(value && { ...value, linksOn: false }, ravvel.notes.attendeeLinksOff(id)),
  }
}

export type AttendeeSending = ReturnType<typeof useAttendeeSend>

/** Says so, and keeps the notes from going while they still wait. */
export function AttendeeSend({ sending: { line, cancel, turnLinksOff } }: { sending: AttendeeSending }) {
  if (!line) return null
  return (
    <p className="note-meta" data-test="attendee-send-line" data-kind={line.kind}>
      {line.text}
      {' · '}
      {line.action === 'cancel' && (
        <button type="button" className="link" data-test="attendee-send-cancel" onClick={cancel}>
          {t('notes.attendees.dontSend')}
        </button>
      )}
      {line.action === 'linksOff' && (
        <button type="button" className="link" data-test="attendee-links-off" onClick={turnLinksOff}>
          {t('notes.attendees.turnOffLink')}
        </button>
      )}
      {!line.action && <span data-test="attendee-link-off">{t('notes.attendees.linkOff')}</span>}
    </p>
  )
}
