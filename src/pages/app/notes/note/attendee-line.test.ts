/*
 * Checks the sentence about mailing the notes, and the action offered with it, from a table of
 * changes to one scheduled state. The clock is a stub that says 9:00, so the expected texts don't
 * hang on a time zone.
 */
import type { AttendeeSendState } from '@ravvel/contract/notes'
import { expect, it } from 'vitest'
import { attendeeSendLine } from './attendee-line'

const state = (changes: Partial<AttendeeSendState>): AttendeeSendState => ({
  status: 'scheduled',
  sendAt: 1,
  sentAt: null,
  recipients: [],
  count: 5,
  linksOn: true,
  ...changes,
})

// At most two names are shown, and the others are reckoned from count: three names with a count of
// 5 give 5 - 2 = 3 others.
it.each<[Partial<AttendeeSendState>, string | null, string | null]>([
  [{ recipients: ['Ana', 'Ben', 'Cleo'] }, 'Sending to Ana, Ben and 3 others at 9:00', 'cancel'],
  [{ recipients: ['Ana', 'Ben'], count: 2 }, 'Sending to Ana and Ben at 9:00', 'cancel'],
  [{ recipients: ['Ana'], count: 2 }, 'Sending to Ana and 1 other at 9:00', 'cancel'],
  [{}, 'Sending to 5 people at 9:00', 'cancel'],
  [{ status: 'sent' }, 'Sent to 5 people', 'linksOff'],
  [{ status: 'sent', linksOn: false }, 'Sent to 5 people', null],
  [{ sendAt: null }, null, null],
  [{ status: 'failed' }, null, null],
  [{ count: 0 }, null, null],
])('says of %j: %s', (changes, text, action) => {
  const line = attendeeSendLine(state(changes), () => '9:00')
  expect([line?.text ?? null, line?.action ?? null]).toEqual([text, action])
})
