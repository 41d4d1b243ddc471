/*
 * Checks that formatted dates and times follow a change of the process's time zone, even though
 * formats are kept between calls.
 */
import { formatMessage } from '@ravvel/i18n'
import { expect, test } from 'vitest'
import { rowOf } from '../../shared/listen/rows'
import { clockTime, dayWord } from './times'

test('after a journey, every date and time is one of the new time zone', () => {
  const zone = process.env.TZ
  // 19:30 UTC is 20:30 on the same day in Berlin, but 4:30 on the next day in Tokyo.
  const evening = Date.UTC(2026, 0, 8, 19, 30)
  const item = { id: '1', title: '', createdAt: evening, bodyLength: 0, positionChars: 0 }
  const shown = (timeZone: string) => {
    process.env.TZ = timeZone
    return [
      clockTime(evening),
      dayWord(evening, evening + 86_400_000 * 7),
      formatMessage('en', '{at, date, short} {at, time}', { at: evening }),
      rowOf(item as never)
        .from.split(' · ')
        .at(-1),
    ]
  }
  try {
    expect(shown('Europe/Berlin')).toEqual(['8:30 PM', 'Thu, Jan 8', '1/8/26 8:30 PM', 'Jan 8'])
    expect(shown('Asia/Tokyo')).toEqual(['4:30 AM', 'Fri, Jan 9', '1/9/26 4:30 AM', 'Jan 9'])
  } finally {
    // Assigning undefined would store the text "undefined".
    if (zone === undefined) delete process.env.TZ
    else process.env.TZ = zone
  }
})
