import type { AttendeeSendState } from '@ravvel/contract/notes'
import { t } from '../../../../shared/i18n'

interface AttendeeLine {
  kind: 'sent' | 'scheduled'
  text: string
  /** What can still be done about it. */
  action: 'cancel' | 'linksOff' | null
}

/** Whether the meeting's notes go to its guests, in a sentence; null when there is nothing to say. */
export function attendeeSendLine(
  state: AttendeeSendState | null,
  clockTime: (time: number) => string,
): AttendeeLine | null {
  if (!state || state.count <= 0) return null
  const { status, count, recipients, sendAt, linksOn } = state
  if (status === 'sent') {
    return { kind: 'sent', text: t('notes.attendees.sent', { count }), action: linksOn ? 'linksOff' : null }
  }
  if (status !== 'scheduled' || !sendAt) return null
  return {
    kind: 'scheduled',
    text: sendingText(recipients.slice(0, 2), count, clockTime(sendAt)),
    action: 'cancel',
  }
}

function sendingText([a, b]: string[], count: number, time: string): string {
  if (!a) return t('notes.attendees.sendingCount', { count, time })
  if (!b) {
    const others = count - 1
    return others > 0
      ? t('notes.attendees.sendingOneMore', { a, others, time })
      : t('notes.attendees.sendingOne', { a, time })
  }
  const others = count - 2
  return others > 0
    ? t('notes.attendees.sendingTwoMore', { a, b, others, time })
    : t('notes.attendees.sendingTwo', { a, b, time })
}

const MAIL_MS = 65_000

/** When to look again whether what was to be sent at a time has gone. */
export const attendeeRefreshDelay = (sendAt: number, now: number): number =>
  Math.max(0, sendAt - now) + MAIL_MS
