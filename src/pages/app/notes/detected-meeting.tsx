/*
 * Shows a banner for the meeting that the bridge reports, first from `detected` and then from what
 * `onDetected` pushes. Starting hands the title and a calendar event made from the meeting to the
 * caller; dismissing only tells the bridge the meeting's key. The banner keeps no state of its
 * own, so it stays until the reported meeting is gone or a recording runs.
 */
import './detected-meeting.css'
import { t } from '../../../shared/i18n'
import { toNoteCalendarEvent } from '../../../shared/notes/note-event'
import type { MeetingContext } from '../../../shared/records/meeting'
import { ravvel } from '../../kit/bridge'
import { Button, IconButton } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { useIsRecording } from './live/recording-state'

/** Offers notes for the meeting that begins just now, while none are taken. */
export function DetectedMeetingBanner({ onStart }: { onStart: (context: MeetingContext) => void }) {
  const { value: meeting } = useLive(ravvel.notes.detected, { pushes: ravvel.notes.onDetected })
  const isRecording = useIsRecording()
  // Comes after both hooks, since React needs the same hooks to run at each render, also when
  // nothing is shown.
  if (!meeting || isRecording) return null
  return (
    <section className="detected-meeting" data-test="detected-meeting">
      <p>
        <strong dir="auto">{meeting.title}</strong>
        {' · '}
        {meeting.source === 'calendar'
          ? t('notes.detect.startingNow')
          : t('notes.detect.appDetected', { app: meeting.appName })}
      </p>
      <Button
        small
        look="primary"
        test="detected-start"
        onClick={() => onStart({ title: meeting.title, calendarEvent: toNoteCalendarEvent(meeting) })}
      >
        {t('notes.prompt.cta.startTakingNotes')}
      </Button>
      <IconButton
        icon="close"
        label={t('notes.prompt.dismiss')}
        test="detected-dismiss"
        onClick={() => ravvel.notes.dismissDetected(meeting.key)}
      />
    </section>
  )
}
